/*
 * Shows a project's files as a tree that can be filtered and searched, with a preview of the
 * chosen file. FileWorkspace settles which root is shown and mounts ProjectFiles keyed by it, so
 * another project starts with fresh listings, filter and selection. There, folder listings,
 * touched files and counted changes are merged into one tree. Opening a file from the tree or from
 * the list of outside changes sets selectedPath, and with it the preview; where space is narrow,
 * the preview takes the place of the list.
 */
import { useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import type { QorNamespace } from '../../../../bridge/globals.ts';
import { FILE_WORKSPACE_COLUMNS_MIN_WIDTH } from '../../../../shared/shell-geometry.ts';
import { FILE_TREE_WIDTH, normalizeSize } from '../../../../shared/settings/panel-sizes.ts';
import type { ToolGroupEntry } from '../../../../shared/transcript-entries.ts';
import type { PaneStores } from '../../chat/pane/pane-stores.ts';
import { ProjectSelector } from '../../chat/pane/surroundings/project-selector.tsx';
import { splitPath } from '../../chat/transcript/changes/file-name.tsx';
import { fileKey } from '../../chat/transcript/changes/turn-changes.ts';
import { formatIpcError } from '../../format-ipc-error.ts';
import { useNarrowWidth } from '../../hooks/element-size.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { EmptyState } from '../../kit/empty-state.tsx';
import { Icon } from '../../kit/icon.tsx';
import { ResizeHandle } from '../../kit/resize-handle.tsx';
import { useWindowService } from '../../shell/window-services.ts';
import { useOpenProjects } from '../../sidebar/projects/open-projects.ts';
import { usePersistedPanelWidth } from '../frame/use-persisted-panel-width.ts';
import { FileTargetPreview } from '../previews/file-target-preview.tsx';
import { PreviewSearchBox } from '../previews/preview-search-box.tsx';
import { useTurnChanges } from '../use-turn-changes.ts';
import { FolderListings } from './folder-listings.ts';
import { MatchedFilesList } from './matched-files-list.tsx';
import { WorkspaceFileTree } from './workspace-file-tree.tsx';
import { buildWorkspaceFileTree, type TreeFilter } from './workspace-file-tree-nodes.ts';

/**
 * This is also the order of the buttons, and each name ends a translation key, so a new filter
 * needs its own text. satisfies checks the names against TreeFilter and keeps their literal types.
 */
const FILTERS = ['all', 'changed', 'touched'] as const satisfies readonly TreeFilter[];
/**
 * Both thresholds are the same width, so the layout switches at a single point.
 */
const COLUMNS = { enter: FILE_WORKSPACE_COLUMNS_MIN_WIDTH, exit: FILE_WORKSPACE_COLUMNS_MIN_WIDTH };

/**
 * Looked up at each call and not on import, so this module can be loaded before the global is set.
 */
const workspace = () => (globalThis as unknown as { qor: Pick<QorNamespace, 'workspace'> }).qor.workspace;

interface FileWorkspaceProps {
  pane: PaneStores;
  groups: readonly ToolGroupEntry[];
}

/** The files of the conversation's project, and the one that is looked at. */
export function FileWorkspace({ pane, groups }: FileWorkspaceProps) {
  const { projects } = useOpenProjects();
  const { currentSessionProject } = useSyncExternalStore(pane.sessions.subscribe, pane.sessions.getSnapshot);
  const [chosen, setChosen] = useState<string>();
  const roots = projects.map(({ projectRoot }) => projectRoot);
  // The first candidate that is an open project wins: the user's choice, then the session's
  // project, then the first open one. With roots '/a' and '/b', chosen '/x' and a session in '/b',
  // the result is '/b'. A chosen project that is closed later gives way without chosen being
  // reset.
  const known = [chosen, currentSessionProject.projectRoot, roots[0]].find((root) => root && roots.includes(root));
  // With no project open, known is undefined and the session's own root is still used; if that is
  // missing too, the empty state is shown.
  const root = known ?? currentSessionProject.projectRoot;
  const { t } = useI18n();
  const service = useWindowService('projects');
  const [problem, setProblem] = useState<string>();
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <div className="flex shrink-0 items-center border-b border-border-subtle p-1">
        <ProjectSelector
          activeProject={root === undefined ? {} : { projectRoot: root }}
          projects={projects}
          onSelectProject={({ projectRoot }) => {
            // Otherwise an error from an earlier attempt would stay above the newly chosen
            // project.
            setProblem(undefined);
            setChosen(projectRoot);
          }}
          onRefreshProjects={service.refresh}
          onProjectError={(_operation, error, message) => setProblem(formatIpcError(error, message))}
        />
      </div>
      {problem && <Problem>{problem}</Problem>}
      {root === undefined ? (
        <EmptyState title={t('chatPreviewRail.noProject')} />
      ) : (
        <ProjectFiles key={root} {...{ pane, groups, roots }} root={root} />
      )}
    </div>
  );
}

const Problem = ({ children }: { children: string }) => (
  <p role="alert" className="shrink-0 border-b border-destructive/25 bg-destructive/8 px-3 py-1 text-meta">
    {children}
  </p>
);

function ProjectFiles({ pane, groups, root, roots }: FileWorkspaceProps & { root: string; roots: readonly string[] }) {
  const { t } = useI18n();
  const { files, changes, turnKey } = useTurnChanges(pane, groups);
  const [filter, setFilter] = useState<TreeFilter>('all');
  const [query, setQuery] = useState('');
  const [selectedPath, setSelectedPath] = useState<string>();
  const [problem, setProblem] = useState<string>();
  // The initialiser runs once per mount, so one FolderListings serves all renders; a new one each
  // time would lose what was listed. Its subscribe, getSnapshot, refresh-driven state and toggle
  // are shared below, and those passed on detached must work without being called as methods.
  const [listings] = useState(() => new FolderListings(workspace().listDir));
  const state = useSyncExternalStore(listings.subscribe, listings.getSnapshot);
  // void discards the result, since an effect may return nothing but a cleanup function.
  useEffect(() => void listings.list(root), [listings, root]);
  // turnKey is not read inside; it is a dependency so that a changed key lists the folders afresh.
  // The effect also runs on mount, after the one above has asked for the root.
  useEffect(() => listings.refresh(), [listings, turnKey]);

  const { childrenByPath } = state;
  const { changedFiles, workspaceRoot } = changes;
  // Neither the selection nor the panel width is an input, so choosing a file or dragging the
  // handle does not by itself build the tree again.
  const tree = useMemo(
    () =>
      buildWorkspaceFileTree({
        ...{ root, roots, workspaceRoot, childrenByPath, files, filter, query },
        changes: changedFiles,
      }),
    [root, roots, workspaceRoot, childrenByPath, files, changedFiles, filter, query],
  );
  const reveal = async (path: string) => {
    setProblem(undefined);
    // A rejected call is given the same shape as a refused one, so the check below covers both and
    // nothing escapes the void at the call site.
    const answer = await workspace()
      .reveal(path)
      .catch(() => ({ ok: false, error: 'open-failed', message: undefined }) as const);
    if (!answer.ok) setProblem(formatIpcError(answer.error, answer.message));
  };

  // Held as state and not as a ref object, because setting it causes the render in which
  // useNarrowWidth receives the element.
  const [box, setBox] = useState<HTMLElement | null>(null);
  const { isNarrow } = useNarrowWidth(box, COLUMNS);
  const width = useTreeWidth();
  // Undefined until the listings know the root; then neither the tree nor an empty state is drawn.
  const top = state.folders.get(root);
  // Tells an empty folder from a filter or search without a match, which have different texts. A
  // query of blanks counts as none.
  const isWhole = filter === 'all' && query.trim() === '';
  // Built from the outside nodes, so filter and search already apply. Nodes without a change, such
  // as files that were only read, fall away through the empty array. The other fields of changes
  // are kept, except for workspaceRoot.
  const outside = {
    ...changes,
    workspaceRoot: undefined,
    changedFiles: tree.outsideNodes.flatMap(({ change }) => change ?? []),
  };
  // The load error fills the space only when the tree has no nodes; with some to show, the tree
  // stays despite it. The empty text waits for isListed, so a folder that is still loading is not
  // called empty.
  const list = (
    <div className="flex min-h-0 flex-1 flex-col">
      <div className="flex shrink-0 flex-col gap-1 p-2">
        <PreviewSearchBox {...{ query, setQuery }} placeholder={t('chatPreviewRail.searchFiles')} />
        <div role="group" aria-label={t('chatPreviewRail.filterLabel')} className="flex gap-1">
          {FILTERS.map((name) => (
            <Button
              key={name}
              variant="ghost"
              className="h-6! px-2! text-meta!"
              aria-pressed={name === filter}
              onClick={() => setFilter(name)}
            >
              {t(`chatPreviewRail.filter.${name}`)}
            </Button>
          ))}
        </div>
      </div>
      {problem && <Problem>{problem}</Problem>}
      <div className="min-h-0 flex-1 overflow-y-auto">
        {top?.error && tree.nodes.length === 0 ? (
          <EmptyState
            title={t('chatPreviewRail.dirLoadError')}
            action={{ label: t('common.retry'), onClick: () => void listings.list(root) }}
          />
        ) : tree.nodes.length + tree.outsideNodes.length === 0 && top?.isListed ? (
          <EmptyState title={t(`chatPreviewRail.${isWhole ? 'dirEmpty' : 'emptyState'}`)} />
        ) : (
          // Rows that are known before the folder is listed would move away under the pointer.
          (top?.isListed || top?.error) && (
            <WorkspaceFileTree
              {...{ filter, selectedPath }}
              nodes={tree.nodes}
              root={fileKey(root, undefined)}
              listings={state}
              onOpenFile={setSelectedPath}
              onToggleFolder={listings.toggle}
              onRetry={(path) => void listings.list(path)}
              onReveal={(path) => void reveal(path)}
            />
          )
        )}
        {top?.truncated && (
          <p data-testid="chat-side-panel-fs-truncated" className="px-3 py-1 text-meta text-muted-foreground">
            {t('chatPreviewRail.dirTruncated')}
          </p>
        )}
        {outside.changedFiles.length > 0 && (
          <section>
            <h3 className="px-3 pt-3 pb-1 text-meta font-medium text-muted-foreground">
              {t('chatPreviewRail.outsideFiles')}
            </h3>
            <MatchedFilesList
              {...{ query, selectedPath }}
              files={noFiles}
              changes={outside}
              onOpenFile={setSelectedPath}
            />
          </section>
        )}
      </div>
    </div>
  );
  // False while nothing is selected, which the layout below uses as its test for one column or
  // two. The id is derived from the path: '/p/a.ts' gives 'workspace:/p/a.ts'.
  const preview = selectedPath !== undefined && (
    <FileTargetPreview
      target={{
        id: `workspace:${selectedPath}`,
        kind: 'file',
        path: selectedPath,
        title: splitPath(selectedPath).name,
        sourceLabel: '',
        createdOrder: 0,
        workspaceRoot: root,
        canOpenExternal: true,
      }}
    />
  );
  // Without a preview the list takes the full width and has no handle; beside one it uses the
  // stored width. A narrow box with a preview unmounts the list, but query, filter and selection
  // survive because their state is held in this component.
  return (
    <div ref={setBox} className="flex min-h-0 flex-1">
      {(!isNarrow || !preview) && (
        <div className="relative flex min-h-0 shrink-0 flex-col" style={{ width: preview ? width.width : '100%' }}>
          {list}
          {preview && (
            <ResizeHandle
              edge="end"
              variant="inset"
              width={width.width}
              min={FILE_TREE_WIDTH.min}
              max={FILE_TREE_WIDTH.max}
              resetWidth={FILE_TREE_WIDTH.initial}
              ariaLabel={t('chatPreviewRail.resizeFileTree')}
              onWidthChange={width.setWidth}
              onWidthCommit={width.commitWidth}
            />
          )}
        </div>
      )}
      {preview && (
        <div className="flex min-h-0 min-w-0 flex-1 flex-col border-border-subtle not-first:border-l">
          <Button
            size="sm"
            variant="ghost"
            className="m-1 h-7! self-start px-2!"
            data-testid="chat-side-panel-preview-back"
            onClick={() => setSelectedPath(undefined)}
          >
            <Icon name={isNarrow ? 'arrowLeft' : 'close'} />
            {t(isNarrow ? 'chatPreviewRail.backToFiles' : 'chatPreviewRail.closePreview')}
          </Button>
          {preview}
        </div>
      )}
    </div>
  );
}

/**
 * A single constant, so MatchedFilesList gets the same reference on each render, where an inline
 * [] would be new every time.
 */
const noFiles: readonly never[] = [];

function useTreeWidth() {
  return usePersistedPanelWidth(useWindowService('api'), {
    defaultWidth: FILE_TREE_WIDTH.initial,
    settingsKey: 'sidePanelFileTreeWidth',
    // When normalizeSize gives no size for a width, the initial one is used, so the clamp always
    // yields a value.
    clamp: (width) => normalizeSize(FILE_TREE_WIDTH, width) ?? FILE_TREE_WIDTH.initial,
    commitUpdatesState: true,
  });
}
