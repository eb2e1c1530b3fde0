/*
 * Checks the stored configurations of plugins and makes independent copies of them. Both exported
 * record normalizers go through keepEntries, which drops a bad entry and keeps its neighbours.
 * Within one entry the rule is the opposite: a single bad part refuses the whole of it. Copying
 * goes through copyJsonCompatibleValue, which throws with a path; the normalizers turn that error
 * into undefined.
 */
import { isSourceId } from '../../marketplace/package-names.ts';
import { canonicalJsonEqual } from '../canonical-json.ts';
import { isRecord } from '../is-record.ts';
import { isPluginId } from '../plugin-id.ts';
import { isSemver } from '../semver.ts';
import { isHostAlertKindKey } from './alerts.ts';
import { isFlag } from './keep-valid.ts';

// What plugins were configured with: by those that are installed, and by retired ones whose successors may still take
// their configuration over.

export type PluginConfig = Record<string, unknown>;

/** How a value of the retired configuration switches an alert kind of the host. */
export interface SuccessorGate {
  /**
   * At most 256 characters, and not trimmed, like masterKey.
   */
  key: string;
  /** What it means when the value is among `values`. */
  listed: 'enabled' | 'disabled';
  /**
   * Holds at least one text, and none of them is empty.
   */
  values: string[];
  /** A key that switched the whole plugin. */
  masterKey?: string;
}

export interface RetiredConfigSuccessors {
  plugins: { pluginId: string; anySource?: true }[];
  hostKinds: { kind: string; enabled: SuccessorGate; osNotification?: SuccessorGate }[];
}

export interface RetiredPluginConfig {
  /**
   * May be any JSON value, null included, but not undefined.
   */
  config: unknown;
  enabled: boolean;
  sourceId: string | null;
  retiredAtAppVersion: string;
  successors: RetiredConfigSuccessors;
  /**
   * Plugin ids; the list may be empty.
   */
  consumedBy: string[];
}

/**
 * One value that JSON cannot hold, such as NaN deep inside, drops the configuration of that plugin
 * but not those of the others.
 */
export function sanitizeStoredPluginConfigs(stored: unknown): Record<string, PluginConfig> {
  return keepEntries(stored, (value) => {
    if (!isRecord(value)) return undefined;
    return copyOrNothing(value) as PluginConfig | undefined;
  });
}

export function normalizeRetiredPluginConfigs(stored: unknown): Record<string, RetiredPluginConfig> {
  return keepEntries(stored, normalizeRetiredPluginConfigRecord);
}

/**
 * The parser returns undefined to drop an entry. Entries under a key that is no plugin id are
 * dropped without being parsed.
 */
function keepEntries<T>(stored: unknown, parse: (value: unknown) => T | undefined): Record<string, T> {
  if (!isRecord(stored)) return {};
  return Object.fromEntries(
    Object.entries(stored).flatMap(([pluginId, value]) => {
      const parsed = isPluginId(pluginId) ? parse(value) : undefined;
      return parsed === undefined ? [] : [[pluginId, parsed] as const];
    }),
  );
}

export function normalizeRetiredPluginConfigRecord(value: unknown): RetiredPluginConfig | undefined {
  if (!isRecord(value)) return undefined;
  const { enabled, sourceId, retiredAtAppVersion, consumedBy } = value;
  const successors = normalizeRetiredConfigSuccessors(value.successors);
  if (!isFlag(enabled) || !(sourceId === null || isSourceId(sourceId)) || !successors) return undefined;
  if (typeof retiredAtAppVersion !== 'string' || !isSemver(retiredAtAppVersion)) return undefined;
  if (!Array.isArray(consumedBy) || !consumedBy.every(isPluginId)) return undefined;
  const config = copyOrNothing(value.config);
  // A missing config and one that cannot be copied both end as undefined. The comparison refuses a
  // copy that does not equal what was stored, so a retired configuration is never kept in an
  // altered form.
  if (config === undefined || !canonicalJsonEqual(config, value.config)) return undefined;
  return { config, enabled, sourceId, retiredAtAppVersion, successors, consumedBy: [...consumedBy] };
}

function normalizeRetiredConfigSuccessors(value: unknown): RetiredConfigSuccessors | undefined {
  if (!isRecord(value) || !Array.isArray(value.plugins) || !Array.isArray(value.hostKinds)) return undefined;
  const plugins = value.plugins.map(parseSuccessorPlugin);
  const hostKinds = value.hostKinds.map(parseSuccessorKind);
  // One malformed successor refuses them all, since a shortened list would look complete. Two
  // empty lists are accepted.
  const isWhole = [...plugins, ...hostKinds].every((member) => member !== undefined);
  return isWhole ? ({ plugins, hostKinds } as RetiredConfigSuccessors) : undefined;
}

function parseSuccessorPlugin(value: unknown) {
  if (!isRecord(value) || !isPluginId(value.pluginId)) return undefined;
  const { pluginId, anySource } = value;
  // anySource is either absent or true. A stored false refuses the plugin, and with it the whole
  // record.
  if (anySource === undefined) return { pluginId };
  return anySource === true ? { pluginId, anySource } : undefined;
}

function parseSuccessorKind(value: unknown) {
  if (!isRecord(value) || !isHostAlertKindKey(value.kind)) return undefined;
  const enabled = normalizeSuccessorGate(value.enabled);
  const osNotification = normalizeSuccessorGate(value.osNotification);
  // osNotification may be absent, but if it is given it must hold; null is refused as well.
  if (!enabled || (value.osNotification !== undefined && !osNotification)) return undefined;
  return { kind: value.kind, enabled, ...(osNotification && { osNotification }) };
}

const isFilledText = (value: unknown): value is string => typeof value === 'string' && value !== '';
const isConfigKey = (value: unknown): value is string => isFilledText(value) && value.length <= 256;

function normalizeSuccessorGate(value: unknown): SuccessorGate | undefined {
  if (!isRecord(value) || !isConfigKey(value.key)) return undefined;
  const { key, listed, values, masterKey } = value;
  if (listed !== 'enabled' && listed !== 'disabled') return undefined;
  if (!Array.isArray(values) || values.length === 0 || !values.every(isFilledText)) return undefined;
  if (masterKey !== undefined && !isConfigKey(masterKey)) return undefined;
  return { key, listed, values: [...values], ...(masterKey !== undefined && { masterKey }) };
}

/**
 * Undefined can stand for failure because a successful copy is never undefined.
 */
function copyOrNothing(value: unknown): unknown {
  try {
    return copyJsonCompatibleValue(value, 'config');
  } catch {
    return undefined;
  }
}

/** A copy that JSON can hold; the error names the place that it cannot. */
export function copyJsonCompatibleValue(value: unknown, path: string): unknown {
  if (value === null || typeof value === 'string' || typeof value === 'boolean') return value;
  if (typeof value === 'number') {
    if (Number.isFinite(value)) return value;
    throw new TypeError(`${path} must be a finite number.`);
  }
  if (Array.isArray(value)) return value.map((item, index) => copyJsonCompatibleValue(item, `${path}[${index}]`));
  if (!isPlainObject(value)) {
    throw new TypeError(`${path} must be a JSON-compatible primitive, array, or plain object.`);
  }
  return Object.fromEntries(
    Object.entries(value).map(([key, member]) => [key, copyJsonCompatibleValue(member, `${path}.${key}`)]),
  );
}

function isPlainObject(value: unknown): value is Record<string, unknown> {
  if (!isRecord(value)) return false;
  // Accepts objects without a prototype and those whose prototype is the end of the chain. A Date
  // or an instance of a class has a longer chain and is refused. Comparing with Object.prototype
  // itself would refuse plain objects from another realm.
  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === null || Object.getPrototypeOf(prototype) === null;
}
