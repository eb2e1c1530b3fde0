/*
 * Reads the marks that a stored tool result carries about its own text, and recognises the notes
 * the host writes in place of such a text. The parsers take unknown values and return either a
 * fresh object with just the known fields or undefined, so callers can treat a broken mark like a
 * missing one.
 */
import type { ChatMessageMeta, ToolResultTruncation } from '../../shared/chat-message.ts';
import { isRecord } from '../../shared/is-record.ts';
import { TOOL_RESULT_BYTE_CAP } from '../conversation/history/output-capture.ts';

// What a stored row says about its own text, believed only when it is whole.

type ArtifactUnavailable = NonNullable<ChatMessageMeta['artifactUnavailable']>;

export const EPOCH = new Date(0).toISOString();

export const TOO_LARGE: ArtifactUnavailable = { reason: 'artifact-too-large', maxBytes: TOOL_RESULT_BYTE_CAP };

export function parseToolResultTruncation(value: unknown): ToolResultTruncation | undefined {
  if (!isRecord(value)) return undefined;
  const { originalLines, originalTokens, originalBytes, trimmedAt } = value;
  // Number.isFinite does not convert, so "30000" fails just as NaN or a missing count does. One
  // bad count rejects the whole mark, while a missing trimmedAt merely falls back to EPOCH.
  if (![originalLines, originalTokens, originalBytes].every(Number.isFinite)) return undefined;
  return {
    originalLines: originalLines as number,
    originalTokens: originalTokens as number,
    originalBytes: originalBytes as number,
    trimmedAt: typeof trimmedAt === 'string' ? trimmedAt : EPOCH,
  };
}

export function parseArtifactUnavailable(value: unknown): ArtifactUnavailable | undefined {
  if (!isRecord(value) || value.reason !== 'artifact-too-large' || !Number.isFinite(value.maxBytes)) return undefined;
  return { reason: value.reason, maxBytes: value.maxBytes as number };
}

/**
 * Beginnings only, since the rest of a note varies from result to result.
 */
const STUB_STARTS = ['[tool_result truncated by host', '[tool_result stripped:'];

/** The text is the host's own note in place of a result. */
export const isHostStubText = (content: string): boolean => STUB_STARTS.some((start) => content.startsWith(start));
