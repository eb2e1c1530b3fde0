/*
 * Holds what the user has opened and how far each list has grown, and makes the rows from it. The
 * state runs in a loop: expanded conversations, limits and pins go into the query, the sessions
 * service lists by it, and the new listing comes back through useSessionsList into buildTree and
 * then the rows. The tree and the rows are memoized apart, so opening a conversation or a new time
 * rebuilds only the rows, unless the listing changes too.
 */
import { useCallback, useEffect, useMemo, useState } from 'react';
import { useSettingsListener } from '../../hooks/use-settings-listener.ts';
import { useWindowService } from '../../shell/window-services.ts';
import { type OpenProject, useOpenProjects } from '../projects/open-projects.ts';
import { projectsInOrder, useProjectPreferences } from '../projects/project-preferences.ts';
import { useProjectSelection } from '../projects/project-selection.ts';
import { hasRoot } from '../projects/root-lists.ts';
import { type SidebarQuery, useSessionsList } from '../sessions/sessions-list.ts';
import { useStarred } from '../sessions/starred.ts';
import { buildTree, type TreeSurface } from './tree-entries.ts';
import { allProjectRows, projectRows, scopeRoot, type TreeScope } from './tree-rows.ts';
import { useCurrentPlace } from './use-current-place.ts';
import { paneSessionsOf, querySurfaces, useTreeSurfaces } from './use-tree-surfaces.ts';

/** How many rows a project has at first, and by how many more each time. */
const ROWS = { project: 20, group: 6 } as const;

type Limits = Readonly<Record<string, number>>;

/** What the tree lists, and what makes it list more. */
export function useTreeRows(now: number) {
  const { selection, selectedProject, expandedProjectRoots } = useProjectSelection();
  const { pinnedProjectRoots, archivedProjectRoots } = useProjectPreferences();
  const { projects } = useOpenProjects();
  const { starred } = useStarred();
  const { sessions, hiddenRoots, hiddenSurfaceIds } = useSessionsList();
  const surfaces = useTreeSurfaces();
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set());
  // Limits are kept apart for the two lists, since they start from different numbers. A project
  // grown to 40 in its own list still shows 6 in its group.
  const [limits, setLimits] = useState<{ project: Limits; group: Limits }>({ project: {}, group: {} });
  const list = selection?.kind === 'all' ? 'group' : 'project';

  const pinned = useMemo(
    () => new Set(starred.filter(({ role }) => role === 'session').map(({ sessionId }) => sessionId)),
    [starred],
  );
  useSidebarQuery({ rootLimit: ROWS[list], rootLimits: limits[list], expanded, pinned, surfaces, projects });

  const tree = useMemo(() => {
    // Surfaces the listing reports as hidden are dropped before the tree is built. A chat of such
    // a surface then finds no tab and is listed as a conversation of its own. Without a report all
    // surfaces stay.
    const shown = surfaces.filter(({ tabId }) => !hiddenSurfaceIds?.includes(tabId));
    return buildTree({ sessions, surfaces: shown, projects, pinned });
  }, [sessions, surfaces, hiddenSurfaceIds, projects, pinned]);

  const rows = useMemo(() => {
    const input = { tree, hiddenRoots, expanded, pinned, now };
    if (list === 'project') return projectRows(selectedProject, input);
    // The order of the groups is settled here; allProjectRows keeps it as given.
    const ordered = projectsInOrder(projects, { pinnedProjectRoots, archivedProjectRoots });
    return allProjectRows(ordered, (root) => hasRoot(expandedProjectRoots, root), input);
  }, [
    tree,
    hiddenRoots,
    expanded,
    pinned,
    now,
    list,
    selectedProject,
    projects,
    expandedProjectRoots,
    pinnedProjectRoots,
    archivedProjectRoots,
  ]);

  const toggleSession = useCallback((id: string) => {
    setExpanded((before) => {
      // The set is copied because React and the memos above notice only a new object. Deleting
      // says whether the id was there, so a missing one is added.
      const next = new Set(before);
      if (!next.delete(id)) next.add(id);
      return next;
    });
  }, []);
  const showMore = ({ scope }: { scope: TreeScope }) => {
    const root = scope === 'project' ? (selectedProject?.projectRoot ?? '') : scopeRoot(scope);
    // A root without an entry starts from the default, so the first click takes a group from 6 to
    // 12 and the next to 18. The other roots keep their limits.
    const more = (before: Limits) => ({ ...before, [root]: (before[root] ?? ROWS[list]) + ROWS[list] });
    setLimits((before) => ({ ...before, [list]: more(before[list]) }));
  };
  return { rows, list, expanded, pinned, toggleSession, showMore, shownRoot: selectedProject?.projectRoot };
}

interface Wanted {
  rootLimit: number;
  rootLimits: Limits;
  expanded: ReadonlySet<string>;
  pinned: ReadonlySet<string>;
  surfaces: readonly TreeSurface[];
  projects: readonly OpenProject[];
}

function useSidebarQuery({ rootLimit, rootLimits, expanded, pinned, surfaces, projects }: Wanted): void {
  const sessionsList = useWindowService('sessionsList');
  const { sessionId } = useCurrentPlace();
  const paneSessions = usePaneSessions();
  const home = projects.find(({ isDefault }) => isDefault)?.projectRoot;
  // Made anew on each render. The selected conversation and the default root are left out entirely
  // when there is none, not sent as undefined.
  const query: SidebarQuery = {
    rootLimit,
    rootLimits,
    expandedParentIds: [...expanded],
    pinnedSessionIds: [...pinned],
    surfaces: querySurfaces(surfaces, paneSessions),
    projectRoots: projects.map(({ projectRoot }) => projectRoot),
    ...(sessionId && { selectedSessionId: sessionId }),
    ...(home && { defaultProjectRoot: home }),
  };
  useEffect(() => sessionsList.configureSessions(query)); // which lists again only for another query
}

function usePaneSessions(): ReadonlyMap<string, string> {
  const api = useWindowService('api');
  const startSettings = useWindowService('startSettings');
  const [sessions, setSessions] = useState(() => paneSessionsOf(startSettings));
  useSettingsListener(api, (settings) => {
    const next = paneSessionsOf(settings);
    // Each reading of the settings builds a new map. Keeping the old one when the contents are
    // equal spares a render for settings that have nothing to do with panes.
    setSessions((before) => (JSON.stringify([...before]) === JSON.stringify([...next]) ? before : next));
  });
  return sessions;
}
