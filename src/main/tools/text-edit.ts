// Exact replacements in the text of a file. A model writes line feeds, whatever the file has between its lines.

export interface TextEdit {
  readonly oldText: string;
  readonly newText: string;
}

export function countOccurrences(text: string, part: string): number {
  let count = 0;
  for (let at = text.indexOf(part); at !== -1; at = text.indexOf(part, at + part.length)) count += 1;
  return count;
}

const LINE_END = /\r\n?|\n/g;

const withLineFeeds = (text: string) => text.replace(LINE_END, '\n');

/** The edit in the spelling that the file knows; as it was given where the file knows none. */
export function editCandidates(text: string, oldText: string, newText: string): TextEdit {
  const candidates: TextEdit[] = [{ oldText, newText }];
  const normalized = withLineFeeds(oldText);
  if (normalized !== oldText) candidates.push({ oldText: normalized, newText: withLineFeeds(newText) });
  const lineEnds = new Set(text.match(LINE_END));
  const foreign = ['\r\n', '\r'].find((lineEnd) => lineEnds.has(lineEnd));
  if (foreign !== undefined) {
    for (const { oldText: old, newText: fresh } of [...candidates]) {
      if (!old.includes('\n') || old.includes('\r')) continue;
      candidates.push({ oldText: old.replaceAll('\n', foreign), newText: withLineEnds(fresh, foreign) });
    }
  }
  const chosen = candidates.find((edit) => text.includes(edit.oldText)) ?? candidates[0]!;
  // Where all lines end alike, those that come in do as well.
  return foreign !== undefined && lineEnds.size === 1
    ? { ...chosen, newText: withLineEnds(chosen.newText, foreign) }
    : chosen;
}

const withLineEnds = (text: string, lineEnd: string) => (text.includes('\r') ? text : text.replaceAll('\n', lineEnd));

/** The new text stands as it is written: "$&" means nothing in it. */
export const replaceText = (text: string, { oldText, newText }: TextEdit, all: boolean): string =>
  all ? text.replaceAll(oldText, () => newText) : text.replace(oldText, () => newText);
