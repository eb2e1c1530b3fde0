/*
 * Draws changed text line by line: DiffSides turns an old and a new text into numbered entries,
 * and DiffLine renders each one with its colour, mark and number columns. The entries run through
 * one list, removed before added, so the cut for long changes applies to both sides together. The
 * line splitter is exported, so that counts made elsewhere agree with the rows drawn here.
 */
import { useState } from 'react';
import { useI18n } from '../../../i18n-provider.tsx';
import { cn } from '../../../kit/class-names.ts';

export type DiffKind = 'added' | 'removed';

const looks: Record<DiffKind, string> = {
  added: 'bg-diff-add text-(--diff-add-fg)',
  removed: 'bg-diff-remove text-(--diff-remove-fg)',
};
/**
 * The removed mark is the minus sign, not the hyphen on the keyboard, so a test or search for "-"
 * will not find it.
 */
const marks: Record<DiffKind, string> = { added: '+', removed: '−' };

export interface DiffLineProps {
  kind: DiffKind;
  text: string;
  /**
   * Left out when the position in the file is unknown; a single-column line then has no number
   * column at all, while a two-column line keeps both columns empty.
   */
  number?: number | undefined;
  /** Two columns of numbers, for the old file and the new one. */
  bothSides?: boolean;
}

/**
 * Mark and numbers are select-none, so selecting a line and copying it takes the text alone.
 */
export function DiffLine({ kind, text, number, bothSides = false }: DiffLineProps) {
  // With one column it is the line's own side, so the number lands in it; with two, a removed line
  // fills "old" and leaves "new" blank.
  const columns = bothSides ? (['old', 'new'] as const) : ([kind === 'added' ? 'new' : 'old'] as const);
  const own = kind === 'added' ? 'new' : 'old';
  return (
    <span
      data-diff-kind={kind}
      className={cn(
        'flex min-h-[1.35rem] leading-[1.35rem]',
        looks[kind],
        !bothSides && (kind === 'added' ? 'border-l-2 border-l-success' : 'border-l-2 border-l-destructive'),
      )}
    >
      {(bothSides || number !== undefined) &&
        columns.map((column) => (
          <span
            key={column}
            data-line-column={column}
            className="w-[4.5ch] shrink-0 pr-1 text-right text-muted-foreground tabular-nums select-none"
          >
            {column === own ? number : undefined}
          </span>
        ))}
      <span className="w-[2.5ch] shrink-0 text-center select-none">{marks[kind]}</span>
      <span className="min-w-0 flex-1 pr-2 wrap-anywhere whitespace-pre-wrap">{text || ' '}</span>
    </span>
  );
}

/**
 * An empty side has no lines. Plain split would give [''] for it, and a pure insertion would then
 * show and count one removed line.
 */
export const splitDiffLines = (text: string): string[] => (text === '' ? [] : text.split('\n'));

const SHOWN_LINES = 60;

interface DiffSidesProps {
  oldText: string;
  newText: string;
  oldStart?: number | undefined;
  newStart?: number | undefined;
  bothSides?: boolean;
}

/** The removed lines, then the added ones. */
export function DiffSides({ oldText, newText, oldStart, newStart, bothSides = false }: DiffSidesProps) {
  // Each side counts from its own start: with oldStart 12 the third removed line is 14, whatever
  // newStart is.
  const lines = [
    ...splitDiffLines(oldText).map((text, at) => ({ kind: 'removed' as const, text, number: plus(oldStart, at) })),
    ...splitDiffLines(newText).map((text, at) => ({ kind: 'added' as const, text, number: plus(newStart, at) })),
  ];
  const { t } = useI18n();
  const [showsAll, setShowsAll] = useState(false);
  // The limit covers both sides as one list: 50 removed and 20 added lines show all 50 and the
  // first 10. Two-sided use skips the limit, because DiffHunk shortens its texts beforehand and
  // wraps this in a button, where the "show all" button must not be nested.
  const shown = showsAll || bothSides ? lines : lines.slice(0, SHOWN_LINES);
  return (
    <>
      {shown.map((line, at) => (
        <DiffLine key={at} {...line} bothSides={bothSides} />
      ))}
      {shown.length < lines.length && (
        <button
          type="button"
          className="focus-inside h-7 w-full px-3 text-left font-sans text-muted-foreground hover:bg-accent/60 hover:text-foreground"
          onClick={() => setShowsAll(true)}
        >
          {t('fileEditDiff.showAllLines', { count: lines.length })}
        </button>
      )}
    </>
  );
}

/**
 * Here "at" counts from zero, so the first line gets the start itself. An unknown start stays
 * undefined rather than becoming NaN.
 */
const plus = (start: number | undefined, at: number) => (start === undefined ? undefined : start + at);
