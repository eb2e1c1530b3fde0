/*
 * Tests the list of surfaces in the main area, and the moves of pages between that area and the
 * side panels, against a fake page registry and fake panels. The fake registry marks a page as
 * closed the moment no owner holds it, so a move that let go before the new place took hold would
 * leave a trace. The second test is one chain: each step starts from the layout the step before it
 * left.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { MainSurfaces } from './main-surfaces.ts';
import { PaneLayout } from '../panes/pane-layout.ts';
import { type SideTabSink, SideTabSinks } from './side-tab-sinks.ts';
import { SurfaceMoves } from './surface-moves.ts';
import { TerminalNumbers } from './tab-ids.ts';

const projectRoot = '/work';

/** Closes each page at once that nobody holds. */
class Pages {
  /**
   * Each owner has one list, and a new `holdTabs` call replaces that owner's whole list.
   */
  readonly held = new Map<object, readonly string[]>();
  readonly closed = new Set<string>();
  readonly addresses = new Map<string, string>();
  currentUrl = (tabId: string) => this.addresses.get(tabId);
  holdTabs = (owner: object, tabIds: readonly string[]) => this.#change(() => this.held.set(owner, tabIds));
  releaseOwner = (owner: object) => this.#change(() => this.held.delete(owner));
  /**
   * Compares what all owners held together before and after the change, so a page held by two
   * owners survives when one lets go. Nothing is ever taken out of `closed`, so even a short gap
   * stays visible at the end.
   */
  #change(work: () => unknown) {
    const before = [...this.held.values()].flat();
    work();
    const after = [...this.held.values()].flat();
    for (const tabId of before) if (!after.includes(tabId)) this.closed.add(tabId);
  }
}

test('surfaces are numbered, remembered when closed, and keep their pages alive', () => {
  const pages = new Pages();
  const surfaces = new MainSurfaces(pages, new TerminalNumbers());
  surfaces.adopt({
    tabId: 'browser:0123abcd-7',
    kind: 'browser',
    ordinal: 7,
    url: 'https://a.example/',
    cwd: null,
    projectRoot,
  });
  surfaces.adopt({ tabId: 'terminal:0123abcd-1', kind: 'terminal', ordinal: 2, url: null, cwd: null, projectRoot });
  const page = surfaces.create('browser', { projectRoot });
  // Adopting page 7 moved the next page number to 8, and terminal 2 moved the next terminal to 3.
  assert.deepEqual([page.ordinal, surfaces.create('terminal', { projectRoot }).ordinal], [8, 3]);
  // Folders have a count of their own. The two held tabs are the adopted page and the created one;
  // terminals and folders are not reported to the registry.
  assert.deepEqual([surfaces.create('folder', { projectRoot }).ordinal, pages.held.get(surfaces)?.length], [1, 2]);

  // The adopted page already has an address and refuses the agent. The created one has none and
  // accepts.
  assert.equal(surfaces.loadAgent('browser:0123abcd-7', 'https://b.example/', 'r'), false);
  assert.equal(surfaces.loadAgent(page.tabId, 'https://b.example/', 'r'), true);
  assert.throws(() => surfaces.setProjectRoot('x', '/b'), /^Error: surface-unknown: x is not in the main area$/);
  // The address set next equals the one the agent just loaded, so the very same array must come
  // back.
  const list = surfaces.getSnapshot();
  surfaces.setUrl(page.tabId, 'https://b.example/');
  assert.equal(surfaces.getSnapshot(), list, 'nothing changed');

  // The registry knows a later address than the surface does, and closing has to remember the
  // later one.
  pages.addresses.set(page.tabId, 'https://b.example/later');
  surfaces.close(page.tabId);
  surfaces.release('browser:0123abcd-7');
  assert.deepEqual(surfaces.takeLastClosed(), {
    kind: 'browser',
    url: 'https://b.example/later',
    cwd: null,
    projectRoot,
  });
  assert.equal(surfaces.takeLastClosed(), undefined, 'what only moved is not remembered');
  // Eleven are closed but ten are remembered: '/0' falls out, and the eleventh take finds nothing.
  for (let count = 0; count < 11; count += 1) {
    surfaces.close(surfaces.create('terminal', { projectRoot, cwd: `/${count}` }).tabId);
  }
  const reopened = Array.from({ length: 11 }, () => surfaces.takeLastClosed()?.cwd);
  assert.deepEqual(reopened, ['/10', '/9', '/8', '/7', '/6', '/5', '/4', '/3', '/2', '/1', undefined]);
});

/**
 * A side panel in miniature. Its `tabs` map serves both as its list and as the owner under which
 * it holds its pages.
 */
function sidePanel(pages: Pages, log: string[]) {
  const tabs = new Map<string, { kind: 'terminal' | 'browser'; ordinal: number; url: string | null }>();
  const hold = () =>
    pages.holdTabs(
      tabs,
      [...tabs].filter(([, { kind }]) => kind === 'browser').map(([id]) => id),
    );
  const sink: SideTabSink = {
    activate: (tabId) => tabs.has(tabId),
    adopt: ({ id, kind, ordinal }, url) => {
      tabs.set(id, { kind: kind as 'browser', ordinal, url });
      hold();
    },
    snapshot: () => [...tabs].map(([tabId, tab]) => ({ tabId, cwd: null, ...tab }) as never),
    release: (tabId) => {
      const tab = tabs.get(tabId);
      tabs.delete(tabId);
      hold();
      return tab;
    },
    open: () => log.push('open'),
  };
  return { sink, tabs };
}

test('a page moves between the main area and the side panels without being closed on the way', () => {
  const pages = new Pages();
  const log: string[] = [];
  const surfaces = new MainSurfaces(pages, new TerminalNumbers());
  const layout = new PaneLayout();
  // There is no DOM here, so only the two sizes are supplied. The width matters near the end,
  // where a third pane has to fit.
  layout.attachCanvas({ clientWidth: 1900, clientHeight: 900 } as HTMLElement);
  layout.split('main', 'row');
  const sinks = new SideTabSinks();
  const [one, two] = [sidePanel(pages, log), sidePanel(pages, log)];
  sinks.register('main', one.sink);
  sinks.register('group-1', two.sink);
  // Can be reassigned, so that the project can go away and come back in the middle of the test.
  let root: string | undefined = projectRoot;
  const onProjectNotOpen = () => log.push('not open');
  const moves = new SurfaceMoves({ surfaces, layout, sinks, pages, projectRootOf: () => root, onProjectNotOpen });

  const { tabId } = surfaces.create('browser', { projectRoot, url: 'https://a.example/' });
  // The page has moved on since it was created, and the panel must receive this address instead of
  // the first one.
  pages.addresses.set(tabId, 'https://a.example/b');
  layout.setPaneContent('main', { view: 'web', surface: tabId });
  moves.paneToSide('main', 'group-1');
  assert.deepEqual([layout.contentOf('main').view, layout.getSnapshot().focusedId, log], ['home', 'group-1', ['open']]);
  assert.equal(two.tabs.get(tabId)?.url, 'https://a.example/b');

  // The first call brings the page from the panel of 'group-1' to that of 'main', the second finds
  // it there already. Together they add a single 'open' to the log.
  moves.tabToSide(tabId, 'main');
  moves.tabToSide(tabId, 'main');
  assert.deepEqual([[...one.tabs.keys()], two.tabs.size, log.length], [[tabId], 0, 2]);

  // Without a project root the move is refused: the tab stays in its panel and 'not open' is
  // logged.
  root = undefined;
  moves.tabToMain('main', tabId);
  assert.equal(one.tabs.size, 1);
  root = projectRoot;
  // Dropped on the centre of an existing pane, the page goes into that pane, and the number of
  // panes stays at two.
  moves.tabToMain('main', tabId, { paneId: 'group-1', target: 'center' });
  assert.deepEqual([layout.contentOf('group-1').surface, layout.getSnapshot().groups.length], [tabId, 2]);
  moves.tabToSide(tabId, 'main');
  // Without a drop place the page gets a new pane, 'group-2'.
  moves.tabToMain('main', tabId);
  assert.equal(layout.contentOf('group-2').surface, tabId, 'there was room for a pane of its own');
  assert.deepEqual([pages.closed.size, log], [0, ['open', 'open', 'not open', 'open']]);

  moves.tabToSide('terminal:0123abcd-9', 'main');
  assert.equal(log.length, 4, 'nobody has that tab');
  const folder = surfaces.create('folder', { projectRoot });
  assert.throws(() => moves.tabToSide(folder.tabId, 'main'), /^Error: surface-not-movable:folder$/);
  // Only 'main' and 'group-1' registered a panel, so the new pane has none to move to.
  assert.throws(() => moves.tabToSide(tabId, 'group-2'), /^Error: side-tabs-sink-missing:group-2$/);
});
