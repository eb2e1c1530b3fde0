import type { ChatMessage, ChatMessageMeta, ToolResultMessage } from '../../../shared/chat-message.ts';
import { parseOutputCaptureMeta } from './output-capture.ts';
import { trimOversizedToolResult } from './token-estimate.ts';
import { buildCompactedToolResultStub } from './tool-result-stub.ts';

// Cheap ways to keep a request small before anything has to be summarised. They only mark rows: the full texts
// stay in memory, and the stubs are made when a row leaves for a provider or for the disk.

const STUB_WORTH_CHARS = 200;

/** Read back piece by piece on purpose; a stub of such a piece would send the model in circles. */
const READING_TOOL = 'read_tool_result_chunk';
/** Instructions that the model still follows long after they were loaded, and not only their head and tail. */
const SKILL_TOOL = 'skill_load';

export interface StaleTruncationOptions {
  preserveRecentToolResults: number;
  minStubThreshold?: number;
}

export interface StaleTruncationResult {
  marked: boolean;
  markedCount: number;
  freedCharsOnSerialize: number;
}

export interface ImageEvictionResult {
  evicted: boolean;
  evictedCount: number;
  freedChars: number;
}

export function markOversizedToolResult(row: ChatMessage, options: { recompute?: boolean } = {}): ChatMessage {
  if (row.role !== 'tool_result') return row;
  const checked = withCheckedCapture(row);
  if (checked.meta?.truncated && !options.recompute) return checked;

  const isWhole = checked.toolName === READING_TOOL || checked.toolName === SKILL_TOOL;
  const { truncated } = isWhole ? {} : trimOversizedToolResult(checked.content);
  const { truncated: hadMark, serializedStub: hadStub, ...meta } = checked.meta ?? {};
  if (truncated) return { ...checked, meta: { ...meta, truncated } };
  return options.recompute && (hadMark || hadStub) ? { ...checked, meta } : checked;
}

function withCheckedCapture(row: ToolResultMessage): ToolResultMessage {
  if (row.meta?.outputArtifact === undefined) return row;
  const { outputArtifact, ...meta } = row.meta;
  const capture = parseOutputCaptureMeta(outputArtifact);
  return {
    ...row,
    meta: capture ? { ...meta, outputArtifact: capture } : { ...meta, outputArtifactUnavailable: true },
  };
}

export function markStaleToolResults(
  rows: ChatMessage[],
  { preserveRecentToolResults, minStubThreshold = STUB_WORTH_CHARS }: StaleTruncationOptions,
): { messages: ChatMessage[]; result: StaleTruncationResult } {
  const compactedAt = new Date().toISOString();
  let markedCount = 0;
  let freedCharsOnSerialize = 0;
  const messages = mapOldToolResults(rows, preserveRecentToolResults, (row) => {
    const worthIt = row.content.length >= minStubThreshold || row.image;
    if (row.meta?.compactedAt || !worthIt || mustStayReadable(row)) return row;
    const stubChars = buildCompactedToolResultStub(row.toolName, row.content.length).length;
    markedCount += 1;
    freedCharsOnSerialize += Math.max(0, row.content.length - stubChars) + (row.image?.data.length ?? 0);
    return withToolResultMarks(row, { dropImage: true, compactedAt });
  });
  return {
    messages: markedCount ? messages : rows,
    result: { marked: markedCount > 0, markedCount, freedCharsOnSerialize },
  };
}

/** A stub that came from disk cannot shrink again; its text is all there is. */
const mustStayReadable = (row: ToolResultMessage) => row.toolName === SKILL_TOOL || row.meta?.serializedStub === true;

/** `keep` counts tool results, not images. */
export function evictToolResultImages(
  rows: ChatMessage[],
  keep: number,
): { messages: ChatMessage[]; result: ImageEvictionResult } {
  let evictedCount = 0;
  let freedChars = 0;
  const messages = mapOldToolResults(rows, keep, (row) => {
    if (!row.image) return row;
    evictedCount += 1;
    freedChars += row.image.data.length;
    return withToolResultMarks(row, { dropImage: true });
  });
  return {
    messages: evictedCount ? messages : rows,
    result: { evicted: evictedCount > 0, evictedCount, freedChars },
  };
}

function mapOldToolResults(
  rows: ChatMessage[],
  keep: number,
  change: (row: ToolResultMessage) => ToolResultMessage,
): ChatMessage[] {
  let old = rows.filter((row) => row.role === 'tool_result').length - Math.max(0, keep);
  return rows.map((row) => (row.role === 'tool_result' && old-- > 0 ? change(row) : row));
}

export function withToolResultMarks(
  row: ToolResultMessage,
  { dropImage, compactedAt }: { dropImage?: boolean; compactedAt?: string },
): ToolResultMessage {
  const { image, ...rest } = row;
  const marked: ToolResultMessage = dropImage || !image ? rest : row;
  return compactedAt === undefined
    ? marked
    : { ...marked, meta: { ...row.meta, compactedAt } satisfies ChatMessageMeta };
}
