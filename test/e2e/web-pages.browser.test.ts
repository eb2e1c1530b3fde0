/*
 * Opens pages of a small local site in the side panel, moves them to the main area, goes back one
 * page and reloads the window. The site notes each path it serves, and this list shows whether a
 * step loaded anything. Each page's title contains its path, so the test can tell from the guest
 * element which page is showing.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import { startQor } from './application.ts';

test('a web page that the user opens beside a chat moves to the main area without loading again, and comes back with the window', async (t) => {
  const visits: string[] = [];
  const site = createServer(({ url = '' }, response) => {
    // The browser asks for the icon by itself, which would spoil the count of visits. Closing each
    // connection keeps idle ones from holding up the end of the server.
    if (url !== '/favicon.ico') visits.push(url);
    response.setHeader('content-type', 'text/html').setHeader('connection', 'close').end(`<title>At ${url}</title>`);
  }).listen(0, '127.0.0.1');
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await once(site, 'listening');
  t.after(() => site.close());
  const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}`;

  const qor = await startQor(t);
  await qor.click('[aria-label="Side panel"]');
  const panel = `document.querySelector('[data-testid=chat-side-panel]')`;
  await qor.waitFor(`${panel}?.offsetWidth > 400 && ${panel}.getAnimations().length === 0`);
  await qor.click('[data-testid="chat-side-panel-launcher-browser"]');
  const visit = async (page: string) => {
    await qor.click('[data-testid=web-panel-address]');
    await qor.press('Control+A');
    await qor.type(`${address}${page}`);
    await qor.press('Enter');
    await qor.waitFor(`document.querySelector('qor-guest')?.state.title === 'At ${page}'`);
  };
  await visit('/one');
  await visit('/two');

  // The page is drawn exactly where its tab is shown.
  const isInPlace = (place: string) =>
    qor.waitFor(`(() => {
      const [slot, frame] = ['slot', 'frame'].map((part) => document.querySelector('[data-testid=web-surface-' + part + ']'));
      const boxes = [slot, frame].map((element) => JSON.stringify(element?.getBoundingClientRect()));
      return slot?.closest('${place}') && boxes[0] === boxes[1];
    })()`);
  await isInPlace('[data-testid=chat-side-panel]');
  await qor.click('[data-testid=chat-side-panel-move-to-main]');
  await isInPlace('main :not([data-testid=chat-side-panel])');
  await qor.click('[data-testid=web-panel-back]');
  await qor.waitFor(`document.querySelector('qor-guest').state.title === 'At /one'`);
  // Moving the page must not ask for /two again. Only the first two visits are compared, so it
  // does not matter whether going back loads /one anew.
  assert.deepEqual(visits.slice(0, 2), ['/one', '/two']);

  const before = visits.length;
  await qor.evaluate(`(async () => {
    while (!JSON.stringify((await qorApi.getSettings()).system.mainLayout ?? '').includes('/one'));
    isOld = true;
  })()`);
  await qor.command('Page.reload');
  await qor.waitFor(`!globalThis.isOld && document.querySelector('qor-guest')?.state.title === 'At /one'`);
  // The returning window loads its page exactly once and does not pass through /two.
  assert.deepEqual(visits.slice(before), ['/one']);
});
