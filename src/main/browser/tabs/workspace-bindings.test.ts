/*
 * Checks how tabs stay tied to conversations through restarts, layout changes and the end of
 * chats. The helpers build a small layout with one chat group, keep it in memory in place of a
 * stored one and read the bindings back out by tab id. Tests then pass layouts through
 * prepareLayoutBindings, as a window would send them, and look at the published bindings, at the
 * stored layout or at what authorizeNativeSurface allows. Stored layouts are written in the
 * background, so flushBindingWrites has to be awaited before they are read.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { BrowserSurface, MainLayout, TabBinding, TerminalSurface } from '../../../shared/main-layout.ts';
import { actor, openTabs, testGuest, WINDOW } from './tab-authority.fixture.ts';

const page = (tabId: string, binding?: TabBinding): BrowserSurface => ({
  ...{ kind: 'browser', tabId, ordinal: 1, cwd: null, url: null },
  ...(binding && { binding }),
});
const terminal = (tabId: string, binding?: TabBinding): TerminalSurface => ({
  ...{ kind: 'terminal', tabId, ordinal: 1, cwd: null, url: null },
  ...(binding && { binding }),
});

/**
 * Puts the given tabs at the side of the group main and, if there is one, the shown page into its
 * main place.
 */
function layoutOf(sideTabs: (BrowserSurface | TerminalSurface)[], shown?: BrowserSurface): MainLayout {
  return {
    ...{ version: 2, tree: { kind: 'leaf', chatGroupId: 'main' }, focusedId: 'main', panelOpenIds: [] },
    surfaces: shown ? { main: { ...shown, projectRoot: '/p' } } : {},
    ...{ thumbnailOpenIds: [], sideTabs: { main: sideTabs }, openSurfaces: [] },
  };
}
/**
 * Reads both places, side tabs first, so for an id that is in both the shown surface wins.
 */
const bindingsOf = ({ sideTabs, surfaces }: MainLayout) =>
  Object.fromEntries([...sideTabs['main']!, ...Object.values(surfaces)].map(({ tabId, binding }) => [tabId, binding]));

function openWithLayout(layout: MainLayout, sessions: string[]) {
  // An object around the layout, so that a test sees what save has put there after the host was
  // opened.
  const stored = { layout };
  const host = openTabs({
    persistence: {
      load: (windowId) => (windowId === WINDOW ? stored.layout : undefined),
      // The bindings are applied to the layout that is stored at that moment, and the result
      // replaces it.
      save: async (_windowId, withBindings) => (stored.layout = withBindings(stored.layout)),
      sessionExists: (id) => sessions.includes(id),
      // Stands for an older record of which chat a tab had: browser:old has no binding in its
      // layout and gets pane from here.
      legacyPaneSession: (tabId) => (tabId === 'browser:old' ? 'pane' : undefined),
    },
  });
  return { ...host, stored };
}

test('tabs come back to the conversations that are still there', async () => {
  // Each entry loses something different: browser:1 nothing, browser:2 a parent that is gone,
  // browser:3 its owner, terminal:1 its chat.
  const layout = layoutOf(
    [
      page('browser:1', { owner: actor('child', 'parent') }),
      page('browser:2', { owner: actor('child', 'gone') }),
      page('browser:3', { owner: actor('gone') }),
      page('browser:old'),
      terminal('terminal:1', { paneSessionId: 'gone' }),
    ],
    page('browser:4', { paneSessionId: 'pane-2' }),
  );
  const { tabs, stored, attach } = openWithLayout(layout, ['child', 'parent', 'pane', 'pane-2']);
  const { bindings, nativeBrowserTabIds } = tabs.bindingState(WINDOW);
  // Only tabs with an agent as owner are listed. browser:4 and browser:old belong to chats, and
  // browser:3 has lost its owner.
  assert.deepEqual(nativeBrowserTabIds, ['browser:1', 'browser:2']);
  // The shown surface comes first and the side tabs follow in order. A child's tab is listed under
  // its parent as well, as long as the parent exists.
  assert.deepEqual(bindings, [
    { sessionId: 'pane-2', browserTabIds: ['browser:4'], terminalTabIds: [] },
    { sessionId: 'child', browserTabIds: ['browser:1', 'browser:2'], terminalTabIds: [] },
    { sessionId: 'parent', browserTabIds: ['browser:1'], terminalTabIds: [] },
    { sessionId: 'pane', browserTabIds: ['browser:old'], terminalTabIds: [] },
  ]);
  await tabs.flushBindingWrites();
  // The repaired bindings are written back, so the sessions that are gone don't turn up again at
  // the next start.
  assert.deepEqual(bindingsOf(stored.layout), {
    'browser:1': { owner: actor('child', 'parent') },
    'browser:2': { owner: actor('child') },
    'browser:3': {},
    'browser:old': { paneSessionId: 'pane' },
    'terminal:1': {},
    'browser:4': { paneSessionId: 'pane-2' },
  });

  // An agent does not go on by itself in a tab that was restored.
  assert.ok(tabs.authorizeNativeSurface(WINDOW, 'browser:1') && !tabs.authorizeNativeSurface(WINDOW, 'browser:3'));
  tabs.bindTab(WINDOW, { tabId: 'browser:1', webContentsId: attach().id });
  // The record starts as human-paused because its binding already has an owner when the page
  // arrives.
  assert.equal(tabs.liveRendererTab(WINDOW, 'browser:1')?.controlMode, 'human-paused');
});

test("the owner of an agent's tab is stored at once, and the window cannot name another", async () => {
  const { tabs, stored, agentTab } = openWithLayout(layoutOf([page('browser:1')]), ['s']);
  await agentTab('browser:1');
  await tabs.flushBindingWrites();
  assert.deepEqual(bindingsOf(stored.layout), { 'browser:1': { owner: actor() } });
  // The window's layout claims session x for both tabs. The owner known to the main process stays
  // on browser:1, and the claim on browser:2 is dropped.
  const claimed = layoutOf([page('browser:1', { owner: actor('x') }), page('browser:2', { paneSessionId: 'x' })]);
  const prepared = tabs.prepareLayoutBindings(WINDOW, claimed);
  assert.deepEqual(bindingsOf(prepared), { 'browser:1': { owner: actor() }, 'browser:2': {} });
});

test('a tab that leaves the layout for a while keeps its conversation', async () => {
  const { tabs, published, agentTab } = openTabs();
  const bind = (tabId: string, sessionId = 'pane') =>
    tabs.bindConversationSurface(sessionId, { windowId: WINDOW, surface: { kind: 'browser', tabId } });
  tabs.prepareLayoutBindings(WINDOW, layoutOf([page('browser:1'), page('browser:2'), page('browser:3')]));
  bind('browser:1');
  await agentTab('browser:2');
  // Two tabs leave the layout, one bound to a chat and one owned by an agent. Nothing is published
  // for them while they are away.
  tabs.prepareLayoutBindings(WINDOW, layoutOf([page('browser:3')]));
  assert.deepEqual(published.at(-1)?.bindings, []);
  // With their return both bindings are back, without anyone binding them again.
  tabs.prepareLayoutBindings(WINDOW, layoutOf([page('browser:1'), page('browser:2'), page('browser:3')]));
  const tabIds = Object.fromEntries(published.at(-1)!.bindings.map((entry) => [entry.sessionId, entry.browserTabIds]));
  assert.deepEqual(tabIds, { pane: ['browser:1'], s: ['browser:2'] });

  // A conversation is in one place, and a chat that has ended never comes back.
  bind('browser:3');
  // Binding pane to browser:3 has taken it away from browser:1, as the next check shows.
  assert.deepEqual(tabs.conversationSurface(WINDOW, 'pane'), { kind: 'browser', tabId: 'browser:3' });
  assert.equal(tabs.paneConversation(WINDOW, 'browser:1'), undefined);
  // The last argument ends the chat for good, and the return value names the session that was
  // released. After that, even another session cannot be bound to this tab.
  assert.equal(tabs.releasePaneConversation(WINDOW, 'browser:3', true), 'pane');
  assert.deepEqual(bind('browser:3', 'next'), { ok: false, error: 'pane-chat-ended' });
  assert.equal(tabs.authorizeNativeSurface(WINDOW, 'browser:3'), false);
});

test('a tab is forgotten once it has neither a page nor a place', () => {
  const { tabs, controls, userTab } = openTabs();
  const open = ['browser:1', 'browser:2'].map((tabId) => userTab(tabId));
  // From here browser:1 has a place in the layout but no page, while browser:2 has a page but will
  // be left out of the layout. One of the two is enough to be kept.
  tabs.guestDestroyed(open[0]!.guest!.id);
  const left = () => controls.at(-1)?.tabs.map(({ rendererTabId }) => rendererTabId);
  tabs.prepareLayoutBindings(WINDOW, layoutOf([page('browser:1')]));
  assert.deepEqual(left(), ['browser:1', 'browser:2']);
  tabs.prepareLayoutBindings(WINDOW, layoutOf([]));
  // The empty layout takes the last hold from browser:1, and browser:2 stays because of its page.
  assert.deepEqual(left(), ['browser:2']);
});

test('a page of the main process is made for the tab of an agent, or for one that an agent has just asked for', async () => {
  const { tabs, ops, agentTab, userTab, attach } = openTabs();
  userTab('browser:users');
  await agentTab('browser:owned');
  const opened = tabs.requestTabOp(WINDOW, { op: 'new', url: 'https://a.test/', sessionId: 's', actor: actor() });
  const { requestId } = ops.at(-1)!;
  // A request id stands for a tab that does not exist yet, so it is refused for tabs that do, even
  // for browser:owned, which is allowed without one. An id that nobody has asked with is refused
  // too.
  const cases: [string, string | undefined, boolean][] = [
    ['browser:users', undefined, false],
    ['browser:unknown', undefined, false],
    ['browser:owned', undefined, true],
    ['browser:users', requestId, false],
    ['browser:owned', requestId, false],
    ['browser:new', requestId, true],
    ['browser:new', 'browser-op-99', false],
  ];
  // Asking does not use up the request: browser:new is allowed here and can still be bound below.
  for (const [tabId, id, allowed] of cases)
    assert.equal(tabs.authorizeNativeSurface(WINDOW, tabId, id), allowed, `${tabId} ${id}`);
  const { id: webContentsId } = attach(testGuest());
  tabs.bindTab(WINDOW, { tabId: 'browser:new', webContentsId, requestId });
  assert.equal((await opened).ok, true);
  // The bind has settled the request, so its id opens nothing more, although the tab itself now
  // exists.
  assert.equal(tabs.authorizeNativeSurface(WINDOW, 'browser:new', requestId), false);
});

test('a layout that could not be stored is told once', async () => {
  const { tabs } = openTabs();
  tabs.trackBindingWrite(Promise.reject(new Error('disk full')));
  await assert.rejects(tabs.flushBindingWrites(), { message: 'disk full' });
  // The failure was handed over by the flush before, so this one resolves. If it were kept, a
  // single failed write would make all later flushes fail.
  await tabs.flushBindingWrites();
});
