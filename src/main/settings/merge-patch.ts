/*
 * Works out which sections a settings change replaces and returns only those, leaving the current
 * settings unmodified. Each changed section is first merged over its current value and then
 * normalized. The llm section comes last, because it is checked against the presets that hold
 * after the same change.
 */
import type { AppSettings, AppSettingsPatch } from '../../shared/app-settings.ts';
import { isRecord } from '../../shared/is-record.ts';
import { normalizeFeatureFlags } from '../../shared/settings/features.ts';
import { mergeLlmPatch } from '../../shared/settings/llm.ts';
import { applyShortcutBindingsPatch } from '../../shared/shortcuts/bindings.ts';
import { migratePresetDefaultModels } from './migrations.ts';
import { type NormalizeContext, platform, SECTION_NORMALIZERS, type SectionName } from './normalize-sections.ts';

/** The sections that a change replaces, merged over the current ones and checked like stored ones. */
export function mergeSettingsPatch(
  current: AppSettings,
  patch: AppSettingsPatch,
  context: NormalizeContext,
): Partial<AppSettings> {
  const merged: Partial<Record<SectionName, unknown>> = {};
  for (const [name, change] of Object.entries(patch) as [SectionName, unknown][]) {
    // Unknown names and changes that are not records are skipped silently.
    if (!Object.hasOwn(SECTION_NORMALIZERS, name) || !isRecord(change) || name === 'llm') continue;
    merged[name] = SECTION_NORMALIZERS[name](mergeSection(current, name, change), context);
  }
  const sections = merged as Partial<AppSettings>;
  return { ...sections, ...mergeProviders(current, sections, patch) };
}

function mergeSection(current: AppSettings, name: SectionName, change: Record<string, unknown>): unknown {
  switch (name) {
    case 'shortcuts': {
      const { bindings = {}, ...others } = change;
      return {
        ...current.shortcuts,
        ...others,
        bindings: applyShortcutBindingsPatch(current.shortcuts, bindings, platform),
      };
    }
    case 'features': // a flag of the wrong type must not switch the flag back to its default
      return { ...current.features, ...normalizeFeatureFlags(change) };
    default:
      // The merge is shallow: a nested object in the change replaces the current one whole.
      return Object.assign({}, current[name], change);
  }
}

/** What the models section may say depends on the presets that are installed. */
function mergeProviders(
  current: AppSettings,
  { marketplace }: Partial<AppSettings>,
  patch: AppSettingsPatch,
): Partial<AppSettings> {
  // New presets alone also bring llm into the result, since its current choices must be checked
  // against them.
  const hasNewPresets = patch.marketplace?.installedProviderPresets !== undefined;
  if (!patch.llm && !hasNewPresets) return {};
  const presets = (marketplace ?? current.marketplace).installedProviderPresets;
  const llm = mergeLlmPatch(current.llm, patch.llm ?? {}, presets);
  if (!hasNewPresets) return { llm };
  // The migration pushes identifiers into the list it is given, so it gets a copy and the current
  // settings keep theirs.
  const appliedMigrations = [...current.appliedMigrations];
  return { llm: migratePresetDefaultModels(llm, presets, appliedMigrations), appliedMigrations };
}
