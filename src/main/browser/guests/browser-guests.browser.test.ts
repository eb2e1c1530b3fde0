import assert from 'node:assert/strict';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test, type TestContext } from 'node:test';
import { inPage, overlayShown, testShell } from '../../../../test/desktop/test-shell.ts';
import type { Contents } from '../../../desktop/contents.ts';
import type { AppWindow, PageContents } from '../../../desktop/types.ts';
import type { BrowserTabOpRequest } from '../../../shared/browser-surface.ts';
import type { BrowserWorkspaceState } from '../../../shared/browser-workspace.ts';
import { temporaryHome } from '../../home/temporary-home.fixture.ts';
import { registerAppWindow } from '../../windows/app-windows.ts';
import { createTabAuthority } from '../tabs/tab-authority.ts';
import { startBrowserWorkspace } from '../workspace/start-browser-workspace.ts';
import { isBrowserGuest } from './browser-addresses.ts';

const PAGES: Readonly<Record<string, string>> = {
  '/': '<title>start</title><p>one two one</p>',
  '/next': '<title>next</title>',
  '/file': 'content',
  '/popup': '<title>sign in</title>',
};

async function openBrowser(t: TestContext) {
  temporaryHome(t);
  const server = createServer(({ url = '' }, response) => {
    if (url === '/file') response.setHeader('content-disposition', 'attachment; filename="notes.txt"');
    response.setHeader('content-type', 'text/html').end(PAGES[url]);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  t.after(() => {
    server.close();
    server.closeAllConnections();
  });
  const site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  const { shell, page } = await testShell(t, {}, { browserArguments: ['--use-fake-device-for-media-stream'] });
  await shell.start({ headless: true });
  const operations: BrowserTabOpRequest[] = [];
  const tabs = createTabAuthority({
    link: {
      sendTabOp: (windowId, operation) => {
        operations.push(operation);
        setImmediate(() => tabs.refuseTabOp(windowId, operation.requestId));
        return true;
      },
      sendControl: () => {},
      sendBindings: () => {},
    },
  });
  const { browserWorkspace: workspace, browserGuests } = startBrowserWorkspace({
    tabs,
    desktop: { getAuthPartition: (name) => shell.partition(name), copyImage: async () => {} },
  });
  t.after(() => browserGuests[Symbol.dispose]());
  const window = await shell.openWindow({ ...page, prepare: (early) => registerAppWindow(early) });
  window.on('will-attach-guest', (guest) => !isBrowserGuest(guest) && guest.preventDefault());

  const openTab = async (tabId: string, address: string): Promise<PageContents> => {
    const attached = new Promise<PageContents>((resolve) => {
      const stop = window.on('did-attach-guest', ({ contents }) => {
        stop();
        resolve(contents);
      });
    });
    const loaded = inPage(
      window,
      `new Promise((ok, no) => {
        const guest = Object.assign(document.createElement('qor-guest'), { src: '${address}', partition: 'persist:browser' });
        guest.style.cssText = 'width: 400px; height: 300px';
        guest.addEventListener('loading-changed', () => !guest.state.loading && guest.state.url === '${address}' && ok(0));
        guest.addEventListener('refused', () => no(new Error('refused')));
        document.body.append(guest);
      })`,
    );
    await Promise.race([attached, loaded]);
    const contents = await attached;
    assert.deepEqual(tabs.bindTab(window.id, { tabId, webContentsId: contents.id }), { ok: true });
    await loaded;
    return contents;
  };
  const target = (tabId: string) => ({
    tabId,
    documentGeneration: tabs.liveRendererTab(window.id, tabId)?.documentId ?? 0,
  });
  const stateWith = async (holds: (state: BrowserWorkspaceState) => boolean): Promise<BrowserWorkspaceState> => {
    const changed = Promise.withResolvers<BrowserWorkspaceState>();
    const stop = workspace.onChanged(({ state }) => holds(state) && changed.resolve(state));
    const now = await workspace.getState(window.id);
    if (holds(now)) changed.resolve(now);
    return changed.promise.finally(stop);
  };
  return { site, window, tabs, workspace, operations, openTab, target, stateWith };
}

async function inGuest(contents: PageContents, expression: string, userGesture = false): Promise<any> {
  const session = await contents.debug();
  const params = { expression, awaitPromise: true, returnByValue: true, userGesture };
  const { result, exceptionDetails } = await session.send('Runtime.evaluate', params);
  await session.detach();
  assert.equal(exceptionDetails, undefined, JSON.stringify(exceptionDetails));
  return result.value;
}

// The user's keys. The layer lets nobody send them to a window, so the test goes around it.
async function press(window: AppWindow, ...keys: string[]): Promise<void> {
  const { session } = window.contents as Contents;
  for (const key of keys) {
    const code = { key, code: key, windowsVirtualKeyCode: { Enter: 13, Tab: 9 }[key] };
    const text = key === 'Enter' ? '\r' : undefined;
    await session.send('Input.dispatchKeyEvent', { type: 'keyDown', ...code, text });
    await session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...code });
  }
}

test('a tab of the user is remembered, searched and pictured, and keeps to the web', async (t) => {
  const { site, window, workspace, openTab, target, stateWith } = await openBrowser(t);
  await assert.rejects(openTab('files', 'file:///etc/passwd'));
  const guest = await openTab('a', `${site}/`);
  const state = await stateWith(({ history, tabs }) => history[0]?.title === 'start' && tabs[0]?.title === 'start');
  assert.deepEqual([state.history[0]?.url, state.tabs[0]?.url, state.tabs[0]?.tabId], [`${site}/`, `${site}/`, 'a']);

  const search = { ...target('a'), text: 'one', forward: true, findNext: false };
  const found = () => inGuest(guest, 'getSelection().anchorOffset');
  await workspace.find(window.id, search);
  assert.equal(await found(), 0);
  await workspace.find(window.id, { ...search, findNext: true });
  assert.equal(await found(), 8);
  assert.match((await workspace.capture(window.id, { ...target('a'), fullPage: true })).dataUrl, /^data:image\/png/);
  await assert.rejects(workspace.capture(window.id, { ...target('a'), clip: { x: 0, y: 0, width: 5000, height: 1 } }), {
    code: 'bad-request',
  });

  await workspace.zoom(window.id, { ...target('a'), factor: 1.5 });

  const before = target('a');
  await inGuest(guest, `location.href = 'http://user:secret@127.0.0.1/'; 0`);
  await inGuest(guest, `location.href = '/next'; 0`);
  await stateWith(({ history }) => history[0]?.url === `${site}/next` && history[0].title === 'next');
  if (!guest.canGoBack())
    await new Promise((resolve) => guest.on('history-changed', () => guest.canGoBack() && resolve(0)));
  assert.equal(guest.zoom(), 1.5);
  await assert.rejects(workspace.preview(window.id, before), { code: 'stale-document' });
});

test('what a page opens is a tab, or a small page with its opener; what it downloads is listed', async (t) => {
  const { site, window, tabs, openTab, operations, stateWith } = await openBrowser(t);
  const guest = await openTab('a', `${site}/`);
  const popup = new Promise<PageContents>((resolve) => {
    guest.on('did-open-popup', ({ view }) => resolve(view.contents));
  });
  const click = async () => {
    const heard = new Promise((resolve) => guest.on('input-event', ({ type }) => type === 'pointerup' && resolve(0)));
    const { session } = guest as Contents;
    for (const type of ['mousePressed', 'mouseReleased'] as const)
      await session.send('Input.dispatchMouseEvent', { type, x: 5, y: 5, button: 'left', clickCount: 1 });
    await heard;
  };
  await inGuest(guest, `window.open('/unasked'); window.open('/unasked', 'more', 'width=300'); 0`);
  await click();
  await inGuest(guest, `window.open('/popup', 'login', 'width=300,height=300'); window.open('/unasked'); 0`, true);
  const contents = await popup;
  assert.equal(await inGuest(contents, 'typeof opener'), 'object');
  const listed = tabs.controlState(window.id).tabs.find(({ kind }) => kind === 'popup');
  const tabId = listed?.tabId ?? '';
  assert.equal(tabs.liveTabInWindow(tabId, window.id)?.guest, contents);
  assert.deepEqual(await tabs.requestTabOp(window.id, { op: 'select', tabId }), { ok: true, tabId });
  assert.equal(await inGuest(contents, 'document.hasFocus()'), true);
  const closed = new Promise((resolve) => contents.on('destroyed', () => resolve(undefined)));
  await inGuest(contents, 'window.close(); 0');
  await closed;

  await click();
  await inGuest(guest, `window.open('/next'); 0`, true);
  assert.deepEqual(
    operations.map((operation) => operation.op),
    ['new'],
  );

  await inGuest(guest, `location.href = '/file'; 0`);
  const { downloads } = await stateWith((state) => state.downloads[0]?.state === 'completed');
  assert.deepEqual([downloads[0]?.name, downloads[0]?.receivedBytes], ['notes.txt', 7]);
});

test('a site gets what the user allows to the document that asks', async (t) => {
  const { site, window, workspace, openTab, target } = await openBrowser(t);
  const guest = await openTab('a', `${site}/`);
  const ask = () => inGuest(guest, 'Notification.requestPermission()');
  const rule = { ...target('a'), origin: site, permission: 'notifications' } as const;
  await workspace.setSitePermission(window.id, { ...rule, decision: 'block' });
  assert.equal(await ask(), 'denied');
  await workspace.setSitePermission(window.id, { ...rule, decision: 'ask' });
  const asked = ask();
  await overlayShown(window);
  await press(window, 'Tab', 'Enter'); // allows it once
  assert.equal(await asked, 'granted');
  assert.equal(await inGuest(guest, 'Notification.permission'), 'granted');
  await workspace.setSitePermission(window.id, { ...rule, decision: 'block' });
  const silenced = `new Promise((ok) => (function look() {
    if (Notification.permission === 'granted') setTimeout(look, 20);
    else ok(0);
  })())`;
  await inGuest(guest, silenced);

  const camera = `navigator.mediaDevices.getUserMedia({ video: true }).then((stream) => stream.getTracks().length, String)`;
  const seen = inGuest(guest, camera);
  await overlayShown(window);
  await press(window, 'Tab', 'Enter');
  assert.equal(await seen, 1);
  assert.equal(await inGuest(guest, camera), 1); // the same document is not asked about twice
  const begunAnew = new Promise((resolve) => guest.on('did-finish-load', () => resolve(0)));
  await workspace.setSitePermission(window.id, { ...rule, permission: 'camera', decision: 'block' });
  await begunAnew; // which ends what it was recording
  assert.match(await inGuest(guest, camera), /^NotAllowedError/);
});
