/*
 * Turns an over-long history into a shorter one plus the figures that describe the change.
 * Oversized rows are cut first, then the history is split into a part to summarise and rows to
 * preserve. The old part is fitted to the room the summarising model has, summarised, and replaced
 * by one user row marked as a boundary. If the outcome is still crowded, loose preserved rows are
 * given up as well. Rows given up on the way are handed to one SideFiles object, which is written
 * before the result is returned.
 */
import { randomUUID } from 'node:crypto';
import type { ChatMessage, UserMessage } from '../../../shared/chat-message.ts';
import { createLogger } from '../../logging/logger.ts';
import { SessionFolders } from '../../sessions/session-folders.ts';
import { applyToolResultStubs } from '../history/projection.ts';
import { collectPinnedArtifacts, collectToolLedger } from './boundary-facts.ts';
import { fitSummaryInput } from './fit-summary-input.ts';
import { estimateRow, estimateRows, rowText } from './history-rows.ts';
import { cutOversizedMessages } from './oversized-messages.ts';
import { SideFiles, type SideFilesOptions } from './side-files.ts';
import {
  forcedDropCount,
  type HistorySplit,
  holdsOnlyBoundaries,
  type PreserveUnit,
  splitHistory,
} from './split-history.ts';
import { renderCompactSummary, type StructuredCompactBoundary } from './summary-document.ts';
import { checkpointSummary, wrapPriorSummary } from './summary-preamble.ts';
import { requestSummary, summaryRoom, type SummaryTask } from './summary-request.ts';

// Shortens a history that outgrew the model: the older part becomes one row with a summary of it, the latest turns stay
// as they are. Nothing is changed in place; whoever asked installs the result.

const log = createLogger('compaction');

const DEFAULT_PRESERVED_TURNS = 2;

/** Above this share of the route's budget the next request would ask for a compaction again. */
const CROWDED_SHARE = 0.8;

/**
 * Adds the history and its limits to what the summary request itself needs. A preflightTokens of
 * zero turns off the forced drop at the end.
 */
export interface CompactionRequest extends SummaryTask {
  messages: ChatMessage[];
  preserveRecentTokens: number;
  preserveRecentTurns?: number;
  preserveUnit?: PreserveUnit;
  sessionId: string;
  /** Of the store that keeps the session. */
  folders?: SideFilesOptions['folders'];
  preflightTokens: number;
}

/**
 * A null boundary means that no summary was written: the history is then either the given one or
 * the same rows with long ones cut.
 */
export interface CompactionResult {
  status: 'noop' | 'content_truncated' | 'summarized' | 'reduced_insufficient_forced';
  boundary: StructuredCompactBoundary | null;
  newHistory: ChatMessage[];
  removedCount: number;
  estimatedAfter: number;
  truncatedCount: number;
  truncatedDir?: string;
}

/**
 * The order matters: cutting comes before splitting, so the split weighs rows at their shortened
 * size, and one huge message does not use up the preserved tail.
 */
export async function compactHistory(request: CompactionRequest): Promise<CompactionResult> {
  const { messages, sessionId, compactNum, preflightTokens } = request;
  const { preserveRecentTurns = DEFAULT_PRESERVED_TURNS, preserveUnit = 'user-turns' } = request;
  const files = new SideFiles({ sessionId, compactNum, folders: request.folders ?? new SessionFolders('main') });
  const { rows, cutCount } = cutOversizedMessages(messages, files);
  const split = splitHistory(rows, {
    tokens: request.preserveRecentTokens,
    units: preserveRecentTurns,
    unit: preserveUnit,
  });
  // A summary of nothing but the last summary frees nothing and forgets a little each time.
  if (holdsOnlyBoundaries(split.toCompact)) return finishWithoutSummary(messages, rows, cutCount, files, compactNum);

  // Clipping is allowed only when summaryInputTokens is above zero. Otherwise fitting can only
  // drop whole rows, and what remains may still exceed the room.
  const room = summaryRoom(preflightTokens, request);
  const fitted = fitSummaryInput(split.toCompact, room, (request.summaryInputTokens ?? 0) > 0);
  // These rows never reach the summary in full, so they are handed to the side files.
  files.addRows('precompact-drop', [...fitted.dropped, ...fitted.clipped]);
  // The summary, the artifacts and the ledger are all taken from the fitted rows, so dropped rows
  // appear in none of them.
  const boundary: StructuredCompactBoundary = {
    templateVersion: 1,
    structuredSummary: await requestSummary(fitted.rows, request),
    recentVerbatim: preservedRows(split).map(forRecord),
    pinnedArtifacts: collectPinnedArtifacts(fitted.rows),
    toolBoundaryLedger: collectToolLedger(fitted.rows),
    createdAt: new Date().toISOString(),
    compactNum,
  };
  // Counts the whole old part, including rows that fitting dropped, since all of them leave the
  // history.
  const removed = split.toCompact.length;
  const boundaryRow = boundaryRowOf(boundary, removed, estimateRows(fitted.rows));
  let newHistory = [boundaryRow, ...preservedRows(split)];
  let estimatedAfter = estimateRows(newHistory);
  let status: CompactionResult['status'] = 'summarized';
  let forced = 0;

  // With a budget of 20,000 the mark is 16,000: an estimate of exactly 16,000 passes, 16,001 goes
  // on to the forced drop. Without loose rows there is nothing that may be given up.
  if (preflightTokens > 0 && estimatedAfter > preflightTokens * CROWDED_SHARE && split.loose.length > 0) {
    forced = forcedDropCount(split);
    if (forced > 0) {
      status = 'reduced_insufficient_forced';
      // The dropped rows come from the front of the loose ones. The same count slices both the
      // side file and the new history, so no row is lost or kept twice.
      files.addRows('forced-drop', split.loose.slice(0, forced));
      newHistory = [boundaryRow, ...preservedRows({ ...split, loose: split.loose.slice(forced) })];
      estimatedAfter = estimateRows(newHistory);
    } else {
      log.warn(
        `compact: forced-drop skipped to preserve last ${preserveRecentTurns} turn(s) and latest user message ` +
          `(estimatedAfter=${estimatedAfter} preflight=${preflightTokens} compactNum=${compactNum})`,
      );
    }
  }

  // Awaited before returning, so a rejected write means the caller gets no result to install.
  await files.write();
  const removedCount = removed + forced;
  // Forced rows count in both figures. With 6 compacted, 1 cut, 3 dropped, none clipped and 2
  // forced, removed is 8 and truncated is 6.
  const truncatedCount = cutCount + fitted.dropped.length + fitted.clipped.length + forced;
  const counts = `removed=${removedCount} truncated=${truncatedCount} estimatedAfter=${estimatedAfter}`;
  if (forced > 0) log.warn(`compact: status=${status} ${counts} preflight=${preflightTokens} compactNum=${compactNum}`);
  else log.info(`compact: status=${status} ${counts} compactNum=${compactNum}`);
  return { status, boundary, newHistory, removedCount, estimatedAfter, truncatedCount, ...folderOf(files) };
}

/**
 * Ends a compaction that has nothing new to summarise. Only the number of cut messages decides
 * between the two outcomes.
 */
async function finishWithoutSummary(
  messages: ChatMessage[],
  rows: ChatMessage[],
  cutCount: number,
  files: SideFiles,
  compactNum: number,
): Promise<CompactionResult> {
  const estimatedAfter = estimateRows(rows);
  if (cutCount === 0) {
    log.info(`compact: status=noop estimatedAfter=${estimatedAfter} compactNum=${compactNum}`);
    // Hands back the very array it was given, so a noop leaves the caller with its own history.
    return { status: 'noop', boundary: null, newHistory: messages, removedCount: 0, estimatedAfter, truncatedCount: 0 };
  }
  await files.write();
  const status = 'content_truncated';
  log.info(`compact: status=${status} truncated=${cutCount} estimatedAfter=${estimatedAfter} compactNum=${compactNum}`);
  // No row has left the history here; removedCount carries the number of cut messages, which the
  // answer to the user is built from.
  return {
    status,
    boundary: null,
    newHistory: rows,
    removedCount: cutCount,
    estimatedAfter,
    truncatedCount: cutCount,
    ...folderOf(files),
  };
}

const folderOf = ({ folder }: SideFiles): Pick<CompactionResult, 'truncatedDir'> =>
  folder === undefined ? {} : { truncatedDir: folder };

/**
 * Keeps the preserved groups in one fixed order, used both for the record and for the new history.
 */
const preservedRows = ({ kept, loose, protectedRows }: HistorySplit) => [...kept, ...loose, ...protectedRows];

/** The record goes to disk with the transcript, where neither images nor long results belong. */
function forRecord(row: ChatMessage): ChatMessage {
  if (row.role === 'user') return { ...row, content: rowText(row) };
  const [stored] = applyToolResultStubs([row]);
  // Only tool results are swapped for their stored form; other rows that are not the user's go
  // into the record unchanged.
  if (stored?.role !== 'tool_result') return row;
  const { image: _image, ...rest } = stored;
  return rest;
}

/**
 * Builds the row that stands for the removed ones. The compactBoundary flag together with the user
 * role is how later compactions recognise it.
 */
function boundaryRowOf(boundary: StructuredCompactBoundary, removedMessages: number, tokens: number): UserMessage {
  const { compactNum, createdAt, structuredSummary } = boundary;
  const row: UserMessage = { role: 'user', content: wrapPriorSummary(renderCompactSummary(boundary), compactNum) };
  // The bare row is built first because its own size is needed here. Replacing 500 tokens by a row
  // of 700 gives 0 freed tokens, not -200.
  return {
    ...row,
    meta: {
      messageId: randomUUID(),
      compactBoundary: true,
      compactNum,
      removedCount: removedMessages,
      compactedAt: createdAt,
      boundary: { ...boundary },
      createdAt: Date.parse(createdAt),
      checkpointMeta: {
        removedMessages,
        freedTokens: Math.max(0, tokens - estimateRow(row)),
        compactNum,
        trigger: 'auto-compact',
        ...(structuredSummary.raw !== undefined && { summary: checkpointSummary(structuredSummary.raw) }),
      },
    },
  };
}
