/*
 * Works out which conversations and open panes a sidebar shows. `buildSidebarTree` drops the side
 * chats of closed panes, links the remaining rows through `Ancestry` and marks busy or selected
 * rows as hot, together with their ancestors. Roots and panes then compete in one sorted list for
 * the places of their project. A row is returned if it is visible and its root, or the pane that
 * root belongs to, won a place.
 */
import { projectRootEquals } from '../../../shared/project-names.ts';
import type { SessionSidebarRow } from '../../../shared/session-rows.ts';
import type { SessionActivity } from './contracts.ts';
import { type ChatSessionsContext, hasSameProject } from './session-row-reader.ts';
import type { SidebarQuery, SidebarSurface } from './sessions-query.ts';

export interface SidebarTreeRow extends SessionSidebarRow {
  /** Archived, and shown all the same because something happens there. */
  context: boolean;
  running: boolean;
  attention: boolean;
  hasChildren: boolean;
}

export interface SidebarTree {
  rows: SidebarTreeRow[];
  /** How many conversations of each project were left out. */
  hiddenRoots: Record<string, number>;
  hasArchived: boolean;
  visibleSurfaceIds: string[];
}

type Activity = ReadonlyMap<string, SessionActivity>;

type Candidate = { modifiedAt: string; id: string; projectRoot?: string; pinned: boolean } & (
  | { row: SessionSidebarRow; surface?: undefined }
  | { surface: SidebarSurface; row?: undefined }
);

/** What a sidebar shows: each project's latest conversations with their sub-agents, and all where something happens. */
export function buildSidebarTree(
  { getSubAgentRunner }: Pick<ChatSessionsContext, 'getSubAgentRunner'>,
  rows: readonly SessionSidebarRow[],
  activity: Activity,
  query: SidebarQuery,
): SidebarTree {
  const { surfaces, showArchived, selectedSessionId, pinnedSessionIds } = query;
  // Both sides must agree: the row names the pane, and the pane lists the row.
  const surfaceOf = ({ id, paneTabId }: SessionSidebarRow) =>
    surfaces.find((surface) => surface.id === paneTabId && surface.boundSessionIds.includes(id));
  // The chat of a pane that was closed is gone from the list, unless the user put it away themselves.
  const listed = rows.filter(
    (row) => row.family !== 'side-chat' || !row.paneTabId || surfaceOf(row) !== undefined || row.archivedAt,
  );
  // Built from the filtered rows, so a sub-agent whose parent was dropped becomes a root itself.
  const tree = new Ancestry(listed);
  const isBusy = (id: string) => activity.get(id)?.running === true || activity.get(id)?.attention === true;
  const hotRows = listed.filter(({ id }) => isBusy(id) || id === selectedSessionId);
  // Heat travels upwards only. If M started S and S is running, M is hot too and is shown even
  // when archived or over the limit; other sub-agents of M are not hot.
  const hot = new Set(hotRows.flatMap((row) => tree.pathOf(row)).map(({ id }) => id));
  // The path includes the row itself, so an archived ancestor hides the branch below it, except
  // for hot rows.
  const isVisible = (row: SessionSidebarRow) =>
    showArchived || hot.has(row.id) || !tree.pathOf(row).some(({ archivedAt }) => archivedAt);

  // Compared by identity, which works because `Ancestry` hands back the row objects it was given.
  const roots = listed.filter((row) => tree.rootOf(row) === row);
  // A root that belongs to a pane is left out here, since the pane stands for it and both would
  // otherwise take a place.
  const candidates: Candidate[] = [
    ...roots
      .filter((row) => !surfaceOf(row) && isVisible(row))
      .map((row) => ({ ...placeOf(row), pinned: pinnedSessionIds.has(row.id), row })),
    ...surfaces.map((surface) => ({ ...placeOf(surface), pinned: false, surface })),
  ].toSorted(compareCandidates);

  // Hot roots without a pane put undefined in this set, which does no harm: `isHot` asks it only
  // about candidates that have a pane.
  const hotSurfaces = new Set(roots.filter(({ id }) => hot.has(id)).map(surfaceOf));
  const isHot = ({ row, surface }: Candidate) => (row ? hot.has(row.id) : hotSurfaces.has(surface));
  const shown = new Set<SessionSidebarRow | SidebarSurface>();
  const counts = new Map<string, number>();
  // Archived rows that are not visible never became candidates, so they are not counted here.
  const hiddenRoots: Record<string, number> = {};
  for (const candidate of candidates) {
    const group = groupOf(candidate, query);
    const count = counts.get(group) ?? 0;
    // Hot candidates get in even when the places are used up. With a limit of 2 and the order A,
    // B, C, D, where D is hot, A, B and D are shown and C is counted as hidden.
    if (count < (query.rootLimits.get(group) ?? query.rootLimit) || isHot(candidate)) {
      counts.set(group, count + 1);
      shown.add(candidate.row ?? candidate.surface);
    } else {
      hiddenRoots[group] = (hiddenRoots[group] ?? 0) + 1;
    }
  }

  // Taken from the runner and not from `rows`, so `hasChildren` can be true for a row whose
  // sub-agents are not in the result.
  const parents = getSubAgentRunner?.()?.listSubAgentSessionParents() ?? [];
  return {
    rows: listed
      .filter((row) => isVisible(row) && shown.has(surfaceOf(tree.rootOf(row)) ?? tree.rootOf(row)))
      .map((row) => ({
        ...row,
        context: !showArchived && row.archivedAt !== undefined,
        running: activity.get(row.id)?.running ?? false,
        attention: activity.get(row.id)?.attention ?? false,
        hasChildren: parents.some((parent) => parent.originSessionId === row.id && hasSameProject(parent, row)),
      })),
    hiddenRoots,
    hasArchived: rows.some(({ archivedAt }) => archivedAt !== undefined),
    visibleSurfaceIds: candidates.flatMap(({ surface }) => (surface && shown.has(surface) ? [surface.id] : [])),
  };
}

const placeOf = ({ id, modifiedAt, projectRoot }: SessionSidebarRow | SidebarSurface) => ({
  id,
  modifiedAt,
  projectRoot,
});

/**
 * Compares plain text, which puts the latest first only while the times share one format.
 */
const descending = (a: string, b: string) => (a === b ? 0 : a < b ? 1 : -1);

/**
 * Pinned ones first, then the latest. At the same time a conversation precedes a pane, and the id
 * settles the rest, so that the result does not hang on the order of the input.
 */
const compareCandidates = (a: Candidate, b: Candidate): number =>
  Number(b.pinned) - Number(a.pinned) ||
  descending(a.modifiedAt, b.modifiedAt) ||
  Number(a.surface !== undefined) - Number(b.surface !== undefined) ||
  descending(a.id, b.id);

/**
 * With a list of roots the group is named as the list spells it, so `rootLimits` must use that
 * spelling too. A conversation in '/b' with only '/a' listed goes to the default.
 */
function groupOf({ projectRoot }: Candidate, { projectRoots, defaultProjectRoot = '' }: SidebarQuery): string {
  if (!projectRoots) return projectRoot ?? defaultProjectRoot;
  return projectRoots.find((root) => projectRootEquals(root, projectRoot)) ?? defaultProjectRoot;
}

/** Which conversation started which. Stored links may run in a circle. */
class Ancestry {
  readonly #parents = new Map<string, SessionSidebarRow>();

  constructor(rows: readonly SessionSidebarRow[]) {
    const byId = new Map(rows.map((row) => [row.id, row]));
    for (const row of rows) {
      const origin = row.family === 'subagent' ? byId.get(row.originSessionId ?? '') : undefined;
      if (origin && hasSameProject(origin, row)) this.#parents.set(row.id, origin);
    }
    // Cuts circles, and must be done before `pathOf` runs, which has no guard and would never end.
    // For A started by B and B by A, the walk from A meets A again and deletes its link: A becomes
    // the root and B stays below it.
    for (const row of rows) {
      const met = new Set<string>();
      for (let at: SessionSidebarRow | undefined = row; at; at = this.#parents.get(at.id)) {
        if (met.has(at.id)) this.#parents.delete(at.id);
        met.add(at.id);
      }
    }
  }

  /** The row itself first, its root last. */
  pathOf(row: SessionSidebarRow): SessionSidebarRow[] {
    const path = [];
    for (let at: SessionSidebarRow | undefined = row; at; at = this.#parents.get(at.id)) path.push(at);
    return path;
  }

  /**
   * The path holds at least the row itself, so there is a last entry.
   */
  rootOf = (row: SessionSidebarRow): SessionSidebarRow => this.pathOf(row).at(-1)!;
}
