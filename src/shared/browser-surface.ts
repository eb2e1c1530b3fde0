// What the window and the main process say to each other about browser tabs: which there are, who acts in them, and what
// the window shall do with them. A tab has two names: the window's own, and the handle under which agents know it.
import { type BrowserSessionActor, parseBrowserSessionActor } from './main-layout.ts';
import {
  filledText,
  flag,
  listOf,
  oneOf,
  orNothing,
  orNull,
  type Parser,
  recordOf,
  text,
  when,
} from './record-parser.ts';
import { isNonNegativeSafeInteger } from './safe-integer.ts';

export type { BrowserSessionActor };

/** The page or terminal that the user looks at. */
export interface ActiveWorkspaceSurface {
  kind: 'browser' | 'terminal';
  tabId: string;
}

export const parseActiveWorkspaceSurface = orNothing(
  recordOf<ActiveWorkspaceSurface>({ kind: oneOf('browser', 'terminal'), tabId: filledText }),
);

interface NewTabOp {
  requestId: string;
  op: 'new';
  url: string;
  active: boolean;
  /** The conversation beside which the tab opens, and the one that it will belong to. */
  sessionId?: string;
  ownerSessionId?: string;
  /** A tab that is there and has no page yet. */
  inTabId?: string;
  /** The tab whose page opens this one for the user. It belongs to no conversation, and nobody waits for it. */
  besideTabId?: string;
}
interface PlainTabOp {
  requestId: string;
  /** "restore-focus": the page has left the screen, and the keyboard goes back to where it was before. */
  op: 'select' | 'close' | 'wake' | 'sleep' | 'restore-focus';
  tabId: string;
}
/** What the main process asks the window to do with its tabs. */
export type BrowserTabOpRequest = NewTabOp | PlainTabOp;

const tabOps: readonly Parser<BrowserTabOpRequest>[] = [
  recordOf<NewTabOp>(
    {
      requestId: filledText,
      op: oneOf('new'),
      url: text,
      active: flag,
      sessionId: filledText,
      ownerSessionId: filledText,
      inTabId: filledText,
      besideTabId: filledText,
    },
    ['sessionId', 'ownerSessionId', 'inTabId', 'besideTabId'],
  ),
  recordOf<PlainTabOp>({
    requestId: filledText,
    op: oneOf('select', 'close', 'wake', 'sleep', 'restore-focus'),
    tabId: filledText,
  }),
];

export function parseBrowserTabOpRequest(value: unknown): BrowserTabOpRequest | null {
  for (const parse of tabOps) {
    const request = parse(value);
    if (request) return request;
  }
  return null;
}

/** Nobody but the user; an agent, or one that may go on without asking; the user, who took the tab from an agent. */
export type BrowserControlMode = 'human' | 'agent-active' | 'human-paused';

export interface BrowserControlLease {
  readonly id: string;
  readonly actor: BrowserSessionActor;
  /** Borrowed: the tab belongs to no conversation. */
  readonly lifetime: 'owned' | 'borrowed';
}

export interface BrowserTabControl {
  tabId: string;
  /** A page that another one opened in a window of its own has none. */
  rendererTabId: string | null;
  url: string;
  title: string;
  mode: BrowserControlMode;
  owner: BrowserSessionActor | null;
  lease: BrowserControlLease | null;
  generation: number;
  kind: 'embedded' | 'popup';
  openerTabId: string | null;
}

/** All tabs of a window. The state with the highest revision holds. */
export interface BrowserTabControlState {
  revision: number;
  tabs: BrowserTabControl[];
}

const count = when(isNonNegativeSafeInteger);

const parseControlState = recordOf<BrowserTabControlState>({
  revision: count,
  tabs: listOf(
    recordOf<BrowserTabControl>({
      tabId: filledText,
      rendererTabId: orNull(filledText),
      url: text,
      title: text,
      mode: oneOf('human', 'agent-active', 'human-paused'),
      owner: orNull(parseBrowserSessionActor),
      lease: orNull(
        recordOf<BrowserControlLease>({
          id: filledText,
          actor: parseBrowserSessionActor,
          lifetime: oneOf('owned', 'borrowed'),
        }),
      ),
      generation: count,
      kind: oneOf('embedded', 'popup'),
      openerTabId: orNull(filledText),
    }),
  ),
});

export function parseBrowserTabControlState(value: unknown): BrowserTabControlState | null {
  const state = parseControlState(value);
  if (!state?.tabs.every(isCoherent)) return null;
  const embedded = state.tabs.flatMap(({ rendererTabId }) => rendererTabId ?? []);
  return isDistinct(state.tabs.map(({ tabId }) => tabId)) && isDistinct(embedded) ? state : null;
}

function isCoherent({ kind, tabId, rendererTabId, openerTabId, mode, owner, lease }: BrowserTabControl): boolean {
  const isPlaced =
    kind === 'embedded'
      ? rendererTabId !== null && openerTabId === null
      : rendererTabId === null && openerTabId !== null && openerTabId !== tabId;
  if (!isPlaced || !lease) return isPlaced;
  const isOwned = lease.lifetime === 'owned';
  return mode !== 'human' && isOwned === (owner !== null) && (!owner || lease.actor.sessionId === owner.sessionId);
}

const isDistinct = (ids: readonly string[]) => new Set(ids).size === ids.length;
const ids: Parser<string[]> = (value) => {
  const list = listOf(filledText)(value);
  return list && isDistinct(list) ? list : undefined;
};

/** Which tabs each conversation has. */
export interface SessionTabBindings {
  sessionId: string;
  browserTabIds: string[];
  terminalTabIds: string[];
}

export interface SessionTabBindingsState {
  revision: number;
  bindings: SessionTabBindings[];
  /** Tabs whose page the main process makes, so that it goes on working while the tab is not shown. */
  nativeBrowserTabIds: string[];
}

const parseBindings = recordOf<SessionTabBindingsState>({
  revision: count,
  bindings: listOf(recordOf<SessionTabBindings>({ sessionId: filledText, browserTabIds: ids, terminalTabIds: ids })),
  nativeBrowserTabIds: ids,
});

export function parseSessionTabBindingsState(value: unknown): SessionTabBindingsState | null {
  const state = parseBindings(value);
  return state && isDistinct(state.bindings.map(({ sessionId }) => sessionId)) ? state : null;
}

/** The window has a page for one of its tabs. */
export interface BrowserBindRequest {
  tabId: string;
  webContentsId: number;
  /** Not laid out on the screen. */
  parked?: boolean;
  /** The "new" operation that this page answers. */
  requestId?: string;
}
/** "guest-not-live": the page is not there yet, so asking again may help. */
export type BrowserBindError = 'guest-not-live' | 'guest-not-hosted';
export type BrowserBindResult = { ok: true } | { ok: false; error: BrowserBindError };
