/*
 * Turns pointers to lines of a file into text markers and finds them again in a message. Writing
 * checks the fields and encodes the strings as JSON; reading walks the text from left to right,
 * jumps over pasted blocks and decodes each candidate from a bounded window. Both directions share
 * one validity check. A damaged marker throws instead of being dropped, so one of them refuses the
 * whole message.
 */
import { CodedError } from './coded-error.ts';

// A message can point into the changes of the latest turn: its text then holds a marker, which the window writes and the
// main process reads back. Text that was pasted into the message is nobody's pointer.
export interface FileReference {
  path: string;
  startLine: number;
  endLine: number;
  turnId: string;
  /**
   * Absent when there is no hunk: the marker then says `null`, which is read back as a missing
   * key.
   */
  hunkId?: string;
}

export interface ParsedFileReference {
  start: number;
  end: number;
  /**
   * May occur repeatedly in one message, but then with the same reference each time.
   */
  n: number;
  reference: FileReference;
}

export interface TextRange {
  start: number;
  end: number;
}

export const FILE_REFERENCE_LIMITS = {
  maxPathChars: 1_024,
  maxMarkerChars: 4_096,
  /** Markers looked at in one message. */
  maxOccurrences: 256,
  /** Different references and attachments of one message. */
  maxCount: 64,
  maxDiffLines: 400,
  maxReferenceChars: 24_000,
  maxContextChars: 96_000,
} as const;

const MAX_TURN_ID_CHARS = 512;
const MAX_HUNK_ID_CHARS = 128;

/**
 * A backslash takes the next character with it, so `\"` does not end the string. Bad escapes such
 * as `\q` pass here and fail later in `JSON.parse`.
 */
const JSON_TEXT = String.raw`"(?:[^"\\]|\\.)*"`;
const MARKER_START = /\[File #\d+ — path: /g;
/**
 * Sticky: it matches exactly at `lastIndex`, which must be set before each test and afterwards
 * stands behind the closing quote.
 */
const PATH_TEXT = new RegExp(JSON_TEXT, 'y');
const MARKER = new RegExp(
  String.raw`^\[File #(?<n>\d+) — path: (?<path>${JSON_TEXT}) — lines: (?<startLine>\d+)-(?<endLine>\d+)` +
    String.raw` — turn: (?<turn>${JSON_TEXT}) — hunk: (?<hunk>null|${JSON_TEXT})\]`,
);

const invalid = () => new CodedError('file-reference-invalid');
const tooLarge = () => new CodedError('file-reference-too-large');

/**
 * A leading, doubled or trailing slash yields an empty segment, so `/a` and `a//b` fail on the
 * same rule.
 */
export function isValidFileReference(value: FileReference): boolean {
  const { path, startLine, endLine, turnId, hunkId } = value;
  return (
    isPlainText(path, FILE_REFERENCE_LIMITS.maxPathChars) &&
    !/^~|^[A-Za-z]:|\\/.test(path) &&
    path.split('/').every((segment) => segment !== '' && segment !== '.' && segment !== '..') &&
    Number.isSafeInteger(startLine) &&
    startLine >= 1 &&
    Number.isSafeInteger(endLine) &&
    endLine >= startLine &&
    isPlainText(turnId, MAX_TURN_ID_CHARS) &&
    (hunkId === undefined || isPlainText(hunkId, MAX_HUNK_ID_CHARS))
  );
}

function isPlainText(value: unknown, maxChars: number): value is string {
  // oxlint-disable-next-line no-control-regex
  return typeof value === 'string' && value !== '' && value.length <= maxChars && !/[\u0000-\u001f\u007f]/.test(value);
}

export function formatFileReference(n: number, reference: FileReference): string {
  if (!Number.isSafeInteger(n) || n < 1 || !isValidFileReference(reference)) throw invalid();
  const { path, startLine, endLine, turnId, hunkId = null } = reference;
  const marker =
    `[File #${n} — path: ${JSON.stringify(path)} — lines: ${startLine}-${endLine}` +
    ` — turn: ${JSON.stringify(turnId)} — hunk: ${JSON.stringify(hunkId)}]`;
  // Valid fields can outgrow the limit once encoded: a lone surrogate becomes six characters, so
  // 1,024 of them in a path take 6,144.
  if (marker.length > FILE_REFERENCE_LIMITS.maxMarkerChars) throw tooLarge();
  return marker;
}

/** The blocks of pasted text, in order and without overlaps. One that is never closed reaches to the end. */
export function pastedTextRanges(text: string): TextRange[] {
  const ends = new Map<string, number>();
  // For a repeated number the last end line wins, because later entries overwrite earlier ones.
  for (const end of text.matchAll(/^----- end Pasted text #(\d+) -----$/gm)) {
    ends.set(end[1]!, end.index + end[0].length);
  }
  const ranges: TextRange[] = [];
  for (const opening of text.matchAll(/^----- Pasted text #(\d+) \(\d+ lines\) -----$/gm)) {
    const start = opening.index;
    // A missing end becomes 0, which is not behind any opening, so the block counts as open, as
    // does one whose end line stands before it.
    const closed = ends.get(opening[1]!) ?? 0;
    const end = closed > start ? closed : text.length;
    const previous = ranges.at(-1);
    // Openings arrive in ascending order, so just the last range can overlap the new one.
    if (previous && start < previous.end) previous.end = Math.max(previous.end, end);
    else ranges.push({ start, end });
  }
  return ranges;
}

export function parseFileReferences(text: string): ParsedFileReference[] {
  const { maxMarkerChars, maxOccurrences, maxCount } = FILE_REFERENCE_LIMITS;
  const pasted = pastedTextRanges(text);
  const found: ParsedFileReference[] = [];
  const known = new Map<number, string>();
  let occurrences = 0;
  let next = 0;
  for (const { index: start, 0: opening } of text.matchAll(MARKER_START)) {
    // `matchAll` also reports openings inside a path that has already been read; `next` skips
    // those.
    if (start < next) continue;
    const block = pasted.find((range) => start >= range.start && start < range.end);
    if (block) next = block.end;
    if (block || text[start + opening.length] !== '"') continue; // a file that is only mentioned
    occurrences += 1;
    if (occurrences > maxOccurrences) throw tooLarge();

    // One character more than allowed, so that a marker cut off by the window can be told from one
    // that simply ends too soon.
    const window = text.slice(start, start + maxMarkerChars + 1);
    const refuse = () => (window.length > maxMarkerChars ? tooLarge() : invalid());
    PATH_TEXT.lastIndex = opening.length;
    if (!PATH_TEXT.test(window)) throw refuse();
    if (!window.startsWith(' — lines: ', PATH_TEXT.lastIndex)) {
      next = start + PATH_TEXT.lastIndex;
      continue;
    }
    const match = MARKER.exec(window);
    if (!match) throw refuse();
    if (match[0].length > maxMarkerChars) throw tooLarge();

    const { n, reference } = decode(match.groups!);
    // `decode` adds the keys in a fixed order, so equal references give equal strings.
    const identity = JSON.stringify(reference);
    if ((known.get(n) ?? identity) !== identity) throw invalid();
    known.set(n, identity);
    if (known.size > maxCount) throw tooLarge();
    next = start + match[0].length;
    found.push({ start, end: next, n, reference });
  }
  return found;
}

function decode(fields: Record<string, string>): Pick<ParsedFileReference, 'n' | 'reference'> {
  const n = Number(fields['n']);
  let reference: FileReference;
  try {
    const hunkId = JSON.parse(fields['hunk']!) as string | null;
    reference = {
      path: JSON.parse(fields['path']!) as string,
      startLine: Number(fields['startLine']),
      endLine: Number(fields['endLine']),
      turnId: JSON.parse(fields['turn']!) as string,
      ...(hunkId !== null && { hunkId }),
    };
  } catch {
    throw invalid();
  }
  // The pattern takes digits of any length; numbers too large to be exact are refused here.
  if (!Number.isSafeInteger(n) || n < 1 || !isValidFileReference(reference)) throw invalid();
  return { n, reference };
}
