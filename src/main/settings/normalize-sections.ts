/*
 * Holds one function for each settings section that turns an unknown value into a valid section.
 * Loading applies them to what the file holds, and merging a patch applies them to the changed
 * section laid over the current one. The context supplies what a value alone cannot tell: the
 * logger, the application version and the installed presets.
 */
import type { AppSettings } from '../../shared/app-settings.ts';
import { DEFAULT_SETTINGS } from '../../shared/app-settings.ts';
import { normalizeAppearance } from '../../shared/appearance.ts';
import { isRecord } from '../../shared/is-record.ts';
import type { ProviderPresetAddress } from '../../shared/models/provider-preset.ts';
import { normalizeA2ARemote } from '../../shared/settings/a2a-remote.ts';
import { normalizeAlertSettings } from '../../shared/settings/alerts.ts';
import { normalizeChat } from '../../shared/settings/chat.ts';
import {
  layOver,
  normalizeAudit,
  normalizeDocuments,
  normalizeHomeDocs,
  normalizePermissions,
  normalizeWebView,
  normalizeWorkBoard,
} from '../../shared/settings/choices.ts';
import { normalizeFeatureFlags } from '../../shared/settings/features.ts';
import { mergeLlmPatch } from '../../shared/settings/llm.ts';
import { normalizeMarketplace } from '../../shared/settings/marketplace.ts';
import { normalizeRetiredPluginConfigs, sanitizeStoredPluginConfigs } from '../../shared/settings/plugin-configs.ts';
import { normalizeSystem } from '../../shared/settings/system.ts';
import { normalizeDiagnostics, normalizeTelemetry } from '../../shared/settings/telemetry.ts';
import { normalizeUpstreamProxy } from '../../shared/settings/upstream-proxy.ts';
import { shortcutPlatform } from '../../shared/shortcuts.ts';
import { normalizeShortcutSettings } from '../../shared/shortcuts/bindings.ts';
import type { Logger } from '../logging/logger.ts';

// How each section is read, from the file and from whoever sets it.

export interface NormalizeContext {
  readonly log: Pick<Logger, 'info' | 'warn'>;
  readonly appVersion?: string;
  /** What the models section may name; without them it is taken at its word. */
  readonly installedPresets?: readonly ProviderPresetAddress[];
}

/**
 * Derived from AppSettings, so a section added there also needs an entry in the table below before
 * the code type-checks.
 */
export type SectionName = keyof AppSettings;

type Normalizers = { readonly [S in SectionName]: (stored: unknown, context: NormalizeContext) => AppSettings[S] };

/**
 * Shared with the merging of patches, so stored and newly set shortcuts are judged for the same
 * platform.
 */
export const platform = shortcutPlatform(process.platform === 'darwin');

export const SECTION_NORMALIZERS: Normalizers = {
  // The stored section is treated as a patch over the defaults, so a value that is not a record
  // gives the defaults. The presets must come from an already normalized marketplace section.
  llm: (stored, { installedPresets }) =>
    mergeLlmPatch(DEFAULT_SETTINGS.llm, isRecord(stored) ? stored : {}, installedPresets),
  chat: normalizeChat,
  a2aRemote: normalizeA2ARemote,
  webSearch: (stored) => layOver(DEFAULT_SETTINGS.webSearch, stored),
  marketplace: (stored, { log }) => normalizeMarketplace(stored, log.warn),
  // Laid over an empty record, so this section has no defaults to fill in.
  routine: (stored) => layOver({}, stored),
  homeDocs: normalizeHomeDocs,
  permissions: normalizePermissions,
  privacy: (stored) => layOver(DEFAULT_SETTINGS.privacy, stored),
  updates: (stored) => layOver(DEFAULT_SETTINGS.updates, stored),
  telemetry: normalizeTelemetry,
  audit: normalizeAudit,
  upstreamProxy: normalizeUpstreamProxy,
  diagnostics: normalizeDiagnostics,
  appearance: (stored, { log }) =>
    normalizeAppearance(stored, (field) => log.warn('Invalid appearance setting: %s', field)),
  webView: normalizeWebView,
  documents: normalizeDocuments,
  workBoard: normalizeWorkBoard,
  system: (stored, { log }) => normalizeSystem(stored, log.warn),
  shortcuts: (stored, { log }) =>
    normalizeShortcutSettings(stored, DEFAULT_SETTINGS.shortcuts, platform, (dropped) =>
      log.warn(
        'shortcuts.bindings: dropped %d stored rebind(s) this build refuses: %s',
        dropped.length,
        JSON.stringify(dropped),
      ),
    ),
  // Ignores its input: whatever was stored here, the section comes out empty.
  plugins: () => ({}),
  pluginConfigs: sanitizeStoredPluginConfigs,
  alerts: (stored, { log, appVersion }) => normalizeAlertSettings(stored, appVersion, log),
  retiredPluginConfigs: normalizeRetiredPluginConfigs,
  // The defaults are added here and not in normalizeFeatureFlags, because a patch uses that
  // function alone and must not reset flags that it does not mention.
  features: (stored) => ({ ...DEFAULT_SETTINGS.features, ...normalizeFeatureFlags(stored) }),
  // Entries that are not strings are dropped. Loading does not use this result but takes the list
  // from its MigrationRun, which also holds the identifiers added during that load.
  appliedMigrations: (stored) => (Array.isArray(stored) ? stored.filter((id) => typeof id === 'string') : []),
};
