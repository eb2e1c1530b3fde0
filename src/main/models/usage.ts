/*
 * Accounts for the tokens of rounds on a user's plan and for those of a whole routine run. The
 * recorder makes one record of each such round, from the runtime's report if it fits and from an
 * estimate otherwise, and tracked reports from Codex also update the conversation's context state
 * in place. For routines, an async context gathers the sources that are registered while the run
 * goes on, and the probe reads them once it has ended.
 */
import { AsyncLocalStorage } from 'node:async_hooks';
import type { ChatToolCall, ThinkingBlock } from '../../shared/chat-message.ts';
import { estimateTokens } from '../../shared/models/token-estimate.ts';
import { SUBSCRIPTION_TOKEN_COUNTS, type SubscriptionTokenTotals } from '../../shared/models/usage-summary.ts';
import {
  normalizeSubscriptionUsageTelemetry,
  type SubscriptionRuntimeSelection,
  type TurnUsageRecord,
} from '../../shared/subscription-runtimes.ts';
import type { TokenUsage } from '../../shared/turn-summary.ts';
import { serializeMessageForEstimation } from '../conversation/history/token-estimate.ts';
import type { RequestInputProjection } from './provider.ts';

// A round on the user's own plan costs nothing by the token, yet its tokens count: for the summary under an answer, for
// the room that is left in the context, and for what a routine took.
export interface RoundResult {
  text: string;
  thought?: string;
  thinkingBlocks: ThinkingBlock[];
  toolCalls: ChatToolCall[];
  /**
   * Unchecked, as it arrived; the recorder normalizes it before use.
   */
  subscriptionUsage?: unknown;
}

export interface RoundUsageRecorder {
  record(
    selection: SubscriptionRuntimeSelection | undefined,
    round: RoundResult,
    inputTokens: number,
  ): TurnUsageRecord | undefined;
  values(): TurnUsageRecord[];
}

export function createRoundUsageRecorder(): RoundUsageRecorder {
  const records: TurnUsageRecord[] = [];
  return {
    record(selection, round, inputTokens) {
      if (!selection) return undefined;
      const reported = normalizeSubscriptionUsageTelemetry(round.subscriptionUsage);
      // A missing or malformed report has no provider and so fails this test too. Only then is
      // inputTokens used.
      const record =
        reported?.provider === selection.provider ? reported : localEstimate(selection, round, inputTokens);
      records.push(record);
      return record;
    },
    // A copy of the list, so a caller that changes it does not change what was recorded.
    values: () => [...records],
  };
}

function localEstimate(
  { provider, model = 'default' }: SubscriptionRuntimeSelection,
  { text, thought, thinkingBlocks, toolCalls }: RoundResult,
  inputTokens: number,
): TurnUsageRecord {
  // Thoughts and tool calls are part of the estimate as well as the text, since all of them are
  // output of the model.
  const outputTokens = estimateTokens(
    serializeMessageForEstimation({ role: 'assistant', content: text, thought, thinkingBlocks, toolCalls }),
  );
  const totalTokens = inputTokens + outputTokens;
  return { provider, model, source: 'local-estimate', billable: false, inputTokens, outputTokens, totalTokens };
}

/** What a conversation knows of the room that its last request took. */
export interface ContextUsageState {
  lastRoundInputProjection: RequestInputProjection | null;
  lastRoundProviderInputTokens: number;
  lastContextInputTokens: number;
  /**
   * Set together with lastContextInputTokens by recordRoundUsage, so the two speak of the same
   * request.
   */
  lastContextInputProjectionTokens: number;
  lastReportedSubscriptionContextWindow: { provider: 'codex'; model: string; contextWindow: number } | null;
}

export function recordRoundUsage(
  state: ContextUsageState,
  recorder: RoundUsageRecorder,
  selection: SubscriptionRuntimeSelection | undefined,
  round: RoundResult,
  trackContext: boolean,
): TurnUsageRecord | undefined {
  // The projection has to be in the state before the round is recorded. Without one, a local
  // estimate counts 0 input tokens.
  const projected = state.lastRoundInputProjection?.totalTokens ?? 0;
  const record = recorder.record(selection, round, projected);
  // An estimate, or a record from another runtime, is returned without touching the state.
  if (!trackContext || record?.provider !== 'codex' || record.source !== 'provider-reported') return record;
  state.lastRoundProviderInputTokens = record.inputTokens;
  state.lastContextInputTokens = record.inputTokens;
  state.lastContextInputProjectionTokens = projected;
  const { model, contextWindow } = record;
  // A report without a window keeps the last one known.
  if (contextWindow) state.lastReportedSubscriptionContextWindow = { provider: 'codex', model, contextWindow };
  return record;
}

export function sumSubscriptionUsage(records: readonly TurnUsageRecord[]): SubscriptionTokenTotals {
  // Counts that a record may lack, such as reasoning tokens, add 0, and an empty list gives zeros
  // throughout.
  const sum = (count: keyof SubscriptionTokenTotals) =>
    records.reduce((total, record) => total + (record[count] ?? 0), 0);
  return Object.fromEntries(SUBSCRIPTION_TOKEN_COUNTS.map((count) => [count, sum(count)])) as SubscriptionTokenTotals;
}

/**
 * A function and not a value, because it is called when the metrics are read and can then tell
 * what was used up to that time.
 */
export type RunUsageSource = () => { usage?: TokenUsage; subscriptionUsage?: readonly TurnUsageRecord[] };

export interface RoutineRunMetrics {
  startedAt: string;
  durationMs: number;
  tokens?: { input: number; output: number; total: number };
}

export interface RoutineRunProbe<T> {
  result: Promise<T>;
  sessionId(): string | undefined;
  metrics(): RoutineRunMetrics;
}

interface RunContext {
  sources: Set<RunUsageSource>;
  sessionId?: string;
}

/**
 * Follows each run through its awaits, so runs that overlap do not mix their sources. Outside a
 * run there is no store, and the two functions below do nothing.
 */
const runs = new AsyncLocalStorage<RunContext>();

/** Called by a conversation, which need not know whether a routine started it. */
export function registerRunUsageSource(source: RunUsageSource): void {
  runs.getStore()?.sources.add(source);
}

export function reportRunSessionId(sessionId: string): void {
  const run = runs.getStore();
  // The first id stays; a later conversation in the same run does not replace it.
  if (run) run.sessionId ??= sessionId;
}

export function measureRoutineRun<T>(run: () => Promise<T>): RoutineRunProbe<T> {
  const context: RunContext = { sources: new Set() };
  const startedAt = new Date().toISOString();
  // A steady clock for the duration, as the wall clock behind startedAt may be set back while the
  // run goes on.
  const start = performance.now();
  // Undefined means that the run is still going, and metrics depends on that.
  let durationMs: number | undefined;
  // Starts the run at once. The async wrapper turns a synchronous throw into a rejection, and
  // finally sets the duration for a failed run as well.
  const result = runs.run(context, async () => {
    try {
      return await run();
    } finally {
      durationMs = Math.max(0, performance.now() - start);
    }
  });
  return {
    result,
    sessionId: () => context.sessionId,
    metrics() {
      if (durationMs === undefined) throw new Error('Routine run has not ended');
      // The sources are asked anew on each call. Those without usage give undefined, which becomes
      // an empty list and falls out.
      const counted = [...context.sources].flatMap((source) => tokensOf(source()) ?? []);
      // Leaves tokens out, so that an unmeasured run differs from one that used 0.
      if (counted.length === 0) return { startedAt, durationMs };
      const sum = (pick: (tokens: Tokens) => number) => counted.reduce((total, tokens) => total + pick(tokens), 0);
      const tokens = { input: sum((t) => t.input), output: sum((t) => t.output), total: sum((t) => t.total) };
      return { startedAt, durationMs, tokens };
    },
  };
}

type Tokens = NonNullable<RoutineRunMetrics['tokens']>;

function tokensOf({ usage, subscriptionUsage }: ReturnType<RunUsageSource>): Tokens | undefined {
  // Plan records win if a source has both kinds; its usage is then not added.
  if (subscriptionUsage?.length) {
    const { inputTokens, outputTokens, reasoningOutputTokens, totalTokens } = sumSubscriptionUsage(subscriptionUsage);
    return { input: inputTokens, output: outputTokens + reasoningOutputTokens, total: totalTokens };
  }
  if (!usage) return undefined;
  const { inputTokens, outputTokens, cacheReadTokens = 0, cacheWriteTokens = 0 } = usage;
  // With 10 in, 4 read and 1 written, 5 remain, and 3 out make a total of 8. The floor at 0 keeps
  // larger cached counts from giving a negative input.
  const input = Math.max(0, inputTokens - cacheReadTokens - cacheWriteTokens);
  return { input, output: outputTokens, total: input + outputTokens };
}
