/*
 * Drives ActiveSurface with a small model of a window and checks what it reports after each
 * change. The fake services read from one mutable state, so a change is an assignment followed by
 * a call to the listeners. The steps build on each other and cannot be reordered.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { WindowServices } from '../../shell/window-services.ts';
import { ActiveSurface } from './active-surface.ts';

type Services = ConstructorParameters<typeof ActiveSurface>[0];

/** Two panes, each with a surface of its own or with a tab in the panel beside its chat. */
function openWindow() {
  const listeners = new Set<() => void>();
  const subscribe = (listener: () => void) => {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  };
  const state = { focusedId: 'left', own: {} as Record<string, string>, panel: {} as Record<string, string> };
  const groups = [{ id: 'left' }, { id: 'right' }];
  // The kind is the part before the colon: 'browser:1' gives 'browser', and a missing id gives an
  // empty string.
  const kindOf = (tabId = '') => tabId.split(':')[0];
  const panels = groups.map(({ id }) => ({
    id,
    subscribe,
    getSnapshot: () => ({
      panelVisible: state.panel[id] !== undefined,
      activeTabId: state.panel[id],
      tabs: [{ id: state.panel[id], kind: kindOf(state.panel[id]) }],
    }),
  }));
  const services = {
    paneLayout: {
      subscribe,
      getSnapshot: () => ({ ...state, groups, panes: groups.map(({ id }) => ({ id, hidden: false })) }),
      contentOf: (id: string) => ({ view: 'web', surface: state.own[id] }),
    },
    mainSurfaces: { subscribe, get: (tabId: string) => (tabId ? { tabId, kind: kindOf(tabId) } : undefined) },
    sidePanels: { subscribe, get: (id: string) => panels.find((panel) => panel.id === id) },
  } as unknown as Pick<WindowServices, keyof Services>;
  const told: (string | undefined)[] = [];
  new ActiveSurface(services, (shown) => void told.push(shown?.tabId));
  return {
    told,
    change: (next: Partial<typeof state>) => {
      // Replaces own and panel whole, not pane by pane: a step with own { left: 'browser:1' } also
      // takes away the surface of the right pane.
      Object.assign(state, next);
      // The set holds a listener once, however many of the fakes it subscribed to.
      for (const listener of [...listeners]) listener();
    },
  };
}

test('agents hear which page or terminal the user looks at, once for each change', () => {
  const { told, change } = openWindow();
  // Each step has a name, the change, and the ids expected from that change alone; an empty list
  // means that nothing may be reported.
  const steps: [string, Parameters<typeof change>[0], (string | undefined)[]][] = [
    ['a page in the pane where the user is', { own: { left: 'browser:1' } }, ['browser:1']],
    ['a terminal beside it', { own: { left: 'browser:1', right: 'terminal:2' } }, []],
    ['he goes there', { focusedId: 'right' }, ['terminal:2']],
    ['he writes to a chat, and sees the page', { own: { left: 'browser:1' } }, ['browser:1']],
    ['an agent shows a tab beside the chat', { panel: { right: 'browser:3' } }, ['browser:3']],
    ['the tab of a folder is no page', { panel: { right: 'folder:4' } }, ['browser:1']],
    ['nothing is left', { own: {}, panel: {} }, [undefined]],
  ];
  for (const [name, next, expected] of steps) {
    // Also drops the report of null that the constructor made while the window was still empty.
    told.length = 0;
    change(next);
    assert.deepEqual(told, expected, name);
  }
});
