import { isRecord } from './is-record.ts';
import { isPositiveSafeInteger } from './safe-integer.ts';

// Programs that answer chat on the user's own plan instead of an API key. What windows, settings and the
// model calls all need to know about them: which one is chosen, and what a round of it used.
export const MAX_SUBSCRIPTION_RUNTIME_MODEL_ID_LENGTH = 200;
export const SUBSCRIPTION_RUNTIME_IDS = ['codex', 'kimi-code', 'grok-build', 'claude-code', 'chatgpt-plan'] as const;
export type SubscriptionRuntimeId = (typeof SUBSCRIPTION_RUNTIME_IDS)[number];

export interface SubscriptionRuntimeSelection {
  readonly kind: 'subscription';
  readonly provider: SubscriptionRuntimeId;
  readonly model?: string;
}

/** The tokens of one round that no API bill will show. */
export interface TurnUsageRecord {
  provider: SubscriptionRuntimeId;
  model: string;
  source: 'provider-reported' | 'local-estimate';
  billable: false;
  inputTokens: number;
  outputTokens: number;
  totalTokens: number;
  cacheReadTokens?: number;
  cacheWriteTokens?: number;
  reasoningOutputTokens?: number;
  contextWindow?: number;
}

export const isSubscriptionRuntimeId = (value: unknown): value is SubscriptionRuntimeId =>
  SUBSCRIPTION_RUNTIME_IDS.some((id) => id === value);

/** Tells that a status is old. Whoever shows it asks for the new one. */
export interface SubscriptionRuntimeStatusUpdatedEvent {
  provider: SubscriptionRuntimeId;
  revision: number;
}

export const isSubscriptionRuntimeStatusUpdatedEvent = (
  value: unknown,
): value is SubscriptionRuntimeStatusUpdatedEvent =>
  isRecord(value) &&
  Object.keys(value).length === 2 &&
  isSubscriptionRuntimeId(value.provider) &&
  isPositiveSafeInteger(value.revision);

/** Only this runtime lets one request choose another model than the settings do. */
export const subscriptionAcceptsModelOverride = (selection: SubscriptionRuntimeSelection): boolean =>
  selection.provider === 'codex';

const REQUIRED_COUNTS = ['inputTokens', 'outputTokens', 'totalTokens'] as const;
const OPTIONAL_COUNTS = ['cacheReadTokens', 'cacheWriteTokens', 'reasoningOutputTokens'] as const;

export const SUBSCRIPTION_USAGE_TELEMETRY_KEYS: ReadonlySet<string> = new Set([
  'provider',
  'model',
  'source',
  'billable',
  ...REQUIRED_COUNTS,
  ...OPTIONAL_COUNTS,
  'contextWindow',
]);

export type SubscriptionUsageTelemetry = TurnUsageRecord;

/** A fresh record when every field holds, nothing for anything else. */
export function normalizeSubscriptionUsageTelemetry(value: unknown): TurnUsageRecord | undefined {
  try {
    return isRecord(value) ? usageRecord({ ...value }) : undefined;
  } catch {
    return undefined; // a value that cannot be read
  }
}

function usageRecord(value: Record<string, unknown>): TurnUsageRecord | undefined {
  if (Object.keys(value).some((key) => !SUBSCRIPTION_USAGE_TELEMETRY_KEYS.has(key))) return undefined;
  const { provider, model, source, billable, contextWindow } = value;
  const isCount = (count: unknown) => Number.isSafeInteger(count) && (count as number) >= 0;
  const holds =
    isSubscriptionRuntimeId(provider) &&
    typeof model === 'string' &&
    model.length >= 1 &&
    model.length <= MAX_SUBSCRIPTION_RUNTIME_MODEL_ID_LENGTH &&
    (source === 'provider-reported' || source === 'local-estimate') &&
    billable === false &&
    REQUIRED_COUNTS.every((key) => isCount(value[key])) &&
    OPTIONAL_COUNTS.every((key) => value[key] === undefined || isCount(value[key])) &&
    (contextWindow === undefined || (isCount(contextWindow) && contextWindow !== 0));
  if (!holds) return undefined;
  const ordered = [...SUBSCRIPTION_USAGE_TELEMETRY_KEYS].filter((key) => value[key] !== undefined);
  return Object.fromEntries(ordered.map((key) => [key, value[key]])) as unknown as TurnUsageRecord;
}
