/*
 * Keeps tool calls as rows inside group entries, and permission reviews as entries of their own.
 * applyToolStart adds a running row; appendToolOutput and applyToolEnd find it again by group id
 * and tool use id, and change nothing when it is not there, so the start has to come first.
 * Updates copy the list, the group and the row, so earlier versions of the transcript stay as they
 * were.
 */
import { definedFields } from '../defined-fields.ts';
import { lastChars } from '../text-window.ts';
import {
  findLastEntry,
  type FoundEntry,
  type PermissionReviewEntry,
  type ToolGroupEntry,
  type ToolOrigin,
  type ToolOutcomeDetail,
  type ToolRow,
  type TranscriptEntries,
} from '../transcript-entries.ts';
import { deriveAskUserAnswer } from './ask-user-answer.ts';

// Tool calls and their reviews. Calls of rounds with nothing shown between them share one group entry.
export interface ToolStart extends ToolOrigin {
  groupId: string;
  toolUseId: string;
  name: string;
  displayOrder?: number;
  input: unknown;
}

export interface ToolEnd extends ToolOrigin, ToolOutcomeDetail {
  groupId: string;
  toolUseId: string;
  result?: string;
  isError?: boolean;
  /**
   * Wins over isError when both are set.
   */
  cancelled?: boolean;
}

export type ToolReview = Omit<PermissionReviewEntry, 'kind' | 'displayOrder' | 'createdAt'> & { displayOrder?: number };

/** Only the last lines are shown, and a build can print for hours. */
const MAX_LIVE_OUTPUT_CHARS = 64 * 1024;

/**
 * Searches groupIds, not groupId: after a join, the entry's groupId names only the first of its
 * rounds.
 */
const findGroup = (entries: TranscriptEntries, groupId: string) =>
  findLastEntry(entries, 'tool_group', (group) => group.groupIds.includes(groupId));

export function applyToolStart(entries: TranscriptEntries, start: ToolStart): TranscriptEntries {
  const { groupId, toolUseId, name, displayOrder = 0, input } = start;
  const row: ToolRow = {
    toolUseId,
    name,
    displayOrder,
    status: 'running',
    input,
    ...knownOrigin(start),
    startedAt: Date.now(),
  };
  const listed = findGroup(entries, groupId);
  // A round that is already listed gets its row there, even when other entries have followed. A
  // repeated start replaces the row of the same toolUseId instead of adding a second one.
  if (listed) return entries.with(listed.at, { ...listed.entry, status: 'running', tools: withRow(listed.entry, row) });

  const last = entries.at(-1);
  // Any other kind of entry at the end separates the rounds. With nothing between them, rounds g1
  // and g2 share one entry with groupId g1 and groupIds [g1, g2].
  if (last?.kind !== 'tool_group') {
    return [...entries, { kind: 'tool_group', groupId, groupIds: [groupId], status: 'running', tools: [row] }];
  }
  const joined: ToolGroupEntry = {
    ...last,
    groupIds: [...last.groupIds, groupId],
    status: 'running',
    tools: [...last.tools, row],
  };
  return entries.with(-1, joined);
}

function withRow({ tools }: ToolGroupEntry, row: ToolRow): readonly ToolRow[] {
  const at = tools.findIndex((tool) => tool.toolUseId === row.toolUseId);
  return at === -1 ? [...tools, row] : tools.with(at, row);
}

/**
 * Empty strings count as unknown and are dropped. applyToolEnd relies on this: spreading the
 * result over a row cannot erase the origin that the start gave.
 */
const knownOrigin = ({ source, category, pluginId, mcpServerId }: ToolOrigin): ToolOrigin =>
  definedFields({
    source: source || undefined,
    category: category || undefined,
    pluginId: pluginId || undefined,
    mcpServerId: mcpServerId || undefined,
  });

function findRow(entries: TranscriptEntries, groupId: string, toolUseId: string) {
  const found = findGroup(entries, groupId);
  const row = found?.entry.tools.find((tool) => tool.toolUseId === toolUseId);
  // Carries position, group and row together, so that replaceRow needs no second search; falsy
  // when either group or row is missing.
  return found && row && { ...found, row };
}

function replaceRow(entries: TranscriptEntries, { at, entry }: FoundEntry<'tool_group'>, row: ToolRow) {
  const tools = withRow(entry, row);
  // One running row keeps the whole group running. Rows that failed or were cancelled count as
  // finished, so the group has no error status of its own.
  const status = tools.some((tool) => tool.status === 'running') ? 'running' : 'done';
  return entries.with(at, { ...entry, status, tools });
}

export function appendToolOutput(
  entries: TranscriptEntries,
  { groupId, toolUseId, text }: { groupId: string; toolUseId: string; text: string },
): TranscriptEntries {
  const found = findRow(entries, groupId, toolUseId);
  // Covers a missing row as well as output that arrives after the end. The very same list goes
  // back, so a comparison by identity sees no change.
  if (found?.row.status !== 'running' || text === '') return entries;
  // The limit is applied to the joined text, so many small pieces are held to it just like one
  // large piece.
  const liveOutput = lastChars((found.row.liveOutput ?? '') + text, MAX_LIVE_OUTPUT_CHARS);
  return replaceRow(entries, found, { ...found.row, liveOutput });
}

export function applyToolEnd(entries: TranscriptEntries, end: ToolEnd): TranscriptEntries {
  const found = findRow(entries, end.groupId, end.toolUseId);
  if (!found) return entries;
  const { executionPlan, uiPayload, browserPreview, durationMs } = end;
  // The order matters: later spreads win over the stored row. The inner definedFields keeps an
  // absent plan, payload, preview or duration from overwriting what the row has, while the
  // undefined startedAt and liveOutput are meant to overwrite, and the outer call then removes
  // them.
  const row: ToolRow = definedFields({
    ...found.row,
    ...knownOrigin(end),
    ...definedFields({ executionPlan, uiPayload, browserPreview, durationMs }),
    status: end.cancelled ? 'cancelled' : end.isError ? 'error' : 'done',
    result: end.result,
    startedAt: undefined,
    liveOutput: undefined,
  });
  const next = replaceRow(entries, found, row);
  const answer = deriveAskUserAnswer(row);
  // Keeps a repeated end from appending the same answer twice.
  const isAnswered = findLastEntry(next, 'ask_user_answer', (entry) => entry.sourceToolUseId === end.toolUseId);
  return answer && !isAnswered ? [...next, answer] : next;
}

export function upsertPermissionReview(entries: TranscriptEntries, review: ToolReview): TranscriptEntries {
  const found = findLastEntry(entries, 'permission_review', (entry) => entry.toolUseId === review.toolUseId);
  // Built afresh rather than merged: a reason missing from a later review is gone from the entry.
  // Only createdAt is carried over, so an updated review keeps its first time as well as its
  // place.
  const entry: PermissionReviewEntry = definedFields({
    kind: 'permission_review',
    status: review.status,
    toolName: review.toolName,
    groupId: review.groupId,
    toolUseId: review.toolUseId,
    displayOrder: review.displayOrder ?? 0,
    createdAt: found?.entry.createdAt ?? Date.now(),
    toolCategory: review.toolCategory || undefined,
    source: review.source || undefined,
    verdictLevel: review.verdictLevel || undefined,
    reason: review.reason || undefined,
    approvalPurpose: review.approvalPurpose || undefined,
  });
  return found ? entries.with(found.at, entry) : [...entries, entry];
}
