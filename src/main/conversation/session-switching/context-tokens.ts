/*
 * Walks from the newest message back and settles on the earliest usage report after the last
 * compaction, or on the compaction's own figure.
 */
import type { ChatMessage } from '../../../shared/chat-message.ts';

/** How full the model's window was when the conversation was left, as its messages tell. */
export function contextTokensOf(rows: readonly ChatMessage[]): number {
  let tokens = 0;
  let reportedAt = 0;
  for (const { meta } of rows.toReversed()) {
    const afterCompaction = meta?.checkpointMeta?.contextTokensAfter;
    if (isAmount(afterCompaction)) {
      // After a compaction to 50 at time 5, a report of 80 dated 7 gives 80, while one dated 4
      // gives 50.
      const isReportedLater = tokens > 0 && Number.isFinite(meta?.createdAt) && reportedAt > meta!.createdAt!;
      return isReportedLater ? tokens : Math.floor(afterCompaction);
    }
    const reported = meta?.turnSummary?.tokensIn;
    if (!isAmount(reported)) continue;
    tokens = Math.floor(reported);
    reportedAt = meta?.createdAt ?? 0;
  }
  return tokens;
}

const isAmount = (value: number | undefined): value is number => Number.isFinite(value) && value! > 0;
