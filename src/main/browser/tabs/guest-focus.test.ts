/*
 * Plays the window's part in lending the focus: the fixture's page receives the requests and
 * answers them, and `ops` keeps them in order. The tests follow one loan from capture to return,
 * then the refusals, and then pages that need no loan or may not keep the keyboard.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { actor, openTabs, testGuest, WINDOW } from './tab-authority.fixture.ts';

/** A tab of the user in which an agent acts, and a document that lends its focus. */
function borrowedTab() {
  const host = openTabs();
  const { tabs, page, userTab } = host;
  const tab = userTab('browser:1');
  const guest = tab.guest as ReturnType<typeof testGuest>;
  tabs.setActiveSurface(WINDOW, { kind: 'browser', tabId: 'browser:1' });
  const { id: leaseId } = tabs.acquireControl(tab, actor());
  // A `focus` request is answered by the guest's own focus event. The others are answered under
  // their request id, as the window would do.
  page.onOp = ({ op, requestId }) => {
    if (op === 'focus') guest.fire('focus');
    else tabs.completeFocus(WINDOW, requestId, true);
  };
  return { ...host, tab, guest, leaseId };
}

test("the window's focus is lent to the agent and given back", async () => {
  const { tabs, ops, guest, leaseId, window } = borrowedTab();
  await tabs.focusGuest(guest.id);
  // The guest has the focus by now, so this call returns early and adds no request.
  await tabs.focusGuest(guest.id);
  assert.deepEqual(
    ops.map(({ op }) => op),
    ['capture-focus', 'focus'],
  );
  // The id of the capture request is also the receipt that the return must name.
  const { requestId: receiptId } = ops[0]!;
  // A lease that did not borrow the focus cannot give it back: nothing is sent, and `ops[2]`
  // belongs to the next release.
  await tabs.releaseFocus(guest.id, 'another lease');
  window.isFocused = false;
  await tabs.releaseFocus(guest.id, leaseId);
  const { requestId } = ops[2]!;
  // The user is in another program: nothing may jump there.
  const restore = { requestId, op: 'restore-focus', tabId: 'browser:1', receiptId, preserveFocus: true };
  assert.deepEqual(ops.slice(2), [restore]);
});

test('an agent gets no focus where it could not be seen, or was not given any', async () => {
  type Host = ReturnType<typeof borrowedTab>;
  // Each change spoils one condition of a loan that would otherwise succeed. A denied capture is
  // still followed by a restore request, which has to be granted for the capture's own error to
  // come through.
  const cases: [string, (host: Host) => unknown][] = [
    ['browser input window is hidden or unavailable', ({ window }) => (window.isVisible = false)],
    [
      'the browser focus target is not the active visible surface',
      ({ tabs }) => tabs.setActiveSurface(WINDOW, { kind: 'browser', tabId: 'browser:2' }),
    ],
    ['browser focus requires active control', ({ tabs, tab }) => tabs.pauseRecord(tab, false)],
    ['no live browser focus target', ({ guest }) => guest.end()],
    [
      'browser focus capture was denied',
      ({ tabs, page }) =>
        (page.onOp = ({ requestId }) => tabs.completeFocus(WINDOW, requestId, !requestId.endsWith('1'))),
    ],
    [
      'the browser focus target changed',
      ({ tabs, tab, page }) =>
        (page.onOp = ({ op, requestId }) => {
          // The page moves on while the capture is pending. The capture is then granted all the
          // same, so only the check after the wait can refuse.
          if (op === 'capture-focus') tabs.navigationStarted(tab.guest!.id, 'https://b.test/');
          tabs.completeFocus(WINDOW, requestId, true);
        }),
    ],
  ];
  for (const [message, change] of cases) {
    const host = borrowedTab();
    change(host);
    await assert.rejects(host.tabs.focusGuest(host.guest.id), (error: Error) => {
      // The tab's aborted signal is looked at before its fields are compared, so the reason of
      // that abort may arrive instead of the plain message.
      const isRenewed = error.name === 'BrowserControlChange' && message.endsWith('changed');
      // `assert.ok` returns undefined, but a validator for `assert.rejects` has to return true.
      return assert.ok(error.message === message || isRenewed, `${error.message} for ${message}`) ?? true;
    });
  }
});

test("pages of the main process's own need no focus of the window", async () => {
  const { tabs, ops, userTab } = openTabs();
  const guest = testGuest('https://a.test/');
  tabs.guestAttached(guest, WINDOW, true);
  const tab = userTab('browser:1', guest);
  tabs.setActiveSurface(WINDOW, { kind: 'browser', tabId: 'browser:1' });
  tabs.acquireControl(tab, actor());
  await tabs.focusGuest(guest.id);
  assert.deepEqual(ops, []);
});

test('the keyboard leaves a page of an agent that has no place on the screen', async () => {
  const { tabs, ops, agentTab } = openTabs();
  const { guest } = await agentTab('browser:1');
  const key = { type: 'keydown', x: 0, y: 0, fromAgent: false };
  assert.equal(tabs.isParkedKeyboardInput(guest!.id, key), false);
  tabs.bindTab(WINDOW, { tabId: 'browser:1', webContentsId: guest!.id, parked: true });
  assert.equal(tabs.isParkedKeyboardInput(guest!.id, key), true);
  // The same key passes when the agent has sent it: only other input counts as the keyboard being
  // in the wrong place.
  assert.equal(tabs.isParkedKeyboardInput(guest!.id, { ...key, fromAgent: true }), false);
  assert.equal(ops.at(-1)?.op, 'restore-focus');
});
