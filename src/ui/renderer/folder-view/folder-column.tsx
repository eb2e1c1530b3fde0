/*
 * Draws one column of the folder view: the rows of a listed folder, or a message with buttons
 * while it is loading, empty or failed. It keeps no state: the chosen, focused and locked paths
 * come in as props, and clicks, focus and keys go back out through callbacks. Rows also hand their
 * elements to the owner, which can then move the real focus to them. One row per filled column can
 * be reached with Tab; the arrow keys are left to onKey.
 */
import type { KeyboardEvent, ReactNode } from 'react';
import type { WorkspaceEntry } from '../../../contract/types/workspace.ts';
import { projectBasename } from '../../../shared/project-names.ts';
import { useI18n } from '../i18n-provider.tsx';
import { cn } from '../kit/class-names.ts';
import { EmptyState, type EmptyStateProps } from '../kit/empty-state.tsx';
import { formatBytes } from '../kit/format-bytes.ts';
import { Icon, type IconName } from '../kit/icon.tsx';
import { FILE_KINDS, fileKindOf } from './file-kinds.ts';
import type { FolderColumnState } from './folder-state.ts';
import { revealLabelKey } from './workspace.ts';

/**
 * The size must be above this to be shown: a file of 2,000,000 bytes shows none, one of 2,000,001
 * does.
 */
const LARGE_FILE_BYTES = 2_000_000;

export interface FolderColumnProps {
  column: FolderColumnState;
  index: number;
  /**
   * The row chosen in this column; undefined while nothing is chosen in it.
   */
  selectedPath: string | undefined;
  /** The keyboard is here. */
  isCurrent: boolean;
  /**
   * Shared by all columns, so it may name a row that is not in this one.
   */
  focusedPath: string | undefined;
  /**
   * Paths of folders that could not be read; a row looks itself up here for its icon.
   */
  locked: ReadonlySet<string>;
  onSelect: (entry: WorkspaceEntry) => void;
  onFocusRow: (path: string) => void;
  onKey: (event: KeyboardEvent, entry: WorkspaceEntry) => void;
  onRetry: () => void;
  onReveal: () => void;
  /**
   * Without it, an empty folder offers no button.
   */
  onOpenTerminal?: () => void;
  /**
   * Gets the element when a row appears and null when it goes. It may be called again for the same
   * row after a render, so it must bear repeats.
   */
  registerRow: (path: string, element: HTMLElement | null) => void;
}

export function FolderColumn(props: FolderColumnProps) {
  const { column, index, selectedPath, focusedPath } = props;
  const { dir, status, entries, truncated } = column;
  const { t } = useI18n();
  // The first of these that is a row of this column becomes its tab stop. With the focus on /p/a/b
  // in the second column and /p/a chosen in the first, the first column's stop is /p/a. Without
  // the check against the entries, a focus in another column would leave this one with no stop.
  const stops = [focusedPath, selectedPath, entries[0]?.path];
  const tabStop = stops.find((path) => path !== undefined && entries.some((entry) => entry.path === path));
  return (
    <div
      role="group"
      aria-label={projectBasename(dir)}
      data-testid="folder-column"
      data-dir={dir}
      className="flex w-[220px] shrink-0 flex-col overflow-y-auto border-r border-border-subtle p-1"
    >
      {status === 'ok' && entries.length > 0 ? (
        entries.map((entry) => (
          <FolderRow key={entry.path} {...props} entry={entry} level={index + 1} isTabStop={entry.path === tabStop} />
        ))
      ) : (
        <ColumnState {...props} />
      )}
      {status === 'ok' && truncated && (
        <p data-testid="folder-column-truncated" className="p-2 text-meta text-muted-foreground">
          {t('folderView.truncated')}
        </p>
      )}
    </div>
  );
}

/** What stands in a column without rows. */
function ColumnState({ column, onRetry, onReveal, onOpenTerminal }: FolderColumnProps): ReactNode {
  const { t } = useI18n();
  const { status, error, hidden } = column;
  const state = (id: string, rest: EmptyStateProps) => (
    <EmptyState align="center" className="my-auto px-2!" data-testid={`folder-column-${id}`} {...rest} />
  );
  const retry = { label: t('folderView.retry'), onClick: onRetry, testId: 'folder-column-retry' };
  const reveal = { label: t(revealLabelKey()), onClick: onReveal, testId: 'folder-column-reveal' };
  if (status === 'loading') return state('loading', { title: t('folderView.loading'), role: 'status' });
  // An ok column gets here only when it has no rows. Protected entries are counted in the text, so
  // the folder does not pass for truly empty.
  if (status === 'ok') {
    const terminal = { label: t('folderView.openTerminalHere'), testId: 'folder-column-terminal' };
    return state('empty', {
      title: t('folderView.emptyTitle'),
      description: hidden === 0 ? t('folderView.emptyNoHidden') : t('folderView.emptyHidden', { count: hidden }),
      ...(onOpenTerminal && { action: { ...terminal, onClick: onOpenTerminal } }),
    });
  }
  // Showing the folder in the file manager comes first, because trying again brings nothing new
  // until the permission has changed.
  if (error === 'permission-denied') {
    const texts = { title: t('folderView.lockedTitle'), description: t('folderView.lockedBody') };
    return state('error', { ...texts, action: reveal, links: [retry] });
  }
  // No reveal here, as there is no folder left to show.
  if (error === 'not-found') return state('error', { title: t('folderView.goneTitle'), action: retry });
  // Takes every other error code, known or not, so a new code still gets a message.
  return state('error', { title: t('folderView.failedTitle'), action: retry, links: [reveal] });
}

interface FolderRowProps extends FolderColumnProps {
  entry: WorkspaceEntry;
  level: number;
  isTabStop: boolean;
}

function FolderRow(props: FolderRowProps) {
  const { entry, level, isTabStop, selectedPath, isCurrent, locked, onSelect, onFocusRow, onKey, registerRow } = props;
  const { t } = useI18n();
  const { name, path, type, size, outside } = entry;
  // In the column with the focus a chosen row is marked "selected", in the others "on-path". For a
  // folder it also means expanded, since choosing it opens the next column.
  const isSelected = path === selectedPath;
  const isFolder = type === 'directory';
  const isLocked = locked.has(path);
  return (
    <div
      ref={(element) => {
        // React calls the returned function when it detaches the element, so the row is taken out
        // of the owner's register there.
        registerRow(path, element);
        return () => registerRow(path, null);
      }}
      role="treeitem"
      aria-level={level}
      aria-selected={isSelected}
      aria-expanded={isFolder ? isSelected : undefined}
      aria-disabled={type === 'link' || undefined}
      tabIndex={isTabStop ? 0 : -1}
      data-testid="folder-row"
      data-path={path}
      data-entry-type={type}
      data-state={isSelected ? (isCurrent ? 'selected' : 'on-path') : undefined}
      draggable={type !== 'link'}
      onDragStart={({ dataTransfer }) => dataTransfer.setData('text/plain', path)}
      onClick={() => {
        // Runs for links too: they can take the focus, though the browser ignores the choice that
        // follows.
        onFocusRow(path);
        onSelect(entry);
      }}
      onFocus={() => onFocusRow(path)}
      onKeyDown={(event) => onKey(event, entry)}
      className={cn(
        'focus-inside flex h-8 shrink-0 items-center gap-2 rounded-control px-2 text-ui hover:bg-accent/60',
        'aria-disabled:opacity-50 data-[state=on-path]:bg-accent/60 data-[state=selected]:bg-accent',
      )}
    >
      <Icon
        name={iconOf(entry, isLocked)}
        className={isLocked && !(isSelected && isCurrent) ? 'text-warning' : 'text-muted-foreground'}
      />
      <span className="min-w-0 flex-1 truncate" title={name}>
        {name}
      </span>
      {outside && (
        <span data-testid="folder-row-outside" className="shrink-0 text-tiny text-muted-foreground">
          {t('folderView.outsideProject')}
        </span>
      )}
      {type === 'file' && size > LARGE_FILE_BYTES && (
        <span className="shrink-0 text-tiny text-muted-foreground tabular-nums">{formatBytes(size)}</span>
      )}
      {isFolder && <Icon name="chevronRight" className="size-3.5! text-muted-foreground" />}
    </div>
  );
}

/**
 * The link test comes first, and the lock is for folders only; a file's icon depends on its name
 * alone.
 */
function iconOf({ type, name }: WorkspaceEntry, isLocked: boolean): IconName {
  if (type === 'link') return 'link';
  if (type === 'directory') return isLocked ? 'lock' : 'folder';
  return FILE_KINDS[fileKindOf(name)].icon;
}
