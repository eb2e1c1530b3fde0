// A launcher or a deployment can pin a few settings through the environment. The stored value stays as it is and
// applies again when the variable is gone.
import { hostEnvironment, type Environment } from './host-process.ts';
import { normalizeCorpCaCommonName } from './settings/corp-ca-common-name.ts';
import { normalizeShutdownCleanupTimeoutMs } from './tool-timeout-policy.ts';

export type ForcedValue = boolean | string | number;

/**
 * Undefined means not forced. False is a forced value like any other, so results must be compared
 * with undefined and not tested for truth.
 */
type ForcingRule = (raw: string | undefined) => ForcedValue | undefined;

export interface EnvBackedSetting {
  readonly settingsPath: string;
  readonly envVar: string;
  readonly forcedValue: ForcingRule;
}

/**
 * The comparison is exact: with '1' as the value, ' 1' and 'true' force nothing.
 */
const forcesOnAt =
  (onValue: string): ForcingRule =>
  (raw) =>
    raw === onValue ? true : undefined;

/**
 * For variables that say skip: '1' in QOR_SKIP_CORP_CA forces corpCaEnabled to false, and '0'
 * leaves the stored value in charge instead of forcing true.
 */
const forcesOffAt =
  (offValue: string): ForcingRule =>
  (raw) =>
    raw === offValue ? false : undefined;

/**
 * An empty or blank text becomes undefined through ||, so a variable set to nothing does not
 * override the stored value.
 */
const forcesTextWhenNonEmpty: ForcingRule = (raw) => raw?.trim() || undefined;

const forcesCommonName: ForcingRule = (raw) => normalizeCorpCaCommonName(raw) ?? undefined;

/**
 * Can only switch off. Case is ignored but blanks are not trimmed, so 'FALSE' forces false and '
 * 0' forces nothing.
 */
const forcesUpdateCheckOff: ForcingRule = (raw) =>
  raw !== undefined && ['0', 'false'].includes(raw.toLowerCase()) ? false : undefined;

/**
 * Once the variable is set it always decides: ' Yes ' gives true, while '', 'no' or any other word
 * gives false. Only an absent variable leaves the choice to the stored value.
 */
const decidesOfflineCache: ForcingRule = (raw) =>
  raw === undefined ? undefined : ['1', 'true', 'yes', 'on'].includes(raw.trim().toLowerCase());

/**
 * The text itself is not passed on; any text that isn't blank, such as a file path, gives 'off'.
 */
const pinsCatalogue: ForcingRule = (raw) => (forcesTextWhenNonEmpty(raw) === undefined ? undefined : 'off');

const row = (settingsPath: string, envVar: string, forcedValue: ForcingRule): EnvBackedSetting =>
  Object.freeze({ settingsPath, envVar, forcedValue });

/**
 * Paths must be unique, because settingAt stops at the first row that has the path. A new row is
 * picked up by the lookups and by KNOWN_PATHS without further changes.
 */
export const ENV_BACKED_SETTINGS: readonly EnvBackedSetting[] = Object.freeze([
  row('system.localApiServer', 'QOR_LOCAL_API', forcesOnAt('1')),
  row('features.a2aLoopbackServer', 'QOR_A2A', forcesOnAt('1')),
  row('features.a2aRemoteRouting', 'QOR_A2A_REMOTE', forcesOnAt('1')),
  row('features.a2aRemoteReceiver', 'QOR_A2A_REMOTE_RECEIVER', forcesOnAt('1')),
  row('features.osToolSandbox', 'QOR_SANDBOX_ENABLED', forcesOnAt('1')),
  row('features.pluginWorkerConfinement', 'QOR_PLUGIN_WORKER_CONFINEMENT', forcesOnAt('1')),
  row('system.hardwareAcceleration', 'QOR_KEEP_GPU', forcesOnAt('1')),
  row('marketplace.updateCheckEnabled', 'QOR_MARKETPLACE_UPDATE_CHECK', forcesUpdateCheckOff),
  row('system.corpCaEnabled', 'QOR_SKIP_CORP_CA', forcesOffAt('1')),
  row('system.corpCaDebugLog', 'QOR_CORP_CA_DEBUG', forcesOnAt('1')),
  row('system.corpCaCommonName', 'QOR_CORP_CA_CN', forcesCommonName),
  row('telemetry.sentryDsn', 'QOR_SENTRY_DSN', forcesTextWhenNonEmpty),
  row('llm.pricingOverrides', 'QOR_PRICING_OVERRIDE', forcesTextWhenNonEmpty),
  row('system.shutdownCleanupTimeoutMs', 'QOR_SHUTDOWN_CLEANUP_TIMEOUT_MS', normalizeShutdownCleanupTimeoutMs),
  row('marketplace.offlineCacheEnabled', 'QOR_MARKETPLACE_USE_CACHE', decidesOfflineCache),
  row('llm.modelCatalogRefresh', 'QOR_MODEL_CATALOG', pinsCatalogue),
]);

export const KNOWN_PATHS: ReadonlySet<string> = new Set(ENV_BACKED_SETTINGS.map((setting) => setting.settingsPath));

/**
 * Paths come in table order. The environment is read anew on each call unless the caller hands one
 * in.
 */
export function envForcedSettingsPaths(environment: Environment = hostEnvironment()): readonly string[] {
  return ENV_BACKED_SETTINGS.filter((setting) => forcedBy(setting, environment) !== undefined).map(
    (setting) => setting.settingsPath,
  );
}

/**
 * An unknown path and a known one that isn't forced both give undefined, so the result can't tell
 * them apart.
 */
export function envForcedValueForSettingsPath(
  settingsPath: string,
  environment: Environment = hostEnvironment(),
): ForcedValue | undefined {
  const setting = settingAt(settingsPath);
  return setting && forcedBy(setting, environment);
}

/**
 * A value forced to another type reads as not forced: asking here for llm.modelCatalogRefresh
 * gives undefined even while it is pinned to 'off'. An omitted environment is handed on as
 * undefined, which makes the inner default apply.
 */
export function envForcedBooleanForSettingsPath(settingsPath: string, environment?: Environment): boolean | undefined {
  const value = envForcedValueForSettingsPath(settingsPath, environment);
  return typeof value === 'boolean' ? value : undefined;
}

export function envForcedStringForSettingsPath(settingsPath: string, environment?: Environment): string | undefined {
  const value = envForcedValueForSettingsPath(settingsPath, environment);
  return typeof value === 'string' ? value : undefined;
}

export function envForcedNumberForSettingsPath(settingsPath: string, environment?: Environment): number | undefined {
  const value = envForcedValueForSettingsPath(settingsPath, environment);
  return typeof value === 'number' ? value : undefined;
}

export function resolveEnvBackedBoolean(
  settingsPath: string,
  settingValue: boolean | null | undefined,
  environment?: Environment,
  fallback = true,
): boolean {
  // With ?? a forced or stored false stands; || would skip it and end at the fallback, which is
  // true by default.
  return envForcedBooleanForSettingsPath(settingsPath, environment) ?? settingValue ?? fallback;
}

/**
 * The type parameter follows the fallback: with a number given the result is a number, without one
 * it may be undefined. A forced or stored 0 is kept.
 */
export function resolveEnvBackedNumber<F extends number | undefined = undefined>(
  settingsPath: string,
  settingValue: number | null | undefined,
  environment?: Environment,
  fallback?: F,
): number | F {
  return envForcedNumberForSettingsPath(settingsPath, environment) ?? settingValue ?? (fallback as F);
}

export function envVarForSettingsPath(settingsPath: string): string | null {
  return settingAt(settingsPath)?.envVar ?? null;
}

/** Checks the list that a window was sent; null when it is none. */
export function parseEnvForcedSettingsPaths(value: unknown): readonly string[] | null {
  if (!Array.isArray(value)) return null;
  // Paths that this side doesn't know are left out silently; order and repeated entries stay as
  // sent.
  return Object.freeze(value.filter((path): path is string => typeof path === 'string' && KNOWN_PATHS.has(path)));
}

function settingAt(settingsPath: string): EnvBackedSetting | undefined {
  return ENV_BACKED_SETTINGS.find((setting) => setting.settingsPath === settingsPath);
}

/**
 * An unset variable reaches the rule as undefined, so every rule has to accept that.
 */
function forcedBy(setting: EnvBackedSetting, environment: Environment): ForcedValue | undefined {
  return setting.forcedValue(environment[setting.envVar]);
}
