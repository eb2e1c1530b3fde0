/*
 * Answers what conversations there are. A raw query is parsed, rows are read from the session
 * stores through one reader, and the families asked for are merged into a single page, newest
 * first. Around that page it gathers running sub-agents, the children of unfolded parents and the
 * ancestors of all these, and from everything together it can build a sidebar tree. A query
 * without families gets the plain page of main conversations and nothing else.
 */
import type { SessionListEntry, SessionSidebarRow } from '../../../shared/session-rows.ts';
import type { SessionListQuery } from '../../sessions/session-list.ts';
import {
  type ChatSessionsContext,
  hasSameProject,
  matchesProject,
  type ProjectFilter,
  projectFilterOf,
  SessionRowReader,
} from './session-row-reader.ts';
import { parseSessionsQuery, type SessionsQuery } from './sessions-query.ts';
import { buildSidebarTree, type SidebarTree } from './sidebar-tree.ts';

export interface ChatSessions {
  /** The session that the asking conversation holds. */
  current: string;
  sessions: SessionSidebarRow[];
  /** Beyond the page: where something happens, what was unfolded, and what all of these came from. */
  related?: SessionSidebarRow[];
  /**
   * Present when the query names families and a sidebar, since a query without families is
   * answered earlier.
   */
  sidebar?: SidebarTree;
}

/**
 * Bounds how many children one unfolded parent brings along. The project check that follows the
 * read can only lower the number.
 */
const CHILDREN_PER_PARENT = 100;

/** One page of conversations, for lists in windows and on remote surfaces. */
export async function listChatSessions(deps: ChatSessionsContext, value: unknown): Promise<ChatSessions> {
  // A malformed query throws here, before a store is read.
  const query = parseSessionsQuery(value);
  const { limit, before, beforeId, after, kind, families, routineId, sidebar } = query;
  const filter = projectFilterOf(query.projectRoot);
  const page: SessionListQuery = { limit, before, beforeId, after, ...filter };
  const reader = new SessionRowReader(deps);
  const current = deps.conversationLoop.getSessionId();
  if (!families) return { current, sessions: reader.page('main', { ...page, kind, routineId }) };

  // Each part is read with the full limit, because the newest rows may all belong to one family.
  // Then the parts are merged, sorted and cut: with a limit of 4, five families can bring up to 20
  // rows, of which 4 remain. Equal times fall back to the id, so the order doesn't depend on which
  // part was read first. Board runs are kept out of the sub-agent part, having a family of their
  // own.
  const sessions = [
    ...mainRows(reader, query, page),
    ...(families.has('work-board') ? await reader.workBoardRuns(page) : []),
    ...(families.has('side-chat') ? reader.page('side-chat', page) : []),
    ...(families.has('subagent') ? reader.page('subagent', { ...page, kind: 'subagent', workBoardRuns: false }) : []),
  ]
    .toSorted((a, b) => newerFirst(a.modifiedAt, b.modifiedAt) || newerFirst(a.id, b.id))
    .slice(0, limit);

  // Without a runner nothing counts as active. The same snapshot picks the active rows and feeds
  // the tree, so the two agree.
  const activity = deps.getSubAgentRunner?.()?.getSessionActivitySnapshot() ?? new Map<string, never>();
  const active = families.has('subagent') ? await activeSubAgents(reader, activity.keys(), sessions, filter) : [];
  const unfolded =
    sidebar && families.has('subagent')
      ? await unfoldedParents(reader, sidebar.expandedParentIds, sessions, filter)
      : [];
  // Ancestors are looked up last, for the page and both additions, so that a running grandchild
  // brings its whole chain of parents.
  const related = [...active, ...unfolded, ...(await reader.ancestorsOf([...sessions, ...active, ...unfolded]))];
  if (!sidebar) return { current, sessions, related };
  // An unfolded parent may be on the page already. The map keeps one row per id, at the place
  // where the id first came up.
  const rows = [...new Map([...sessions, ...related].map((row) => [row.id, row])).values()];
  return { current, sessions, related, sidebar: buildSidebarTree(deps, rows, activity, sidebar) };
}

/**
 * Compares as plain text, which puts ISO times of one format in order of time. The greater string
 * goes first.
 */
const newerFirst = (a: string, b: string) => (a === b ? 0 : a < b ? 1 : -1);

/** Only what is asked for is read: routines that run every minute would push everything else off the page. */
function mainRows(reader: SessionRowReader, { families, routineId }: SessionsQuery, page: SessionListQuery) {
  // The assertion holds because listChatSessions has returned already when no families are given.
  const kinds = (['main', 'routine'] as const).filter((kind) => families!.has(kind));
  return kinds.flatMap((kind) => reader.page('main', { ...page, kind, routineId }));
}

async function activeSubAgents(
  reader: SessionRowReader,
  activeIds: Iterable<string>,
  sessions: readonly SessionSidebarRow[],
  filter: ProjectFilter,
): Promise<SessionSidebarRow[]> {
  // What the page shows is skipped here. The rows found come on top of the page and its limit.
  const listed = new Set(sessions.map(({ id }) => id));
  const found = [];
  for (const id of activeIds) {
    const row = listed.has(id) ? null : await reader.lookup(id);
    // The snapshot covers whatever runs, so sessions that are gone, of another family or outside
    // the asked project are passed over.
    if (row?.family === 'subagent' && matchesProject(row, filter)) found.push(row);
  }
  return found;
}

async function unfoldedParents(
  reader: SessionRowReader,
  parentIds: readonly string[],
  sessions: readonly SessionSidebarRow[],
  filter: ProjectFilter,
): Promise<SessionSidebarRow[]> {
  const found = [];
  for (const id of parentIds) {
    // A row of the page is reused, which saves a lookup. An unknown id, or a parent outside the
    // project filter, is skipped along with its children.
    const parent = sessions.find((row) => row.id === id) ?? (await reader.lookup(id));
    if (!parent || !matchesProject(parent, filter)) continue;
    const children = reader.page('subagent', {
      kind: 'subagent',
      originSessionId: id,
      projectRoot: parent.projectRoot,
      limit: CHILDREN_PER_PARENT,
    });
    // The parent goes directly before its children. Children that belong to another project stay
    // out, even though they name this parent as their origin.
    found.push(parent, ...children.filter((child) => hasSameProject(child, parent)));
  }
  return found;
}

export const lookupSessionRow = (deps: ChatSessionsContext, sessionId: string): Promise<SessionSidebarRow | null> =>
  new SessionRowReader(deps).lookup(sessionId);

export const listWorkBoardRunRows = (
  deps: ChatSessionsContext,
  query: SessionListQuery,
  entries?: readonly SessionListEntry[],
): Promise<SessionSidebarRow[]> => new SessionRowReader(deps).workBoardRuns(query, entries);

export const listSessionAncestors = (
  deps: ChatSessionsContext,
  rows: readonly SessionSidebarRow[],
): Promise<SessionSidebarRow[]> => new SessionRowReader(deps).ancestorsOf(rows);
