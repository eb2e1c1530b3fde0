/*
 * Decides before a model request whether the history has to be shortened, and has it done. The
 * loop's flags and two token figures are checked first; the resulting trigger goes on to the
 * compaction, whose result is then applied to the session. State is shared through the loop:
 * isCompacting is the lock, and contextErrorPending, contextErrorRecoveryCount and
 * recoveryExhausted carry refused requests from one call to the next. A true result means that the
 * history was replaced, while a compaction that throws is logged and gives false.
 */
import { errorMessageOf } from '../../../shared/error-message.ts';
import { createLogger } from '../../logging/logger.ts';
import { resolveCompactionPreflightBudget, type RouteContextBudget } from '../../models/budget/route-context-budget.ts';
import type { PreflightOptions, RequestProjectionContext, TurnCallbacks } from '../contracts.ts';
import type { ConversationLoop } from '../conversation-loop.ts';
import { applyBoundaryToSession } from './apply-boundary.ts';
import type { CompactionResult } from './compact-history.ts';
import './compaction-ports.ts';
import { estimateRow } from './history-rows.ts';
import { runCompaction } from './run-compaction.ts';
import type { PreserveUnit } from './split-history.ts';

const log = createLogger('compaction');

/** How often a conversation is shortened because a provider refused it, before the next answer that ends well. */
const RECOVERY_BUDGET = 3;

type TriggerSource = 'force-recover' | 'rate-limit' | 'estimate' | 'context-tokens';

/**
 * The estimate is the size of the request as projected now; contextTokensIn is the last recorded
 * size carried forward to now. Both are needed after the decision, since a run without effect
 * records them on the loop.
 */
interface Trigger {
  source: TriggerSource;
  estimated: number;
  contextTokensIn: number;
  budget: RouteContextBudget;
}

/** Shortens the history when the next request is about to be too long, or was refused for that. */
export async function runPreflightGuard(
  loop: ConversationLoop,
  projection: RequestProjectionContext,
  abortSignal?: AbortSignal,
  callbacks: TurnCallbacks = {},
  options: PreflightOptions = {},
): Promise<boolean> {
  const trigger = triggerOf(loop, projection, callbacks, options);
  if (!trigger) return false;
  const { source, estimated, budget } = trigger;
  // The lock is taken in the same synchronous stretch in which triggerOf found it free. An await
  // between the two would let a second call pass the check as well.
  loop.isCompacting = true;
  try {
    callbacks.onCompactStarted?.({
      triggerSource: source,
      estimatedBefore: estimated,
      preflight: budget.preflight,
    });
    return await compact(loop, projection, trigger, abortSignal, callbacks, options);
  } catch (error) {
    const message = errorMessageOf(error);
    log.warn(`preflight: LLM compact failed — ${message}. Delegating to context_error safety net.`);
    loop.stepTracer?.step('COMPACTION_RESULT', { status: 'error', triggerSource: source, message });
    // A run that was aborted leaves its trace in the log and the step tracer, but is not reported
    // to the callbacks as an error.
    if (!abortSignal?.aborted) {
      callbacks.onError?.('Automatic compaction failed', undefined, undefined, 'compaction');
    }
    return false;
  } finally {
    loop.isCompacting = false;
    // A forced recovery uses up one attempt whether it was applied, had nothing to remove or
    // failed. Clearing the pending flag keeps the same refusal from starting another one. The
    // other sources leave the counter alone.
    if (source === 'force-recover') {
      loop.contextErrorPending = false;
      loop.contextErrorRecoveryCount += 1;
    }
  }
}

/** Absent when the request goes on as it is; the reason is on record. */
function triggerOf(
  loop: ConversationLoop,
  projection: RequestProjectionContext,
  callbacks: TurnCallbacks,
  { forceReason }: PreflightOptions,
): Trigger | undefined {
  // Returns undefined so that a caller can report the decision and leave in one statement.
  const decide = (outcome: string, reason: string, details?: Record<string, unknown>) => {
    callbacks.onDecision?.({ subject: 'compaction-preflight', outcome, reason, ...(details && { details }) });
    return undefined;
  };
  const skip = (reason: string, details?: Record<string, unknown>) => decide('skipped', reason, details);

  const { contextErrorPending, contextErrorRecoveryCount } = loop;
  // Recoveries run at counts 0, 1 and 2. The next refusal finds 3 and sets recoveryExhausted, and
  // because that flag is part of this condition, the callback is not repeated while it stays set.
  if (contextErrorPending && !loop.recoveryExhausted && contextErrorRecoveryCount >= RECOVERY_BUDGET) {
    log.warn(
      `preflight: force-recover BUDGET EXHAUSTED (count=${contextErrorRecoveryCount}/${RECOVERY_BUDGET}) — blocking all compact API calls`,
    );
    loop.contextErrorPending = false;
    loop.recoveryExhausted = true;
    callbacks.onRecoveryExhausted?.();
    return skip('recovery-budget-exhausted', { contextErrorRecoveryCount });
  }
  if (loop.recoveryExhausted) {
    loop.contextErrorPending = false; // or the first answer that ends well would be followed by one more recovery
    log.warn('preflight: recoveryExhausted — all compact API calls blocked until normal turn completes');
    return skip('recovery-exhausted');
  }
  // A refused request outranks the reason the caller gives. Either one passes over the user's
  // setting and the thresholds, but not the lock, the provider or the reviewer.
  const forced: TriggerSource | undefined = contextErrorPending ? 'force-recover' : forceReason;
  if (!forced && !loop.isAutoCompactEnabled()) {
    log.debug('runPreflightGuard: skipped (autoCompact setting OFF)');
    return skip('auto-compact-disabled');
  }
  // Leaving here does not touch contextErrorPending, so a recovery that meets the lock is still
  // due at the next call.
  if (loop.isCompacting) {
    log.info('preflight: SKIPPED — isCompacting lock held (concurrent turn race avoided)');
    return skip('concurrent-compaction-lock');
  }
  if (!loop.provider) return skip('no-provider');
  if (!loop.deps.memoryReviewer) {
    log.warn('preflight: compact skipped because common Memory Reviewer is unavailable');
    return skip('memory-reviewer-unavailable');
  }

  const budget = resolveCompactionPreflightBudget(loop);
  const { preflight, identity, thresholdSource, contextWindowSource, inputLimitSource, inputLimit, catalogEntry } =
    budget;
  const threshold = {
    preflight,
    identity,
    thresholdSource,
    contextWindowSource,
    inputLimitSource,
    inputLimit,
    catalogEntry,
  };
  // Every estimate would reach a threshold of zero or less, and each request would set off a
  // compaction. A forced run doesn't compare against it and goes on.
  if (!forced && preflight <= 0) return skip('invalid-preflight-threshold', threshold);
  const estimated = projection.estimateCurrent();
  const { lastContextInputTokens: last, lastContextInputProjectionTokens: lastEstimate } = loop;
  // Adds to the last recorded size what the estimate has grown since. With 90,000 recorded at an
  // estimate of 70,000, an estimate of 75,000 now gives 95,000. A smaller estimate counts as no
  // growth, and without a recorded size the plain estimate is used.
  const growth = lastEstimate > 0 ? Math.max(0, estimated - lastEstimate) : 0;
  const contextTokensIn = last > 0 ? last + growth : estimated;
  const details = { ...threshold, estimated, contextTokensIn };
  // Both figures must be below the threshold to skip: with a threshold of 92,000, the 75,000 and
  // 95,000 above still fire, with 'context-tokens' as the source.
  if (!forced && estimated < preflight && contextTokensIn < preflight) {
    return decide('not-reached', 'below-threshold', details);
  }
  const source = forced ?? (estimated >= preflight ? 'estimate' : 'context-tokens');
  decide('fired', source, details);
  return { source, estimated, contextTokensIn, budget };
}

async function compact(
  loop: ConversationLoop,
  projection: RequestProjectionContext,
  { source: triggerSource, estimated, contextTokensIn, budget }: Trigger,
  abortSignal: AbortSignal | undefined,
  callbacks: TurnCallbacks,
  { intraTurn }: PreflightOptions,
): Promise<boolean> {
  const { preflight, identity } = budget;
  log.info(
    `preflight: TRIGGER — source=${triggerSource} estimated=${estimated} contextTokensIn=${contextTokensIn} ` +
      `preflight=${preflight} (model=${identity}) → LLM compact #${loop.compactNum + 1}`,
  );
  await loop.fireLifecycleEvent('PreCompact', { reason: 'auto-compact', tokenEstimate: estimated });

  const before = loop.history.getMessages();
  // A user row at the end still waits for its answer, so its own estimate, at least 1, is asked to
  // be preserved. After any other row the number is 0, and the protection rests on the unit alone.
  const last = before.at(-1);
  const compactBy = (preserveUnit: PreserveUnit): Promise<CompactionResult> =>
    runCompaction(loop, {
      messages: before,
      preserveRecentTokens: last?.role === 'user' ? Math.max(1, estimateRow(last)) : 0,
      preserveUnit,
      preflightTokens: preflight,
      abortSignal,
    });
  // In the middle of a turn, whole turns would be too coarse a unit: the running one may hold
  // nearly everything, so its older tool rounds have to be able to go.
  let result = await compactBy(intraTurn ? 'tool-rounds' : 'user-turns');
  // The provider refused the request. When the latest turns alone are too long, keeping them whole would end the chat.
  if (result.status === 'noop' && triggerSource === 'force-recover' && !intraTurn) {
    result = await compactBy('tool-rounds');
  }
  if (result.status === 'noop') {
    log.info('preflight: LLM compact returned NOOP (history within preserveRecentTokens) — no mutation');
    // The history stays, so the pair just computed becomes the new base for growth. After 95,000
    // recorded at 75,000, an estimate of 77,000 gives 97,000 next time.
    loop.lastContextInputTokens = contextTokensIn;
    loop.lastContextInputProjectionTokens = estimated;
    loop.stepTracer?.step('COMPACTION_RESULT', { status: 'noop', triggerSource });
    return false;
  }

  await applyBoundaryToSession(loop, result, {
    trigger: 'auto-compact',
    tokensBefore: estimated,
    before,
    projection,
    callbacks,
  });
  const { removedCount, estimatedAfter } = result;
  const { compactNum } = loop;
  log.info(`preflight: APPLIED — removed=${removedCount} estimatedAfter=${estimatedAfter} compactNum=${compactNum}`);
  const step = { status: 'applied', triggerSource, removedCount, estimatedAfter, compactNum };
  loop.stepTracer?.step('COMPACTION_RESULT', step);
  await loop.fireLifecycleEvent('PostCompact', {
    reason: 'auto-compact',
    messagesBefore: before.length,
    messagesAfter: loop.history.length,
    tokensBefore: estimated,
    tokensAfter: loop.lastContextInputTokens,
  });
  return true;
}
