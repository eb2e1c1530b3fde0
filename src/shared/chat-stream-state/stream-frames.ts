/*
 * Folds stream frames into a chat's transcript entries, giving back a list and leaving the given
 * one unchanged. isToolStreamFrame narrows a frame to the kinds that applyToolStreamFrame handles.
 * From there tool calls and permission reviews go on to the functions of tool-entries.ts, while
 * turn summaries and compaction dividers are built here and appended at the end.
 */
import type { ChatStreamFrame, ChatStreamFrameOf } from '../chat-stream-frame.ts';
import { definedFields } from '../defined-fields.ts';
import { normalizeSubscriptionUsageTelemetry, type SubscriptionUsageTelemetry } from '../subscription-runtimes.ts';
import type { CheckpointEntry, TranscriptEntries, TranscriptEntry, TurnSummaryEntry } from '../transcript-entries.ts';
import type { TurnSummary } from '../turn-summary.ts';
import { removeStreamingStatus } from './answer-entries.ts';
import { appendToolOutput, applyToolEnd, applyToolStart, upsertPermissionReview } from './tool-entries.ts';

// The frames that say everything themselves. Texts and ends of rounds need what a controller gathered before them.
const TOOL_FRAME_TYPES = [
  'permission_review',
  'tool_start',
  'tool_output',
  'tool_end',
  'turn_summary',
  'compact_notice',
] as const;
/**
 * Typed as a set of plain strings, so that has() takes the type of any chat frame without a cast.
 */
export const TOOL_STREAM_FRAME_TYPES: ReadonlySet<string> = new Set(TOOL_FRAME_TYPES);

/**
 * Derived from the same list as the set, so guard and type cannot drift apart. A type added to the
 * list also needs a case in applyToolStreamFrame.
 */
export type ToolStreamFrame = ChatStreamFrameOf<(typeof TOOL_FRAME_TYPES)[number]>;

export const isToolStreamFrame = (frame: ChatStreamFrame): frame is ToolStreamFrame =>
  TOOL_STREAM_FRAME_TYPES.has(frame.type);

export function applyToolStreamFrame(entries: TranscriptEntries, frame: ToolStreamFrame): TranscriptEntries {
  // Output only grows a row that exists, so it leaves before the streaming status is touched.
  if (frame.type === 'tool_output') return appendToolOutput(entries, frame);
  const next = removeStreamingStatus(entries); // what it announced has come
  switch (frame.type) {
    case 'permission_review':
      // The spread also carries frame fields that no entry has. They go no further, because
      // upsertPermissionReview picks its fields by name.
      return upsertPermissionReview(next, { ...frame, status: frame.reviewStatus, toolCategory: frame.category });
    case 'tool_start':
      return applyToolStart(next, { ...frame, name: frame.toolName });
    case 'tool_end':
      return applyToolEnd(next, frame);
    case 'turn_summary':
      return [...next, turnSummaryEntry(frame)];
    case 'compact_notice':
      return [...next, ...checkpointEntries(frame, frame.estimatedAfter)];
  }
}

export function turnSummaryEntry(summary: TurnSummary): TurnSummaryEntry {
  // Only undefined is dropped: a count of 0 stays, while a flag that is false leaves no field at
  // all.
  return definedFields({
    kind: 'turn_summary',
    turnDurationMs: summary.turnDurationMs,
    toolCount: summary.toolCount,
    cumulativeToolMs: summary.cumulativeToolMs,
    tokensIn: summary.tokensIn,
    freshInputTokens: summary.freshInputTokens,
    tokensOut: summary.tokensOut,
    endedByEndTurn: summary.endedByEndTurn === true ? true : undefined,
    cutAtLengthLimit: summary.cutAtLengthLimit === true ? true : undefined,
    cacheReadTokens: summary.cacheReadTokens,
    cacheWriteTokens: summary.cacheWriteTokens,
    vendorProvider: summary.vendorProvider,
    vendorModel: summary.vendorModel,
    usageByModel: summary.usageByModel,
    subscriptionUsage: normalizeSubscriptionUsageList(summary.subscriptionUsage),
    breakdown: summary.breakdown,
  });
}

/** The divider, and how full the context is after the compaction when that is known. */
export function checkpointEntries(
  checkpoint: Omit<CheckpointEntry, 'kind'>,
  contextTokensAfter: number | undefined,
): TranscriptEntry[] {
  // Picked by name, since applyToolStreamFrame passes a whole frame, whose other fields must not
  // land in the entry.
  const { removedMessages, freedTokens, compactNum, trigger, compactStatus, summary, truncatedDir } = checkpoint;
  const divider: CheckpointEntry = definedFields({
    kind: 'checkpoint',
    removedMessages,
    freedTokens,
    compactNum,
    trigger,
    compactStatus,
    summary,
    truncatedDir,
  });
  // Number.isFinite is false for undefined and NaN too, which is what makes the assertions after
  // it hold. An estimate of 1234.7 becomes 1234 tokens.
  if (!Number.isFinite(contextTokensAfter) || contextTokensAfter! <= 0) return [divider];
  return [divider, { kind: 'context_usage', tokensIn: Math.floor(contextTokensAfter!), source: 'compact-estimate' }];
}

/** The records that hold; nothing when none does. */
export function normalizeSubscriptionUsageList(value: unknown): SubscriptionUsageTelemetry[] | undefined {
  if (!Array.isArray(value)) return undefined;
  // An item that the normalizer turns down becomes an empty array and vanishes in the flattening,
  // so one bad record does not cost the others.
  const records = value.flatMap((item) => normalizeSubscriptionUsageTelemetry(item) ?? []);
  return records.length > 0 ? records : undefined;
}
