/*
 * Reads the rows of session lists from three stores and fits them to the project they are shown
 * in. Pages and single lookups share one conversion, which also decides whether a session still
 * belongs to its folder. Sub-agent sessions of the work board take a second step that puts the
 * item's title and project in place of their own. The walk to the ancestors builds on the single
 * lookup and so profits from its memory. That memory is not cleared, so changes in the stores call
 * for a new reader.
 */
import { projectRootEquals } from '../../../shared/project-names.ts';
import type { SessionListEntry, SessionSidebarRow, SessionStoreName } from '../../../shared/session-rows.ts';
import { createLogger } from '../../logging/logger.ts';
import { type SessionListQuery, toSessionSidebarRow } from '../../sessions/session-list.ts';
import type { SessionStore } from '../../sessions/session-store.ts';
import {
  isAuthorizedWorkspaceProjectRoot,
  resolveAuthorizedWorkspaceProject,
} from '../../workspace/authorized-projects.ts';
import type { ChatServiceContext } from './contracts.ts';

const log = createLogger('chat-service');

interface Stored {
  readonly sessions: SessionStore;
}

/** Conversations lie in three stores, and those of the work board are named by its items. */
export interface ChatSessionsContext extends Pick<ChatServiceContext, 'conversationLoop' | 'getSubAgentRunner'> {
  memoryManager: Stored;
  sideChatMemoryManager?: Stored;
  subAgentMemoryManager?: Stored;
  workBoardStore?: WorkBoardItemsPort;
}

export interface WorkBoardItemsPort {
  get(itemId: number): Promise<WorkBoardItemAnswer> | WorkBoardItemAnswer;
}

type WorkBoardItemAnswer =
  | { status: 'found'; item: { title: string; projectRoot?: string; projectName?: string } }
  | { status: 'missing' | 'invalid' | 'unavailable' };

export type ProjectFilter = Pick<SessionListQuery, 'projectRoot' | 'includeUnscoped'>;

const MAX_ANCESTORS = 32;
/** No session has it, so nothing is listed. */
const NO_PROJECT = '__qor_unauthorized_project_root__';

/**
 * No root means no filter. A root that is not authorized must not end up the same way, as that
 * would list every project; it gets a root that matches nothing. The default project also takes in
 * sessions without a root.
 */
export function projectFilterOf(projectRoot: string | undefined): ProjectFilter {
  if (projectRoot === undefined) return {};
  const { project, authorized } = resolveAuthorizedWorkspaceProject(projectRoot);
  if (!authorized || !project) return { projectRoot: NO_PROJECT };
  return { projectRoot: project.projectRoot, ...(project.isDefault && { includeUnscoped: true }) };
}

type InProject = { projectRoot?: string };

/**
 * An empty filter lets everything pass. With a root, only equal roots pass, and `includeUnscoped`
 * adds those that have none.
 */
export const matchesProject = ({ projectRoot }: InProject, filter: ProjectFilter): boolean =>
  filter.projectRoot === undefined ||
  projectRootEquals(projectRoot, filter.projectRoot) ||
  (filter.includeUnscoped === true && !projectRoot);

/**
 * Two sessions without a root count as being in the same project; one with and one without are
 * left to `projectRootEquals`.
 */
export const hasSameProject = (a: InProject, b: InProject): boolean =>
  (!a.projectRoot && !b.projectRoot) || projectRootEquals(a.projectRoot, b.projectRoot);

/** Reads rows for one request; what it has looked up once it keeps until the request is answered. */
export class SessionRowReader {
  readonly #deps: ChatSessionsContext;
  /**
   * Null means looked for and not found, which is remembered too; undefined means not looked for
   * yet.
   */
  readonly #rows = new Map<string, SessionSidebarRow | null>();
  readonly #openRoots = new Map<string, boolean>();

  constructor(deps: ChatSessionsContext) {
    this.#deps = deps;
  }

  /**
   * Entries that give no row are dropped after the store has made its page, so fewer rows may come
   * back than the store listed. A store that is not there gives an empty page.
   */
  page(store: SessionStoreName, query: SessionListQuery): SessionSidebarRow[] {
    const entries = this.#sessionsOf(store)?.listSessionsPage(query) ?? [];
    return entries.flatMap((entry) => this.#toRow(store, entry) ?? []);
  }

  async lookup(sessionId: string): Promise<SessionSidebarRow | null> {
    const known = this.#rows.get(sessionId);
    if (known !== undefined) return known;
    const row = await this.#read(sessionId);
    this.#rows.set(sessionId, row);
    return row;
  }

  async #read(sessionId: string): Promise<SessionSidebarRow | null> {
    // The first store that yields a row wins. A work board row is not returned as it is: it goes
    // through `workBoardRuns` with an empty filter, and if its item cannot be found the lookup
    // ends in null.
    for (const store of ['main', 'side-chat', 'subagent'] as const) {
      const entry = this.#sessionsOf(store)?.getSessionListEntry(sessionId);
      const row = entry && this.#toRow(store, entry);
      if (row) return row.family === 'work-board' ? ((await this.workBoardRuns({}, [entry]))[0] ?? null) : row;
    }
    return null;
  }

  /** One row for each item of the work board that was worked on, under the item's own title and project. */
  async workBoardRuns(query: SessionListQuery, given?: readonly SessionListEntry[]): Promise<SessionSidebarRow[]> {
    const { workBoardStore, getSubAgentRunner } = this.#deps;
    if (!workBoardStore || !getSubAgentRunner?.()) return [];
    // The project is kept out of the query to the store, because the project of the item decides
    // here, not that of the session. It is applied below, once the item is known.
    const { projectRoot, includeUnscoped, ...page } = query;
    const runs = { ...page, kind: 'subagent', workBoardRuns: true } as const;
    const entries = given ?? this.#sessionsOf('subagent')?.listSessionsPage(runs) ?? [];
    const rows = new Map<number, SessionSidebarRow>();
    for (const entry of entries) {
      const itemId = entry.workBoardItemId;
      // The first usable run of an item stands for it: entries for the items 7, 7 and 9 give two
      // rows, and the second run of 7 is skipped without asking the board again.
      const run = itemId === undefined || rows.has(itemId) ? null : toSessionSidebarRow('subagent', entry);
      if (itemId === undefined || !run) continue;
      const answer = await workBoardStore.get(itemId);
      if (answer.status !== 'found' || !matchesProject(answer.item, { projectRoot, includeUnscoped })) continue;
      const { id, modifiedAt, preview, sessionKind, family } = run;
      const { title, projectRoot: root, projectName } = answer.item;
      // Id, time and preview come from the run, title and project from the item. The item's
      // project is left out when it has none, and the run's own is not used instead.
      rows.set(itemId, {
        id,
        modifiedAt,
        title,
        ...(preview && { preview }),
        sessionKind,
        family,
        workBoardItemId: itemId,
        ...(root && { projectRoot: root }),
        ...(projectName && { projectName }),
      });
    }
    return [...rows.values()];
  }

  /** The sessions that the rows come from and that are not among them. */
  async ancestorsOf(rows: readonly SessionSidebarRow[]): Promise<SessionSidebarRow[]> {
    // Given rows are not returned again, but the walk still passes through them, so the parent of
    // a given parent is found.
    const given = new Set(rows.map(({ id }) => id));
    const found = new Map<string, SessionSidebarRow>();
    for (const row of rows) {
      // Kept for each row on its own; it ends the walk when sessions name each other as origin.
      const visited = new Set([row.id]);
      let current = row;
      while (current.family === 'subagent' && current.originSessionId && !visited.has(current.originSessionId)) {
        const ancestorId = current.originSessionId;
        // The set holds the row itself as well, so 32 ancestors are followed and the walk stops
        // before the 33rd. Those found until then stay in the result.
        if (visited.size > MAX_ANCESTORS) {
          log.error(
            { sessionId: row.id, ancestorId, limit: MAX_ANCESTORS },
            'session-ancestor-depth-exceeded: session ancestry exceeds the depth contract',
          );
          break;
        }
        visited.add(ancestorId);
        const ancestor = await this.lookup(ancestorId);
        // An ancestor that is gone or lies in another project ends the chain; nothing above it is
        // looked up.
        if (!ancestor || !hasSameProject(ancestor, current)) break;
        if (!given.has(ancestorId)) found.set(ancestorId, ancestor);
        current = ancestor;
      }
    }
    return [...found.values()];
  }

  #sessionsOf(store: SessionStoreName): SessionStore | undefined {
    const { memoryManager, sideChatMemoryManager, subAgentMemoryManager } = this.#deps;
    const managers = { main: memoryManager, 'side-chat': sideChatMemoryManager, subagent: subAgentMemoryManager };
    return managers[store]?.sessions;
  }

  /** A session whose folder the user took away from Qor opens in the default project, and is listed as one of it. */
  #toRow(store: SessionStoreName, entry: SessionListEntry): SessionSidebarRow | null {
    // Root and name are taken out together, since a name left alone would still show the closed
    // project.
    const { projectRoot, projectName: _name, ...unscoped } = entry;
    return toSessionSidebarRow(store, projectRoot && !this.#isOpen(projectRoot) ? unscoped : entry);
  }

  #isOpen(root: string): boolean {
    // `??` and not `||`: a remembered false is an answer too, and must not lead to another check.
    const isOpen = this.#openRoots.get(root) ?? isAuthorizedWorkspaceProjectRoot(root);
    this.#openRoots.set(root, isOpen);
    return isOpen;
  }
}
