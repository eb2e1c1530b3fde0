// Channels of document previews and of what a window shows of the agent's work.
import { isRecord } from '../../shared/is-record.ts';
import type { CHANNELS } from '../channels.ts';
import type { IpcResult } from '../ipc-result.ts';

/** The agent asks the window of its session to open a document. */
export interface DocumentOpenRequest {
  requestId: string;
  sessionId: string;
  path: string;
  expiresAt: number;
}

export interface DocumentOpenAck {
  requestId: string;
  sessionId: string;
  opened: boolean;
}

/** A file as a window shows it: its text, or an image. Refused as "too-large", "binary-file" or "unsupported". */
export type FilePreview = IpcResult<{ text: string; truncated?: true } | { dataUrl: string }>;

const isFilled = (value: unknown): value is string => typeof value === 'string' && value !== '';

export function parseDocumentOpenRequest(value: unknown): DocumentOpenRequest | undefined {
  if (!isRecord(value)) return undefined;
  const { requestId, sessionId, path, expiresAt } = value;
  if (!isFilled(requestId) || !isFilled(sessionId) || !isFilled(path) || !Number.isSafeInteger(expiresAt))
    return undefined;
  return { requestId, sessionId, path, expiresAt: expiresAt as number };
}

export function parseDocumentOpenAck(value: unknown): DocumentOpenAck | undefined {
  if (!isRecord(value)) return undefined;
  const { requestId, sessionId, opened } = value;
  return isFilled(requestId) && isFilled(sessionId) && typeof opened === 'boolean'
    ? { requestId, sessionId, opened }
    : undefined;
}

declare module '../channel-map.ts' {
  interface RequestMap {
    [CHANNELS.preview.documentOpenAck]: { args: [ack: DocumentOpenAck]; answer: IpcResult };
    [CHANNELS.preview.readFile]: { args: [path: string, window?: unknown]; answer: FilePreview };
    [CHANNELS.preview.readDocument]: { args: [path: string, sheetIndex: number, sessionId?: string]; answer: unknown };
    [CHANNELS.preview.observationAck]: { args: [request: unknown]; answer: IpcResult<{ observation?: unknown }> };
    [CHANNELS.preview.observationPreview]: { args: [request: unknown]; answer: IpcResult };
  }
  interface EventMap {
    [CHANNELS.preview.documentOpenRequest]: DocumentOpenRequest;
    [CHANNELS.preview.observationEvents]: unknown[];
    [CHANNELS.preview.observationPreviewFrames]: unknown;
  }
}
