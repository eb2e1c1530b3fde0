import { type Appearance, DEFAULT_APPEARANCE } from './appearance.ts';
import type { LlmSettings } from './models/llm-settings.ts';
import { type A2ARemoteSettings, DEFAULT_A2A_REMOTE } from './settings/a2a-remote.ts';
import { type AlertSettings, DEFAULT_ALERTS } from './settings/alerts.ts';
import { type ChatSettings, DEFAULT_CHAT } from './settings/chat.ts';
import {
  type AuditSettings,
  DEFAULT_AUDIT,
  DEFAULT_DOCUMENTS,
  DEFAULT_HOME_DOCS,
  DEFAULT_PERMISSIONS,
  DEFAULT_PRIVACY,
  DEFAULT_UPDATES,
  DEFAULT_WEB_SEARCH,
  DEFAULT_WEB_VIEW,
  DEFAULT_WORK_BOARD,
  type DocumentSettings,
  type HomeDocsSettings,
  type PermissionSettings,
  type PrivacySettings,
  type UpdateSettings,
  type WebSearchSettings,
  type WebViewSettings,
  type WorkBoardSettings,
} from './settings/choices.ts';
import { DEFAULT_FEATURES, type FeatureFlags } from './settings/features.ts';
import { DEFAULT_LLM, type LlmPatch } from './settings/llm.ts';
import { DEFAULT_MARKETPLACE, type MarketplaceSettings } from './settings/marketplace.ts';
import type { PluginConfig, RetiredPluginConfig } from './settings/plugin-configs.ts';
import { DEFAULT_SYSTEM, type SystemSettings } from './settings/system.ts';
import {
  DEFAULT_DIAGNOSTICS,
  DEFAULT_TELEMETRY,
  type DiagnosticsSettings,
  type TelemetrySettings,
} from './settings/telemetry.ts';
import { DEFAULT_UPSTREAM_PROXY_SETTINGS, type UpstreamProxySettings } from './settings/upstream-proxy.ts';
import { DEFAULT_SHORTCUT_SETTINGS, type ShortcutSettings } from './shortcuts.ts';

// The settings as every process reads them, section by section, in the order of the file. Each section has its type, its
// defaults and its checks in a file of its own.
export interface AppSettings {
  llm: LlmSettings;
  chat: ChatSettings;
  a2aRemote: A2ARemoteSettings;
  webSearch: WebSearchSettings;
  marketplace: MarketplaceSettings;
  routine: Record<string, unknown>;
  homeDocs: HomeDocsSettings;
  permissions: PermissionSettings;
  privacy: PrivacySettings;
  updates: UpdateSettings;
  telemetry: TelemetrySettings;
  audit: AuditSettings;
  upstreamProxy: UpstreamProxySettings;
  diagnostics: DiagnosticsSettings;
  appearance: Appearance;
  webView: WebViewSettings;
  documents: DocumentSettings;
  workBoard: WorkBoardSettings;
  system: SystemSettings;
  shortcuts: ShortcutSettings;
  plugins: Record<string, never>;
  pluginConfigs: Record<string, PluginConfig>;
  alerts: AlertSettings;
  retiredPluginConfigs: Record<string, RetiredPluginConfig>;
  features: FeatureFlags;
  /** The changes of old content that ran already and must not run again. */
  appliedMigrations: string[];
}

/** What a window or a service asks to change: a section names only the members that change. */
export type AppSettingsPatch = {
  [Section in Exclude<keyof AppSettings, 'llm' | 'shortcuts'>]?: Partial<AppSettings[Section]>;
} & {
  llm?: LlmPatch;
  /** A binding of null gives the shortcut its own keys back. */
  shortcuts?: Partial<Omit<ShortcutSettings, 'bindings'>> & { bindings?: Readonly<Record<string, string | null>> };
};

export const DEFAULT_SETTINGS: Readonly<AppSettings> = Object.freeze({
  llm: DEFAULT_LLM,
  chat: DEFAULT_CHAT,
  a2aRemote: DEFAULT_A2A_REMOTE,
  webSearch: DEFAULT_WEB_SEARCH,
  marketplace: DEFAULT_MARKETPLACE,
  routine: {},
  homeDocs: DEFAULT_HOME_DOCS,
  permissions: DEFAULT_PERMISSIONS,
  privacy: DEFAULT_PRIVACY,
  updates: DEFAULT_UPDATES,
  telemetry: DEFAULT_TELEMETRY,
  audit: DEFAULT_AUDIT,
  upstreamProxy: DEFAULT_UPSTREAM_PROXY_SETTINGS,
  diagnostics: DEFAULT_DIAGNOSTICS,
  appearance: DEFAULT_APPEARANCE,
  webView: DEFAULT_WEB_VIEW,
  documents: DEFAULT_DOCUMENTS,
  workBoard: DEFAULT_WORK_BOARD,
  system: DEFAULT_SYSTEM,
  shortcuts: DEFAULT_SHORTCUT_SETTINGS,
  plugins: {},
  pluginConfigs: {},
  alerts: DEFAULT_ALERTS,
  retiredPluginConfigs: {},
  features: DEFAULT_FEATURES,
  appliedMigrations: [],
});
