/*
 * Renders a collapsible summary of the files in the latest turn, or nothing when that turn has
 * none. The rows and totals arrive ready-made in the changes object, so the only state here is
 * whether the list is open. Clicking a file, or the header's "show more" button, passes a path to
 * onReveal, and the caller decides what to show.
 */
import { useId, useState } from 'react';
import { useI18n } from '../../../i18n-provider.tsx';
import { Button } from '../../../kit/button.tsx';
import { Icon } from '../../../kit/icon.tsx';
import { ChangeCounts, OperationGlyph } from './changed-lines.tsx';
import { PathText } from './file-name.tsx';
import type { TurnChanges } from './turn-changes.ts';

/**
 * Limits the rows alone; the file count and the line totals in the header still cover every file
 * of the turn.
 */
const SHOWN_FILES = 5;

export interface LatestTurnSummaryProps {
  changes: TurnChanges;
  /**
   * Receives the row's path, the key that identifies the file, and not the displayPath shown to
   * the user.
   */
  onReveal: (path: string) => void;
}

/** What the latest turn changed, in a few lines above the composer. */
export function LatestTurnSummary({ changes, onReveal }: LatestTurnSummaryProps) {
  const { t } = useI18n();
  const [isOpen, setIsOpen] = useState(true);
  // Links the toggle to the list for assistive technology. The list is hidden rather than removed
  // when closed, so the id keeps its target.
  const listId = useId();
  const { latestFiles } = changes;
  // Also the file that "show more" reveals, so the order of latestFiles decides where that button
  // leads.
  const [first] = latestFiles;
  // Has to stay below the hooks: React needs the same hooks on every render, and the list may go
  // from empty to filled while this is mounted.
  if (!first) return null;
  // Zero or negative when everything fits: 8 files leave 3 for the closing line, while 3 files
  // give -2 and no such line.
  const remaining = latestFiles.length - SHOWN_FILES;
  return (
    <section data-testid="latest-turn-summary" className="rounded-card border border-border bg-card text-ui">
      <header className="flex h-9 items-center gap-2 pr-1">
        <button
          type="button"
          aria-expanded={isOpen}
          aria-controls={listId}
          onClick={() => setIsOpen(!isOpen)}
          className="focus-inside flex h-full min-w-0 flex-1 items-center gap-2 rounded-card px-3 text-left"
        >
          <Icon name={isOpen ? 'chevronDown' : 'chevronRight'} className="text-muted-foreground" />
          <span className="truncate font-medium">{t('fileEditDiff.latestTurnCaption')}</span>
          <span className="shrink-0 text-meta text-muted-foreground">
            {t(latestFiles.length === 1 ? 'fileEditDiff.summaryFileCountOne' : 'fileEditDiff.summaryFileCount', {
              count: latestFiles.length,
            })}
          </span>
          <ChangeCounts counts={changes} />
        </button>
        <Button size="sm" variant="ghost" onClick={() => onReveal(first.path)}>
          {t('fileEditDiff.summaryShowMore')}
        </Button>
      </header>
      <ul id={listId} hidden={!isOpen} className="max-h-52 overflow-y-auto border-t border-border-subtle p-1">
        {latestFiles.slice(0, SHOWN_FILES).map((row) => (
          <li key={row.path}>
            <button
              type="button"
              data-testid="latest-turn-summary-file"
              aria-label={t('fileEditDiff.summaryRevealFile', { path: row.displayPath })}
              onClick={() => onReveal(row.path)}
              className="focus-inside flex h-8 w-full items-center gap-2 rounded-control px-2 text-left hover:bg-accent/60"
            >
              <OperationGlyph operation={row.operation} title={t(`fileEditDiff.operation.${row.operation}`)} />
              <PathText path={row.displayPath} className="flex-1" />
              <ChangeCounts counts={row} />
            </button>
          </li>
        ))}
        {remaining > 0 && (
          <li className="px-2 py-1 text-meta text-muted-foreground">
            {t('fileEditDiff.summaryRemaining', { count: remaining })}
          </li>
        )}
      </ul>
    </section>
  );
}
