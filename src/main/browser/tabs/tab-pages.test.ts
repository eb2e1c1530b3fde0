/*
 * Checks which page a tab may take and what happens to leases, approvals and waiting requests when
 * pages move, reload or go. Each test opens a fresh set of tabs from the fixture, attaches test
 * pages and binds them by tab id and page id, as a window would. What comes out is read from the
 * tab records and from the recorded messages: ops for requests to the window, controls for control
 * states and published for bindings. Several tests take a signal or an id before the step under
 * test, because that step replaces it on the record.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { actor, openTabs, testGuest, WINDOW } from './tab-authority.fixture.ts';

test('a tab gets only a live page that its own window has and no popup shows', () => {
  const { tabs, attach, userTab } = openTabs();
  const opener = userTab('browser:1');
  const popup = testGuest();
  tabs.registerPopup(opener.guest!.id, popup, { select: async () => true, close: () => {} });
  // This page was attached and then ended, so it differs from 999_999, which was never there, yet
  // both get the same error.
  const gone = attach();
  gone.end();
  // After this the id browser:ended takes no page, even a live one of the right window.
  tabs.releasePaneConversation(WINDOW, 'browser:ended', true);

  // Nearly all cases ask for browser:2, so the page alone makes the difference. The last one
  // succeeds with that same id, which shows that the refusals before it left nothing in the way.
  const cases: [string, number, string | undefined][] = [
    ['browser:2', 999_999, 'guest-not-live'],
    ['browser:2', gone.id, 'guest-not-live'],
    ['browser:2', attach(testGuest(), 2).id, 'guest-not-hosted'],
    ['browser:2', popup.id, 'guest-not-hosted'],
    ['browser:ended', attach().id, 'guest-not-hosted'],
    ['browser:2', attach().id, undefined],
  ];
  for (const [tabId, webContentsId, error] of cases) {
    const result = tabs.bindTab(WINDOW, { tabId, webContentsId });
    assert.deepEqual(result, error ? { ok: false, error } : { ok: true }, `${tabId} ${error}`);
  }
});

test('a page that moves or is replaced takes its lease and its approvals with it, and the tab keeps its handle', () => {
  const { tabs, attach, userTab } = openTabs();
  const first = userTab('browser:1');
  const page = first.guest!;
  tabs.acquireControl(first, actor());
  // Taken now, because the record gets a new controller when its actions are renewed, and the
  // reason for the end is found on the old signal.
  const { signal } = first.actions;

  // Binding the page of the first tab to a second one is what moves it.
  const second = userTab('browser:2', page as ReturnType<typeof testGuest>);
  assert.deepEqual([first.guest, first.lease, first.documentId], [null, null, 3]);
  assert.equal(second.guest, page);
  assert.equal((signal.reason as Error).message, "the tab's page moved");

  const { signal: ofSecond } = second.actions;
  const { handle, documentId } = second;
  // The same page is bound again, this time parked. Going off screen is not a new document, so the
  // signal and the documentId stay.
  tabs.bindTab(WINDOW, { tabId: 'browser:2', webContentsId: page.id, parked: true });
  assert.deepEqual([ofSecond.aborted, second.documentId], [false, documentId]);
  // A different page in the same tab does end the approvals and raises documentId by one, but
  // callers can go on using the handle.
  tabs.bindTab(WINDOW, { tabId: 'browser:2', webContentsId: attach().id });
  assert.deepEqual([ofSecond.aborted, second.documentId, second.handle], [true, documentId + 1, handle]);
});

test("the page of an agent's new tab is a new and empty one", async () => {
  const { tabs, ops, attach, userTab } = openTabs();
  // Attached before the request is made, so its sequence is too low to answer it, although the
  // page is otherwise just like the one that is accepted.
  const old = attach(testGuest());
  const open = (inTabId?: string) => {
    const request = { op: 'new', url: 'https://agent.test/secret', sessionId: 's', actor: actor() } as const;
    return tabs.requestTabOp(WINDOW, { ...request, ...(inTabId && { inTabId }) }, { timeoutMs: 60_000 });
  };
  const opened = open();
  const { requestId } = ops.at(-1)!;
  // The window is told about:blank and not the agent's address, whose path must not reach it
  // before consent.
  assert.deepEqual(ops.at(-1), {
    ...{ requestId, op: 'new', url: 'about:blank', active: false, sessionId: 's', ownerSessionId: 's' },
  });
  userTab('browser:used');
  // All cases use the same request. The accepted one has to be last, since it settles the request;
  // the refusals before it leave it waiting.
  const cases: [string, ReturnType<typeof testGuest>, string | undefined][] = [
    ['browser:1', old, 'guest-not-hosted'],
    ['browser:used', attach(testGuest()), 'guest-not-hosted'],
    ['browser:1', attach(testGuest('https://elsewhere.test/')), 'guest-not-hosted'],
    ['browser:1', attach(testGuest('')), 'guest-not-live'],
    ['browser:1', attach(testGuest()), undefined],
  ];
  for (const [tabId, { id: webContentsId }, error] of cases) {
    const result = tabs.bindTab(WINDOW, { tabId, webContentsId, requestId });
    assert.deepEqual(result, error ? { ok: false, error } : { ok: true });
  }
  const tab = tabs.liveRendererTab(WINDOW, 'browser:1')!;
  assert.deepEqual(await opened, { ok: true, tabId: tab.handle });
  assert.deepEqual(
    [tab.opener, tab.agentOrigin, tab.controlMode, tab.owner],
    ['agent', 'https://agent.test:443', 'agent-active', actor()],
  );

  // The request names browser:9, so a new and empty page in browser:8 is no answer to it.
  void open('browser:9');
  const { id: webContentsId } = attach(testGuest());
  const elsewhere = tabs.bindTab(WINDOW, { tabId: 'browser:8', webContentsId, requestId: ops.at(-1)!.requestId });
  assert.deepEqual(elsewhere, { ok: false, error: 'guest-not-hosted' });
  // Settles the request that is still open, which clears its timer of 60 seconds. Left running, it
  // would hold up the end of the test process.
  tabs.releaseWindow(WINDOW);
});

test('a popup belongs to the agent whose page opened it, and goes with its page', async () => {
  const { tabs, agentTab, userTab } = openTabs();
  const native = { select: async () => true, close: () => {}, title: () => 'a popup' };
  const owned = await agentTab('browser:1');
  // The same steps run for an agent's page and a user's page, so the popup's owner can come from
  // nowhere but its opener.
  for (const [opener, owner] of [
    [owned, actor()],
    [userTab('browser:2'), null],
  ] as const) {
    const page = testGuest('https://popup.test/');
    const handle = tabs.registerPopup(opener.guest!.id, page, native)!;
    const popup = tabs.liveTabInWindow(handle, WINDOW)!;
    assert.deepEqual([popup.owner, popup.openerTabId, popup.targetKind], [owner, opener.handle, 'popup']);
    // The title is the one from the native handle, which goes before the page's own.
    assert.equal(tabs.controlState(WINDOW).tabs.at(-1)?.title, 'a popup');
    // A page that is a popup already gets no second handle.
    assert.equal(tabs.registerPopup(opener.guest!.id, page, native), null);
    tabs.guestDestroyed(page.id);
    assert.ok(!tabs.controlState(WINDOW).tabs.some(({ tabId }) => tabId === handle));
  }
  assert.equal(tabs.registerPopup(999_999, testGuest(), native), null);
});

test('a new document ends what was approved for the last one, and not the work that brought it', async () => {
  const { tabs, agentTab } = openTabs();
  const tab = await agentTab('browser:1');
  const lease = tabs.acquireControl(tab, actor());
  const { documentId } = tab;
  tabs.navigationStarted(tab.guest!.id, 'https://b.test/');
  // Navigation raises documentId by one, but the lease and the signal survive, or an agent's own
  // navigate would cut itself off halfway.
  assert.deepEqual([tab.documentId, tab.lease, tab.actions.signal.aborted], [documentId + 1, lease, false]);
});

test('a window that closes takes everything of its own with it, and answers whoever waits', async () => {
  const { tabs, controls, published, attach, userTab } = openTabs();
  const tab = userTab('browser:1');
  // Set by the popup's close function, to prove that the native window was really told to close.
  let isClosed = false;
  tabs.registerPopup(tab.guest!.id, testGuest(), { select: async () => true, close: () => (isClosed = true) });
  tabs.acquireControl(tab, actor());
  const { signal } = tab.actions;
  tabs.setActiveSurface(WINDOW, { kind: 'browser', tabId: 'browser:1' });
  const opened = tabs.requestTabOp(WINDOW, { op: 'new', url: 'https://a.test/' });

  tabs.releaseWindow(WINDOW);
  assert.deepEqual(await opened, { ok: false, error: 'no-window-renderer' });
  assert.ok(isClosed && signal.aborted && !tabs.isLive(tab));
  assert.deepEqual([controls.at(-1)?.tabs, published.at(-1)?.bindings], [[], []]);
  // The ids are not used up: a window with the same number can bind browser:1 again with a new
  // page.
  assert.equal(tabs.bindTab(WINDOW, { tabId: 'browser:1', webContentsId: attach().id }).ok, true);
});

test('the keyboard goes back to the user when the page of an agent leaves the screen', async () => {
  const { tabs, ops, window, agentTab, userTab } = openTabs();
  const park = (tabId: string, { guest }: { guest: { id: number } | null }) =>
    tabs.bindTab(WINDOW, { tabId, webContentsId: guest!.id, parked: true });
  const tab = await agentTab('browser:1');
  // Drops the messages that opening the agent's tab has caused, so that the counts below start at
  // zero.
  ops.length = 0;
  park('browser:2', userTab('browser:2'));
  // The first park is of a user's tab and the second happens in a window without focus. Neither
  // may send anything, or the keyboard would be taken from where the user is.
  window.isFocused = false;
  park('browser:1', tab);
  assert.equal(ops.length, 0);
  window.isFocused = true;
  park('browser:1', tab);
  assert.deepEqual([ops.at(-1)?.op, ops.length], ['restore-focus', 1]);
});
