/*
 * Checks how the registry, the tab hosts and the guest binding keep browser tabs alive, route what
 * agents ask for and return the keyboard focus. The tests run against a DOM without layout, so
 * element sizes are faked before each test, and the body is emptied after it. Requests go straight
 * into the handler, and fake hosts and a fake API write down what reaches them. Where work is put
 * off, a test waits for a turn of the event loop or moves a mocked clock.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, mock, test } from 'node:test';
import type { BrowserBindResult, BrowserTabOpRequest } from '../../../../shared/browser-surface.ts';
import { bindGuestWebView } from './bind-guest-web-view.ts';
import { type BrowserTabHost, BrowserTabHosts } from './browser-tab-hosts.ts';
import { BrowserTabRegistry, type GuestWebView } from './browser-tab-registry.ts';

/**
 * `setImmediate` fires after the promise callbacks that are already queued, so awaiting this lets
 * put-off work and answered requests finish first.
 */
const settled = () => new Promise((resolve) => setImmediate(resolve));

// This page without a browser knows no sizes, and what has none cannot be seen.
beforeEach(() => {
  // Both width and height must be above 0 for `isFocusable` to accept an element; with the empty
  // box of a DOM without layout, no focus would ever be given back.
  const box = { left: 1, top: 1, right: 11, bottom: 11, width: 10, height: 10 };
  mock.method(HTMLElement.prototype, 'getBoundingClientRect', () => box as DOMRect);
});
afterEach(() => {
  mock.restoreAll();
  document.body.replaceChildren();
});

/**
 * Stands in for the real guest element: the tag name and `state.contentsId` are what the code
 * looks at. The `tabIndex` is needed because an unknown element ignores `focus()` without one.
 */
function addGuest(contentsId?: number): GuestWebView {
  const guest = Object.assign(document.createElement('qor-guest'), { state: { contentsId } });
  guest.tabIndex = 0;
  document.body.append(guest);
  return guest as unknown as GuestWebView;
}

// Between `releaseOwner` and the second `holdTabs` nobody keeps either tab, yet 'a' survives.
// Pruning therefore has to wait until the current code has run and must look again at who holds
// what. Only 'b', which nobody takes up again, is reported.
test('a page lives while anybody keeps its tab open, and moves without an end', async () => {
  const registry = new BrowserTabRegistry();
  const ended: string[] = [];
  // The address is read inside the callback on purpose: a listener can still ask for the last URL
  // of an ended tab there, while the last assertion shows that it is forgotten afterwards.
  registry.onPruned((tabId) => ended.push(`${tabId} ${registry.currentUrl(tabId)}`));
  const [pane, panel] = [{}, {}];
  registry.holdTabs(pane, ['a', 'b']);
  for (const tabId of ['a', 'b']) registry.register({ tabId, url: `http://${tabId}` }, () => 'webview');
  // The page has gone on by itself since it was registered; the end must report this later address
  // and not the registered one.
  registry.describePage('b', { url: 'http://b/later' });
  registry.releaseOwner(pane);
  registry.holdTabs(panel, ['a']);
  await settled();
  assert.deepEqual(ended, ['b http://b/later']);
  assert.deepEqual(registry.getSurfaces(), [{ tabId: 'a', url: 'http://a', host: 'webview' }]);
  assert.equal(registry.currentUrl('b'), undefined);
});

// The first `register` leaves the choice open by returning undefined, and `settleHosts` makes it
// 'native'. The later 'webview' comes too late: the second call changes the URL from '1' to '2'
// but not the host.
test('who makes the page of a tab is decided once', () => {
  const registry = new BrowserTabRegistry();
  registry.register({ tabId: 'a', url: '1' }, () => undefined);
  registry.settleHosts(() => 'native');
  registry.register({ tabId: 'a', url: '2' }, () => 'webview');
  assert.deepEqual(registry.getSurfaces(), [{ tabId: 'a', url: '2', host: 'native' }]);
});

/**
 * Builds hosts around a fake API. `listeners` counts the subscriptions that are open at the
 * moment, since each unsubscribe takes one off again, and `getState` can be replaced to let the
 * first answer fail.
 */
function createHosts(getState = async () => ({ revision: 3, tabs: [] })) {
  const registry = new BrowserTabRegistry();
  const answers: string[] = [];
  let listeners = 0;
  const listen = () => {
    listeners += 1;
    return () => void (listeners -= 1);
  };
  const hosts = new BrowserTabHosts(
    {
      onTabOp: listen,
      onControl: listen,
      getState,
      // The comma expression notes the refusal first and then gives the result that the API
      // promises.
      refuseTabOp: async (id) => (answers.push(`${id} refused`), { ok: true }),
    },
    registry,
  );
  // Emptying `answers` with `splice(0)` gives each call only its own refusals. They are read at
  // once, without waiting, so a refusal has to be sent while the request is being handled.
  const ask = (request: object) => {
    hosts.handleBrowserTabOp({ requestId: 'r', ...request } as BrowserTabOpRequest);
    return answers.splice(0).join();
  };
  return { hosts, registry, ask, listeners: () => listeners };
}

// Two views take part: one without a conversation that has tab 'a', and one of conversation 's'
// that has tab 'b'. Every row must reach the right one, or none.
test('agents open, choose and close tabs by way of the view that has them', () => {
  const { hosts, ask } = createHosts();
  const done: string[] = [];
  const host = (sessionId: string | undefined, tab: string): BrowserTabHost => ({
    hasTab: (tabId) => tabId === tab,
    selectTab: (tabId) => void done.push(`select ${tabId}`),
    closeTab: (tabId) => void done.push(`close ${tabId}`),
    sessionId: () => sessionId,
    openAgentTab: (url, _id, active, owner) => void done.push(`${sessionId} opens ${url} ${active} for ${owner}`),
    openBeside: (tabId, url) => void done.push(`${url} beside ${tabId}`),
    loadAgentTab: (_tab, url) => url !== 'taken',
  });
  hosts.registerBrowserTabHost(host(undefined, 'a'));
  hosts.registerBrowserTabHost(host('s', 'b'));
  const page = { op: 'new', url: 'u', active: true };
  // Each row holds a request, the refusal expected and the effect expected. A view that is not
  // there makes a request end silently, except with `inTabId`: there the refusal is sent, both for
  // the unknown tab 'none' and when `loadAgentTab` returns false, as it does for the URL 'taken'.
  // Loading 'u' into 'a' returns true, so nothing is refused and nothing is noted.
  for (const [request, answer, effect] of [
    [{ op: 'select', tabId: 'b' }, '', 'select b'],
    [{ op: 'close', tabId: 'none' }, '', ''],
    [{ ...page, sessionId: 's', ownerSessionId: 'o' }, '', 's opens u true for o'],
    [{ ...page, ownerSessionId: 'o' }, '', 'undefined opens u true for o'],
    [{ ...page, sessionId: 'gone', ownerSessionId: 'o' }, '', ''],
    [{ ...page, besideTabId: 'b' }, '', 'u beside b'],
    [{ ...page, inTabId: 'a' }, '', ''],
    [{ ...page, inTabId: 'a', url: 'taken' }, 'r refused', ''],
    [{ ...page, inTabId: 'none' }, 'r refused', ''],
  ] as const) {
    assert.deepEqual([ask(request), done.splice(0).join()], [answer, effect], JSON.stringify(request));
  }
  // With neither a session, an owner nor a tab named, there is no place to open the page, and that
  // is an error instead of a silent miss.
  assert.throws(() => ask(page), /^Error: browser-tab-op-unowned: new tab r names no conversation$/);
});

// Two views share one pair of subscriptions, `onTabOp` and `onControl`, so the count is 2 and not
// 4. It stays 2 when the first view leaves and drops to 0 with the second, which also sets the
// control state back from revision 3 to 0.
test('the window listens as long as it has a view with tabs', async () => {
  const { hosts, listeners } = createHosts();
  const host = { hasTab: () => false, selectTab() {}, closeTab() {}, sessionId: () => undefined };
  // The copy makes the second host an object of its own, so that two views are registered and not
  // the same one twice.
  const leave = [hosts.registerBrowserTabHost(host), hosts.registerBrowserTabHost({ ...host })];
  await settled();
  assert.deepEqual([listeners(), hosts.getControl().state.revision], [2, 3]);
  leave[0]!();
  assert.equal(listeners(), 2);
  leave[1]!();
  assert.deepEqual([listeners(), hosts.getControl().state.revision], [0, 0]);

  // A failed first read must end in `isUnavailable` and not in an unhandled rejection. The warning
  // is silenced to keep the test output readable.
  const failing = createHosts(() => Promise.reject(new Error('no answer')));
  mock.method(console, 'warn', () => {});
  failing.hosts.registerBrowserTabHost(host);
  await settled();
  assert.equal(failing.hosts.getControl().isUnavailable, true);
});

// Only the page of the tab that is named gives up the focus. If another guest or a field of the
// window has it, the request changes nothing.
test('the user goes on where he was when a page with the keyboard leaves the screen', () => {
  const { hosts, registry, ask } = createHosts();
  hosts.registerBrowserTabHost({ hasTab: () => false, selectTab() {}, closeTab() {}, sessionId: () => undefined });
  const [page, other] = [addGuest(4), addGuest(5)];
  registry.setHandle('a', { kind: 'webview', element: page });
  const field = document.body.appendChild(document.createElement('input'));
  for (const [active, after] of [
    [page, field],
    [other, other],
    [field, field],
  ] as const) {
    // The field is focused first in every round, so that it is the place remembered last when the
    // guest takes the focus from it.
    field.focus();
    active.focus();
    assert.equal(ask({ op: 'restore-focus', tabId: 'a' }), '');
    assert.equal(document.activeElement, after);
  }
});

// Follows a binding through its life: refused until it gives up, started again by `dom-ready`,
// bound, and disposed of.
test('a page is bound to its tab as soon as the host knows it, and asked for no longer than it makes sense', async (t) => {
  // Only `setTimeout` is mocked; `settled` depends on a real `setImmediate` and would hang
  // otherwise.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const asked: object[] = [];
  let answer: BrowserBindResult = { ok: false, error: 'guest-not-live' };
  // `answer` is read at the time of each call, so assigning it later changes what the next request
  // gets.
  const bindTab = async (request: object) => (asked.push(request), answer);
  const needs = { api: { browserTabs: { bindTab } }, registry: new BrowserTabRegistry() };
  const guest = addGuest(7);
  const binding = bindGuestWebView(needs, guest, 'a', 'request');
  // The answer has to arrive before the clock moves, because the next attempt is only planned
  // after a refusal. Of the 25 rounds, 20 lead to another attempt: 1 + 20 = 21 requests, and the
  // remaining rounds add none.
  for (let round = 0; round < 25; round += 1) {
    await settled();
    t.mock.timers.tick(100);
  }
  assert.equal(asked.length, 21);
  assert.deepEqual(asked[0], { tabId: 'a', webContentsId: 7, parked: false, requestId: 'request' });

  // `dom-ready` starts over after giving up and makes request 22, which succeeds. Once bound, the
  // same event asks nothing more, and after `dispose` neither does `attached`.
  answer = { ok: true };
  guest.dispatchEvent(new CustomEvent('dom-ready'));
  await settled();
  assert.equal(binding.boundId, 7);
  guest.dispatchEvent(new CustomEvent('dom-ready'));
  assert.equal(asked.length, 22);
  binding.dispose();
  guest.dispatchEvent(new CustomEvent('attached'));
  assert.deepEqual([binding.boundId, asked.length], [undefined, 22]);
});
