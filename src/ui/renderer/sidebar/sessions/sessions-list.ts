import { useSyncExternalStore } from 'react';
import { Emitter } from '../../../../shared/event.ts';
import { isRecord } from '../../../../shared/is-record.ts';
import type { SessionFamily, SessionSidebarRow } from '../../../../shared/session-rows.ts';
import { useWindowService } from '../../shell/window-services.ts';

/** A conversation as the sidebar lists it. */
export interface SessionRow extends SessionSidebarRow {
  /** It is archived and shown all the same, because it works or is open. */
  context?: boolean;
  running?: boolean;
  /** Its agent cannot go on without the user. */
  attention?: boolean;
  hasChildren?: boolean;
}

export interface SidebarSurface {
  id: string;
  projectRoot?: string;
  modifiedAt: string;
  /** The conversations that belong to the page or terminal. */
  boundSessionIds: readonly string[];
}

/** What the sidebar wants to see. The main process cuts the tree accordingly. */
export interface SidebarQuery {
  rootLimit: number;
  expandedParentIds: readonly string[];
  rootLimits?: Readonly<Record<string, number>>;
  selectedSessionId?: string;
  pinnedSessionIds?: readonly string[];
  showArchived?: boolean;
  surfaces?: readonly SidebarSurface[];
  defaultProjectRoot?: string;
  projectRoots?: readonly string[];
}

export interface SessionsListState {
  sessions: readonly SessionRow[];
  /** By project root, how many conversations the limit left out. */
  hiddenRoots: Readonly<Record<string, number>>;
  hasArchived?: boolean | undefined;
  visibleSurfaceIds?: readonly string[] | undefined;
  /** Those that the limit left out. A page that was opened since is in neither list. */
  hiddenSurfaceIds?: readonly string[];
}

interface SessionsApi {
  chatSessions: (query: unknown) => Promise<unknown>;
  /** A bridge without sub-agents has none. */
  onAgentSpawnEvent?: (handler: () => void) => () => void;
}

declare module '../../shell/window-services.ts' {
  interface WindowServices {
    sessionsList: SessionsList;
  }
}

const LISTED_FAMILIES: readonly SessionFamily[] = ['main', 'subagent', 'routine', 'work-board', 'side-chat'];
const LIST_LIMIT = 100;

// The conversations that the sidebar shows. One request runs at a time; whoever asks meanwhile gets one more after it.
export class SessionsList {
  readonly #api: SessionsApi;
  readonly #changed = new Emitter<void>();
  readonly #lifetime = new DisposableStack();
  #state: SessionsListState = { sessions: [], hiddenRoots: {} };
  #query: SidebarQuery = { rootLimit: 20, expandedParentIds: [] };
  #running: Promise<void> | undefined;
  #pending = false;

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): SessionsListState => this.#state;

  constructor(api: SessionsApi) {
    this.#api = api;
    const refresh = () => void this.refreshSessions();
    const stop = api.onAgentSpawnEvent?.(refresh);
    if (stop) this.#lifetime.defer(stop);
    window.addEventListener('online', refresh);
    this.#lifetime.defer(() => window.removeEventListener('online', refresh));
  }

  refreshSessions = (): Promise<void> => {
    if (this.#running) this.#pending = true;
    this.#running ??= this.#fetch().finally(() => (this.#running = undefined));
    return this.#running;
  };

  configureSessions = (query: SidebarQuery): void => {
    if (JSON.stringify(query) === JSON.stringify(this.#query)) return;
    this.#query = query;
    void this.refreshSessions();
  };

  async #fetch(): Promise<void> {
    do {
      this.#pending = false;
      const sidebar = this.#query;
      const request = { families: LISTED_FAMILIES, limit: LIST_LIMIT, sidebar };
      const answer = await this.#api.chatSessions(request).catch(() => undefined); // the list from before stays
      if (!this.#lifetime.disposed) this.#take(answer, sidebar);
    } while (this.#pending && !this.#lifetime.disposed);
  }

  #take(answer: unknown, { surfaces = [] }: SidebarQuery): void {
    const sidebar = isRecord(answer) ? answer.sidebar : undefined;
    if (!isRecord(sidebar) || !Array.isArray(sidebar.rows)) return;
    const { rows, hiddenRoots, hasArchived } = sidebar as Record<string, unknown>;
    const visibleSurfaceIds = Array.isArray(sidebar.visibleSurfaceIds)
      ? (sidebar.visibleSurfaceIds as string[])
      : undefined;
    const next = {
      sessions: keepSame(this.#state.sessions, rows as SessionRow[]),
      hiddenRoots: (isRecord(hiddenRoots) ? hiddenRoots : {}) as Record<string, number>,
      hasArchived: hasArchived as boolean | undefined,
      visibleSurfaceIds,
      hiddenSurfaceIds: visibleSurfaceIds
        ? surfaces.map(({ id }) => id).filter((id) => !visibleSurfaceIds.includes(id))
        : [],
    };
    if (JSON.stringify(next) === JSON.stringify(this.#state)) return;
    this.#state = next;
    this.#changed.fire();
  }

  [Symbol.dispose](): void {
    this.#lifetime.dispose();
  }
}

/** A row that is as before stays the same object, so that its view is not drawn again. */
function keepSame(before: readonly SessionRow[], rows: readonly SessionRow[]): SessionRow[] {
  const known = new Map(before.map((row) => [row.id, row]));
  return rows.map((row) => {
    const old = known.get(row.id);
    return old && JSON.stringify(old) === JSON.stringify(row) ? old : row;
  });
}

export function useSessionsList() {
  const store = useWindowService('sessionsList');
  const state = useSyncExternalStore(store.subscribe, store.getSnapshot);
  const { refreshSessions, configureSessions } = store;
  return { ...state, refreshSessions, configureSessions };
}
