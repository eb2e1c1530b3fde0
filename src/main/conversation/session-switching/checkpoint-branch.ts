/*
 * Builds a session of its own from the snapshot that was kept at a compaction. The checkpoint in
 * the metadata gives the row count and the summary, the snapshot gives the rows. These are cut to
 * the count, repaired, given back their stored tool results and saved with the summary in front.
 * The checks come before the first write, so a refused branch leaves nothing in the store.
 */
import { CodedError } from '../../../shared/coded-error.ts';
import { definedFields } from '../../../shared/defined-fields.ts';
import { createLogger } from '../../logging/logger.ts';
import { createSessionId } from '../../sessions/session-folders.ts';
import { prependSummaryPreamble } from '../compaction/summary-preamble.ts';
import type { SessionBranchResult } from '../contracts.ts';
import type { ConversationLoop } from '../conversation-loop.ts';
import { repairToolHistory } from '../history/tool-history-repair.ts';

const log = createLogger('conversation');

/** A new session that begins where the conversation stood when it was compacted. The loop stays where it is. */
export async function branchFromCheckpoint(loop: ConversationLoop, compactNum: number): Promise<SessionBranchResult> {
  const { sessionId } = loop;
  const store = loop.deps.memoryManager?.sessions;
  const checkpoint = store
    ?.loadSessionMetadata(sessionId)
    ?.checkpoints?.find((candidate) => candidate.compactNum === compactNum);
  if (!store || !checkpoint) {
    throw new CodedError('checkpoint-not-found', `Checkpoint #${compactNum} not found in session ${sessionId}`);
  }
  const snapshot = store.loadCheckpointSnapshot(sessionId, compactNum);
  if (!snapshot) {
    throw new CodedError(
      'checkpoint-snapshot-missing',
      `branchFromCheckpoint: no snapshot found for checkpoint #${compactNum} in session ${sessionId}. ` +
        'Snapshots are only available for checkpoints created after this feature was introduced.',
    );
  }
  const { messageCountAtTrigger: count, summary, trigger, triggeredAt } = checkpoint;
  // The slice below would quietly give fewer rows, so a short snapshot is refused. A longer one is
  // fine: with a count of 2 and 3 rows, the third is cut off.
  if (snapshot.length < count) {
    throw new CodedError(
      'checkpoint-snapshot-short',
      `branchFromCheckpoint: snapshot length ${snapshot.length} < checkpoint messageCountAtTrigger ${count} for session ${sessionId}`,
    );
  }

  // The cut can fall between a tool call and its result, so the repair has to come after it.
  const { messages, removedMessages, removedToolCalls } = repairToolHistory(snapshot.slice(0, count));
  if (removedMessages + removedToolCalls > 0) {
    log.info(
      `branchFromCheckpoint: repaired ${removedMessages} messages + ${removedToolCalls} tool calls from snapshot ` +
        `(session ${sessionId} compact #${compactNum})`,
    );
  }
  const newSessionId = createSessionId();
  // The results are looked up under the old id, and the output is copied to the new one before the
  // rows that refer to it are saved there.
  const rows = store.rehydrateToolResultArtifacts(sessionId, messages);
  await store.copyToolOutputArtifacts(sessionId, newSessionId, rows);
  const preamble = { summary, compactNum, trigger, createdAt: triggeredAt };
  await store.saveSession(newSessionId, prependSummaryPreamble(rows, preamble));
  // The project is the one the loop has now, not one recorded with the checkpoint.
  await store.saveSessionMetadata(
    newSessionId,
    definedFields({
      sessionKind: loop.sessionKind,
      routineId: loop.sessionRoutineId ?? undefined,
      routineTitle: loop.sessionRoutineTitle ?? undefined,
      ...loop.getSessionProjectContext(),
      parentSessionId: sessionId,
      summaryPreamble: summary || undefined,
      branchedFromCompactNum: compactNum,
      branchedAt: new Date().toISOString(),
    }),
  );
  log.info({ newSessionId, sessionId, compactNum }, 'branched from a checkpoint');
  // Taken from the rows without the preamble, so a branch with no rows gives null and does not
  // continue by itself.
  const lastMessageRole = rows.at(-1)?.role ?? null;
  return { newSessionId, lastMessageRole, shouldAutoContinue: lastMessageRole === 'user' };
}
