import type { OutputCaptureMeta, ToolResultTruncation } from '../../../shared/chat-message.ts';
import { estimateTokens } from '../../../shared/models/token-estimate.ts';
import { buildHeadTailPreview } from '../../../shared/text-window.ts';
import { assertValidToolUseId } from '../../../shared/tool-use-id.ts';
import { parseOutputCaptureMeta } from './output-capture.ts';
import { OVERSIZED_TOOL_RESULT_TOKENS, serializeMessageForEstimation } from './token-estimate.ts';

// The text that a model sees in place of a tool result that is too large or too old: what it was, a glimpse of
// it, and how to read the rest.
const STUB_MAX_CHARS = 3_000;
const PREVIEW_MAX_CHARS = 1_600;
const PREVIEW_MAX_LINES = 80;
const TOOL_LABEL_MAX_CHARS = 128;

export interface ToolResultStubOptions {
  outputArtifact?: unknown;
  outputArtifactUnavailable?: boolean;
  artifactUnavailable?: { maxBytes: number };
}

type Source =
  | { kind: 'lost-capture' }
  | { kind: 'capture'; capture: OutputCaptureMeta }
  | { kind: 'text'; truncation: ToolResultTruncation; notKeptAbove?: number };

export function buildToolResultStub(
  toolUseId: string,
  toolName: string | undefined,
  truncation: ToolResultTruncation | undefined,
  fullText: string | null | undefined,
  options: ToolResultStubOptions = {},
): string {
  assertValidToolUseId(toolUseId);
  const source = sourceOf(truncation, options);
  const id = JSON.stringify(toolUseId);
  const head =
    `[tool_result truncated by host: tool=${toolLabel(toolName)}, toolUseId=${id},` + facts(source, fullText);
  const closing = closingSentence(source, id);
  const label = source.kind === 'text' ? 'Preview of original output' : 'Preview of displayed output';

  const emptyFrame = `\n${label}:\n<head>\n</head>\n<tail>\n</tail>\n<0000000000 chars omitted>`;
  const room = STUB_MAX_CHARS - head.length - closing.length - emptyFrame.length - 1;
  let budget = Math.max(0, Math.min(PREVIEW_MAX_CHARS, room));
  const build = () => `${head}${preview(label, fullText, budget)}${closing}]`;

  let stub = build();
  if (stub.length > STUB_MAX_CHARS) {
    budget = Math.max(0, budget - (stub.length - STUB_MAX_CHARS));
    stub = build();
  }
  // A stub must never itself count as oversized, or it would be stubbed again.
  while (budget > 0 && rowTokens(toolUseId, toolName, stub) > OVERSIZED_TOOL_RESULT_TOKENS) {
    budget = Math.floor(budget * 0.8);
    stub = build();
  }
  return stub;
}

/** The stub of a result that only grew old: one line, no preview. */
export function buildCompactedToolResultStub(toolName: string | undefined, fullLength: number): string {
  return `[tool_result stripped: tool=${toolLabel(toolName)}, originalChars=${fullLength}. Call the tool again if its result is needed.]`;
}

function sourceOf(truncation: ToolResultTruncation | undefined, options: ToolResultStubOptions): Source {
  const capture = parseOutputCaptureMeta(options.outputArtifact);
  if (options.outputArtifactUnavailable === true || (options.outputArtifact !== undefined && !capture)) {
    return { kind: 'lost-capture' };
  }
  if (capture) return { kind: 'capture', capture };
  if (!truncation) throw new Error('tool result stub requires truncation metadata or an output capture');
  return { kind: 'text', truncation, notKeptAbove: options.artifactUnavailable?.maxBytes };
}

function toolLabel(toolName: string | undefined): string {
  const label = (toolName ?? '?').replace(/[^A-Za-z0-9_-]/g, '?');
  return label.length > TOOL_LABEL_MAX_CHARS ? `${label.slice(0, TOOL_LABEL_MAX_CHARS - 1)}?` : label;
}

function facts(source: Source, fullText: string | null | undefined): string {
  switch (source.kind) {
    case 'lost-capture':
      return ' captureStatus=unavailable.';
    case 'capture': {
      const { status, capturedBytes, observedBytes, capturedChars, reason } = source.capture;
      const why = reason ? `, reason=${reason}` : '';
      return ` captureStatus=${status}, capturedBytes=${capturedBytes}, observedBytes=${observedBytes}, capturedChars=${capturedChars}${why}.`;
    }
    case 'text': {
      const { originalLines, originalTokens, originalBytes } = source.truncation;
      const count = (value: number) => (value === -1 ? 'scan-skipped' : value);
      const chars = fullText?.length ?? originalBytes;
      return ` originalLines=${count(originalLines)}, originalTokens=${count(originalTokens)}, originalChars=${chars}, originalBytes=${originalBytes}.`;
    }
  }
}

function closingSentence(source: Source, id: string): string {
  const readHint =
    ` Call read_tool_result_chunk with toolUseId=${id} and offset=0. maxChars defaults to 3000 and accepts 500..5000.` +
    ' Continue from nextOffset, or pass a literal query with an offset to search.';
  if (source.kind === 'lost-capture') {
    return ' The stored output reference is missing or invalid; no artifact can be recovered.';
  }
  if (source.kind === 'capture') {
    switch (source.capture.status) {
      case 'unavailable':
        return ' The captured output is unavailable; no artifact can be recovered.';
      case 'partial':
        return (
          ` Only the retained portion is available; the complete command output was not captured.${readHint}` +
          ' hasMore describes the retained range, not source completeness.'
        );
      case 'complete':
        return ` The complete captured output is available.${readHint}`;
    }
  }
  if (source.notKeptAbove !== undefined) {
    return ` The verbatim artifact was not retained because it exceeded the host artifact storage cap (${source.notKeptAbove} bytes).`;
  }
  return ` The verbatim result remains available.${readHint}`;
}

function preview(label: string, fullText: string | null | undefined, budget: number): string {
  if (fullText === null || fullText === undefined) return '';
  const { head, tail, omittedChars } = buildHeadTailPreview(fullText, budget, PREVIEW_MAX_LINES);
  const start = `\n${label}:\n<head>\n${head}\n</head>`;
  return tail === '' ? start : `${start}\n<${omittedChars} chars omitted>\n<tail>\n${tail}\n</tail>`;
}

function rowTokens(toolUseId: string, toolName: string | undefined, content: string): number {
  return estimateTokens(serializeMessageForEstimation({ role: 'tool_result', toolUseId, toolName, content }));
}
