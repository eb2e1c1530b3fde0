import { isRecord } from '../../shared/is-record.ts';

// What is known of a turn that is running: when it began, and the answer that is still being streamed. It outlives a host
// that ends in the middle, and the next load of the session makes rows of it.

export interface TurnPartial {
  messageId: string;
  content: string;
  thought?: string;
  updatedAt: number;
}

export interface TurnJournalRecord {
  v: 1;
  startedAt: number;
  partial?: TurnPartial;
}

const PARTIAL_CONTENT_CHARS = 400_000;
const MESSAGE_ID_CHARS = 256;

export function parseTurnJournalRecord(text: string): TurnJournalRecord | null {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    return null;
  }
  if (!isRecord(value) || value.v !== 1 || !Number.isFinite(value.startedAt)) return null;
  const startedAt = value.startedAt as number;
  if (value.partial === undefined) return { v: 1, startedAt };
  const partial = parsePartial(value.partial);
  return partial && { v: 1, startedAt, partial };
}

function parsePartial(value: unknown): TurnPartial | null {
  if (!isRecord(value)) return null;
  const { messageId, content, thought, updatedAt } = value;
  if (typeof messageId !== 'string' || messageId === '' || messageId.length > MESSAGE_ID_CHARS) return null;
  if (typeof content !== 'string' || !Number.isFinite(updatedAt)) return null;
  if (thought !== undefined && typeof thought !== 'string') return null;
  return cutPartial({ messageId, content, ...(thought !== undefined && { thought }), updatedAt: updatedAt as number });
}

export function cutPartial({ messageId, content, thought, updatedAt }: TurnPartial): TurnPartial {
  return {
    messageId,
    content: content.slice(0, PARTIAL_CONTENT_CHARS),
    ...(thought && { thought: thought.slice(0, PARTIAL_CONTENT_CHARS) }),
    updatedAt,
  };
}
