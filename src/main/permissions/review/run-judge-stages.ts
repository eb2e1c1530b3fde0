/*
 * Walks through the chain of judges and returns one result together with a record for each stage.
 * A sure verdict ends the walk, while an unsure or failed one is remembered in last and the next
 * judge is asked. runStage turns a judge's failure or timeout into a value, so the loop can go on;
 * a broken contract or the caller's abort is thrown and ends everything. Unless the budget is
 * classifier, the deadline counts from startedAt, which the caller supplies.
 */
import { definedFields } from '../../../shared/defined-fields.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { PermissionContractError } from '../contracts.ts';
import { maskedText } from './judge-request-record.ts';
import {
  type Judge,
  type JudgeChainStage,
  type JudgeConfiguration,
  type JudgeFailureKind,
  type JudgeRequest,
  JudgeStageError,
  type JudgeVerdict,
} from './judge.ts';

// Asks the judges one after the other until one is sure, each within its own time and all within one deadline.

const MAX_STDERR = 4096;

export interface StageRecord {
  readonly id: string;
  readonly provider: string;
  readonly version: string | null;
  readonly model: string | null;
  readonly escalateBelow: number | null;
  readonly latencyMs: number;
  readonly decision: string | null;
  readonly confidence: number | null;
  readonly outcome: 'decided' | 'escalated' | 'failed' | 'skipped';
  readonly fallback: JudgeFailureKind | null;
  readonly stderr?: string;
}

export type ChainResult =
  | { readonly kind: 'verdict'; readonly stage: JudgeChainStage; readonly verdict: JudgeVerdict }
  | { readonly kind: 'fallback'; readonly fallback: JudgeFailureKind; readonly message: string };

/**
 * Shared by both ways of running out of time: before a stage starts, and in the middle of one.
 */
const DEADLINE: ChainResult = {
  kind: 'fallback',
  fallback: 'timeout',
  message: 'The permission judges did not decide in time',
};

export async function runJudgeStages(
  { chain, settings, budget, now = Date.now }: JudgeConfiguration,
  request: JudgeRequest,
  signal: AbortSignal,
  startedAt: number,
): Promise<{ result: ChainResult; records: StageRecord[] }> {
  const records: StageRecord[] = [];
  // The budget 'classifier' has neither a chain deadline nor a stage timer; only the caller's
  // signal can stop a judge then.
  const isBounded = budget !== 'classifier';
  const deadline = isBounded ? startedAt + settings.chainDeadlineMs : Number.POSITIVE_INFINITY;
  // Stands when the chain is empty, as no stage replaces it.
  let last: ChainResult = { kind: 'fallback', fallback: 'error', message: 'judge failed' };

  for (const [at, stage] of chain.entries()) {
    const began = now();
    const remaining = deadline - began;
    // Time is up before this stage began, so it is recorded as skipped along with those after it.
    if (remaining <= 0) return { result: DEADLINE, records: [...records, ...chain.slice(at).map(skipped)] };
    // With timeoutMs 10000 and a chain deadline of 15000, a first stage that uses its full 10000
    // leaves the second min(10000, 5000) = 5000.
    const timeoutMs = isBounded ? Math.min(settings.timeoutMs, remaining) : undefined;
    const run = await runStage(stage.judge, request, timeoutMs, signal);
    // The fields in more come last and replace the nulls that recordOf fills in.
    const record = (outcome: StageRecord['outcome'], more: Partial<StageRecord>) =>
      records.push(definedFields({ ...recordOf(stage), latencyMs: now() - began, outcome, ...more }));

    if (run.verdict) {
      const { decision, confidence, diagnostics } = run.verdict;
      const { escalateBelow } = stage.settings;
      // Both numbers must be present for a verdict to count as unsure. With escalateBelow 0.8, a
      // confidence of 0.79 goes on to the next judge, while 0.8 decides.
      const isUnsure = escalateBelow !== undefined && confidence !== undefined && confidence < escalateBelow;
      const told = { decision, confidence: confidence ?? null, stderr: stderrOf(diagnostics?.stderr) };
      record(isUnsure ? 'escalated' : 'decided', told);
      const result: ChainResult = { kind: 'verdict', stage, verdict: run.verdict };
      if (!isUnsure) return { result, records };
      // If no later judge replaces it, an unsure verdict becomes ask, even where the judge said
      // allow. The record above keeps the judge's own decision.
      last = { ...result, verdict: { ...run.verdict, decision: 'ask' } };
      continue;
    }
    const { kind, message, diagnostics } = run.failure;
    record('failed', { fallback: kind, stderr: stderrOf(diagnostics?.stderr) });
    // The stage was cut off by the chain deadline and not by its own limit, so there is no time
    // for another. In the example above, 5000 < 10000 ends the chain, and the stages after this
    // one are skipped.
    if (run.isTimedOut && timeoutMs! < settings.timeoutMs) {
      return { result: DEADLINE, records: [...records, ...chain.slice(at + 1).map(skipped)] };
    }
    // Replaces an earlier unsure verdict too: if the last judge fails, the result is the fallback
    // and not the ask.
    last = { kind: 'fallback', fallback: kind, message };
  }
  return { result: last, records };
}

type StageRun =
  | { readonly verdict: JudgeVerdict }
  | { readonly verdict?: undefined; readonly failure: JudgeStageError; readonly isTimedOut: boolean };

async function runStage(
  judge: Judge | null,
  request: JudgeRequest,
  timeoutMs: number | undefined,
  signal: AbortSignal,
): Promise<StageRun> {
  signal.throwIfAborted();
  // A stage without a provider fails like any other, so the chain moves on to the next one.
  if (!judge) return { failure: new JudgeStageError('unavailable', 'judge provider unavailable'), isTimedOut: false };
  const timeout = new AbortController();
  // Made in advance, since the same error serves as the abort reason and as the failure that is
  // returned.
  const expired = new JudgeStageError('timeout', `judge timed out after ${timeoutMs}ms`);
  const timer = timeoutMs === undefined ? undefined : setTimeout(() => timeout.abort(expired), timeoutMs);
  const either = AbortSignal.any([signal, timeout.signal]);
  const stopped = Promise.withResolvers<never>();
  const onAbort = () => stopped.reject(either.reason as Error);
  either.addEventListener('abort', onAbort);
  try {
    // A judge that doesn't heed the signal must not hold up the call.
    return { verdict: await Promise.race([judge.judge(request, either), stopped.promise]) };
  } catch (error) {
    // Thrown before the timeout is looked at, so a broken contract is never hidden as a failed
    // stage.
    if (error instanceof PermissionContractError) throw error;
    if (timeout.signal.aborted) return { failure: expired, isTimedOut: true };
    // An abort by the caller must end the whole chain; returned as a failure, it would start the
    // next judge.
    signal.throwIfAborted();
    const failure = error instanceof JudgeStageError ? error : new JudgeStageError('error', errorMessageOf(error));
    return { failure, isTimedOut: false };
  } finally {
    // Without this, a judge that answers early would leave its timer running and the listener
    // attached.
    clearTimeout(timer);
    either.removeEventListener('abort', onAbort);
  }
}

/**
 * The values of a stage that never ran. A stage that did run overwrites latency and outcome, and
 * whichever of the others it knows.
 */
const recordOf = ({ settings, judge }: JudgeChainStage): StageRecord => ({
  id: settings.id,
  provider: settings.provider,
  version: judge?.version ?? null,
  model: settings.model ? `${settings.model.vendor}/${settings.model.model}` : null,
  escalateBelow: settings.escalateBelow ?? null,
  latencyMs: 0,
  decision: null,
  confidence: null,
  outcome: 'skipped',
  fallback: null,
});

const skipped = (stage: JudgeChainStage): StageRecord => ({ ...recordOf(stage), fallback: 'timeout' });

/**
 * Masking comes before the cut, so the limit cannot split something that the mask would have
 * matched. Empty text is left out.
 */
const stderrOf = (text: string | undefined) => (text ? maskedText(text).slice(0, MAX_STDERR) : undefined);
