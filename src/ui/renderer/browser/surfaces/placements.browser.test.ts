/*
 * Checks where pages end up in a real Chromium, because layout, clipping, zoom and hit testing
 * need a browser. One browser serves all tests, and each test opens its own page with a small body
 * and the fixture script. The scripts passed to evaluate run inside that page and use the globals
 * which the fixture sets. Their results come back as plain data and are compared here.
 */
import assert from 'node:assert/strict';
import path from 'node:path';
import { after, before, test } from 'node:test';
import { type Browser, chromium } from 'playwright-core';
import { findBrowser } from '../../../../desktop/find-browser.ts';
import { pageScript } from '../../../../desktop/page-scripts.ts';

let browser: Browser;
before(async () => {
  browser = await chromium.launch({ executablePath: findBrowser(), args: ['--no-sandbox'] });
});
// When the launch fails, browser is still unset, and the optional call keeps this hook from adding
// a second error.
after(() => browser?.close());

/**
 * Elements with an id are globals of the page, which is why the scripts can say slot or pane
 * without looking them up. The caller closes the page.
 */
async function openPage(body: string) {
  const page = await browser.newPage({ viewport: { width: 800, height: 600 } });
  await page.setContent(`<!doctype html><body style="margin: 0">${body}`);
  await page.addScriptTag({ content: await pageScript(path.join(import.meta.dirname, 'placements.fixture.ts')) });
  return page;
}

/**
 * Whatever is in more comes last, so a second position given there wins over absolute.
 */
const place = (x: number, y: number, width: number, height: number, more = '') =>
  `position: absolute; left: ${x}px; top: ${y}px; width: ${width}px; height: ${height}px; ${more}`;

test('a page lies over the part of its slot that can be seen, and has its corners', async () => {
  const page = await openPage(`
    <div id="pane" style="${place(100, 50, 300, 200, 'overflow: auto; border-radius: 12px')}">
      <div id="slot" style="${place(0, 0, 300, 400)}"></div>
      <div style="height: 500px"></div>
    </div>
    <div id="card" style="${place(150, 60, 50, 50, 'z-index: 20')}"></div>
    <div id="menu" style="${place(150, 120, 50, 50, 'z-index: 50')}"></div>`);
  // Applies the change, then makes one pass. The placement is kept in shown between calls, so
  // moved counts only what differs from the call before. The points in under lie in the card, in
  // the menu and in neither; each is true when the frame can be hit there, which a hole in its
  // clip path or switched-off pointer events prevent.
  const look = async (change = '') =>
    page.evaluate(`{
      ${change};
      globalThis.shown ??= show(slot);
      const count = placements.syncSurfaceGeometry();
      const { frame, guest } = shown;
      ({ frame: boxOf(frame), guest: boxOf(guest), radius: frame.style.borderRadius, moved: count.moved,
         under: [[160, 70], [160, 130], [300, 100]].map(([x, y]) => document.elementsFromPoint(x, y).includes(frame)) })
    }`);

  const whole = {
    frame: '100 50 300 200',
    guest: '100 50 300 400',
    radius: '12px',
    moved: 1,
    under: [true, true, true],
  };
  assert.deepEqual(await look(), whole);
  // The same geometry gives the same key, so a second pass writes nothing.
  assert.equal(((await look()) as typeof whole).moved, 0);
  // Scrolled by 300, the slot runs from 50 - 300 = -250 to 150, and the pane shows 50 to 150 of
  // it, a height of 100. The lower edge is now the end of the slot and not of the pane, so the
  // lower corners turn square.
  assert.deepEqual(await look('pane.scrollTop = 300'), {
    ...whole,
    frame: '100 50 300 100',
    guest: '100 -250 300 400',
    radius: '12px 12px 0px 0px',
  });
  // The card has z-index 20, below the pages' level of 25, and gets a hole. The menu at 50 is
  // drawn above the pages anyway and gets none.
  const above = 'pane.scrollTop = 0; for (const floating of [card, menu]) guard.registerOverlayRegion(floating)';
  assert.deepEqual(await look(above), { ...whole, under: [false, true, true] });
  assert.deepEqual(await look('endDrag = guard.beginPointerGesture()'), { ...whole, under: [false, false, false] });
  // At 1.25 the left edge goes from 100 to 125, and the top from 50 to 62.5, rounded to 63. The
  // card now starts at 187.5, so the first point no longer falls into its hole.
  const zoomed = await look('endDrag(); document.documentElement.style.zoom = 1.25');
  assert.deepEqual(zoomed, { ...whole, frame: '125 63 375 250', guest: '125 63 375 500', under: [true, true, true] });
  await page.close();
});

test('a hidden page stays where it is until the host knows, and goes on working only when somebody wants it', async () => {
  const page = await openPage(`<div id="slot" style="${place(10, 20, 300, 200)}"></div>`);
  // The awaits let the answer to reportParking arrive, so that the next pass already sees it in
  // parked.
  const states = await page.evaluate(`(async () => {
    const { frame, reports } = show(slot);
    const look = async () => {
      placements.syncSurfaceGeometry();
      await 0; await 0;
      return [frame.style.visibility, frame.style.filter, frame.inert, boxOf(frame)].join();
    };
    const seen = [await look()];
    slot.hidden = true;
    seen.push(await look(), await look());
    registry.setAwake('a', true);
    seen.push(await look());
    slot.hidden = false;
    seen.push(await look());
    return { seen, reports };
  })()`);
  const shown = 'visible,,false,10 20 300 200';
  // The first pass after hiding only reports true and leaves the page alone; the second finds this
  // accepted and hides it. Once awake, the page is drawn with opacity 0 at the origin in its last
  // size, 300 by 200. Showing the slot again reports false.
  assert.deepEqual(states, {
    seen: [shown, shown, 'hidden,,false,10 20 300 200', 'visible,opacity(0),true,0 0 300 200', shown],
    reports: [false, true, false],
  });
  await page.close();
});

test('the host is asked to lay its page once for each place, and again when it failed', async () => {
  const page = await openPage(`<div id="slot" style="${place(10, 20, 300, 200)}"></div>`);
  // The timeout lets a failed request clear requestedKey before the next pass compares it.
  const asked = await page.evaluate(`(async () => {
    const requests = present(slot);
    for (const hidden of [false, false, true, true, true]) {
      slot.hidden = hidden;
      placements.syncSurfaceGeometry();
      await new Promise((resolve) => setTimeout(resolve));
    }
    return requests.map(({ sequence, bounds }) => [sequence, bounds]);
  })()`);
  // Pass two repeats the place and asks nothing. Pass three parks the page as request 2, which
  // fails, so pass four asks again as request 3. That succeeds, and pass five is silent.
  assert.deepEqual(asked, [
    [1, { x: 10, y: 20, width: 300, height: 200 }],
    [2, null],
    [3, null],
  ]);
  await page.close();
});

test('a page follows its slot by itself, and takes the pointer again after a drag whose end was lost', async () => {
  const page = await openPage(`<div id="slot" style="${place(10, 20, 300, 200)}"></div>`);
  await page.evaluate('shown = show(slot); follow(); guard.beginPointerGesture(); 0');
  await page.waitForFunction(`shown.frame.style.pointerEvents === 'none'`);
  // No button is down during this move, which is how the watcher learns that the drag is over.
  await page.mouse.move(400, 400);
  await page.waitForFunction(`shown.frame.style.pointerEvents === 'auto'`);
  await page.evaluate(`slot.style.width = '100px'`);
  await page.waitForFunction(`boxOf(shown.frame) === '10 20 100 200'`);
  await page.close();
});

test('an element is seen unless something hides it or cuts it off', async () => {
  const page = await openPage(`
    <div style="${place(0, 0, 100, 100, 'overflow: hidden')}">
      <p id="inside" style="${place(50, 50, 100, 100)}"></p>
      <p id="outside" style="${place(150, 0, 50, 50)}"></p>
      <p id="fixed" style="${place(150, 0, 50, 50, 'position: fixed')}"></p>
      <div style="transform: translateX(0)"><p id="held" style="${place(150, 0, 50, 50, 'position: fixed')}"></p></div>
    </div>
    <div style="opacity: 0"><p id="clear">x</p></div>
    <div hidden><p id="gone">x</p></div>
    <p id="below" style="${place(0, 700, 50, 50)}"></p>`);
  const names = ['inside', 'outside', 'fixed', 'held', 'clear', 'gone', 'below'];
  const seen = await page.evaluate(
    `${JSON.stringify(names)}.filter((id) => isElementVisible(document.getElementById(id)))`,
  );
  // Half of inside sticks out of its box, yet a part remains. The box does not clip fixed, but the
  // transform makes its wrapper the containing block of held, which is therefore cut off. Below
  // starts at 700 in a window 600 high.
  assert.deepEqual(seen, ['inside', 'fixed']);
  await page.close();
});
