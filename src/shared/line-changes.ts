// How many lines a change added and took away. Lines are compared with their ends, so a file whose line ends were
// converted counts as changed throughout.
export interface LineChanges {
  added: number;
  removed: number;
  /** False when the texts differ too much for the lines to be counted in reasonable time. */
  exact: boolean;
}

/**
 * The table holds (removed + 1) * (added + 1) cells, so 999 removed and 999 added lines give
 * exactly 1,000,000 and are still counted, while 1,000 by 999 gives 1,001,000 and is not.
 */
const MAX_TABLE_CELLS = 1_000_000;
const LINE_END = /\r\n?|\n/g;
const LINE = /[^\r\n]*(?:\r\n?|\n)|[^\r\n]+/g;

/**
 * An empty text has no lines, and a last line without a line end still counts: "a\nb" has one
 * break ending at 2, short of length 3, so the result is 2. LINE_END is global and shared, so its
 * lastIndex must be reset before the first test.
 */
export function countTextLines(text: string): number {
  let breaks = 0;
  let lastEnd = 0;
  LINE_END.lastIndex = 0;
  while (LINE_END.test(text)) {
    breaks += 1;
    lastEnd = LINE_END.lastIndex;
  }
  return lastEnd === text.length ? breaks : breaks + 1;
}

export function countLineChanges(before: string, after: string): LineChanges {
  if (before === after) return { added: 0, removed: 0, exact: true };
  const [beforeMiddle, afterMiddle] = withoutEqualLines(before, after);
  const removed = countTextLines(beforeMiddle);
  const added = countTextLines(afterMiddle);
  // One side is empty, so the change is a pure insertion or deletion. Leaving here also keeps
  // match below from returning null.
  if (removed === 0 || added === 0) return { added, removed, exact: true };
  if ((removed + 1) * (added + 1) > MAX_TABLE_CELLS) return { added: 0, removed: 0, exact: false };
  const common = longestCommonSubsequence(beforeMiddle.match(LINE)!, afterMiddle.match(LINE)!);
  return { added: added - common, removed: removed - common, exact: true };
}

function withoutEqualLines(before: string, after: string): [string, string] {
  const start = endOfEqualLines(before, after);
  let beforeEnd = before.length;
  let afterEnd = after.length;
  // Stopping at start keeps a line from being matched from both ends. For "a\na\n" against "a\n"
  // the first line is taken as equal, the loop does not run, and one removed line is left.
  while (beforeEnd > start && afterEnd > start) {
    const beforeLine = lastLineStart(before, start, beforeEnd);
    const afterLine = lastLineStart(after, start, afterEnd);
    if (before.slice(beforeLine, beforeEnd) !== after.slice(afterLine, afterEnd)) break;
    beforeEnd = beforeLine;
    afterEnd = afterLine;
  }
  return [before.slice(start, beforeEnd), after.slice(start, afterEnd)];
}

function endOfEqualLines(before: string, after: string): number {
  const shorter = Math.min(before.length, after.length);
  let lineEnd = 0;
  for (let at = 0; at < shorter && before[at] === after[at]; at += 1) {
    // A carriage return ends a line here only if neither text goes on with a line feed. Otherwise
    // the cut could fall inside a \r\n pair.
    const isCarriageReturn = before[at] === '\r' && before[at + 1] !== '\n' && after[at + 1] !== '\n';
    if (before[at] === '\n' || isCarriageReturn) lineEnd = at + 1;
  }
  return lineEnd;
}

function lastLineStart(text: string, from: number, end: number): number {
  let at = end;
  if (text[at - 1] === '\n') at -= 1;
  // The line's own end is stepped over first, with \r\n as one end, or the search below would stop
  // at once.
  if (at > from && text[at - 1] === '\r') at -= 1;
  while (at > from && text[at - 1] !== '\n' && text[at - 1] !== '\r') at -= 1;
  return at;
}

function longestCommonSubsequence(before: readonly string[], after: readonly string[]): number {
  const numbers = new Map<string, number>();
  const numbered = (line: string) => {
    if (!numbers.has(line)) numbers.set(line, numbers.size);
    return numbers.get(line)!;
  };
  const left = Uint32Array.from(before, numbered);
  const right = Uint32Array.from(after, numbered);
  let previous = new Uint32Array(right.length + 1);
  let current = new Uint32Array(right.length + 1);
  for (const line of left) {
    for (let at = 0; at < right.length; at += 1) {
      current[at + 1] = line === right[at] ? previous[at]! + 1 : Math.max(previous[at + 1]!, current[at]!);
    }
    // The finished row becomes previous and the older one is overwritten next. Index 0 stays 0 in
    // both, standing for an empty right side.
    [previous, current] = [current, previous];
  }
  return previous[right.length]!;
}
