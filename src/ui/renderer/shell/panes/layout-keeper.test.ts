/*
 * Tests how a window's panes are saved and restored, with the real layout, surfaces and side tab
 * sinks around a `LayoutKeeper`. The `open` helper wires these together, collects what would be
 * saved in `writes` and lets a test move a page to another address. Timers are mocked, so a test
 * makes its changes, advances the clock or flushes, and then looks at the writes.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { Emitter } from '../../../../shared/event.ts';
import type { MainLayout, SideTabRecord } from '../../../../shared/main-layout.ts';
import { LayoutKeeper, paneStateOf, restoreMainLayout, surfacesOf } from './layout-keeper.ts';
import { MainSurfaces } from '../surfaces/main-surfaces.ts';
import { CHAT, PaneLayout } from './pane-layout.ts';
import { type SideTabSink, SideTabSinks } from '../surfaces/side-tab-sinks.ts';
import { TerminalNumbers } from '../surfaces/tab-ids.ts';

const projectRoot = '/work';
const page = {
  kind: 'browser',
  tabId: 'browser:0123abcd-1',
  ordinal: 1,
  cwd: null,
  url: 'https://a.example/',
  projectRoot,
};
const folder = {
  kind: 'folder',
  tabId: 'folder:0123abcd-2',
  ordinal: 4,
  path: '/work/src',
  selection: null,
  projectRoot,
};
const sideTab = { kind: 'terminal', tabId: 'terminal:0123abcd-3', ordinal: 1, cwd: '/work', url: null };
/**
 * 'main' shows the browser page, while 'group-2' has the focus and no surface. The folder is open
 * but in no pane, so it stands only in `openSurfaces`.
 */
const saved = {
  version: 2,
  tree: {
    kind: 'split',
    axis: 'row',
    sizes: [0.4, 0.6],
    children: [
      { kind: 'leaf', chatGroupId: 'main' },
      { kind: 'leaf', chatGroupId: 'group-2' },
    ],
  },
  focusedId: 'group-2',
  surfaces: { main: page },
  panelOpenIds: ['main'],
  thumbnailOpenIds: [],
  sideTabs: { main: [sideTab] },
  openSurfaces: [page, folder],
} as unknown as MainLayout;

function open(t: TestContext, restored: MainLayout | undefined) {
  // Comes before the keeper is built, so that its delays run on the mocked clock.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const surfaces = new MainSurfaces(undefined, new TerminalNumbers());
  if (restored) surfacesOf(restored).forEach(surfaces.adopt);
  const layout = new PaneLayout(restored && paneStateOf(restored));
  const sinks = new SideTabSinks();
  const writes: MainLayout[] = [];
  const save = (next: MainLayout) => void writes.push(next);
  const pages = new Map<string, string>();
  const moved = new Emitter<void>();
  const currentUrl = (tabId: string) => pages.get(tabId);
  const needs = {
    layout,
    surfaces,
    sinks,
    save,
    projectRootOf: () => projectRoot,
    currentUrl,
    onPagesChanged: moved.event,
  };
  return {
    layout,
    surfaces,
    sinks,
    writes,
    // The address is stored before the event fires, so a listener that asks `currentUrl` gets the
    // new one.
    goTo: (tabId: string, url: string) => (pages.set(tabId, url), moved.fire()),
    keeper: new LayoutKeeper(needs, restored),
  };
}

test('a window comes back as it was left, side panels that have not opened yet included', (t) => {
  const { layout, surfaces, keeper, writes } = open(t, restoreMainLayout(saved));
  assert.deepEqual(keeper.current(), saved);
  assert.deepEqual(surfaces.get(folder.tabId)?.folder, { path: '/work/src', selection: null });
  // This pane has the focus already, so the state equals what was saved and no write may follow.
  layout.focus('group-2');
  t.mock.timers.tick(1000);
  assert.deepEqual(writes, [], 'nothing changed');
  assert.deepEqual(keeper.sideTabsOf('main'), [sideTab]);
  const views = (active: string) =>
    [...paneStateOf(saved, active).contentById].map(([id, { view }]) => `${id} ${view}`);
  // With 'settings' as the active view, the focused pane 'group-2' gets it; 'terminal' leaves that
  // pane without an entry. 'main' keeps its page either way.
  assert.deepEqual([views('settings'), views('terminal')], [['main web', 'group-2 settings'], ['main web']]);
});

test('several changes are written once, and a window that closes writes what still waits', (t) => {
  const { layout, surfaces, writes, keeper } = open(t, undefined);
  layout.split('main', 'row');
  const page = surfaces.create('browser', { projectRoot, url: 'about:blank' });
  layout.setPaneContent('main', { view: 'web', surface: page.tabId });
  // Putting the same page in a second pane takes it from 'main': only 'group-1' is expected among
  // the written surfaces.
  layout.setPaneContent('group-1', { view: 'web', surface: page.tabId });
  t.mock.timers.tick(500);
  assert.equal(writes.length, 1);
  const shown = writes[0]!.surfaces;
  // A page still at 'about:blank' is saved with a null url.
  assert.deepEqual([Object.keys(shown), shown['group-1']], [['group-1'], { ...page, kind: 'browser', url: null }]);

  layout.setPaneContent('main', { view: 'plugin:mail:inbox' });
  layout.setPaneContent('group-1', CHAT);
  keeper.flush();
  const { main } = writes[1]!.surfaces;
  assert.deepEqual([main?.kind, main?.kind === 'plugin' && main.pluginId], ['plugin', 'mail']);
  // The flush has written what was waiting, so the time that passes now must not bring a third
  // write.
  t.mock.timers.tick(1000);
  assert.equal(writes.length, 2);
});

test('a page beside a chat comes back where it went, and one without an address keeps nothing from being written', (t) => {
  const { sinks, writes, goTo } = open(t, undefined);
  const tab: SideTabRecord = {
    kind: 'browser',
    tabId: 'browser:0123abcd-5',
    ordinal: 1,
    cwd: null,
    url: 'about:blank',
  };
  // This sink goes on reporting 'about:blank', so the second address can come only from
  // `currentUrl`.
  sinks.register('main', { snapshot: () => [tab] } as unknown as SideTabSink);
  sinks.changed();
  t.mock.timers.tick(500);
  goTo(tab.tabId, 'https://a.test/next');
  t.mock.timers.tick(500);
  assert.deepEqual(
    writes.map(({ sideTabs }) => sideTabs['main']?.[0]?.url),
    [null, 'https://a.test/next'],
  );
});

test('a layout of another program, or without the main chat, is not used', (t) => {
  const warn = t.mock.method(console, 'warn', () => {});
  assert.equal(restoreMainLayout({ ...saved, version: 1 }), undefined);
  const tree = { kind: 'leaf', chatGroupId: 'group-1' };
  // The other fields that name a pane are changed along with the tree, so that the missing main
  // pane is the reason for the refusal.
  const foreign = { ...saved, tree, focusedId: 'group-1', surfaces: {}, panelOpenIds: [], sideTabs: {} };
  assert.equal(restoreMainLayout(foreign), undefined);
  // The second warning belongs to this layout; the first came from the wrong version.
  assert.match(String(warn.mock.calls[1]?.arguments[0]), /the tree has no main pane$/);
});
