/*
 * Captures a real tab whose page consists of coloured bands, and reads the bands back from the
 * pixels to tell which part of the page a picture holds. The page is scrolled to 300 before the
 * first picture, so that the full-page capture has a place to return to. The default capture after
 * it relies on that place, as its first band must be band 3.
 */
import assert from 'node:assert/strict';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import sharp from 'sharp';
import { testShell } from '../../../../test/desktop/test-shell.ts';
import { captureBrowserPage } from './capture-page.ts';

// Bands of 100 pixels, each with a colour of its own; the page is higher than any view of it.
const BANDS = 25;
/**
 * Band n has the red value 10 * n, from 0 to 240, so the colour alone names the band and still
 * fits a byte.
 */
const PAGE = `<!doctype html><title>bands</title><body style="margin:0">${Array.from(
  { length: BANDS },
  (_, band) => `<div style="height:100px;background:rgb(${band * 10},0,0)"></div>`,
).join('')}`;

async function bandsOf(data: string, rowsPerBand: number): Promise<number[]> {
  const image = sharp(Buffer.from(data, 'base64')).removeAlpha().raw();
  const { data: pixels, info } = await image.toBuffer({ resolveWithObject: true });
  // Samples the middle row of each band, away from the edges: at 100 rows per band these are rows
  // 50, 150, 250 and so on.
  const middles = Array.from(
    { length: Math.round(info.height / rowsPerBand) },
    (_, band) => (band + 0.5) * rowsPerBand,
  );
  // Takes the red byte of the row's first pixel: 150 / 10 is band 15. A row outside the picture
  // gives -0.1, which equals no band.
  return middles.map((row) => (pixels[Math.floor(row) * info.width * info.channels] ?? -1) / 10);
}

test('a picture holds what was asked for, also what the tab does not show, and leaves the page in its place', async (t) => {
  const server = createServer((_, response) => response.setHeader('content-type', 'text/html').end(PAGE));
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  t.after(() => {
    server.close();
    server.closeAllConnections();
  });
  const { shell, page } = await testShell(t);
  await shell.start({ headless: true });
  const view = await (await shell.openWindow(page)).createView('persist:browser');
  view.place({ x: 0, y: 0, width: 640, height: 480 });
  await view.contents.load(`http://127.0.0.1:${(server.address() as AddressInfo).port}`);
  const session = await view.contents.debug();
  const evaluate = async (expression: string) =>
    (await session.send('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true })).result.value;
  // A frame callback runs before its own frame is painted, so the second one tells that the
  // scrolled page has been through a paint.
  await evaluate(
    'scrollTo(0, 300); new Promise((painted) => requestAnimationFrame(() => requestAnimationFrame(painted)))',
  );

  const all = Array.from({ length: BANDS }, (_, band) => band);
  const whole = await captureBrowserPage(session, { fullPage: true });
  assert.deepEqual(await bandsOf(whole.data, 100), all);
  assert.deepEqual([whole.height, whole.scale, whole.truncated], [BANDS * 100, 1, false]);
  assert.equal(whole.captureMethod, 'scroll-and-stitch');
  assert.equal(await evaluate('scrollY'), 300);

  const shown = await captureBrowserPage(session);
  // A view 480 high that starts at 300 holds bands 3 to 6 whole and band 7 only in part, so just
  // the first four are compared.
  assert.deepEqual((await bandsOf(shown.data, 100)).slice(0, 4), [3, 4, 5, 6]);
  // Reaches from 1500 to 2200, outside the view and higher than it, so this clip has to be
  // scrolled to and stitched.
  const below = { x: 10, y: 1500, width: 50, height: 700 };
  const part = await captureBrowserPage(session, { clip: below });
  assert.deepEqual([part.width, await bandsOf(part.data, 100)], [50, [15, 16, 17, 18, 19, 20, 21]]);

  // No command ever settles here, so only the deadline can end the capture.
  const silent = { send: () => new Promise<never>(() => {}) };
  await assert.rejects(captureBrowserPage(silent, { timeoutMs: 10 }), { code: 'screenshot-timeout' });
});
