/*
 * Renders message text with file pointers as inline buttons and search matches marked. Pointers
 * are looked for only when someone can open them; the text is then cut at their bounds and put
 * together again in order.
 */
import { Fragment, memo, type ReactNode } from 'react';
import { type FileReference, parseFileReferences } from '../../../../../shared/file-references.ts';
import { highlightMatches } from '../../../kit/highlight-matches.tsx';

interface UserTextProps {
  text: string;
  highlight: string;
  onReference?: ((reference: FileReference) => void) | undefined;
}

/** What the user wrote. A pointer into the changes of a turn is a button in the line. */
export const UserText = memo(function UserText({ text, highlight, onReference }: UserTextProps) {
  const marked = (part: string): ReactNode => highlightMatches(part, highlight) ?? part;
  const references = onReference ? findReferences(text) : [];
  // Each piece is the text since the previous pointer, then the button. With pointers at 5–20 and
  // 30–40, the plain slices are 0–5 and 20–30, and the return below adds the rest from 40. This
  // relies on pointers that come in text order without overlap.
  const pieces = references.map(({ start, reference }, index) => (
    <Fragment key={start}>
      {marked(text.slice(references[index - 1]?.end ?? 0, start))}
      <button
        type="button"
        title={reference.turnId}
        onClick={() => onReference?.(reference)}
        className="rounded-code border border-border px-1 font-mono text-[0.9em] hover:border-border-strong"
      >
        {marked(referenceLabel(reference))}
      </button>
    </Fragment>
  ));
  return (
    <>
      {pieces}
      {marked(text.slice(references.at(-1)?.end ?? 0))}
    </>
  );
});

/**
 * A pointer to one line reads a.ts:4, a range a.ts:4–9.
 */
const referenceLabel = ({ path, startLine, endLine }: FileReference) =>
  startLine === endLine ? `${path}:${startLine}` : `${path}:${startLine}–${endLine}`;

/**
 * A parse error gives up all pointers in the text, and the message is then shown as it was
 * written.
 */
function findReferences(text: string) {
  try {
    return parseFileReferences(text);
  } catch {
    return []; // something that only looks like a pointer
  }
}
