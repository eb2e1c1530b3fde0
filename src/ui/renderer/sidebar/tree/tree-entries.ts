import { projectRootKey } from '../../../../shared/project-names.ts';
import type { MainSurface } from '../../shell/surfaces/main-surfaces.ts';
import type { SessionRow } from '../sessions/sessions-list.ts';

// The conversations, pages and terminals of the window as trees: runs hang under the conversation that started them, the
// chats of a page or terminal under that one.

/** An open page or terminal with what it shows now. */
export interface TreeSurface extends Pick<MainSurface, 'tabId' | 'ordinal' | 'url' | 'projectRoot'> {
  kind: 'browser' | 'terminal';
  title: string | undefined;
  faviconDataUrl: string | undefined;
  /** When it was opened, as far as this window knows. */
  openedAt: number;
}

export interface SessionEntry {
  kind: 'session';
  key: string;
  at: number;
  session: SessionRow;
  children: readonly SessionEntry[];
}

export interface SurfaceEntry {
  kind: 'surface';
  key: string;
  at: number;
  surface: TreeSurface;
}

export type TreeEntry = SessionEntry | SurfaceEntry;

export interface Tree {
  /** By project root key; entries of no open project are with the default one. */
  entriesByProject: ReadonlyMap<string, readonly TreeEntry[]>;
  /** By tab id. */
  paneChats: ReadonlyMap<string, readonly SessionEntry[]>;
}

interface TreeInput {
  sessions: readonly SessionRow[];
  surfaces: readonly TreeSurface[];
  projects: readonly { projectRoot: string; isDefault: boolean }[];
  pinned: ReadonlySet<string>;
}

export const sessionKey = (id: string) => `session:${id}`;
export const surfaceKey = (tabId: string) => `surface:${tabId}`;

export const isExpandable = ({ session, children }: SessionEntry): boolean =>
  session.hasChildren === true || children.length > 0;

const keyOf = (root: string | null | undefined) => projectRootKey(root) ?? '';

export function buildTree({ sessions, surfaces, projects, pinned }: TreeInput): Tree {
  const open = new Set(projects.map(({ projectRoot }) => keyOf(projectRoot)));
  const home = keyOf(projects.find(({ isDefault }) => isDefault)?.projectRoot);
  const groupOf = (root: string | undefined) => (open.has(keyOf(root)) ? keyOf(root) : home);

  const tabs = new Set(surfaces.map(({ tabId }) => tabId));
  const parents = parentsOf(sessions);
  const childrenOf = Map.groupBy(sessions, ({ id }) => parents.get(id));
  const entryOf = (session: SessionRow): SessionEntry => ({
    kind: 'session',
    key: sessionKey(session.id),
    at: Date.parse(session.modifiedAt) || 0,
    session,
    children: (childrenOf.get(session.id) ?? []).map(entryOf).sort(newestFirst),
  });

  const roots = (childrenOf.get(undefined) ?? []).map(entryOf);
  const isPaneChat = ({ session: { family, paneTabId } }: SessionEntry) =>
    family === 'side-chat' && paneTabId !== undefined && tabs.has(paneTabId);
  const { attached = [], free = [] } = Object.groupBy(roots, (entry) => (isPaneChat(entry) ? 'attached' : 'free'));
  const openSurfaces = surfaces.map((surface): SurfaceEntry => ({
    kind: 'surface',
    key: surfaceKey(surface.tabId),
    at: surface.openedAt,
    surface,
  }));
  const rank = (entry: TreeEntry) => (entry.kind === 'session' && pinned.has(entry.session.id) ? 0 : 1);
  const entries = [...free, ...openSurfaces].sort((a, b) => rank(a) - rank(b) || newestFirst(a, b));
  return {
    entriesByProject: Map.groupBy(entries, (entry) =>
      groupOf(entry.kind === 'session' ? entry.session.projectRoot : entry.surface.projectRoot),
    ),
    paneChats: Map.groupBy(attached.sort(newestFirst), ({ session }) => session.paneTabId!),
  };
}

const newestFirst = (a: TreeEntry, b: TreeEntry): number =>
  b.at - a.at || a.kind.localeCompare(b.kind, 'en') || b.key.localeCompare(a.key, 'en');

/** Only runs of the same project hang under another conversation. */
function parentsOf(sessions: readonly SessionRow[]): Map<string, string> {
  const rows = new Map(sessions.map((row) => [row.id, row]));
  const parents = new Map<string, string>();
  for (const { id, family, originSessionId, projectRoot } of sessions) {
    const origin = family === 'subagent' && originSessionId ? rows.get(originSessionId) : undefined;
    if (!origin || keyOf(origin.projectRoot) !== keyOf(projectRoot)) continue;
    // Two that name each other would hang in the air.
    let above: string | undefined = origin.id;
    while (above !== undefined && above !== id) above = parents.get(above);
    if (above === undefined) parents.set(id, origin.id);
  }
  return parents;
}
