/*
 * Checks that pages opened by agents end up in the right panel or main tab and live exactly as
 * long as that tab. The stores for panels, panes and surfaces are real, while the chats, the
 * commands and the host registry are small fakes. Hosts are collected in a list, so that a test
 * can pick one and call it as an agent's request would.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Emitter } from '../../../../shared/event.ts';
import { PaneLayout } from '../../shell/panes/pane-layout.ts';
import { MainSurfaces } from '../../shell/surfaces/main-surfaces.ts';
import { SideTabSinks } from '../../shell/surfaces/side-tab-sinks.ts';
import { SidePanelStore } from '../../side-panel/side-panel-store.ts';
import { PaneChats } from '../../side-panel/work-panel/pane-chats.ts';
import type { BrowserTabHost } from '../tabs/browser-tab-hosts.ts';
import { BrowserTabRegistry } from '../tabs/browser-tab-registry.ts';
import { connectPageOwners } from './page-owners.ts';

/**
 * Wires one focused pane with one panel. The panel reports its tabs through `sideTabSinks`, which
 * is how `connectPageOwners` learns which pages are kept.
 */
function connect() {
  const browserTabs = new BrowserTabRegistry();
  const mainSurfaces = new MainSurfaces(browserTabs);
  const paneLayout = new PaneLayout();
  const sideTabSinks = new SideTabSinks();
  const paneId = paneLayout.getSnapshot().focusedId;
  const panel = new SidePanelStore({ setOpen: () => {}, onTabsChanged: sideTabSinks.changed });
  sideTabSinks.register(paneId, panel.sink);
  const hosts: BrowserTabHost[] = [];
  // Never fired here: the set of panels stays the same throughout a test.
  const changed = new Emitter<void>();
  connectPageOwners({
    browserTabs,
    browserTabHosts: { registerBrowserTabHost: (host: BrowserTabHost) => (hosts.push(host), () => {}) } as never,
    chatGroups: { read: () => ({ currentSessionId: 'chat', sideChat: null }) } as never,
    mainSurfaces,
    paneLayout,
    sidePanels: { subscribe: changed.event, get: (id: string) => (id === paneId ? panel : undefined) } as never,
    sideTabSinks,
    surfaceCommands: { open: () => {}, close: () => {} } as never,
  });
  return { browserTabs, mainSurfaces, panel, hosts };
}

// No view is mounted, so the agent's page must be registered by the host itself, and the user's
// tab stays the active one because `active` is false.
test('an agent gets its page beside its own conversation, without anybody looking, and the user keeps what he reads', async () => {
  const { browserTabs, panel, hosts } = connect();
  panel.openPinned({ source: 'browser', url: 'https://read.example/' });
  const { activeTabId } = panel.getSnapshot();
  // The main area's host has no `openAgentTab`, and the side chat does not exist, so this finds
  // the host of the pane's own chat.
  const host = hosts.find(({ openAgentTab, sessionId }) => openAgentTab && sessionId() === 'chat')!;
  host.openAgentTab!('about:blank', 'request', false, 'chat');
  await Promise.resolve();
  const { tabs } = panel.getSnapshot();
  assert.deepEqual([tabs.length, panel.getSnapshot().activeTabId], [2, activeTabId]);
  // The user's page is missing from the surfaces although its tab is open: opening a tab in the
  // panel registers nothing by itself.
  assert.deepEqual(browserTabs.getSurfaces(), [
    { tabId: tabs[1]!.id, url: 'about:blank', bindRequestId: 'request', host: 'native' },
  ]);
  // Closing goes through the panel to its sink, which drops the hold; the surface is pruned a
  // little later, hence the wait.
  host.closeTab(tabs[1]!.id);
  await new Promise((resolve) => setImmediate(resolve));
  assert.deepEqual(browserTabs.getSurfaces(), []);
});

// Tries a blank tab of the main area and one of the panel. The first load takes the tab, so the
// second gets false and the page of the first stays.
test('an agent loads a page only into a tab that has none', () => {
  const { mainSurfaces, panel, hosts } = connect();
  const blank = mainSurfaces.create('browser', { projectRoot: '/a' }).tabId;
  panel.openKind('browser');
  for (const tabId of [blank, panel.getSnapshot().activeTabId!]) {
    const host = hosts.find((other) => other.hasTab(tabId))!;
    assert.deepEqual(
      [host.loadAgentTab!(tabId, 'https://a.example/', '1'), host.loadAgentTab!(tabId, 'https://b.example/', '2')],
      [true, false],
    );
  }
});

test('the chat about a page ends with its tab', () => {
  const ended: string[] = [];
  const chats = new PaneChats({ endPaneChat: async (tabId) => (ended.push(tabId), { ok: true, sessionId: null }) });
  chats.update('a', { open: true });
  const { runtime } = chats.get('b');
  // 'a' is not in the set, so its chat is ended and a later `get` starts from a closed one, while
  // 'b' keeps the very same runtime object.
  chats.keepOnly(new Set(['b']));
  assert.deepEqual([ended, chats.get('b').runtime === runtime, chats.get('a').open], [['a'], true, false]);
});
