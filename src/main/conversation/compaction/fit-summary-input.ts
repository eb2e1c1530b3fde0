import type { ChatMessage } from '../../../shared/chat-message.ts';
import { lastChars } from '../../../shared/text-window.ts';
import { estimateRow, isBoundary, rowText } from './history-rows.ts';

export interface FittedRows {
  rows: ChatMessage[];
  dropped: ChatMessage[];
  clipped: ChatMessage[];
}

/**
 * Gives up the oldest rows until the model can read the rest. The summary of an earlier compaction goes last: it alone
 * still knows what came before it. What is left in the end is clipped if the model's own limit is known.
 */
export function fitSummaryInput(given: readonly ChatMessage[], room: number, canClip: boolean): FittedRows {
  const tokensOf = new Map(given.map((row) => [row, estimateRow(row)]));
  let total = [...tokensOf.values()].reduce((sum, tokens) => sum + tokens, 0);
  const dropped = new Set<ChatMessage>();
  const latest = given.findLast((row) => !isBoundary(row));
  for (const row of given) {
    if (total <= room) break;
    if (isBoundary(row) || row === latest) continue;
    dropped.add(row);
    total -= tokensOf.get(row)!;
  }

  let rows = given.filter((row) => !dropped.has(row));
  const clipped: ChatMessage[] = [];
  for (const row of canClip ? rows.toReversed() : []) {
    if (total <= room) break;
    const tokens = tokensOf.get(row)!;
    const shorter = clip(row, room - (total - tokens));
    rows = rows.map((one) => (one === row ? shorter : one));
    total += estimateRow(shorter) - tokens;
    clipped.push(row);
  }
  return { rows, dropped: [...dropped], clipped };
}

function clip(row: ChatMessage, room: number): ChatMessage {
  const text = lastChars(rowText(row), Math.max(0, Math.floor((room - 64) * 3)));
  return { ...row, content: `[earlier content archived]\n${text}` };
}
