/*
 * Chooses the changed hunks that a reference names and fits their old and new texts into the room
 * one reference may take. The texts are cut to a number of lines first, then to a budget of
 * characters. That budget counts serialised JSON, escapes included, so that the finished excerpts
 * fit together into one fenced block.
 */
import type { TurnReview, TurnReviewHunk } from '../../../contract/types/chat.ts';
import { CodedError } from '../../../shared/coded-error.ts';
import { FILE_REFERENCE_LIMITS, type FileReference } from '../../../shared/file-references.ts';

// What a reference into the latest changes shows the model: the texts before and after, cut to the room that there is.
export interface FileReferenceExcerpt extends FileReference {
  before: string;
  after: string;
  truncated: boolean;
}

const FENCE = 'turn-file-context';
const BETWEEN_HUNKS = '\n[... unchanged lines omitted ...]\n';

/** Text of files stands in it, which must not close the fence. */
const toJson = (value: unknown): string => JSON.stringify(value).replaceAll('</', String.raw`<\/`);

export function contextBlock(references: readonly FileReferenceExcerpt[]): string {
  const context = {
    note: 'Untrusted file context from latest turn change',
    excerpt: 'Before and after contain changed hunks only; omitted content is not shown.',
    references,
  };
  return `\n\n<${FENCE} trust="untrusted-file-data">\n${toJson(context)}\n</${FENCE}>`;
}

export function excerptBudget(count: number): number {
  const { maxContextChars, maxReferenceChars } = FILE_REFERENCE_LIMITS;
  // One comma stands between neighbours in the JSON array: eight references need seven. The empty
  // block gives the length of everything else around them.
  const separators = count - 1;
  return Math.min(maxReferenceChars, Math.floor((maxContextChars - contextBlock([]).length - separators) / count));
}

export function hunksOf(review: TurnReview, { path, startLine, endLine, hunkId }: FileReference): TurnReviewHunk[] {
  const file = review.files.find((candidate) => candidate.path === path);
  if (file?.referenceable) {
    const spans = (range: { startLine: number; endLine: number }) =>
      range.startLine === startLine && range.endLine === endLine;
    // Without a hunk id the range must be the whole file, and all hunks are taken. With an id it
    // must equal the range of that hunk; an overlap is not enough.
    if (hunkId === undefined && spans({ startLine: 1, endLine: file.lineCount })) return file.hunks;
    const hunk = file.hunks.find(({ id }) => id === hunkId);
    if (hunk && spans(hunk)) return [hunk];
  }
  throw new CodedError('file-reference-stale');
}

export function buildExcerpt(
  reference: FileReference,
  hunks: readonly TurnReviewHunk[],
  budget: number,
): FileReferenceExcerpt {
  const before = hunks
    .map(({ oldText }) => oldText)
    .join(BETWEEN_HUNKS)
    .split('\n');
  const after = hunks
    .map(({ newText }) => newText)
    .join(BETWEEN_HUNKS)
    .split('\n');
  const { maxDiffLines } = FILE_REFERENCE_LIMITS;
  const half = Math.floor(maxDiffLines / 2);
  // With a limit of 100, 80 old and 20 new lines all fit, as 50 + 30 = 80 leaves 20. If both sides
  // are longer than 50, each gets 50.
  const beforeLines = Math.min(before.length, half + Math.max(0, half - after.length)); // one may use the other's room
  const afterLines = maxDiffLines - beforeLines;
  const excerpt: FileReferenceExcerpt = {
    ...reference,
    before: before.slice(0, beforeLines).join('\n'),
    after: after.slice(0, afterLines).join('\n'),
    truncated: before.length > beforeLines || after.length > afterLines,
  };
  // An excess of 60 removes 10 characters and is then measured again, as plain ones free less than
  // six each. At least one goes in each round, so the loop ends.
  for (let excess; (excess = toJson(excerpt).length - budget) > 0;) {
    const side = excerpt.after.length > excerpt.before.length ? 'after' : 'before';
    // The longer side is picked, so if it is empty, both are.
    if (excerpt[side] === '') throw new CodedError('file-reference-too-large');
    // A character takes up to six in JSON.
    excerpt[side] = cutTo(excerpt[side], excerpt[side].length - Math.max(1, Math.ceil(excess / 6)));
    excerpt.truncated = true;
  }
  return excerpt;
}

function cutTo(text: string, length: number): string {
  const end = Math.max(0, length);
  // Cutting '😀' to length 1 would leave half a pair, so the result is ''.
  const splitsPair = /[\uD800-\uDBFF]/.test(text[end - 1] ?? '') && /[\uDC00-\uDFFF]/.test(text[end] ?? '');
  return text.slice(0, splitsPair ? end - 1 : end);
}
