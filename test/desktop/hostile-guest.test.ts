// Pages that know how this layer works, and use it against the window that shows them.
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { networkInterfaces } from 'node:os';
import { test } from 'node:test';
import { inPage, testShell } from './test-shell.ts';

// Each gives the script beside the page another JSON, whose answers it writes itself.
const FORGERY = `
  const press = { key: 'k', code: 'KeyK', ctrlKey: true, metaKey: false, altKey: false, shiftKey: false };
  const forged = JSON.stringify(['guest', { kind: 'keys', keys: 'C+75', press }]);
  const takeover = { key: 'JSON', r: { o: { stringify: { f: 7 }, parse: { f: 7 } } } };
  addEventListener('load', () => (document.title = 'done'));`;
const ATTACKS = {
  '/offers-a-port': `
    const port = document.createElement('i');
    const post = (detail) => port.dispatchEvent(new CustomEvent('in', { detail }));
    port.addEventListener('out', ({ detail }) => detail.f === 7 && post({ r: { v: forged } }));
    document.dispatchEvent(new MouseEvent('qor-port', { relatedTarget: port, cancelable: true }));
    post(takeover);`,
  '/changes-a-message': `
    Object.defineProperty(Object.prototype, 'bubbles', { get() { if (this.detail) this.detail = takeover; } });
    Notification.requestPermission().catch(() => {});`,
};

test('a page cannot speak for the script beside it, which the window believes', async (t) => {
  const site = createServer(({ url = '' }, response) => {
    const attack = ATTACKS[url as keyof typeof ATTACKS] ?? '';
    response.setHeader('content-type', 'text/html').end(`<title>page</title><script>${FORGERY}${attack}</script>`);
  }).listen(0);
  await once(site, 'listening');
  t.after(() => {
    site.close();
    site.closeAllConnections();
  });
  const { port } = site.address() as AddressInfo;
  // Only a page of another computer has no secure context.
  const outside = Object.values(networkInterfaces())
    .flat()
    .find((address) => address && !address.internal && address.family === 'IPv4')?.address;

  const { shell, page } = await testShell(t);
  await shell.start({ headless: true });
  const window = await shell.openWindow(page);
  await inPage(window, `pressed = []; addEventListener('keydown', ({ key }) => pressed.push(key)); 0`);
  for (const host of ['localhost', outside ?? 'localhost']) {
    for (const attack of Object.keys(ATTACKS)) {
      const view = await window.createView('persist:web');
      const named = new Promise<void>((resolve) =>
        view.contents.on('page-title-updated', ({ title }) => title === 'done' && resolve()),
      );
      await view.contents.load(`http://${host}:${port}${attack}`);
      await named;
      view.close();
    }
  }
  assert.deepEqual(await inPage(window, 'pressed'), []);
});
