/*
 * Shows the edits of one file in one of two forms. Without review data it is a collapsible card,
 * built from the hunks of a tool call, with a header that sums up the changed lines. With review
 * data each review hunk becomes a button that hands a file reference to the caller, and its text
 * is cut to a preview first. Both forms leave the drawing of lines to DiffSides and differ in who
 * limits the length: DiffSides for the card, previewOf for the buttons.
 */
import { memo, useId, useState } from 'react';
import type { TurnReviewHunk } from '../../../../../contract/types/chat.ts';
import type { FileReference } from '../../../../../shared/file-references.ts';
import { useI18n } from '../../../i18n-provider.tsx';
import { Icon } from '../../../kit/icon.tsx';
import { ChangedLines } from './changed-lines.tsx';
import { DiffSides, splitDiffLines } from './diff-lines.tsx';
import type { EditHunk, FileEdit } from './file-edit.ts';

export interface HunkReview {
  /**
   * Only the hunks on display, which may be one page of the file's hunks; hunkOffset carries the
   * numbering on from the earlier pages.
   */
  hunks: readonly TurnReviewHunk[];
  /** How many hunks of the file come before these. */
  hunkOffset: number;
  /**
   * Goes into the reference together with the hunk's id, so that the receiver knows which turn the
   * lines belong to.
   */
  turnId: string;
  /**
   * Must be true, and onReference given, before a hunk can be clicked.
   */
  referenceable: boolean;
  onReference?: ((reference: FileReference) => void) | undefined;
}

export interface FileEditDiffProps {
  data: FileEdit;
  /** The hunks can be pointed at in a message. */
  review?: HunkReview;
}

/**
 * In review mode only the path and tool are read from data; the hunks come from review. They are
 * numbered through the whole file: with hunkOffset 5 the first one here is number 6.
 */
export const FileEditDiff = memo(function FileEditDiff({ data, review }: FileEditDiffProps) {
  const { t } = useI18n();
  if (!review) return <EditCard data={data} />;
  return (
    <div data-testid="file-edit-diff" data-tool={data.tool} className="flex flex-col gap-2">
      {review.hunks.map((hunk, index) => (
        <DiffHunk key={hunk.id} path={data.path} hunk={hunk} number={review.hunkOffset + index + 1} review={review} />
      ))}
      {review.hunks.length === 0 && <p className="text-ui text-muted-foreground">{t('fileEditDiff.noChanges')}</p>}
    </div>
  );
});

/**
 * Looked up only for files that already existed; a new file gets the "create" verb whichever tool
 * wrote it.
 */
const verbs = { edit_file: 'verbEdit', multi_edit: 'verbEdit', write_file: 'verbWrite' } as const;

function EditCard({ data }: { data: FileEdit }) {
  const { t } = useI18n();
  const [isOpen, setIsOpen] = useState(true);
  // Ties the header button to the body it opens. The body element stays in the page while closed,
  // so aria-controls still has its target, but the hunks inside are not rendered.
  const bodyId = useId();
  const { path, tool, hunks, isNewFile = false, truncated = false } = data;
  // Counts every line of a side, including lines equal on both: 'a\nb' replaced by 'a\nc' gives 2
  // added and 2 removed. That matches the rows PlainHunk draws, not a minimal line diff.
  const count = (side: 'oldText' | 'newText') =>
    hunks.reduce((total, hunk) => total + splitDiffLines(hunk[side]).length, 0);
  const added = count('newText');
  const removed = count('oldText');
  return (
    <div
      data-testid="file-edit-diff"
      data-tool={tool}
      data-new-file={isNewFile}
      data-truncated={truncated}
      className="overflow-hidden rounded-code border border-code-border bg-code-bg text-meta"
    >
      <button
        type="button"
        aria-expanded={isOpen}
        aria-controls={bodyId}
        onClick={() => setIsOpen(!isOpen)}
        className="focus-inside flex h-7 w-full items-center gap-2 px-2 text-left text-muted-foreground hover:text-foreground"
      >
        <Icon name={isNewFile ? 'file' : 'editFile'} className="size-3.5!" />
        <span className="shrink-0">{isNewFile ? t('fileEditDiff.verbCreate') : t(`fileEditDiff.${verbs[tool]}`)}</span>
        <span className="min-w-0 truncate font-mono" title={path}>
          ({path})
        </span>
        <ChangedLines added={added} removed={removed} className="ml-auto" />
        {truncated && <span title={t('fileEditDiff.truncatedTitle')}>{t('fileEditDiff.truncatedLabel')}</span>}
      </button>
      <div id={bodyId} hidden={!isOpen} data-selectable="" className="font-mono">
        {isOpen && hunks.map((hunk, index) => <PlainHunk key={index} hunk={hunk} separated={index > 0} />)}
        {added + removed === 0 && <p className="px-3 py-1 text-muted-foreground">{t('fileEditDiff.noChanges')}</p>}
      </div>
    </div>
  );
}

/**
 * The "next hunk" line stands between hunks, so the caller sets separated from the second one on.
 * Without a startLine, as for edit_file and multi_edit calls, the lines are drawn with no number
 * column.
 */
function PlainHunk({ hunk, separated }: { hunk: EditHunk; separated: boolean }) {
  const { t } = useI18n();
  const { oldText, newText, startLine } = hunk;
  const newStart = startLine === undefined ? undefined : startLine + splitDiffLines(oldText).length;
  return (
    <>
      {separated && <span className="block px-3 text-muted-foreground">@@ {t('fileEditDiff.nextHunk')}</span>}
      <DiffSides oldText={oldText} newText={newText} oldStart={startLine} newStart={newStart} />
    </>
  );
}

const PREVIEW_LINES = 40;
const PREVIEW_CHARS = 6_000;

/**
 * Lines are cut first, then characters, so one huge line is bounded too: 100 lines of 200
 * characters become 40 lines with 8,039 characters, then 6,000, and the last line shown may be
 * partial. A text within both limits comes back unchanged, which DiffHunk relies on to tell
 * whether anything was cut.
 */
function previewOf(text: string): string {
  return text.split('\n', PREVIEW_LINES).join('\n').slice(0, PREVIEW_CHARS);
}

interface DiffHunkProps {
  path: string;
  hunk: TurnReviewHunk;
  number: number;
  review: HunkReview;
}

/** A hunk that the user can point at: a click puts a reference to its lines into the message. */
export function DiffHunk({ path, hunk, number, review }: DiffHunkProps) {
  const { t } = useI18n();
  // The start lines of the two sides number the rows and fill the @@ header, while startLine and
  // endLine are the range that the label names and the reference carries.
  const { id, oldText, newText, oldStartLine, newStartLine, startLine, endLine } = hunk;
  const { turnId, referenceable, onReference } = review;
  // Without a handler or permission the button is disabled and its hover cue is left out, but the
  // diff stays readable.
  const isEnabled = referenceable && onReference !== undefined;
  const [oldPreview, newPreview] = [previewOf(oldText), previewOf(newText)];
  // One shortened side is enough for the notice. The @@ header still counts the full texts, so it
  // may say 100 lines where 40 are drawn.
  const isShortened = oldPreview !== oldText || newPreview !== newText;
  return (
    <button
      type="button"
      data-hunk-id={id}
      disabled={!isEnabled}
      aria-label={t('fileEditDiff.reviewReferenceHunk', { number, path, start: startLine, end: endLine })}
      onClick={() => onReference?.({ path, startLine, endLine, turnId, hunkId: id })}
      className="group block w-full overflow-hidden rounded-code border border-code-border bg-code-bg text-left font-mono text-meta enabled:hover:border-border-strong"
    >
      <span className="flex h-6 items-center justify-between gap-2 px-2 text-muted-foreground">
        <span className="truncate">
          @@ -{oldStartLine},{splitDiffLines(oldText).length} +{newStartLine},{splitDiffLines(newText).length} @@
        </span>
        {isEnabled && (
          <span className="shrink-0 font-sans opacity-0 group-hover:opacity-100 group-focus-visible:opacity-100">
            {t('fileEditDiff.hunkReferenceCue', { start: startLine, end: endLine })}
          </span>
        )}
      </span>
      <DiffSides oldText={oldPreview} newText={newPreview} oldStart={oldStartLine} newStart={newStartLine} bothSides />
      {isShortened && (
        <span className="block px-2 py-1 font-sans text-muted-foreground">
          {t('fileEditDiff.reviewPreviewTruncated')}
        </span>
      )}
    </button>
  );
}
