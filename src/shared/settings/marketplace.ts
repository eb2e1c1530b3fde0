/*
 * Brings the stored marketplace section into a shape the rest of the program can use. Stored
 * members are laid over the defaults, and the checked ones are then laid over those, so the order
 * of the spreads matters. Optional update choices that do not hold are removed again afterwards.
 * Bad entries in lists are mostly filtered out, but a provider id list of the wrong type throws.
 */
import { isOfficialPackageLocale } from '../../i18n/locale.ts';
import {
  type MessagingConnection,
  normalizeInstalledMessagingConnections,
} from '../../marketplace/messaging-connection.ts';
import { isPackageSwitchKey, isSourceId } from '../../marketplace/package-names.ts';
import { normalizeInstalledProviderPresets } from '../../marketplace/provider-preset.ts';
import { isRecord } from '../is-record.ts';
import { LlmProviderSettingsError } from '../models/llm-settings.ts';
import type { InstalledProviderPreset } from '../models/provider-preset.ts';
import { isMarketplaceEligibleLLMVendor, type LLMVendor } from '../models/vendors.ts';
import { isFlag, type Warn } from './keep-valid.ts';

export type AutoUpdateChoice = 'on' | 'off';

/**
 * An optional member that is absent means that no choice is stored, which differs from a stored
 * false or 'off'.
 */
export interface MarketplaceSettings {
  installedProviderIds: LLMVendor[];
  installedProviderPresets: InstalledProviderPreset[];
  installedLanguagePacks: string[];
  installedMessagingConnections: MessagingConnection[];
  updateCheckEnabled: boolean;
  offlineCacheEnabled: boolean;
  autoUpdate?: boolean;
  autoUpdateSources?: Record<string, AutoUpdateChoice>;
  /** By `packageSwitchKey`. */
  autoUpdatePackages?: Record<string, AutoUpdateChoice>;
  canaryOptIn?: boolean;
  dismissedAnnouncementIds?: string[];
}

/**
 * The optional members have no default here, so their absence stays visible. The freeze does not
 * reach the arrays, but normalizeMarketplace replaces all four of them in its result.
 */
export const DEFAULT_MARKETPLACE: Readonly<MarketplaceSettings> = Object.freeze({
  installedProviderIds: [],
  installedProviderPresets: [],
  installedLanguagePacks: [],
  installedMessagingConnections: [],
  updateCheckEnabled: true,
  offlineCacheEnabled: true,
});

export function normalizeMarketplace(value: unknown, warn: Warn): MarketplaceSettings {
  const stored = isRecord(value) ? value : {};
  // These three keys are taken out only so that they are missing from kept and are not carried on.
  // Other members without a check below pass through as they were stored.
  const { git: _git, installedThemeBundleIds: _bundles, secretsToDelete: _notes, ...kept } = stored;
  const { autoUpdate, updateCheckEnabled, offlineCacheEnabled, installedLanguagePacks } = stored;
  const section: MarketplaceSettings = {
    ...DEFAULT_MARKETPLACE,
    ...kept,
    installedProviderIds: normalizeInstalledProviderIds(stored.installedProviderIds, warn),
    installedProviderPresets: normalizeInstalledProviderPresets(stored.installedProviderPresets),
    installedMessagingConnections: normalizeInstalledMessagingConnections(stored.installedMessagingConnections),
    installedLanguagePacks: Array.isArray(installedLanguagePacks)
      ? installedLanguagePacks.filter((pack): pack is string => isOfficialPackageLocale(pack))
      : [],
    updateCheckEnabled: isFlag(updateCheckEnabled) ? updateCheckEnabled : DEFAULT_MARKETPLACE.updateCheckEnabled,
    offlineCacheEnabled: isFlag(offlineCacheEnabled) ? offlineCacheEnabled : DEFAULT_MARKETPLACE.offlineCacheEnabled,
  };
  // The raw value came in with kept, so an invalid one must be deleted here.
  if (!isFlag(autoUpdate)) delete section.autoUpdate;
  setOrDrop(section, 'autoUpdateSources', autoUpdateChoices(stored.autoUpdateSources, isSourceId));
  setOrDrop(section, 'autoUpdatePackages', autoUpdateChoices(stored.autoUpdatePackages, isPackageSwitchKey));
  return section;
}

/**
 * Deletes the key when there are no choices, because the unchecked record from kept would
 * otherwise stay in the section.
 */
function setOrDrop<K extends 'autoUpdateSources' | 'autoUpdatePackages'>(
  section: MarketplaceSettings,
  key: K,
  choices: MarketplaceSettings[K],
): void {
  if (choices) section[key] = choices;
  else delete section[key];
}

/**
 * Null or undefined counts as an empty list, while any other value that is no array throws. Ids
 * that are not eligible are dropped with a single warning, however many there are.
 */
function normalizeInstalledProviderIds(stored: unknown, warn: Warn): LLMVendor[] {
  const ids = stored ?? [];
  if (!Array.isArray(ids)) {
    throw new LlmProviderSettingsError(
      'marketplace.installedProviderIds',
      'marketplace.installedProviderIds must be an array',
    );
  }
  const kept = ids.filter((id): id is LLMVendor => isMarketplaceEligibleLLMVendor(id));
  if (kept.length < ids.length) warn('marketplace.installedProviderIds contains invalid provider ids');
  return kept;
}

function autoUpdateChoices(
  stored: unknown,
  isKey: (key: string) => boolean,
): Record<string, AutoUpdateChoice> | undefined {
  if (!isRecord(stored)) return undefined;
  // The key and the choice must both hold. With a valid key, 'on' stays and true is dropped. If
  // nothing is left, the result is undefined, so setOrDrop removes the member instead of keeping
  // an empty record.
  const kept = Object.entries(stored).filter(([key, choice]) => isKey(key) && (choice === 'on' || choice === 'off'));
  return kept.length > 0 ? (Object.fromEntries(kept) as Record<string, AutoUpdateChoice>) : undefined;
}
