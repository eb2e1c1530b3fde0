/*
 * Builds a real tab authority for tests and plays both of its sides: pages are plain objects whose
 * events the test fires, and the window's document is a link that records what it is sent. A page
 * is attached first and then bound to a tab, by the user's way or by an agent's request. The test
 * can answer operations through page.onOp, and can take the document or the focus away through the
 * flags of window.
 */
import type {
  BrowserTabControlState,
  BrowserTabOpRequest,
  SessionTabBindingsState,
} from '../../../shared/browser-surface.ts';
import { parseBrowserTabControlState, parseSessionTabBindingsState } from '../../../shared/browser-surface.ts';
import type { BrowserGuest, BrowserTabRecord } from '../contracts.ts';
import { createTabAuthority, type TabAuthorityNeeds } from './tab-authority.ts';

// An authority over tabs of two windows, whose documents are played by the test.

let lastGuest = 0;

export interface TestGuest extends BrowserGuest {
  address: string;
  fire(event: 'focus' | 'blur'): void;
  end(): void;
}

export function testGuest(address = 'about:blank'): TestGuest {
  const listeners = new Map<string, Set<() => void>>();
  const guest = {
    id: ++lastGuest,
    destroyed: false,
    address,
    // Read at each call, so a test moves the page by setting address; no event comes with it.
    url: () => guest.address,
    title: () => `title of ${guest.address}`,
    on(event: string, listener: () => void) {
      // add returns the set itself, so the next line stores a new set or puts the old one back.
      const heard = listeners.get(event) ?? new Set();
      listeners.set(event, heard.add(listener));
      return () => void heard.delete(listener);
    },
    fire: (event: string) => listeners.get(event)?.forEach((listener) => listener()),
    // Only sets the flag; the authority learns of the end when the test calls guestDestroyed.
    end: () => (guest.destroyed = true),
  };
  return guest as unknown as TestGuest;
}

export const WINDOW = 1;
/**
 * The parent's key is left out when there is none, so deep comparisons meet no undefined field.
 */
export const actor = (sessionId = 's', directParentSessionId?: string) => ({
  sessionId,
  ...(directParentSessionId && { directParentSessionId }),
});

export function openTabs(needs: Partial<TabAuthorityNeeds> = {}) {
  const ops: BrowserTabOpRequest[] = [];
  const controls: BrowserTabControlState[] = [];
  const published: SessionTabBindingsState[] = [];
  const window = { hasDocument: true, isFocused: true };
  /** Answers an operation as the window's document would. */
  const page: { onOp?: (op: BrowserTabOpRequest) => void } = {};
  const tabs = createTabAuthority({
    link: {
      sendTabOp(_windowId, op) {
        if (!window.hasDocument) return false;
        ops.push(op);
        // Runs before sendTabOp returns, and after the push, so an answer can already read the
        // request's id from ops.
        page.onOp?.(op);
        return true;
      },
      sendControl(_windowId, state) {
        // Whatever happens, the window understands what it is told.
        if (!parseBrowserTabControlState(structuredClone(state))) throw new Error(`unsound: ${JSON.stringify(state)}`);
        // A copy, so later changes to the authority's objects do not alter what was recorded.
        controls.push(structuredClone(state));
      },
      sendBindings(_windowId, state) {
        if (!parseSessionTabBindingsState(structuredClone(state))) throw new Error('unsound bindings');
        published.push(structuredClone(state));
      },
      isWindowFocused: () => window.isFocused,
    },
    ...needs,
  });

  const attach = (guest = testGuest('https://a.test/'), windowId = WINDOW) => {
    tabs.guestAttached(guest, windowId);
    return guest;
  };
  /** A tab that the user has opened. */
  const userTab = (tabId: string, guest = attach()): BrowserTabRecord => {
    tabs.bindTab(WINDOW, { tabId, webContentsId: guest.id });
    return tabs.liveRendererTab(WINDOW, tabId)!;
  };
  /** A tab that an agent has opened. */
  const agentTab = async (tabId: string, by = actor(), url = 'https://a.test/'): Promise<BrowserTabRecord> => {
    // Not awaited yet: the bindTab below settles it, so waiting here would not end. The operation
    // must have reached ops by the time this call returns, as its id is read from there.
    const asked = tabs.requestTabOp(WINDOW, { op: 'new', url, sessionId: by.sessionId, actor: by });
    // Attached after the request and still at about:blank, because bindTab refuses an agent's new
    // tab a page that was there before or has gone elsewhere. The address is set once the tab is
    // bound.
    const guest = attach(testGuest());
    const bound = tabs.bindTab(WINDOW, { tabId, webContentsId: guest.id, requestId: ops.at(-1)!.requestId });
    const opened = await asked;
    if (!bound.ok || !opened.ok) throw new Error(`${JSON.stringify(bound)} ${JSON.stringify(opened)}`);
    guest.address = url;
    return tabs.liveRendererTab(WINDOW, tabId)!;
  };
  return { tabs, ops, controls, published, window, page, attach, userTab, agentTab };
}
