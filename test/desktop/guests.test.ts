import assert from 'node:assert/strict';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test, type TestContext } from 'node:test';
import type { Contents } from '../../src/desktop/contents.ts';
import type { ContentsEvents, PageContents, Sender } from '../../src/desktop/types.ts';
import { inPage, testShell } from './test-shell.ts';

async function site(t: TestContext, answer: (request: IncomingMessage) => string) {
  const server = createServer((request, response) => {
    response.setHeader('content-type', 'text/html').end(answer(request));
  }).listen(0, '127.0.0.1');
  await new Promise((resolve) => server.once('listening', resolve));
  t.after(() => {
    server.close();
    server.closeAllConnections();
  });
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

const next = <E extends keyof ContentsEvents>(contents: PageContents, event: E) =>
  new Promise<ContentsEvents[E]>((resolve) => contents.on(event, resolve));

const inGuest = async (contents: PageContents, expression: string, userGesture = false) => {
  const session = await contents.debug();
  const params = { expression, awaitPromise: true, returnByValue: true, userGesture };
  const { result, exceptionDetails } = await session.send('Runtime.evaluate', params);
  await session.detach();
  assert.equal(exceptionDetails, undefined);
  return result.value;
};

const showGuest = (src: string, partition: string) => `
  guest = Object.assign(document.createElement('qor-guest'), { src: '${src}', partition: '${partition}' });
  guest.style.cssText = 'width: 400px; height: 300px';
  ready = new Promise((ok, no) => { guest.addEventListener('dom-ready', ok); guest.addEventListener('refused', () => no(new Error('refused'))); });
  document.body.append(guest);
  ready.then(() => 0)`;

test('a page shows a web page as a guest, drives it and hears from it', async (t) => {
  const url = await site(
    t,
    ({ url }) => `<title>site ${url}</title><input id="field" style="position:fixed;left:0;top:0">`,
  );
  const { shell, page } = await testShell(t);
  await shell.start({ headless: true });
  const partition = shell.partition('persist:web');
  partition.addFrameScript(`guestLink.on('ask', (n) => guestLink.send('answer', n + 1))`);
  const window = await shell.openWindow(page);
  window.on('will-attach-guest', (guest) => guest.partition === 'forbidden' && guest.preventDefault());
  const attached = new Promise<PageContents>((resolve) =>
    window.on('did-attach-guest', ({ contents }) => resolve(contents)),
  );
  await inPage(window, showGuest(`${url}/one`, 'persist:web'));
  const contents = await attached;
  assert.equal(contents.kind, 'guest');
  assert.deepEqual(await inPage(window, '[guest.state.contentsId, guest.state.url]'), [contents.id, `${url}/one`]);
  await assert.rejects(inPage(window, showGuest(url, 'forbidden')), /refused/);

  const { x, y } = (await window.guestOrigin(contents)) ?? {};
  assert.deepEqual(
    [x, y],
    await inPage(window, `(({ x, y }) => [x, y])(document.querySelector('qor-guest').getBoundingClientRect())`),
  );

  // Its own bridge speaks with the element, and with nobody else.
  const heard = `new Promise((ok) => guest.addEventListener('message', ({ detail }) => ok(detail)))`;
  await inPage(window, `guest = document.querySelector('qor-guest'); answer = ${heard}; guest.send('ask', 1); 0`);
  assert.deepEqual(await inPage(window, 'answer'), { channel: 'answer', args: [2] });

  await contents.load(`${url}/two`);
  assert.equal(contents.url(), `${url}/two`);
  if (contents.title() !== 'site /two') await next(contents, 'page-title-updated');
  assert.equal(contents.title(), 'site /two');
  const navigated = next(contents, 'did-navigate');
  await inPage(window, 'guest.back()');
  assert.equal((await navigated).url, `${url}/one`);

  // Input that comes by command is told from the user's.
  await inGuest(contents, 'new Promise((ok) => requestAnimationFrame(() => requestAnimationFrame(() => ok(0))))');
  const debug = await contents.debug();
  const pressed = next(contents, 'input-event');
  for (const type of ['mousePressed', 'mouseReleased'])
    await debug.send('Input.dispatchMouseEvent', { type, x: 20, y: 10, button: 'left', clickCount: 1 });
  assert.deepEqual(
    { ...(await pressed), button: 0 },
    { type: 'pointerdown', x: 20, y: 10, button: 0, key: undefined, fromAgent: true },
  );
  const typed = next(contents, 'input-event');
  await debug.send('Input.dispatchKeyEvent', { type: 'keyDown', key: 'a', text: 'a' });
  assert.equal((await typed).fromAgent, true);

  // The application's keys work in a guest too, but only the user's, and only those that its page has no use for.
  shell.setAccelerators(['Alt+N', 'Alt+M']);
  const accelerators: string[] = [];
  const accelerator = new Promise((resolve) => window.on('accelerator', (keys) => resolve(accelerators.push(keys))));
  await inGuest(contents, `onkeydown = ({ key }) => key !== 'm'; 0`);
  const press = (key: string) =>
    ({ type: 'rawKeyDown', key, modifiers: 1, windowsVirtualKeyCode: key.toUpperCase().charCodeAt(0) }) as const;
  await debug.send('Input.dispatchKeyEvent', press('n'));
  const { session } = contents as Contents;
  await inPage(
    window,
    `globalThis.left = new Promise((take) => (onkeydown = ({ key, altKey }) => take([key, altKey]))); 0`,
  );
  for (const key of ['m', 'k', 'n']) await session.send('Input.dispatchKeyEvent', press(key));
  await accelerator;
  assert.deepEqual(accelerators, ['Alt+N']);
  assert.deepEqual(await inPage(window, 'left'), ['k', true], 'our page has keys of its own');
  const forwarded = next(contents, 'input-event');
  contents.sendInput({ type: 'mouseDown', x: 5, y: 5, button: 'left', clickCount: 1 });
  assert.equal((await forwarded).fromAgent, false);

  const gone = next(contents, 'destroyed');
  await inPage(window, 'guest.remove()');
  await gone;
});

test('a guest gets only what somebody granted: requests, permissions, new pages, our own channels', async (t) => {
  const requests: string[] = [];
  const url = await site(t, (request) => {
    requests.push(request.url ?? '');
    return '<title>site</title>';
  });
  const { shell, page } = await testShell(t);
  const syncSenders: Sender[] = [];
  shell.messages.handleSync('secret', (sender) => {
    syncSenders.push(sender);
    return 'secret';
  });
  await shell.start({ headless: true });
  const partition = shell.partition('filtered');
  partition.filter((request) => !request.url.includes('forbidden'));
  const window = await shell.openWindow(page);
  const view = await window.createView('filtered');
  const { contents } = view;
  await contents.load(`${url}/allowed`);
  view.place({ x: 0, y: 0, width: 300, height: 200 });

  assert.equal(await inGuest(contents, `fetch('/forbidden').then(() => 'sent', () => 'blocked')`), 'blocked');
  await assert.rejects(contents.load(`${url}/forbidden-page`), { code: 'load-failed' });
  await contents.load(`${url}/allowed`);
  const worker = `new Promise((ok) => new Worker(URL.createObjectURL(new Blob(["fetch('${url}/forbidden-worker').then(() => postMessage('sent'), () => postMessage('blocked'))"]))).onmessage = (e) => ok(e.data))`;
  assert.equal(await inGuest(contents, worker), 'blocked');
  assert.deepEqual(
    requests.filter((path) => path.includes('forbidden')),
    [],
  );

  assert.equal(
    await inGuest(contents, `fetch('https://sync.qor.internal/secret').then(() => 'read', () => 'blocked')`),
    'blocked',
  );
  assert.deepEqual(syncSenders, []); // nobody is bothered with it

  const locate = `new Promise((ok) => navigator.geolocation.getCurrentPosition(() => ok(0), ({ code }) => ok(code), { timeout: 1000 }))`;
  assert.equal(await inGuest(contents, locate), 1); // refused
  const asked: string[] = [];
  partition.onPermission(async ({ permission }) => asked.push(permission) > 0);
  assert.notEqual(await inGuest(contents, locate), 1);
  assert.equal(
    await inGuest(contents, `Notification.requestPermission().then(() => Notification.permission)`),
    'granted',
  );
  assert.deepEqual(asked, ['geolocation', 'notifications']);
});

test('a page that a guest opens is refused or adopted, and keeps its opener', async (t) => {
  const requests: string[] = [];
  const url = await site(t, (request) => {
    requests.push(request.url ?? '');
    return '<title>site</title>';
  });
  const { shell, page } = await testShell(t);
  await shell.start({ headless: true });
  const { contents } = await (await shell.openWindow(page)).createView('persist:web');
  await contents.load(url);
  const asked: string[] = [];
  const popup = next(contents, 'did-open-popup');
  contents.setWindowOpenHandler((request) => {
    asked.push(request.url);
    return request.url.endsWith('wanted') ? 'adopt' : 'deny';
  });
  await inGuest(contents, `window.open('/refused'); window.open('/wanted'); 0`, true);
  const { view } = await popup;
  assert.deepEqual([view.contents.kind, asked], ['popup', [`${url}/refused`, `${url}/wanted`]]);
  assert.equal(await inGuest(view.contents, 'typeof opener'), 'object');
  if (view.contents.url() !== `${url}/wanted`) await next(view.contents, 'did-navigate');
  // The site does not hear of a page that was refused: it may be opened in another way, and once is enough.
  assert.deepEqual(
    requests.filter((path) => path.length > 1 && path !== '/favicon.ico'),
    ['/wanted'],
  );
});

test('what a partition stores outlives the browser until it is cleared, also with no window open', async (t) => {
  const url = await site(t, () => '<title>site</title>');
  const { shell, page } = await testShell(t);
  await shell.start({ headless: true });
  const partition = shell.partition('persist:store');
  const open = async () => {
    const window = await shell.openWindow(page);
    const { contents } = await window.createView('persist:store');
    await contents.load(url);
    return { window, contents };
  };
  const first = await open();
  await inGuest(first.contents, `localStorage.kept = 'yes'; 0`);
  await partition.setCookie({ url, name: 'login', value: 'x', expires: Date.now() / 1000 + 1000 });
  await shell.stop();
  await shell.start({ headless: true });
  const second = await open();
  assert.equal(await inGuest(second.contents, 'localStorage.kept'), 'yes');
  assert.deepEqual(
    (await partition.cookies(url)).map(({ name }) => name),
    ['login'],
  );
  const closed = new Promise<void>((resolve) => second.window.on('closed', resolve));
  second.window.close();
  await closed;
  await partition.clear();
  assert.equal(await inGuest((await open()).contents, 'String(localStorage.kept)'), 'undefined');
  assert.deepEqual(await partition.cookies(url), []);
});

test('a view can leave the pointer to the window below it, keeps its size while it is hidden, and brings its icon', async (t) => {
  const icon = 'data:image/png;base64,iVBORw0KGgo=';
  const url = await site(t, ({ url }) =>
    url === '/icon' ? 'no image' : `<link rel="icon" href="/icon"><link rel="icon" href="${icon}">`,
  );
  const { shell, page } = await testShell(t);
  await shell.start({ headless: true });
  const window = await shell.openWindow(page);
  const view = await window.createView('persist:web', { isPointerTransparent: true });
  const { contents } = view;
  const shown = next(contents, 'page-favicon-updated');
  await contents.load(url);
  assert.deepEqual(await shown, { favicons: [icon] });

  view.place({ x: 10, y: 20, width: 300, height: 200 });
  const sizeOfPage = '[innerWidth, innerHeight]';
  const settled = `new Promise((ok) => { const look = () => innerWidth === 300 ? ok(${sizeOfPage}) : setTimeout(look, 20); look(); })`;
  assert.deepEqual(await inGuest(contents, settled), [300, 200]);
  assert.equal(await inPage(window, 'document.elementFromPoint(50, 50).localName'), 'html');
  const focused = next(contents, 'focus');
  contents.focus();
  await focused;
  view.place(null);
  await inPage(window, 'new Promise((ok) => requestAnimationFrame(() => requestAnimationFrame(() => ok(0))))');
  assert.deepEqual(await inGuest(contents, sizeOfPage), [300, 200]);
});
