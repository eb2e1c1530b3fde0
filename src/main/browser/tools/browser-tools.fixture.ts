/*
 * Builds an in-memory browser for tests of the browser tools, with tabs in a map and actions that
 * write to a list instead of driving a page. The tab authority and the actions work on the same
 * tabs, so a lease taken through one is visible on the record that a test holds. Tests add tabs
 * with addTab, run tools with needs, and then compare done with what they expect. The partial
 * objects are cast to the full types, so a tool that needs another member needs it added here or
 * passed in as an action.
 */
import type { BrowserActions } from '../actions/types.ts';
import type { BrowserGuest, BrowserTabAuthority, BrowserTabRecord } from '../contracts.ts';
import type { BrowserToolNeeds } from './browser-call.ts';

type Writable<T> = { -readonly [K in keyof T]: T[K] };
/**
 * Writable, so a test can alter a tab in the middle of a call, such as its documentId or
 * controlMode.
 */
export type TestTab = Writable<BrowserTabRecord>;

const guestAt = (id: number, url: string): BrowserGuest =>
  ({
    id,
    destroyed: false,
    ...{ url: () => url, title: () => `Title of ${url}`, loading: () => false },
    on: () => () => undefined,
  }) as Partial<BrowserGuest> as BrowserGuest;

/** One window with the tabs of a user and an agent, and pages that note what is done to them. */
export function browserWorld(actions: Partial<BrowserActions> = {}) {
  const open = new Map<string, TestTab>();
  const done: unknown[] = [];
  let leases = 0;
  const addTab = (opener: 'user' | 'agent', url: string): TestTab => {
    // The first tab is tab-1 with guest id 10, the next tab-2 with 11. Tests rely on these
    // handles.
    const handle = `tab-${open.size + 1}`;
    const tab: TestTab = {
      ...{ handle, windowId: 1, rendererTabId: `r-${handle}`, guest: guestAt(open.size + 10, url), opener },
      ...{ documentId: 1, agentOrigin: null, controlMode: opener === 'user' ? 'human' : 'agent-active' },
      ...{
        controlGeneration: 0,
        targetKind: 'embedded',
        openerTabId: null,
        lease: null,
        actions: new AbortController(),
      },
      owner: opener === 'agent' ? { sessionId: 'session' } : null,
    };
    open.set(handle, tab);
    return tab;
  };
  const tabs: Partial<BrowserTabAuthority> = {
    // Compares the object itself, so another record with the same handle is not live.
    isLive: (tab) => open.get(tab.handle) === tab,
    liveTabInWindow: (handle, windowId) => (windowId === 1 ? open.get(handle) : undefined),
    assertActorAccess: () => undefined,
    acquireControl(tab, actor) {
      // Makes a lease that was not given back show up as an error at the next action.
      if (tab.lease) throw new Error('another browser action is still controlling this tab');
      leases += 1;
      const lease = { id: `browser-lease-${leases}`, actor, lifetime: tab.owner ? 'owned' : 'borrowed' } as const;
      Object.assign(tab, { lease, controlMode: 'agent-active' });
      return lease;
    },
    releaseControl: (handle) => void Object.assign(open.get(handle)!, { lease: null }),
    async requestTabOp(_windowId, request) {
      done.push(request);
      // The request is noted before the tab exists, and the page starts blank; going to the
      // address is a separate entry in done.
      if (request.op === 'new') return { ok: true, tabId: addTab('agent', 'about:blank').handle };
      if (request.op === 'close') open.delete(request.tabId);
      return { ok: true, tabId: request.tabId };
    },
    defaultBrowserTab: () => ({ ok: false, error: 'no tab of this conversation' }),
    listTabs: () => [],
    listSessionTabs: () => [],
    awaitBrowserPopups: async () => undefined,
    conversationSurface: () => undefined,
    liveRendererTab: () => undefined,
  };
  const needs: BrowserToolNeeds = {
    tabs: tabs as BrowserTabAuthority,
    loadActions: async () =>
      ({
        prepare: async () => undefined,
        async navigate({ tab, authorizeSite }, url) {
          // Waits for the permission before noting anything, so a refused navigation leaves no
          // entry.
          await authorizeSite?.(url);
          done.push(['navigate', tab.handle, url]);
          return { url, title: 'Loaded' };
        },
        click: async ({ tab }, ref) => void done.push(['click', tab.handle, ref]),
        ...actions,
      }) as BrowserActions,
    // Any other session id has no window, which is how a test gets a conversation without a
    // browser.
    windowOf: (sessionId) => (sessionId === 'session' ? { windowId: 1, hostSessionId: sessionId } : null),
    liveOriginSessionId: () => undefined,
  };
  return { needs, tabs, addTab, done };
}
