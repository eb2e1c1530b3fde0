import type { PatchChunk, PatchReading } from '../../shared/patch-envelope.ts';

interface Replacement {
  readonly at: number;
  readonly remove: number;
  readonly insert: readonly string[];
}

/** Gives the text of a file its changes. What a chunk expects may differ from the file in blanks at the ends of lines. */
export function applyPatchChunks(content: string, chunks: readonly PatchChunk[]): PatchReading<{ content: string }> {
  const lineEnd = content.includes('\r\n') ? '\r\n' : '\n';
  const hasFinalNewline = content.endsWith('\n');
  const lines = content === '' ? [] : content.split(/\r?\n/);
  if (hasFinalNewline) lines.pop();

  const replacements: Replacement[] = [];
  let cursor = 0;
  for (const [index, { anchor, oldLines, newLines, endOfFile }] of chunks.entries()) {
    const refuse = (reason: string) => ({ ok: false, error: `chunk ${index + 1}: ${reason}` }) as const;
    if (anchor !== null) {
      const found = seekSequence(lines, [anchor], cursor, false);
      if (found === -1) return refuse(`anchor line not found: '${anchor}'`);
      cursor = found + 1;
    }
    if (oldLines.length === 0) {
      if (anchor === null) cursor = lines.length;
      replacements.push({ at: cursor, remove: 0, insert: newLines });
      continue;
    }
    let expected = oldLines;
    let insert = newLines;
    let found = seekSequence(lines, expected, cursor, endOfFile);
    // An empty line between two sections of a patch reads as part of the first one.
    if (found === -1 && oldLines.at(-1) === '') {
      expected = oldLines.slice(0, -1);
      if (newLines.at(-1) === '') insert = newLines.slice(0, -1);
      found = seekSequence(lines, expected, cursor, endOfFile);
    }
    if (found === -1) return refuse(`expected lines not found:\n${oldLines.join('\n')}`);
    const matched = lines.slice(found, found + expected.length);
    replacements.push({ at: found, remove: expected.length, insert: withOwnContext(matched, expected, insert) });
    cursor = found + expected.length;
  }

  for (const { at, remove, insert } of replacements.toReversed()) lines.splice(at, remove, ...insert);
  const text = lines.join(lineEnd);
  return { ok: true, content: hasFinalNewline && lines.length > 0 ? text + lineEnd : text };
}

/** Lines around a change stay as the file has them, also where the patch spells their blanks in another way. */
function withOwnContext(matched: readonly string[], old: readonly string[], fresh: readonly string[]): string[] {
  const shorter = Math.min(old.length, fresh.length);
  let head = 0;
  while (head < shorter && old[head] === fresh[head]) head += 1;
  let tail = 0;
  while (tail < shorter - head && old.at(-1 - tail) === fresh.at(-1 - tail)) tail += 1;
  const changed = fresh.slice(head, fresh.length - tail);
  return [...matched.slice(0, head), ...changed, ...matched.slice(matched.length - tail)];
}

const COMPARISONS: readonly ((line: string) => string)[] = [
  (line) => line,
  (line) => line.trimEnd(),
  (line) => line.trim(),
];

/** The first line of a match, or -1. An exact match anywhere is better than a loose one nearby. */
export function seekSequence(
  lines: readonly string[],
  pattern: readonly string[],
  start: number,
  endOfFile: boolean,
): number {
  if (pattern.length === 0) return start;
  const last = lines.length - pattern.length;
  for (const normalize of COMPARISONS) {
    const wanted = pattern.map(normalize);
    for (let at = endOfFile ? Math.max(last, start) : start; at <= last; at += 1) {
      if (wanted.every((line, index) => normalize(lines[at + index]!) === line)) return at;
    }
  }
  return -1;
}
