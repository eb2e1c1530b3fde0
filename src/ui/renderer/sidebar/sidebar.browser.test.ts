/*
 * Drives the built sidebar page in a real Chromium, to check what needs true layout and timing:
 * which rows are in the DOM, where the focus goes and how long a change of project takes. One
 * browser and one page opener are made before the tests and shared; each test opens and closes a
 * page of its own.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { type Browser, chromium, type Page } from 'playwright-core';
import { buildTestPage } from '../../../../test/pages/built-page.ts';
import { switchProjects } from '../../../../test/pages/switch-projects.ts';
import { findBrowser } from '../../../desktop/find-browser.ts';

let browser: Browser;
let openPage: Awaited<ReturnType<typeof buildTestPage>>;

before(async () => {
  openPage = await buildTestPage('sidebar');
  browser = await chromium.launch({ executablePath: findBrowser(), args: ['--no-sandbox'] });
});
// The optional call covers a failed `before`, where `browser` was never assigned.
after(() => browser?.close());

const rowOf = (page: Page, index: number) => page.getByTestId(`sidebar-session-s${index}`);

test('a thousand conversations are reached by key and by wheel, though few of them are drawn', async () => {
  const page = await openPage(browser, { width: 1200, height: 800 });
  await rowOf(page, 0).focus();
  await page.keyboard.press('End');
  assert.equal(await rowOf(page, 1998).evaluate((row) => row === document.activeElement), true);
  // Neighbouring rows are two numbers apart here: End lands on s1998, one step up on s1996.
  await page.keyboard.press('ArrowUp');
  assert.equal(await rowOf(page, 1996).evaluate((row) => row === document.activeElement), true);
  const tree = page.getByTestId('sidebar-tree');
  await tree.evaluate((element) => (element.scrollTop = element.scrollHeight / 2));
  // Rows are drawn some time after the scroll, so this polls until a conversation lies under the
  // middle of the tree.
  await page.waitForFunction(() => {
    const { x, y, width, height } = document.querySelector('[data-testid=sidebar-tree]')!.getBoundingClientRect();
    return document.elementFromPoint(x + width / 2, y + height / 2)?.closest('[data-testid^=sidebar-session-]');
  });
  assert.ok((await page.getByRole('treeitem').count()) < 100);
  // Row 1996 is far out of sight by now, but taking it from the DOM would lose the focus.
  assert.equal(await rowOf(page, 1996).evaluate((row) => row === document.activeElement), true, 'the focus stays');
  await page.close();
});

// The budget is 8 ms, and `npm run bench -- sidebar` measures it on a quiet machine. Here only what draws every row, or
// draws twice, fails: it costs many times that on any machine.
test('another project is shown without drawing all that it holds', async () => {
  const page = await openPage(browser, { width: 1200, height: 800 });
  const median = await switchProjects(page);
  assert.ok(median < 40, `it took ${median.toFixed(1)} ms`);
  await page.close();
});
