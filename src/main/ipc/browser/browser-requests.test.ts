/*
 * Tests the browser and surface channels against tabs from a fixture, with two windows to tell
 * apart. Both registrations get the same context, so the effect of a request can be read from the
 * tabs directly or through another channel. Some requests are sent from the second window to show
 * that it cannot act for the first.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CHANNELS } from '../../../contract/app-contract.ts';
import type { AppWindow } from '../../../desktop/types.ts';
import { actor, openTabs } from '../../browser/tabs/tab-authority.fixture.ts';
import { openTestWindows } from '../window-requests.fixture.ts';
import { registerBrowserIpc, registerSurfaceIpc } from './register-browser-ipc.ts';

const { browser, surface } = CHANNELS;

function open() {
  const windows = openTestWindows();
  const host = openTabs();
  // Each window is listed under the id of its contents, so the two ids are the same number in
  // these tests.
  const shown = [windows.main, windows.second].map(({ contents }) => ({ id: contents.id, contents }));
  const desktop = { getAppWindows: () => shown as unknown as AppWindow[] };
  const context = { ...windows.context, desktop, browserTabAuthority: host.tabs };
  registerBrowserIpc(context);
  registerSurfaceIpc(context);
  return { ...host, ...windows };
}

test('a window takes its tabs from an agent and gives them back, and no other window can', async () => {
  const { ask, askRaw, second, agentTab } = open();
  const tab = await agentTab('browser:1');
  const request = { tabId: 'browser:1' };
  const unknown = { ok: false, error: 'no-such-tab' };
  // The second window gets the same answer as for a tab that does not exist, and the agent keeps
  // control.
  assert.deepEqual(await askRaw(browser.pause, [request], second), unknown);
  assert.equal(tab.controlMode, 'agent-active');

  assert.deepEqual(await ask(browser.pause, request), { ok: true });
  // A pause takes the control from the agent but still counts it as the opener.
  assert.deepEqual([tab.controlMode, tab.opener], ['human-paused', 'agent']);
  assert.deepEqual(await ask(browser.resume, request), { ok: true });
  // The tab is no longer paused after the first resume, so there is nothing left to give back.
  assert.deepEqual(await ask(browser.resume, request), unknown);
  assert.deepEqual(await ask(browser.stop, request), { ok: true });
  // The control mode is the same as after a pause. What sets a stop apart is that the user now
  // counts as the opener.
  assert.deepEqual([tab.controlMode, tab.opener], ['human-paused', 'user']);
});

test('a window binds its pages, and says what the user looks at', async () => {
  const { ask, tabs, attach } = open();
  const { id: webContentsId } = attach();
  assert.deepEqual(await ask(browser.bindTab, { tabId: 'browser:1', webContentsId, parked: false }), { ok: true });
  assert.deepEqual(await ask(surface.setActive, { kind: 'browser', tabId: 'browser:1' }), { ok: true });
  assert.deepEqual(await ask(browser.getState), tabs.controlState(1));
  assert.equal(tabs.listTabs(1)[0]?.active, true);
  // Null is a valid request and says that no surface is looked at, which makes the tab inactive.
  assert.deepEqual(await ask(surface.setActive, null), { ok: true });
  assert.equal(tabs.listTabs(1)[0]?.active, false);
});

test('the answer to an operation counts only from the window that was asked', async () => {
  const { ask, askRaw, second, tabs, ops } = open();
  const opened = tabs.requestTabOp(1, { op: 'new', url: 'https://a.test/', sessionId: 's', actor: actor() });
  // The id is taken from the newest recorded operation, which is the one just requested.
  const refusal = { requestId: ops.at(-1)!.requestId };
  let isOpen = true;
  // A promise cannot be asked whether it has settled, so this flag records it.
  void opened.then(() => (isOpen = false));
  await askRaw(browser.refuseTabOp, [refusal], second);
  // The refusal had the right request id but came from the wrong window, so the operation is still
  // waiting.
  assert.ok(isOpen);
  await ask(browser.refuseTabOp, refusal);
  assert.deepEqual(await opened, { ok: false, error: 'refused' });
});

test('a request that says anything else is refused', async () => {
  const { askRaw } = open();
  // Identifiers of the wrong type or length are refused, even an array around a valid tab id.
  // Undefined is refused for setActive although null is accepted.
  const cases: [string, unknown][] = [
    [browser.bindTab, { tabId: 'browser:1', webContentsId: '1' }],
    [browser.bindTab, { tabId: 'x'.repeat(201), webContentsId: 1 }],
    [browser.refuseTabOp, null],
    [browser.stop, { tabId: ['browser:1'] }],
    [surface.setActive, { kind: 'plugin', tabId: 'x' }],
    [surface.setActive, undefined],
  ];
  // The channel serves as the assertion message, so a failure shows which one let a request
  // through.
  for (const [channel, request] of cases)
    assert.deepEqual(await askRaw(channel, [request]), { ok: false, error: 'bad-request' }, channel);
});
