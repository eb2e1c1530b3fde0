/*
 * Carries out a compaction the user asked for and turns every outcome, errors included, into a
 * result with a text to show. The outer function owns the lock and the abort controller, the inner
 * one does the work. It waits for the provider, measures the request, lets the shared compaction
 * compute a result and then applies that to the session. Since the session can be left at any
 * wait, the epoch and the abort signal are checked again between steps.
 */
import { once } from 'node:events';
import { t } from '../../../i18n/runtime.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { createLogger } from '../../logging/logger.ts';
import { resolveCompactionPreflightBudget } from '../../models/budget/route-context-budget.ts';
import type { ManualCompactOptions, ManualCompactResult } from '../contracts.ts';
import type { ConversationLoop } from '../conversation-loop.ts';
import { applyBoundaryToSession } from './apply-boundary.ts';
import type { CompactionResult } from './compact-history.ts';
import './compaction-ports.ts';
import { runCompaction } from './run-compaction.ts';

const log = createLogger('compaction');

/**
 * The tail to keep is this share of the budget, but at least TAIL_TOKENS: a budget of 20,480 keeps
 * 8,192 tokens, while one of 2,000 would give 800 and is raised to 1,000.
 */
const TAIL_SHARE = 0.4;
const TAIL_TOKENS = 1_000;

const notCompacted = (summary: string): ManualCompactResult => ({
  compacted: false,
  compactedAt: null,
  summary,
  removedMessageCount: 0,
});

const failed = (message: string) => notCompacted(t('be_conversationLoop.manualCompactFailed', { message }));

/** The user asks for it, and gets an answer in any case. */
export async function manualCompact(
  loop: ConversationLoop,
  options: ManualCompactOptions = {},
): Promise<ManualCompactResult> {
  // Nothing is awaited between this check and setting the flag, so two calls cannot both pass.
  if (loop.isCompacting) return notCompacted(t('be_conversationLoop.manualCompactAlreadyRunning'));
  const controller = new AbortController();
  const turnSignal = loop.currentAbortController?.signal;
  // Aborts with the compaction's own controller or with the turn running at the start, if there is
  // one.
  const signal = AbortSignal.any([controller.signal, ...(turnSignal ? [turnSignal] : [])]);
  loop.manualCompactionAbortController = controller;
  loop.isCompacting = true;
  try {
    // The await is needed: without it the finally block would release the lock while the work
    // still runs, and the catch would miss its errors.
    return await compact(loop, options, signal);
  } catch (error) {
    log.error('manualCompact failed: %s', errorMessageOf(error));
    return failed(errorMessageOf(error));
  } finally {
    // Cleared only if it is still this call's controller, so that one installed by someone else
    // survives.
    if (loop.manualCompactionAbortController === controller) loop.manualCompactionAbortController = null;
    loop.isCompacting = false;
  }
}

async function compact(
  loop: ConversationLoop,
  { onCompactStarted, onCompactOccurred, focus }: ManualCompactOptions,
  signal: AbortSignal,
): Promise<ManualCompactResult> {
  const { sessionId, sessionEpoch } = loop;
  // The epoch is compared with the one read at the start, so a change of session is noticed even
  // if nothing was aborted.
  const assertSameSession = () => {
    signal.throwIfAborted();
    if (loop.sessionEpoch !== sessionEpoch) throw new Error('session changed');
  };
  signal.throwIfAborted();
  if (loop.isSessionTransitioning()) throw new Error('session transition in progress');
  // An abort ends the wait for a provider that never becomes ready; the check below then throws.
  if (loop.providerPending) await Promise.race([loop.whenProviderReady(), once(signal, 'abort')]);
  assertSameSession();
  if (!loop.provider) return notCompacted(t('be_conversationLoop.manualCompactNoProvider'));
  if (!loop.deps.memoryReviewer) {
    log.warn('manualCompact skipped: common Memory Reviewer is unavailable');
    return failed('Memory reviewer is unavailable');
  }

  const { preflight } = resolveCompactionPreflightBudget(loop);
  const scope = loop.resolveToolScope('');
  const projection = await loop.createRequestProjectionContext(scope, null, undefined, loop.rebuildToolSchemas(scope));
  const tokensBefore = projection.estimateCurrent();
  onCompactStarted?.({ triggerSource: 'manual', estimatedBefore: tokensBefore, preflight });
  // Listeners may take their time, so the session is checked again before its messages are read.
  await loop.fireLifecycleEvent('PreCompact', { reason: 'manual', tokenEstimate: tokensBefore });
  assertSameSession();

  // Read as late as possible, so the compaction starts from what the history holds after the waits
  // above.
  const before = loop.history.getMessages();
  const result = await runCompaction(loop, {
    messages: before,
    preserveRecentTokens: Math.max(TAIL_TOKENS, Math.floor(preflight * TAIL_SHARE)),
    preflightTokens: preflight,
    abortSignal: signal,
    focus,
  });
  signal.throwIfAborted();
  // Leaves before anything is applied or saved, as there is no new history.
  if (result.status === 'noop') return notCompacted(t('be_conversationLoop.manualCompactNoop'));

  const callbacks = { onCompactOccurred };
  await applyBoundaryToSession(loop, result, {
    trigger: 'manual',
    tokensBefore,
    before,
    projection,
    callbacks,
    signal,
  });
  // The session may have changed while the boundary was applied. Saving then would put another
  // conversation's messages under the old id.
  if (loop.sessionEpoch === sessionEpoch) {
    const after = loop.history.getMessages();
    // Not awaited, so a failed save is logged and does not turn a finished compaction into a
    // failure.
    loop.deps.memoryManager?.sessions
      .saveSession(sessionId, after)
      .catch((error: unknown) => log.warn('manualCompact saveSession failed: %s', errorMessageOf(error)));
    if (!signal.aborted) {
      await loop.fireLifecycleEvent('PostCompact', {
        reason: 'manual',
        messagesBefore: before.length,
        messagesAfter: after.length,
        tokensBefore,
        tokensAfter: loop.lastContextInputTokens,
      });
    }
  }
  return {
    compacted: true,
    compactedAt: result.boundary?.createdAt ?? new Date().toISOString(),
    summary: answerFor(result),
    removedMessageCount: result.removedCount,
  };
}

/**
 * The count means cut messages for a truncated history and removed rows otherwise. The number
 * falls back to 0 without a boundary, where the text does not use it.
 */
function answerFor({ status, removedCount: count, boundary }: CompactionResult): string {
  const num = boundary?.compactNum ?? 0;
  switch (status) {
    case 'noop':
      return t('be_conversationLoop.manualCompactNoop');
    case 'content_truncated':
      return t('be_conversationLoop.manualCompactSummaryTruncated', { count });
    case 'reduced_insufficient_forced':
      return t('be_conversationLoop.manualCompactSummaryForced', { count, num });
    case 'summarized':
      return t('be_conversationLoop.manualCompactSummarySummarized', { count, num });
  }
}
