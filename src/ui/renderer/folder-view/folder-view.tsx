/*
 * Puts the folder view of a tab together: the columns, the viewer for a chosen file, the search
 * and a status line. A FolderBrowser made once per tab owns the state; React reads its snapshots,
 * and clicks, keys and search results go back to it as calls. Each choice is reported to the tab's
 * surface, from which the place is restored at the next opening. The real keyboard focus follows
 * the browser's state through a register of row elements.
 */
import { type ReactNode, useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { projectBasename } from '../../../shared/project-names.ts';
import { useI18n } from '../i18n-provider.tsx';
import { formatBytes } from '../kit/format-bytes.ts';
import { type MainSurface, useMainSurfaces } from '../shell/surfaces/main-surfaces.ts';
import { PaneFrame } from '../shell/panes/pane-frame.tsx';
import type { MainViewProps } from '../shell/slots.ts';
import { useWindowService } from '../shell/window-services.ts';
import { FILE_KINDS, fileKindOf } from './file-kinds.ts';
import { FilePreview } from './file-preview.tsx';
import { FolderBrowser } from './folder-browser.ts';
import { FolderColumn } from './folder-column.tsx';
import { FolderSearch } from './folder-search.tsx';
import { FolderViewerHeader } from './folder-viewer-header.tsx';
import { workspace } from './workspace.ts';

/** The folder view of a pane. */
export default function FolderPane({ surface: tabId }: MainViewProps) {
  const { t } = useI18n();
  const surface = useMainSurfaces().find((open) => open.tabId === tabId);
  if (!surface) return <PaneFrame title={t('sidebar.view.folder')} icon="folder" />;
  // The key gives each tab a FolderView of its own. The browser inside is built once and bound to
  // its tab, so reusing it for another would report places to the wrong one.
  return <FolderView key={tabId} surface={surface} />;
}

function FolderView({ surface }: { surface: MainSurface }) {
  const { tabId, projectRoot, folder } = surface;
  const { t } = useI18n();
  const surfaces = useWindowService('mainSurfaces');
  const commands = useWindowService('surfaceCommands');
  // The initializer keeps one browser for the life of the component; building it already starts
  // the listing of the root.
  const [browser] = useState(() => {
    const opened = new FolderBrowser(projectRoot, {
      listDir: workspace().listDir,
      onMoved: (place) => surfaces.setFolderLocation(tabId, place),
    });
    // A chosen file says more than its folder, since revealing it opens the folders above it as
    // well. The root is open from the start and needs no reveal. Opening a tab marks the row but
    // does not pull the focus to it.
    const before = folder?.selection ?? folder?.path;
    if (before && before !== projectRoot) opened.reveal(before, { takesFocus: false });
    return opened;
  });
  // The snapshot stays the same object until something changes, as useSyncExternalStore requires;
  // a fresh object at each call would render without end.
  const state = useSyncExternalStore(browser.subscribe, browser.getSnapshot);
  const { columns, selected, focusedPath, focusMoves, locked } = state;
  const viewer = useRef<HTMLDivElement>(null);
  const columnList = useRef<HTMLDivElement>(null);
  // A ref, because rows register while React commits and must not cause another render.
  const rows = useRef(new Map<string, HTMLElement>());
  useEffect(() => {
    // The count starts at 0, which keeps the first run from taking the focus. It also rises when
    // the path stays the same, so such a move still brings the focus back to the row.
    if (focusMoves > 0 && focusedPath) rows.current.get(focusedPath)?.focus();
    // Only a move by keyboard takes the focus along.
    // oxlint-disable-next-line react-hooks/exhaustive-deps
  }, [focusMoves]);
  useEffect(() => {
    // A newly opened column may lie outside the visible width. Replacing the last column by
    // another leaves the count, and so the scroll position, alone.
    columnList.current?.lastElementChild?.scrollIntoView({ inline: 'end', block: 'nearest' });
  }, [columns.length]);

  const file = browser.chosenFile;
  // There is always a column: choosing and truncating both keep at least column 0.
  const last = columns.at(-1)!;
  const dir = last.dir;
  return (
    <PaneFrame
      title={projectBasename(dir)}
      icon="folder"
      description={dir}
      actions={<FolderSearch projectRoot={projectRoot} onChoose={browser.reveal} />}
    >
      <div data-testid="folder-view" className="@container flex size-full flex-col">
        <div className="flex min-h-0 flex-1">
          <div
            ref={columnList}
            role="tree"
            aria-label={t('folderView.treeLabel')}
            className={`min-w-0 flex-1 overflow-x-auto ${file ? 'hidden @min-[40rem]:flex' : 'flex'}`}
          >
            {columns.map((column, index) => (
              <FolderColumn
                key={column.dir}
                {...{ column, index, focusedPath, locked }}
                selectedPath={selected[index]?.path}
                isCurrent={column.entries.some(({ path }) => path === focusedPath)}
                onSelect={(entry) => browser.select(index, entry)}
                onFocusRow={browser.focusRow}
                onKey={(event, entry) => {
                  // Combinations with these keys are left to the app and the system.
                  if (event.ctrlKey || event.metaKey || event.altKey) return;
                  // Must be read before press, which may choose this very file; read afterwards,
                  // the first Enter would already jump into the viewer.
                  const isSame = browser.chosenFile?.path === entry.path;
                  // Keys without a meaning here, such as Tab, keep their normal effect.
                  if (!browser.press(event.key, index, entry)) return;
                  // Otherwise the arrows and the space bar would scroll the column as well.
                  event.preventDefault();
                  // The second press goes on into what the first one has shown.
                  if (isSame && (event.key === 'Enter' || event.key === ' ')) focusFirst(viewer.current);
                }}
                onRetry={() => browser.retry(column.dir)}
                onReveal={() => void workspace().reveal(column.dir)}
                onOpenTerminal={() => commands.launch('terminal', projectRoot, { cwd: column.dir })}
                registerRow={(path, element) => {
                  if (element) rows.current.set(path, element);
                  else rows.current.delete(path);
                }}
              />
            ))}
          </div>
          {file && (
            <div ref={viewer} className="flex min-w-0 flex-1 flex-col border-border-subtle @min-[40rem]:border-l">
              <FolderViewerHeader
                entry={file}
                subtitle={`${t(FILE_KINDS[fileKindOf(file.name)].label)} · ${formatBytes(file.size)}`}
                back={{ label: t('folderView.back'), onBack: () => browser.truncate(columns.length - 1) }}
              />
              <div className="min-h-0 flex-1 overflow-y-auto">
                <FilePreview key={file.path} projectRoot={projectRoot} entry={file} />
              </div>
            </div>
          )}
        </div>
        <StatusLine>
          <span aria-live="polite" className="min-w-0 truncate">
            {last.status === 'ok' && t('folderView.itemCount', { count: last.entries.length })}
            {last.status === 'ok' && last.hidden > 0 && ` · ${t('folderView.hiddenCount', { count: last.hidden })}`}
          </span>
          <span className="hidden shrink-0 @min-[40rem]:inline">{t('folderView.hintKeys')}</span>
        </StatusLine>
      </div>
    </PaneFrame>
  );
}

/**
 * Takes whichever match comes first in the document, so a button placed ahead of the marked
 * element wins. The back button is passed over, as pressing it would close the file just entered.
 */
const focusFirst = (viewer: HTMLElement | null) =>
  viewer?.querySelector<HTMLElement>('[data-first-focus], button:not([data-testid="folder-viewer-back"])')?.focus();

function StatusLine({ children }: { children: ReactNode }) {
  return (
    <footer className="flex h-7 shrink-0 items-center justify-between gap-4 border-t border-border-subtle px-3 text-meta text-muted-foreground">
      {children}
    </footer>
  );
}
