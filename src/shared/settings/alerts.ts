/*
 * Reads the stored alert choices into a form the host can rely on. Each entry passes three gates
 * in turn: its key must be well formed, its choice is taken whole or replaced by one that is off
 * and unseen, and it is dropped once its plugin has been gone for long enough. Refusals and
 * removals are told to the log that the caller hands in, and nothing is thrown for malformed data.
 */
import { isRecord } from '../is-record.ts';
import { isPluginId } from '../plugin-id.ts';
import { isSemver, isTwoMinorReleasesBehind } from '../semver.ts';
import { isFlag, oneOf, type Warn } from './keep-valid.ts';

// What the user chose for each kind of alert. Choices outlive their plugin for a while, so that a plugin that comes back
// finds them.

/** From least to most intrusive. */
const ALERT_VISIBILITIES = ['silent', 'summary-only', 'user-visible'] as const;
export type AlertVisibility = (typeof ALERT_VISIBILITIES)[number];
export const isAlertVisibility = oneOf(ALERT_VISIBILITIES);

export const HOST_ALERT_KIND_PREFIX = '@host';

export interface AlertKindSettings {
  enabled: boolean;
  osNotification: boolean;
  visibility: AlertVisibility;
  seenByUser: boolean;
  repaired?: true;
  escalated?: true;
  /** The application's version when the kind's plugin was removed. */
  absentSinceAppVersion?: string;
}

export interface AlertSettings {
  osNotificationsEnabled: boolean;
  /** By plugin id, a colon and the kind's id. */
  kinds: Record<string, AlertKindSettings>;
}

/**
 * Frozen only at the top, so kinds is still a shared object that can be changed. The normaliser
 * therefore gives out a new one.
 */
export const DEFAULT_ALERTS: Readonly<AlertSettings> = Object.freeze({ osNotificationsEnabled: true, kinds: {} });

export const OFF_AND_UNSEEN_ALERT_ENTRY: Readonly<AlertKindSettings> = Object.freeze({
  enabled: false,
  osNotification: false,
  visibility: 'silent',
  seenByUser: false,
});

/** "--" separates plugin and kind in the names of alert cards. */
const isAlertKindId = (value: unknown): value is string =>
  typeof value === 'string' && /^[a-z][a-z0-9-]{0,30}[a-z0-9]$/.test(value) && !value.includes('--');

/**
 * Exactly one colon is allowed: "a:b:c" leaves "c" in rest and fails. Without a colon, kind is
 * undefined and fails its own check.
 */
export function isAlertKindKey(value: unknown): value is string {
  if (typeof value !== 'string') return false;
  const [owner, kind, ...rest] = value.split(':');
  return rest.length === 0 && (owner === HOST_ALERT_KIND_PREFIX || isPluginId(owner)) && isAlertKindId(kind);
}

export const isHostAlertKindKey = (value: unknown): value is string =>
  isAlertKindKey(value) && value.startsWith(`${HOST_ALERT_KIND_PREFIX}:`);

export function normalizeAlertSettings(
  stored: unknown,
  appVersion: string | undefined,
  log: { info: Warn; warn: Warn },
): AlertSettings {
  if (!isRecord(stored)) return { ...DEFAULT_ALERTS, kinds: {} };
  const kinds = new Map<string, AlertKindSettings>();
  for (const [key, value] of Object.entries(isRecord(stored.kinds) ? stored.kinds : {})) {
    if (!isAlertKindKey(key)) {
      log.warn('dropping alert kind entry with an invalid key: %s', key);
      continue;
    }
    const entry = normalizeAlertKindEntry(key, value, log.warn);
    const removedAt = entry.absentSinceAppVersion;
    // An entry goes only when the current version is known, the removal was recorded and the entry
    // has no repaired mark. Without appVersion no entry is dropped for its age.
    if (appVersion && removedAt && !entry.repaired && isTwoMinorReleasesBehind(removedAt, appVersion)) {
      log.info('dropping alert kind entry %s: its plugin was removed at %s', key, removedAt);
      continue;
    }
    kinds.set(key, entry);
  }
  const { osNotificationsEnabled } = stored;
  return {
    osNotificationsEnabled: isFlag(osNotificationsEnabled)
      ? osNotificationsEnabled
      : DEFAULT_ALERTS.osNotificationsEnabled,
    kinds: Object.fromEntries(kinds),
  };
}

/**
 * The version of the removal is read apart from the choice. A malformed entry thus keeps it and
 * can still age out, while its marks are lost with the choice.
 */
function normalizeAlertKindEntry(key: string, value: unknown, warn: Warn): AlertKindSettings {
  const stored = isRecord(value) ? value : {};
  const choice = parseChoice(stored);
  if (!choice) warn('alert kind entry %s is malformed, storing it off and unseen', key);
  const { absentSinceAppVersion } = stored;
  return {
    ...(choice ?? OFF_AND_UNSEEN_ALERT_ENTRY),
    ...(typeof absentSinceAppVersion === 'string' && isSemver(absentSinceAppVersion) && { absentSinceAppVersion }),
  };
}

/**
 * One bad member makes the whole choice undefined, so valid members are not mixed with fallbacks.
 */
function parseChoice(stored: Record<string, unknown>): AlertKindSettings | undefined {
  const { enabled, osNotification, visibility, seenByUser, repaired, escalated } = stored;
  if (!isFlag(enabled) || !isFlag(osNotification) || !isFlag(seenByUser) || !isAlertVisibility(visibility)) {
    return undefined;
  }
  // A mark is either absent or true. A stored false makes the entry malformed.
  if (![repaired, escalated].every((mark) => mark === undefined || mark === true)) return undefined;
  return {
    enabled,
    osNotification,
    visibility,
    seenByUser,
    ...(repaired === true && { repaired }),
    ...(escalated === true && { escalated }),
  };
}
