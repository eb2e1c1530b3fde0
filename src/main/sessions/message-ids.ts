import type { ChatMessage } from '../../shared/chat-message.ts';
import { isRecord } from '../../shared/is-record.ts';
import { sha256Hex } from '../files/digest.ts';

// Rows are known by their ids: a transcript is extended by comparing them, and windows name messages by them. A row that
// comes without one gets the same id at every load.

export function deriveMessageId(sessionId: string, seed: string): string {
  const digest = sha256Hex(`${sessionId}\n${seed}`);
  return `${digest.slice(0, 8)}-${digest.slice(8, 12)}-8${digest.slice(13, 16)}-a${digest.slice(17, 20)}-${digest.slice(20, 32)}`;
}

export function assignMissingMessageIds(sessionId: string, rows: readonly ChatMessage[]): ChatMessage[] {
  const taken = new Set<string>();
  const isOwner = rows.map((row) => {
    const id = idOf(row);
    if (id === undefined || taken.has(id)) return false;
    taken.add(id);
    return true;
  });
  return rows.map((row, index) => {
    if (isOwner[index] || !isRecord(row)) return row;
    let messageId = deriveMessageId(sessionId, `row:${index}`);
    for (let again = 1; taken.has(messageId); again += 1) {
      messageId = deriveMessageId(sessionId, `row:${index}:${again}`);
    }
    taken.add(messageId);
    return { ...row, meta: { ...row.meta, messageId } };
  });
}

/** Nothing when a row has no id: such a list cannot be compared. */
export function messageIdentityList(rows: readonly ChatMessage[]): string[] | undefined {
  const ids = rows.map(idOf);
  return ids.includes(undefined) ? undefined : (ids as string[]);
}

function idOf(row: ChatMessage): string | undefined {
  const id: unknown = isRecord(row) ? row.meta?.messageId : undefined;
  return typeof id === 'string' && id !== '' ? id : undefined;
}
