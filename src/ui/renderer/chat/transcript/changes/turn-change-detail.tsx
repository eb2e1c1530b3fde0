/*
 * Shows one reviewed file: a header with its name, operation and line counts, and below it the
 * file's hunks in pages. Two header controls refer to the file as a whole, while a click on a hunk
 * refers to its lines through the other callback. HunkPages owns the page number and hands one
 * slice of hunks at a time to FileEditDiff.
 */
import { useState } from 'react';
import type { TurnReviewFile } from '../../../../../contract/types/chat.ts';
import type { FileReference } from '../../../../../shared/file-references.ts';
import { useI18n } from '../../../i18n-provider.tsx';
import { Button } from '../../../kit/button.tsx';
import { ChangeCounts } from './changed-lines.tsx';
import { FileEditDiff } from './file-edit-diff.tsx';
import { splitPath } from './file-name.tsx';

/**
 * Bounds how many hunks are rendered at once; the navigation appears only when a file has more
 * than this.
 */
const HUNKS_PER_PAGE = 5;

export interface TurnChangeDetailProps {
  file: TurnReviewFile;
  turnId: string;
  /**
   * Called for a single hunk, with its line range, turn and hunk id.
   */
  onReference?: (reference: FileReference) => void;
  /**
   * Called for the whole file, with nothing but the path. Without it both header controls are
   * disabled.
   */
  onFileReference?: (path: string) => void;
}

/**
 * HunkPages gets a key made of turn and path, so another file or turn mounts it afresh and starts
 * at the first page. Without the key the page number of the previous file would carry over.
 */
export function TurnChangeDetail({ file, turnId, onReference, onFileReference }: TurnChangeDetailProps) {
  const { t } = useI18n();
  const { path, operation, hunks, referenceable } = file;
  // For 'src/ui/a.ts' the name is 'a.ts' and the folder 'src/ui/'; the header drops the folder's
  // last slash.
  const { folder, name } = splitPath(path);
  // Shared by the name button and the reference button, so both do the same.
  const referenceFile = () => onFileReference?.(path);
  return (
    <section data-testid="turn-change-detail" className="flex flex-col gap-3 p-3">
      <header className="flex flex-wrap items-center gap-2">
        <button
          type="button"
          disabled={!onFileReference}
          aria-label={t('fileEditDiff.fileReferenceAria', { path })}
          onClick={referenceFile}
          className="min-w-0 flex-1 rounded-control px-1 text-left enabled:hover:bg-accent/60"
        >
          <span className="block truncate text-ui font-medium">{name}</span>
          <span className="block truncate text-meta text-muted-foreground">{folder.replace(/\/$/, '')}</span>
        </button>
        <span className="rounded-code border border-border px-1.5 text-tiny">
          {t(`fileEditDiff.operation.${operation}`)}
        </span>
        <ChangeCounts counts={file} testId="turn-change-detail-counts" />
        <Button size="sm" variant="outline" disabled={!onFileReference} onClick={referenceFile}>
          {t('fileEditDiff.fileReference')}
        </Button>
      </header>
      <p className="text-meta text-muted-foreground">{t('fileEditDiff.latestTurnCaption')}</p>
      <HunkPages
        key={`${turnId}\n${path}`}
        {...{ path, hunks, turnId, referenceable, onReference }}
        isNewFile={operation === 'create'}
      />
    </section>
  );
}

interface HunkPagesProps extends Pick<TurnReviewFile, 'path' | 'hunks' | 'referenceable'> {
  turnId: string;
  isNewFile: boolean;
  onReference: TurnChangeDetailProps['onReference'];
}

function HunkPages({ path, hunks, turnId, referenceable, isNewFile, onReference }: HunkPagesProps) {
  const { t } = useI18n();
  // The page last asked for, which may no longer exist once the hunks change; use page for
  // anything shown.
  const [wishedPage, setPage] = useState(0);
  // Counts from zero: 12 hunks give 2, that is three pages. No hunks would give -1, so the floor
  // of 0 keeps the first page valid, and FileEditDiff then shows its "no changes" text.
  const lastPage = Math.max(0, Math.ceil(hunks.length / HUNKS_PER_PAGE) - 1);
  // If the file shrinks from 12 hunks to 4 while page 2 is open, this falls back to page 0 instead
  // of showing an empty slice. The buttons step from this value, so they move from the page on
  // screen.
  const page = Math.min(wishedPage, lastPage);
  // Serves as slice start and as hunkOffset, which keeps hunk numbers running across pages: page 2
  // starts at 10, so its first hunk is number 11 and the range reads 11 to 12 of 12.
  const first = page * HUNKS_PER_PAGE;
  const shown = hunks.slice(first, first + HUNKS_PER_PAGE);
  return (
    <>
      <FileEditDiff
        data={{ path, tool: 'edit_file', isNewFile, truncated: false, hunks: shown }}
        review={{ hunks: shown, hunkOffset: first, turnId, referenceable, onReference }}
      />
      {lastPage > 0 && (
        <nav aria-label={t('fileEditDiff.hunkPages')} className="flex items-center justify-between gap-2 text-meta">
          <Button size="sm" variant="ghost" disabled={page === 0} onClick={() => setPage(page - 1)}>
            {t('fileEditDiff.reviewPrevious')}
          </Button>
          <span aria-live="polite" className="text-muted-foreground tabular-nums">
            {t('fileEditDiff.reviewPageRange', {
              start: first + 1,
              end: Math.min(hunks.length, first + HUNKS_PER_PAGE),
              count: hunks.length,
            })}
          </span>
          <Button size="sm" variant="ghost" disabled={page === lastPage} onClick={() => setPage(page + 1)}>
            {t('fileEditDiff.reviewNext')}
          </Button>
        </nav>
      )}
    </>
  );
}
