/*
 * Turns a finished tool call into the path and text pairs that the diff views draw, or into
 * undefined when the call cannot be shown as an edit. Edits are read from the call's input, with
 * the path from the result preferred, while a written file is read from the result alone. Inputs
 * and results arrive untyped, so each field is checked before use and malformed data yields
 * undefined instead of throwing. Separately, changedPart narrows two whole texts down to the lines
 * that differ.
 */
import { isRecord } from '../../../../../shared/is-record.ts';
import type { ToolRow } from '../../../../../shared/transcript-entries.ts';

export interface EditHunk {
  oldText: string;
  newText: string;
  /** Where the hunk begins in the file, when that is known. */
  startLine?: number;
}

export interface FileEdit {
  path: string;
  tool: 'edit_file' | 'multi_edit' | 'write_file';
  isNewFile?: boolean;
  truncated?: boolean;
  hunks: readonly EditHunk[];
}

/** What a finished call changed in a file, as far as its input and result tell. */
export function fileEditFromTool({ name, status, input, result }: ToolRow): FileEdit | undefined {
  if (status !== 'done') return undefined;
  const answer = parseRecord(result);
  if (name === 'write_file') return writtenFile(answer);
  if ((name !== 'edit_file' && name !== 'multi_edit') || !isRecord(input)) return undefined;

  const path = typeof answer?.path === 'string' ? answer.path : input.path;
  // For edit_file the input itself holds oldText and newText, so it serves as the single hunk.
  // Malformed replacements drop out one by one; the edit is refused only if none is left.
  const hunks = (name === 'edit_file' ? [input] : replacementsOf(input)).filter(isHunk);
  if (typeof path !== 'string' || hunks.length === 0) return undefined;
  // Copies just the two checked texts. The input may carry other fields, and isHunk does not check
  // startLine, so nothing unchecked gets through.
  return { path, tool: name, hunks: hunks.map(({ oldText, newText }) => ({ oldText, newText })) };
}

const replacementsOf = ({ replacements }: Record<string, unknown>): unknown[] =>
  Array.isArray(replacements) ? replacements : [];

const isHunk = (value: unknown): value is EditHunk =>
  isRecord(value) && typeof value.oldText === 'string' && typeof value.newText === 'string';

/**
 * Another shape of result gives undefined, since the input is not consulted for a write.
 */
function writtenFile(answer: Record<string, unknown> | undefined): FileEdit | undefined {
  if (answer?.kind !== 'qor.write_file' || typeof answer.path !== 'string' || typeof answer.after !== 'string') {
    return undefined;
  }
  const isNewFile = answer.isNewFile === true;
  // A new file, or a result without the earlier text, has an empty old side, so all its lines
  // appear as added.
  const before = !isNewFile && typeof answer.before === 'string' ? answer.before : '';
  return {
    path: answer.path,
    tool: 'write_file',
    isNewFile,
    truncated: answer.truncated === true,
    hunks: [{ oldText: before, newText: answer.after, startLine: 1 }],
  };
}

export function parseRecord(text: string | undefined): Record<string, unknown> | undefined {
  // Plain-text results are common enough to sort out by their first character, without a parse
  // that would throw. Missing text, empty text and JSON arrays end here too.
  if (!text?.trimStart().startsWith('{')) return undefined;
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

/** The part of a file that a write changed, without the equal lines around it. */
export function changedPart(before: string, after: string): EditHunk {
  const oldLines = before.split('\n');
  const newLines = after.split('\n');
  let start = 0;
  // The length checks also end the loop for equal texts: past both ends undefined equals
  // undefined, and it would run forever.
  while (start < oldLines.length && start < newLines.length && oldLines[start] === newLines[start]) start += 1;
  let equalEnd = 0;
  const room = Math.min(oldLines.length, newLines.length) - start;
  while (equalEnd < room && oldLines.at(-1 - equalEnd) === newLines.at(-1 - equalEnd)) equalEnd += 1;
  const middle = (lines: string[]) => lines.slice(start, lines.length - equalEnd).join('\n');
  return { oldText: middle(oldLines), newText: middle(newLines), startLine: start + 1 };
}
