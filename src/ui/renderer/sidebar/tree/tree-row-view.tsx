/*
 * Gives the tree a function that draws a row of any type. The hook reads the changing state once
 * for each render: preferences, terminal states, the current place and what the conversations do.
 * The function it returns calls no hooks itself, so it can be used in a loop over however many
 * rows are in view. It picks the component by the row type and passes on the place, which the
 * caller works out.
 */
import { use, useSyncExternalStore } from 'react';
import { useI18n } from '../../i18n-provider.tsx';
import { WindowServicesContext } from '../../shell/window-services.ts';
import { noTerminalStates, sidebarNeighboursOf } from '../neighbours.ts';
import { useProjectPreferences } from '../projects/project-preferences.ts';
import { hasRoot } from '../projects/root-lists.ts';
import { projectSlug } from '../projects/project-slug.ts';
import { ProjectTreeRow } from './project-row.tsx';
import { SessionTreeRow } from './session-row.tsx';
import { SurfaceTreeRow } from './surface-row.tsx';
import { bucketLabel } from './time-buckets.ts';
import { isExpandable, type SessionEntry, type TreeSurface } from './tree-entries.ts';
import { Guides, TreeItem, type TreeItemPlace } from './tree-item.tsx';
import { formerPaneOf, scopeRoot, type TreeRow } from './tree-rows.ts';
import { useCurrentPlace } from './use-current-place.ts';
import { useSessionStates } from './use-session-states.ts';

interface Shown {
  now: number;
  /**
   * These two sets hold conversation ids, while renaming below holds a row key such as
   * session:abc. The two must not be compared with each other.
   */
  expanded: ReadonlySet<string>;
  pinned: ReadonlySet<string>;
  /** The row whose name is being changed. */
  renaming: string | undefined;
  /** Sections by time say which conversations are pinned. */
  hasSections: boolean;
  showMore: (row: Extract<TreeRow, { type: 'more' }>) => void;
}

/** Draws any row of the tree from what the window knows at this moment. */
export function useRowView({ now, expanded, pinned, renaming, hasSections, showMore }: Shown) {
  const { t, locale } = useI18n();
  const { projectName, pinnedProjectRoots, archivedProjectRoots } = useProjectPreferences();
  // A window without terminal states gets the shared empty ones, so that the subscription below
  // has something to read and the hooks run in the same order.
  const { terminalStates = noTerminalStates } = sidebarNeighboursOf(use(WindowServicesContext));
  const terminals = useSyncExternalStore(terminalStates.subscribe, terminalStates.getSnapshot);
  const current = useCurrentPlace();
  const { isResponding, waitingFor } = useSessionStates();

  // The fourth parameter is not meant to be passed; its default only unpacks the session. A
  // conversation without runs gets undefined for expanded, not false, which marks it as a row that
  // cannot be opened instead of a closed one.
  const drawSession = (entry: SessionEntry, place: TreeItemPlace, row: TreeRow, { session } = entry) => (
    <SessionTreeRow
      key={row.key}
      {...place}
      session={session}
      expanded={isExpandable(entry) ? expanded.has(session.id) : undefined}
      active={session.id === current.sessionId}
      responding={isResponding(session)}
      waiting={waitingFor(session)}
      pinned={pinned.has(session.id)}
      pinIsPlain={hasSections}
      renaming={row.key === renaming}
      formerPane={formerPaneOf(row)}
    />
  );
  const statusOf = ({ tabId }: TreeSurface) => {
    // Attention comes before the exit: a terminal that is in both sets shows attention.
    if (terminals.attention.has(tabId)) return 'attention';
    return terminals.exited.has(tabId) ? 'exited' : undefined;
  };

  return (row: TreeRow, place: TreeItemPlace) => {
    switch (row.type) {
      // A header is no tree item: it has the presentation role and takes no place, so neither Tab
      // nor the arrow keys stop at it.
      case 'header':
        return (
          <div
            key={row.key}
            role="presentation"
            data-testid={`sidebar-tree-header-${row.bucket}`}
            className="sticky top-0 z-10 flex h-10 items-end bg-(--sidebar-ground) px-2 pb-1 text-meta font-medium text-muted-foreground in-data-glass:static in-data-glass:bg-transparent"
          >
            {bucketLabel(row.bucket, t, locale, now)}
          </div>
        );
      case 'group':
        return (
          <ProjectTreeRow
            key={row.key}
            {...place}
            project={row.project}
            name={projectName(row.project)}
            expanded={row.expanded}
            count={row.count}
            pinned={hasRoot(pinnedProjectRoots, row.project.projectRoot)}
            archived={hasRoot(archivedProjectRoots, row.project.projectRoot)}
            renaming={row.key === renaming}
          />
        );
      case 'entry':
        if (row.entry.kind === 'session') return drawSession(row.entry, place, row);
        return (
          <SurfaceTreeRow
            key={row.key}
            {...place}
            surface={row.entry.surface}
            current={row.entry.surface.tabId === current.surface}
            status={statusOf(row.entry.surface)}
          />
        );
      // A chat under its page or terminal is drawn like any other conversation; only the level and
      // guides in its place differ.
      case 'pane-chat':
        return drawSession(row.entry, place, row);
      case 'more':
        // The whole row goes to showMore, since its scope tells which list has to grow. The scope
        // is tested for 'project' first because only a group scope carries a root that can be cut
        // out of it.
        return (
          <TreeItem
            key={row.key}
            {...place}
            aria-selected={false}
            data-testid={`sidebar-tree-more-${row.scope === 'project' ? row.scope : projectSlug(scopeRoot(row.scope))}`}
            onClick={() => showMore(row)}
          >
            {t('sidebar.treeMore', { count: row.hidden })}
          </TreeItem>
        );
      // Guides is used directly here, not through TreeItem, which would make this line a focusable
      // item. The keyboard skips rows of this type, so the two have to agree.
      case 'empty':
        return (
          <div key={row.key} role="presentation" className="flex h-8 items-center gap-1.5 px-2 text-muted-foreground">
            <Guides guides={place.guides} />
            {t('sidebar.noProjectSessions')}
          </div>
        );
    }
  };
}
