/*
 * Tests in a real browser how the transcript scrolls, which needs true layout and sizes. One
 * browser and one built page serve the tests, and each test opens a page of its own and closes it.
 * The tests drive the conversation through the page's stage object, wait until the drawing has
 * settled, and then measure positions.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { type Browser, chromium, type Page } from 'playwright-core';
import { buildTestPage } from '../../../../../test/pages/built-page.ts';
import type { stage as Stage } from '../../../../../test/pages/transcript.tsx';
import { findBrowser } from '../../../../desktop/find-browser.ts';

/**
 * Declared for its type alone: the object lives in the page, so it can be used just inside
 * functions that evaluate or waitForFunction run there.
 */
declare const stage: typeof Stage;

let browser: Browser;
let openPage: Awaited<ReturnType<typeof buildTestPage>>;
before(async () => {
  openPage = await buildTestPage('transcript');
  browser = await chromium.launch({ executablePath: findBrowser(), args: ['--no-sandbox'] });
});
// The browser is still undefined when the build of the page fails before the launch.
after(() => browser?.close());

async function openConversation(): Promise<Page> {
  const page = await openPage(browser, { width: 900, height: 700 });
  await page.waitForFunction(() => 'stage' in globalThis);
  await page.evaluate(() => stage.open());
  await settled(page);
  return page;
}

/** Two frames: one in which the change is drawn, one for what follows from its size. */
const settled = (page: Page) =>
  page.evaluate(() => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))));

/**
 * Pixels left below the visible part; 0 means that the view stands at its end.
 */
const toEnd = (page: Page) =>
  page.evaluate(() => {
    const viewport = document.querySelector('.overflow-y-scroll')!;
    return Math.round(viewport.scrollHeight - viewport.scrollTop - viewport.clientHeight);
  });

const topOf = async (page: Page, text: string) => Math.round((await page.getByText(text).first().boundingBox())!.y);
const turns = (page: Page) => page.locator('[data-turn-start]');

test('a long conversation opens at its end, and earlier turns come without moving the text', async () => {
  const page = await openConversation();
  assert.equal(await toEnd(page), 0);
  const mounted = await turns(page).count();
  // The conversation has hundreds of questions, so a count under 40 shows that only a part of it
  // is mounted.
  assert.ok(mounted < 40, `${mounted} turns are mounted`);

  const first = () => turns(page).first().getAttribute('data-turn-start');
  const before = await first();
  // Scrolls up until an earlier turn becomes the first mounted one. In each round the turn at the
  // middle of the 900 by 700 page is measured: scrolling by 200 must move it down by 200, even
  // when turns are added above it.
  while ((await first()) === before) {
    const moved = await page.evaluate(async () => {
      const turn = document.elementFromPoint(450, 350)!.closest('[data-turn-start]')!;
      const { top } = turn.getBoundingClientRect();
      document.querySelector('.overflow-y-scroll')!.scrollBy(0, -200);
      // Three frames leave time for earlier turns to be mounted and the position to be corrected
      // before measuring.
      for (let frame = 0; frame < 3; frame += 1) await new Promise(requestAnimationFrame);
      return turn.getBoundingClientRect().top - top;
    });
    assert.ok(Math.abs(moved - 200) < 2, `the text moved by ${moved}`);
  }

  await page.getByLabel('To the end').click();
  await settled(page);
  assert.equal(await toEnd(page), 0);
  await page.close();
});

test('a streaming answer is followed at the end, and leaves a reader further up alone', async () => {
  const page = await openConversation();
  // Two steps, so that the answer first exists and then grows while the view stands at the end.
  await page.evaluate(() => stage.stream(5));
  await settled(page);
  await page.evaluate(() => stage.stream(40));
  await settled(page);
  assert.equal(await toEnd(page), 0);

  await page.mouse.move(400, 300);
  await page.mouse.wheel(0, -400);
  await page.getByLabel('To the end').waitFor();
  const before = await topOf(page, 'And now?').catch(() => 0);
  await page.evaluate(() => stage.stream(80));
  // The label changes once text has arrived below, so waiting for it makes sure that the growth
  // was drawn before the place is compared.
  await page.getByLabel('To the end, new text below').waitFor();
  assert.equal(await topOf(page, 'And now?').catch(() => 0), before);
  await page.close();
});

test('when a turn ends its work folds, and the answer stays where it is read', async () => {
  const page = await openConversation();
  await page.evaluate(() => stage.stream(120));
  await settled(page);
  // The running turn shows two tool rows. After it finishes there are none, and that loss of
  // height above the answer is what could move it.
  assert.equal(await page.getByTestId('tool-row-header').count(), 2);
  await page.mouse.move(400, 300);
  await page.mouse.wheel(0, -300);
  await page.getByLabel('To the end').waitFor();
  await settled(page);
  const place = async () => (await page.locator('[data-search-text]').last().boundingBox())!.y;
  const before = await place();
  await page.evaluate(() => stage.finish(120));
  await settled(page);
  assert.equal(await page.getByTestId('tool-row-header').count(), 0);
  assert.ok(Math.abs((await place()) - before) < 2);
  await page.close();
});

test('a message from far above is brought on screen, and the end is found again', async () => {
  const page = await openConversation();
  // The conversation opens at its end, so the third question is far outside the mounted turns and
  // has to be mounted first.
  assert.equal(await page.evaluate(() => stage.reveal('u3')), true);
  await settled(page);
  assert.ok(await page.getByText('Question 3:').isVisible());
  assert.ok((await turns(page).count()) < 40);
  await page.getByLabel('To the end').click();
  await page.getByText('Question 624:').waitFor();
  await settled(page);
  assert.equal(await toEnd(page), 0);
  // An unknown id is answered with false instead of an error.
  assert.equal(await page.evaluate(() => stage.reveal('nobody')), false);
  await page.close();
});
