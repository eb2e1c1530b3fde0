/*
 * Shrinks single messages whose estimate is above 30,000 tokens to their last lines, and registers
 * the whole text with the side files under the path that the shortened row names. Rows keep their
 * order and number, and a row that is left alone comes back as the same object. Nothing reaches
 * the disk here: the texts wait in SideFiles until its write method runs.
 */
import type { ChatMessage, UserContentPart } from '../../../shared/chat-message.ts';
import { lastChars } from '../../../shared/text-window.ts';
import { countLines } from '../history/token-estimate.ts';
import { estimateRow, rowText } from './history-rows.ts';
import { fullText, type SideFiles } from './side-files.ts';

const OVERSIZED_TOKENS = 30_000;
/** A message that barely shrinks would be cut again before every request. */
const WORTH_TOKENS = 1_000;

const TAIL_LINES = 30;
const TAIL_CHARS = 16_000;
const INPUT_CHARS = 1_000;

/** Leaves the end of each message that is too large to keep; its whole text goes to a file. */
export function cutOversizedMessages(
  rows: readonly ChatMessage[],
  files: SideFiles,
): { rows: ChatMessage[]; cutCount: number } {
  let cutCount = 0;
  const cut = rows.map((row, index) => {
    const tokens = estimateRow(row);
    if (tokens <= OVERSIZED_TOKENS) return row;
    const path = files.pathFor(`msg-${index}`);
    const shorter = shorten(row, path);
    // Attachments and short tool inputs stay, so a large row may hardly shrink. It is then
    // returned untouched and its text is not registered: 30,500 tokens that would become 29,800
    // save only 700.
    if (tokens - estimateRow(shorter) < WORTH_TOKENS) return row;
    files.add(path, fullText(row));
    cutCount += 1;
    return shorter;
  });
  return { rows: cut, cutCount };
}

function shorten(row: ChatMessage, path: string): ChatMessage {
  const text = rowText(row);
  const lines = text.split('\n').slice(-TAIL_LINES).join('\n');
  const tail = lastChars(lines, TAIL_CHARS);
  // A tail cut by the character limit usually starts inside a line, which counts as missing. Of 30
  // lines with 1,000 characters each, 16,000 characters hold 15 whole lines and a part of another.
  const wholeLines = countLines(tail) - (tail.length < lines.length ? 1 : 0);
  const missing = countLines(fullText(row)) - wholeLines;
  const content = `[…earlier ${missing} lines truncated, full content saved to ${path}]\n${tail}`;
  switch (row.role) {
    case 'tool_result':
      return { ...row, content };
    case 'assistant':
      return {
        ...row,
        content,
        ...(row.toolCalls && { toolCalls: row.toolCalls.map((call) => ({ ...call, input: shortInput(call.input) })) }),
      };
    case 'user': {
      if (typeof row.content === 'string') return { ...row, content };
      // A text file cannot hold an attachment, so it stays with its message.
      const attached = row.content.filter((part): part is UserContentPart => part.type !== 'text');
      return { ...row, content: [{ type: 'text', text: content }, ...attached] };
    }
  }
}

const shortInput = (input: Record<string, unknown>): Record<string, unknown> =>
  Object.fromEntries(
    Object.entries(input).map(([name, value]) => {
      // The limit holds for each argument by itself. JSON.stringify gives undefined for a value
      // such as undefined, which then counts as length 0 and stays.
      const length = JSON.stringify(value)?.length ?? 0;
      return [name, length > INPUT_CHARS ? `[${length} characters truncated]` : value];
    }),
  );
