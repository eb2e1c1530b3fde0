import { isRecord } from '../../shared/is-record.ts';
import type { LlmSettings } from '../../shared/models/llm-settings.ts';
import type { InstalledProviderPreset, ProviderPresetAddress } from '../../shared/models/provider-preset.ts';
import { DEFAULT_OUTPUT_TOKEN_LIMIT } from '../../shared/models/token-limits.ts';
import { isRetiredLLMVendor } from '../../shared/models/vendors.ts';
import type { FeatureFlags } from '../../shared/settings/features.ts';
import type { SettingsDocument } from './settings-file.ts';

// The settings file outlives many versions. Rewrites that change nothing the second time run at every load; the others
// leave their identifier behind and run once. An identifier that was released keeps its name for ever.

const SECTIONS_CHECKED = 'settings-sections-checked';
const MODEL_LISTS_ASKED_AGAIN = 'llm-model-lists-asked-again';
const EARLIER_USERS_ONBOARDED = 'features-earlier-users-onboarded';
const PRESET_DEFAULT_MODEL_PREFIX = 'llm-preset-default-model:';

/** A new installation has nothing old: it starts with all of them marked. */
export const FIXED_MIGRATIONS: readonly string[] = [SECTIONS_CHECKED, MODEL_LISTS_ASKED_AGAIN, EARLIER_USERS_ONBOARDED];

const RETIRED_BASE_URLS: ReadonlyMap<string, ReadonlyMap<string, string>> = new Map([
  ['huggingface', new Map([['https://api-inference.huggingface.co/v1', 'https://router.huggingface.co/v1']])],
  [
    'nebius',
    new Map([
      ['https://api.studio.nebius.ai/v1', 'https://api.tokenfactory.nebius.com/v1'],
      ['https://api.studio.nebius.com/v1', 'https://api.tokenfactory.nebius.com/v1'],
    ]),
  ],
]);

/** Counts the changes that ask for the file to be written again. */
export class MigrationRun {
  readonly applied: string[];
  hasChanged = false;

  constructor(applied: unknown) {
    this.applied = Array.isArray(applied) ? applied.filter((id): id is string => typeof id === 'string') : [];
  }

  noteIf(changed: boolean): void {
    this.hasChanged ||= changed;
  }

  /** True for the first load that asks. */
  isDue(id: string): boolean {
    if (this.applied.includes(id)) return false;
    this.applied.push(id);
    this.hasChanged = true;
    return true;
  }
}

/** What can be put right before any section is read. */
export function migrateStoredDocument(document: SettingsDocument, run: MigrationRun): SettingsDocument {
  const system = isRecord(document.system) ? document.system : {};
  run.noteIf(['sidePanelSplitFilePercent', 'sidebarActiveTab'].some((key) => Object.hasOwn(system, key)));
  run.isDue(SECTIONS_CHECKED); // from here on, what no check knows is gone from the file
  const { llm } = document;
  if (!isRecord(llm) || !isRecord(llm.vendors)) return document;
  const vendors = remapVendorBaseUrls(dropStoredDefaultOutputTokenLimits(llm.vendors));
  run.noteIf(vendors !== llm.vendors);
  const custom = vendors['openai-compatible'];
  run.noteIf(isRecord(custom) && !Object.hasOwn(custom, 'wire'));
  return { ...document, llm: { ...llm, vendors } };
}

type Blocks = Record<string, unknown>;

/** Once every block was stored with the limit of its time, which then looked like a wish of the user. */
export function dropStoredDefaultOutputTokenLimits(vendors: Blocks): Blocks {
  return mapBlocks(vendors, (_vendor, block) => {
    if (block.outputTokenLimit !== DEFAULT_OUTPUT_TOKEN_LIMIT || block.outputTokenLimitSetByUser === true) return block;
    const { outputTokenLimit: _limit, ...kept } = block;
    return kept;
  });
}

export function remapVendorBaseUrls(vendors: Blocks): Blocks {
  return mapBlocks(vendors, (vendor, block) => {
    const successor = RETIRED_BASE_URLS.get(vendor)?.get(block.baseUrl as string);
    return successor === undefined ? block : { ...block, baseUrl: successor };
  });
}

/** The very same record when no block changed. */
function mapBlocks(vendors: Blocks, change: (vendor: string, block: Blocks) => Blocks): Blocks {
  const entries = Object.entries(vendors).map(([vendor, block]) => {
    return [vendor, isRecord(block) ? change(vendor, block) : block] as const;
  });
  return entries.some(([vendor, block]) => block !== vendors[vendor]) ? Object.fromEntries(entries) : vendors;
}

/** Lists of older releases say less of each model; without them the endpoints are asked again. */
export function migrateLlmOnce(llm: LlmSettings, run: MigrationRun): LlmSettings {
  return run.isDue(MODEL_LISTS_ASKED_AGAIN) ? { ...llm, modelListCache: {} } : llm;
}

/** Chat waits for a choice of the user while the stored provider is one that is no longer served. */
export function keepRetiredProvider(llm: LlmSettings, stored: unknown, run: MigrationRun): LlmSettings {
  if (!isRecord(stored)) return llm;
  run.noteIf(isRetiredLLMVendor(stored.provider));
  const retired = [stored.provider, stored.retiredProvider].find(isRetiredLLMVendor) as string | undefined;
  return retired === undefined ? llm : { ...llm, retiredProvider: retired };
}

/** Who has used the application before needs no introduction to it. */
export function migrateFeaturesOnce(flags: FeatureFlags, run: MigrationRun): FeatureFlags {
  const isDue = run.isDue(EARLIER_USERS_ONBOARDED);
  return isDue && flags.onboardingCompleted === undefined ? { ...flags, onboardingCompleted: true } : flags;
}

/**
 * A preset's default model was once stored as if the user had chosen it, and then outlived the preset's next default. An
 * empty choice follows the preset. Asked once for each preset, so a later choice of that same model stays.
 */
export function migratePresetDefaultModels(
  llm: LlmSettings,
  installedPresets: readonly (ProviderPresetAddress & Pick<Partial<InstalledProviderPreset>, 'defaultModel'>)[],
  appliedMigrations: string[],
  storedChoices?: unknown,
): LlmSettings {
  const custom = llm.vendors['openai-compatible'];
  const choices = custom?.presetModels ?? {};
  const table = isRecord(storedChoices) ? storedChoices : choices;
  const following: Record<string, string> = {};
  for (const { providerId, defaultModel } of installedPresets) {
    const id = PRESET_DEFAULT_MODEL_PREFIX + providerId;
    if (!defaultModel?.trim() || appliedMigrations.includes(id)) continue;
    const choice = Object.hasOwn(table, providerId) ? table[providerId] : choices[providerId];
    if (choice === defaultModel) following[providerId] = '';
    appliedMigrations.push(id);
  }
  if (!custom || Object.keys(following).length === 0) return llm;
  return {
    ...llm,
    vendors: { ...llm.vendors, 'openai-compatible': { ...custom, presetModels: { ...choices, ...following } } },
  };
}
