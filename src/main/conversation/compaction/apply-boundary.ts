/*
 * Installs a finished compaction in a session that may be running. `applyBoundaryToSession` saves
 * the old messages, checks that the session is still the same, puts the shorter history in place,
 * corrects the token counts and then records the checkpoint and reports to the callback. A result
 * with a boundary already begins with its marker row; one whose contents were only cut gets its
 * row from `truncatedBoundary`. The loop is not touched until the snapshot was tried and the
 * checks have passed.
 */
import { randomUUID } from 'node:crypto';
import { t } from '../../../i18n/runtime.ts';
import type { ChatMessage, CompactionCheckpointMeta } from '../../../shared/chat-message.ts';
import { definedFields } from '../../../shared/defined-fields.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import type { CompactionCheckpoint } from '../../../shared/session-rows.ts';
import { createLogger } from '../../logging/logger.ts';
import { resolveCompactionPreflightBudget } from '../../models/budget/route-context-budget.ts';
import type { RequestProjectionContext, TurnCallbacks } from '../contracts.ts';
import type { ConversationLoop } from '../conversation-loop.ts';
import { repairToolHistory } from '../history/tool-history-repair.ts';
import type { CompactionResult } from './compact-history.ts';
import { estimateRow } from './history-rows.ts';
import { renderCompactSummary } from './summary-document.ts';

const log = createLogger('compaction');

export interface BoundaryApplication {
  trigger: CompactionCheckpoint['trigger'];
  /**
   * The freed tokens and the share of the context in use are both reckoned from this.
   */
  tokensBefore: number;
  /** The whole history as it was compacted. */
  before: ChatMessage[];
  projection: RequestProjectionContext;
  callbacks?: Pick<TurnCallbacks, 'onCompactOccurred'>;
  signal?: AbortSignal;
}

/** Puts a shortened history in the place of the old one, which stays on disk for whoever wants to go back to it. */
export async function applyBoundaryToSession(
  loop: ConversationLoop,
  result: CompactionResult,
  application: BoundaryApplication,
): Promise<void> {
  const { trigger, tokensBefore, before, projection, callbacks, signal } = application;
  // Taken before the first wait. If the session is replaced while the snapshot is written, the
  // epoch differs afterwards and the result must not be installed.
  const { sessionId, sessionEpoch } = loop;
  const { boundary, status, truncatedDir } = result;
  // A result that only cut contents has no boundary and takes the next number.
  const compactNum = boundary?.compactNum ?? loop.compactNum + 1;
  await keepSnapshot(loop, compactNum, before, trigger);
  signal?.throwIfAborted();
  if (loop.sessionEpoch !== sessionEpoch) throw new Error('session changed');
  // A turn that runs meanwhile goes on writing.
  const current = loop.history.getMessages();
  // With fewer rows than were compacted, `before.length` no longer marks where the new ones begin.
  if (current.length < before.length) throw new Error('the conversation was changed');
  // If 40 rows were compacted and there are 43 now, the last 3 are put behind the shortened
  // history.
  const since = current.slice(before.length);

  const summary = boundary ? renderCompactSummary(boundary) : truncatedSummary(result);
  const triggeredAt = boundary?.createdAt ?? new Date().toISOString();
  const shared = { sessionId, compactNum, trigger, tokensBefore, summary, triggeredAt };
  // Runs twice, because the marker row states the size of the context, which can be measured only
  // with the new history in place. Both runs start from the same rows, so the second replaces the
  // first. There is no wait from reading the current messages to the second run, so no message can
  // slip in and be lost. Tool calls still open at the end are kept, as their results may be on the
  // way.
  const install = (tokens: number) => {
    const rows = boundary
      ? withContextTokens(result.newHistory, tokens)
      : [truncatedBoundary(result, tokens, shared), ...result.newHistory];
    loop.history.restore(repairToolHistory([...rows, ...since], { preserveOpenToolTail: true }).messages);
  };
  loop.compactNum = compactNum;
  // The marker row of a cut history is not in the estimate yet: 5,000 tokens and a row of 60 make
  // 5,060.
  install(
    boundary
      ? result.estimatedAfter
      : result.estimatedAfter + estimateRow(truncatedBoundary(result, result.estimatedAfter, shared)),
  );
  const estimatedAfter = projection.estimateCurrent();
  install(estimatedAfter);

  const { cumulativeUsage: usage } = loop;
  // The input count now stands for the shortened context. The cache counts are set to 0 only after
  // a summary, and only if they were kept at all.
  loop.cumulativeUsage = {
    ...usage,
    inputTokens: estimatedAfter,
    ...(boundary && usage.cacheReadTokens !== undefined && { cacheReadTokens: 0 }),
    ...(boundary && usage.cacheWriteTokens !== undefined && { cacheWriteTokens: 0 }),
  };
  loop.lastContextInputTokens = estimatedAfter;
  loop.lastContextInputProjectionTokens = estimatedAfter;
  // Comes after the history is in place; if it cannot be written, that is only logged and the
  // compaction stands.
  await keepCheckpoint(loop, before.length, { ...shared, preamble: boundary ? summary : undefined });
  // Too late to undo anything; an abort now merely keeps the callback quiet.
  if (signal?.aborted) return;
  callbacks?.onCompactOccurred?.(
    definedFields({
      removedMessages: result.removedCount,
      freedTokens: Math.max(0, tokensBefore - estimatedAfter),
      estimatedAfter,
      trigger,
      summary,
      compactNum,
      compactStatus: status,
      truncatedDir,
    }),
  );
}

/**
 * Runs before any change to the loop, so the error thrown for a manual compaction leaves the
 * history as it was. Without a memory manager nothing is saved and no error arises.
 */
async function keepSnapshot(
  { deps, sessionId }: ConversationLoop,
  compactNum: number,
  before: ChatMessage[],
  trigger: CompactionCheckpoint['trigger'],
): Promise<void> {
  try {
    await deps.memoryManager?.sessions.saveCheckpointSnapshot(sessionId, compactNum, before);
  } catch (error) {
    log.warn(`applyBoundaryToSession: saveCheckpointSnapshot failed — ${errorMessageOf(error)}`);
    // The removed messages would exist nowhere. A running turn needs the room all the same; a user can try again.
    if (trigger === 'manual') throw error;
  }
}

/**
 * Shared by the marker row and the stored checkpoint, so that both tell the same number, time and
 * summary.
 */
interface Checkpointed {
  sessionId: string;
  compactNum: number;
  trigger: CompactionCheckpoint['trigger'];
  tokensBefore: number;
  summary: string;
  triggeredAt: string;
}

/**
 * `sessionId`, `preamble` and `tokensBefore` are taken out by name, so that the rest can be stored
 * as the checkpoint without them.
 */
async function keepCheckpoint(
  loop: ConversationLoop,
  messageCountAtTrigger: number,
  { sessionId, preamble, tokensBefore, ...checkpoint }: Checkpointed & { preamble: string | undefined },
): Promise<void> {
  const store = loop.deps.memoryManager?.sessions;
  const { usableContext } = resolveCompactionPreflightBudget(loop);
  // 90,000 tokens of 120,000 usable ones give 0.75. More than fits counts as 1, and an unknown or
  // empty room as 0.
  const ctxUsageAtTrigger = usableContext > 0 ? Math.min(1, tokensBefore / usableContext) : 0;
  try {
    await store?.updateSessionMetadata(sessionId, (metadata) => ({
      ...store.appendCheckpoint(metadata, {
        id: randomUUID(),
        ...checkpoint,
        ctxUsageAtTrigger,
        messageCountAtTrigger,
      }),
      ...(preamble !== undefined && { summaryPreamble: preamble }),
    }));
  } catch (error) {
    const what = preamble === undefined ? 'content-truncated checkpoint' : 'checkpoint';
    log.warn(`applyBoundaryToSession: ${what} persist failed — ${errorMessageOf(error)}`);
  }
}

const truncatedSummary = ({ truncatedCount: count }: CompactionResult) =>
  t('be_conversationLoop.contentTruncatedSummary', { count });

/**
 * Needs a first row with checkpoint data, as a summarised history has; an empty list would throw.
 * It copies the row, so `result` stays unchanged for the second install.
 */
function withContextTokens([first, ...rest]: ChatMessage[], contextTokensAfter: number): ChatMessage[] {
  const { checkpointMeta } = first!.meta!;
  const meta = { ...first!.meta, checkpointMeta: { ...checkpointMeta!, contextTokensAfter } };
  return [{ ...first!, meta }, ...rest];
}

/** Nothing was summarised, but the list of messages shows that some of them are shorter now. */
function truncatedBoundary(
  { removedCount, status, truncatedDir }: CompactionResult,
  contextTokensAfter: number,
  { compactNum, trigger, tokensBefore, summary, triggeredAt }: Checkpointed,
): ChatMessage {
  // A marker row can outweigh what was cut: 9,000 tokens before and 9,100 after count as 0 freed,
  // not as -100.
  const checkpointMeta: CompactionCheckpointMeta = definedFields({
    removedMessages: removedCount,
    freedTokens: Math.max(0, tokensBefore - contextTokensAfter),
    compactNum,
    trigger,
    compactStatus: status,
    summary,
    truncatedDir,
    contextTokensAfter,
  });
  // The id is made of the number and the time, so both installs produce the same one.
  return {
    role: 'user',
    content: `[compact #${compactNum}: content truncated]`,
    meta: {
      messageId: `compact-${compactNum}-${Date.parse(triggeredAt)}`,
      compactBoundary: true,
      compactNum,
      removedCount,
      compactedAt: triggeredAt,
      createdAt: Date.parse(triggeredAt),
      checkpointMeta,
    },
  };
}
