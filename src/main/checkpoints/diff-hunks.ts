import type { TurnReviewHunk } from '../../contract/types/chat.ts';
import { countTextLines } from '../../shared/line-changes.ts';
import { sha256Hex } from '../files/digest.ts';

const MAX_DIFF_LINE_TOKENS = 50_000;
const MAX_DIFF_CELLS = 4_000_000;
/** With its own end; the last one may have none. */
const LINE = /[^\r\n]*(?:\r\n?|\n)|[^\r\n]+/g;

interface RawHunk {
  start: number;
  end: number;
  oldText: string;
  newText: string;
  oldStartLine: number;
  newStartLine: number;
}

/**
 * What became of the lines of a text. `whole` gives one hunk even for equal texts, as for a file that was made or deleted.
 * The ids stay the same as long as the same text is compared under the same salt.
 */
export function computeDiffHunks(before: string, after: string, whole: boolean, salt = ''): TurnReviewHunk[] {
  const isEqual = before === after;
  if (isEqual && !whole) return [];
  const hunks = (isEqual ? undefined : compareLines(before, after)) ?? [
    { start: 0, end: before.length, oldText: before, newText: after, oldStartLine: 1, newStartLine: 1 },
  ];
  const lastLine = Math.max(1, countTextLines(after));
  return hunks.map(({ start, end, oldText, newText, oldStartLine, newStartLine }) => {
    const startLine = Math.min(newStartLine, lastLine);
    return {
      id: sha256Hex(JSON.stringify([salt, start, end, oldStartLine, newStartLine, oldText, newText])),
      oldText,
      newText,
      oldStartLine,
      newStartLine,
      startLine,
      endLine: Math.min(lastLine, startLine + Math.max(1, countTextLines(newText)) - 1),
    };
  });
}

/** Answers nothing for texts that differ in too many lines to be compared in reasonable time. */
function compareLines(before: string, after: string): RawHunk[] | undefined {
  const old = before.match(LINE) ?? [];
  const fresh = after.match(LINE) ?? [];
  if (old.length > MAX_DIFF_LINE_TOKENS || fresh.length > MAX_DIFF_LINE_TOKENS) return undefined;

  // What is equal at both ends needs no table, and of a long file that is nearly everything.
  const shorter = Math.min(old.length, fresh.length);
  let first = 0;
  while (first < shorter && old[first] === fresh[first]) first += 1;
  let tail = 0;
  while (tail < shorter - first && old[old.length - 1 - tail] === fresh[fresh.length - 1 - tail]) tail += 1;
  const oldEnd = old.length - tail;
  const newEnd = fresh.length - tail;
  const width = newEnd - first + 1;
  if ((oldEnd - first + 1) * width > MAX_DIFF_CELLS) return undefined;
  const common = commonLengths(old.slice(first, oldEnd), fresh.slice(first, newEnd));
  const commonFrom = (i: number, j: number) => common[(i - first) * width + (j - first)]!;

  const hunks: RawHunk[] = [];
  let offset = old.slice(0, first).reduce((sum, line) => sum + line.length, 0);
  let i = first;
  let j = first;
  const isSame = () => i < oldEnd && j < newEnd && old[i] === fresh[j];
  while (i < oldEnd || j < newEnd) {
    if (isSame()) {
      offset += old[i]!.length;
      i += 1;
      j += 1;
      continue;
    }
    const start = offset;
    const hunk = { oldStartLine: i + 1, newStartLine: j + 1, newText: '' };
    while ((i < oldEnd || j < newEnd) && !isSame()) {
      if (j < newEnd && (i === oldEnd || commonFrom(i, j + 1) >= commonFrom(i + 1, j))) {
        hunk.newText += fresh[j]!;
        j += 1;
      } else {
        offset += old[i]!.length;
        i += 1;
      }
    }
    hunks.push({ ...hunk, start, end: offset, oldText: before.slice(start, offset) });
  }
  return hunks;
}

/** How many lines the ends of both lists have in common, from each pair of places on. */
function commonLengths(old: readonly string[], fresh: readonly string[]): Uint32Array {
  const width = fresh.length + 1;
  const lengths = new Uint32Array((old.length + 1) * width);
  for (let i = old.length - 1; i >= 0; i -= 1) {
    for (let j = fresh.length - 1; j >= 0; j -= 1) {
      const at = i * width + j;
      lengths[at] =
        old[i] === fresh[j] ? lengths[at + width + 1]! + 1 : Math.max(lengths[at + width]!, lengths[at + 1]!);
    }
  }
  return lengths;
}
