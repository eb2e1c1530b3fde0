/*
 * Checks how requests to select, close, open and wake tabs are answered, and which tab a
 * conversation gets when it names none. Requests return promises that settle through a renderer's
 * refusal, a surface report, a destroyed page, an abort or a timeout, so several tests start one
 * first and then cause the event that ends it. The recorded ops show what was sent to the window,
 * which separates answers given on the spot from those that had to be asked for. Every test opens
 * its own set of tabs.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { BrowserTabOp, BrowserTabRecord } from '../contracts.ts';
import { actor, openTabs, testGuest, WINDOW } from './tab-authority.fixture.ts';

test('an agent asks for tabs, and gets no more than its own', async () => {
  const { tabs, ops, page, userTab, agentTab } = openTabs();
  const users = userTab('browser:1');
  const own = await agentTab('browser:2');
  const others = await agentTab('browser:3', actor('other'));
  const paused = await agentTab('browser:4');
  tabs.pauseRecord(paused, false);
  // Refuses each op that reaches the window. An answer of 'refused' thus proves that the request
  // was sent, while the other results were decided beforehand.
  page.onOp = ({ requestId }) => tabs.refuseTabOp(WINDOW, requestId);

  const cases: [BrowserTabOp['op'], BrowserTabRecord | undefined, object, boolean][] = [
    ['select', undefined, { ok: false, error: 'no-such-tab' }, false],
    ['select', others, { ok: false, error: 'not-authorized' }, false],
    ['select', own, { ok: true, tabId: own.handle }, false],
    ['select', users, { ok: false, error: 'refused' }, true],
    ['close', users, { ok: true, tabId: users.handle, retained: true }, false],
    ['close', paused, { ok: false, error: 'control-paused' }, false],
    ['close', own, { ok: false, error: 'refused' }, true],
  ];
  // The rows share one set of tabs, which works because the sent requests are refused and the
  // user's tab is retained when an agent asks to close it. The op count is taken anew per row, so
  // isSent speaks of that row alone.
  for (const [op, tab, result, isSent] of cases) {
    const sent = ops.length;
    // A row without a tab falls back to a handle that no tab here has, which gives 'no-such-tab'.
    const request = { op, tabId: tab?.handle ?? 'tab-99', actor: actor() } as BrowserTabOp;
    assert.deepEqual(await tabs.requestTabOp(WINDOW, request), result, `${op} ${tab?.rendererTabId}`);
    assert.equal(ops.length > sent, isSent);
  }
});

test('an operation ends with what comes first', async () => {
  const { tabs, window, userTab } = openTabs();
  const tab = userTab('browser:1');
  const select = { op: 'select', tabId: tab.handle } as const;
  const done = { ok: true, tabId: tab.handle };

  // Not awaited yet: the request stays open until the surface reports below, which take the place
  // of a direct answer.
  const selected = tabs.requestTabOp(WINDOW, select);
  tabs.setActiveSurface(WINDOW, { kind: 'terminal', tabId: 'browser:1' });
  tabs.setActiveSurface(WINDOW, { kind: 'browser', tabId: 'browser:1' });
  assert.deepEqual(await selected, done);
  assert.deepEqual(await tabs.requestTabOp(WINDOW, select), done, 'it is shown already');

  const closed = tabs.requestTabOp(WINDOW, { op: 'close', tabId: tab.handle });
  // The end of the page completes the close; no reply to the request itself is needed.
  tabs.guestDestroyed(tab.guest!.id);
  assert.deepEqual(await closed, done);

  const open = { op: 'new', url: 'https://a.test/' } as const;
  const caller = new AbortController();
  const aborted = tabs.requestTabOp(WINDOW, open, { signal: caller.signal });
  caller.abort();
  assert.deepEqual(await aborted, { ok: false, error: 'aborted' });
  // The signal is aborted before this request starts, and the answer must equal that of a request
  // aborted on its way.
  assert.deepEqual(await tabs.requestTabOp(WINDOW, open, { signal: caller.signal }), await aborted);
  // Nothing answers the op, so the limit of one millisecond runs out.
  assert.deepEqual(await tabs.requestTabOp(WINDOW, open, { timeoutMs: 1 }), { ok: false, error: 'timeout' });
  window.hasDocument = false;
  assert.deepEqual(await tabs.requestTabOp(WINDOW, open), { ok: false, error: 'no-window-renderer' });
});

test('a link that the user opens elsewhere gets a tab of his beside its page', () => {
  const { tabs, ops, userTab } = openTabs();
  const { guest } = userTab('browser:1');
  const popup = testGuest();
  tabs.registerPopup(guest!.id, popup, { select: async () => true, close: () => {} });
  // A link from the popup must land beside 'browser:1' as well, since the popup has no tab of its
  // own in the renderer and counts under its opener.
  for (const { id } of [guest!, popup]) {
    assert.equal(tabs.openBeside(id, 'https://b.test/', true), true);
    // The request id varies, so it is dropped before comparing. The strict comparison also proves
    // that no actor is sent, which makes the new tab the user's.
    const { requestId: _, ...request } = ops.at(-1)!;
    assert.deepEqual(request, { op: 'new', url: 'https://b.test/', active: true, besideTabId: 'browser:1' });
  }
  assert.equal(tabs.openBeside(999_999, 'https://b.test/', true), false);
});

test('popups are shown and closed without the document', async () => {
  const { tabs, userTab } = openTabs();
  const opener = userTab('browser:1').guest!.id;
  const popupOf = (select: () => Promise<boolean>, close: (page: ReturnType<typeof testGuest>) => void) => {
    const page = testGuest('https://p.test/');
    return tabs.registerPopup(opener, page, { select, close: () => close(page) })!;
  };
  const run = (op: 'select' | 'close', tabId: string) => tabs.requestTabOp(WINDOW, { op, tabId });
  // Closing ends the page, as a working popup would, so the close can be reported as done.
  const good = popupOf(
    async () => true,
    (page) => page.end(),
  );
  // Select fails with a rejected promise and close with a direct throw; both must turn into the
  // same error result and not escape to the caller.
  const bad = popupOf(
    () => Promise.reject(new Error('gone')),
    () => {
      throw new Error('gone');
    },
  );
  assert.deepEqual(await run('select', good), { ok: true, tabId: good });
  // Selecting a popup also makes it the active entry in the window's list.
  assert.equal(tabs.listTabs(WINDOW).find(({ active }) => active)?.tabId, good);
  assert.deepEqual(await run('close', good), { ok: true, tabId: good });
  for (const op of ['select', 'close'] as const)
    assert.deepEqual(await run(op, bad), { ok: false, error: 'native-operation-failed' });
});

test('a conversation that names no tab gets the one that it means', async () => {
  const { tabs, userTab, agentTab } = openTabs();
  // Folds both outcomes into one string, so a check can compare a handle or match an error in the
  // same way.
  const of = (sessionId: string, owner?: string) => {
    const answer = tabs.defaultBrowserTab(WINDOW, sessionId, owner);
    return answer.ok ? answer.handle : answer.error;
  };
  const show = (tabId: string) => tabs.setActiveSurface(WINDOW, { kind: 'browser', tabId });
  assert.match(of('s'), /has no browser tab/);

  const users = userTab('browser:1');
  show('browser:1');
  assert.equal(of('s'), users.handle);
  const first = await agentTab('browser:2');
  const last = await agentTab('browser:3');
  assert.equal(of('s'), users.handle, 'what the user looks at');
  show('browser:2');
  // The user's own tab is open too, but it is not used as a fallback for a conversation that has
  // no tab.
  assert.match(of('other'), /has no browser tab/, 'what he looks at is of another conversation');
  // No tab has this id, so nothing on view decides, and the choice falls to the conversation's
  // newest tab.
  show('terminal:1');
  assert.equal(of('s'), last.handle);
  // Selecting counts for more than age: the older tab is now the default, also for a parent that
  // asks with 's' as its third argument.
  await tabs.requestTabOp(WINDOW, { op: 'select', tabId: first.handle, actor: actor() });
  assert.equal(of('s'), first.handle);
  assert.equal(of('parent', 's'), first.handle);

  const bind = (surface: { kind: 'browser' | 'terminal'; tabId: string }) =>
    tabs.bindConversationSurface('s', { windowId: WINDOW, surface });
  bind({ kind: 'browser', tabId: 'browser:1' });
  assert.equal(of('s'), users.handle);
  // A binding is binding: a surface without a loaded tab gives an error, although the conversation
  // has other tabs to fall back on.
  bind({ kind: 'browser', tabId: 'browser:7' });
  assert.match(of('s'), /is closed or has not loaded/);
  bind({ kind: 'terminal', tabId: 'terminal:1' });
  assert.match(of('s'), /is bound to a terminal/);
});

test('a conversation sees its tabs, and those of its sub-agents when it asks', async () => {
  const { tabs, userTab, agentTab } = openTabs();
  userTab('browser:1');
  const own = await agentTab('browser:2');
  // The second argument names the parent session, which is how the listing with the flag below
  // finds this tab from 's'.
  const childs = await agentTab('browser:3', actor('child', 's'));
  const handles = (listing: { tabId: string }[]) => listing.map(({ tabId }) => tabId);
  assert.equal(tabs.listTabs(WINDOW).length, 3);
  // The user's tab appears in neither of the session listings, only in the window's full list.
  assert.deepEqual(handles(tabs.listSessionTabs(WINDOW, actor())), [own.handle]);
  assert.deepEqual(handles(tabs.listSessionTabs(WINDOW, actor(), true)), [own.handle, childs.handle]);
});

test("only an agent's own tab is woken", async () => {
  const { tabs, ops, userTab, agentTab } = openTabs();
  const tab = await agentTab('browser:1');
  assert.equal(tabs.setAgentTabAwake(userTab('browser:2').guest!.id, true), false);
  assert.equal(tabs.setAgentTabAwake(tab.guest!.id, true), true);
  assert.deepEqual([ops.at(-1)?.op, ops.at(-1)?.requestId.startsWith('browser-layout-')], ['wake', true]);
  tabs.pauseRecord(tab, false);
  // After a pause waking is refused, but letting the tab sleep is still accepted, so a tab woken
  // earlier does not have to stay awake.
  assert.equal(tabs.setAgentTabAwake(tab.guest!.id, true), false);
  assert.equal(tabs.setAgentTabAwake(tab.guest!.id, false), true);
});
