/*
 * Builds the pane test page with Vite, keeps the output in memory and serves it to Chromium
 * through request interception, so no server runs. The tests share one browser and one set of
 * built files, which the before hook must have made, but each opens a page of its own. They drive
 * the panes by mouse and keyboard, then compare the positions read from inline styles. The page's
 * globals released, draws and saved show effects that the DOM does not.
 */
import tailwind from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import assert from 'node:assert/strict';
import path from 'node:path';
import { after, before, test } from 'node:test';
import { type Browser, chromium, type Page } from 'playwright-core';
import { build, type Rolldown } from 'vite';
import { findBrowser } from '../../../../desktop/find-browser.ts';

const entry = path.join(import.meta.dirname, '../../../../../test/pages/panes.tsx');
let browser: Browser;
let files: Map<string, string | Uint8Array>;

before(async () => {
  // With write off, the result is the only copy of the output. The cast is needed because build
  // can also return an array or a watcher, by its type.
  const built = (await build({
    configFile: false,
    logLevel: 'error',
    plugins: [react(), tailwind()],
    build: { write: false, target: 'chrome140', chunkSizeWarningLimit: 5000, rolldownOptions: { input: entry } },
  })) as Rolldown.RolldownOutput;
  // Keyed by file name without a leading slash, the form the route handler looks up. Chunks carry
  // their text in code, assets in source.
  files = new Map(built.output.map((file) => [file.fileName, file.type === 'chunk' ? file.code : file.source]));
  browser = await chromium.launch({ executablePath: findBrowser(), args: ['--no-sandbox'] });
});
// The optional call covers a build or launch that failed before browser was set.
after(() => browser?.close());

async function openPage(width: number, height: number): Promise<Page> {
  const page = await browser.newPage({ viewport: { width, height } });
  const named = (ending: string) => [...files.keys()].filter((name) => name.endsWith(ending));
  // Every stylesheet is linked, but only the first script named after panes is started. Other
  // chunks come in through its imports, by the same route.
  const document = `<!doctype html><body><div id="root"></div>
    ${named('.css')
      .map((name) => `<link rel="stylesheet" href="/${name}">`)
      .join('')}
    <script type="module" src="/${named('.js').find((name) => name.includes('panes'))}"></script>`;
  // Must be registered before goto, since nothing else answers for this host. The empty path gets
  // the document, and a name that was not built gets an empty body.
  await page.route('http://panes.test/**', (route) => {
    const name = new URL(route.request().url()).pathname.slice(1);
    const type = name.endsWith('.js') ? 'text/javascript' : name.endsWith('.css') ? 'text/css' : 'text/html';
    return route.fulfill({ contentType: type, body: name ? Buffer.from(files.get(name) ?? '') : document });
  });
  await page.goto('http://panes.test/');
  await page.getByTestId('pane-canvas').waitFor();
  return page;
}

const pane = (page: Page, id: string) => page.getByTestId(`pane-cell:${id}`);
const press = (page: Page, id: string, button: string) => pane(page, id).getByTestId(button).click();

/**
 * Maps the id of each visible pane to 'left top width height'. The slice drops the ten characters
 * of 'pane-cell:', and parseFloat drops the units. Panes hidden by a maximised one are left out,
 * so the result also tells which panes are on show.
 */
async function placesOf(page: Page): Promise<Record<string, string>> {
  const cells = await page.locator('[data-testid^="pane-cell:"]:visible').all();
  const rows = cells.map(async (cell) => {
    const { left, top, width, height } = await cell.evaluate((element) => (element as HTMLElement).style);
    return [(await cell.getAttribute('data-testid'))!.slice(10), [left, top, width, height].map(parseFloat).join(' ')];
  });
  return Object.fromEntries(await Promise.all(rows));
}

test('four panes are made, moved by drag and by key, maximised and closed', async () => {
  const page = await openPage(1900, 1000);
  // The row split leaves main on the left and puts group-1 on the right. The column splits then
  // put group-2 under main and group-3 under group-1.
  await press(page, 'main', 'pane-split-row');
  await press(page, 'main', 'pane-split-column');
  await press(page, 'group-1', 'pane-split-column');
  const quarters = { main: '0 0 50 50', 'group-1': '50 0 50 50', 'group-2': '0 50 50 50', 'group-3': '50 50 50 50' };
  assert.deepEqual(await placesOf(page), quarters);
  assert.equal(await page.getByTestId('pane-split-row').count(), 0);

  // Typed before the move, so that the later check proves the text field kept its content when the
  // pane changed places.
  await page.getByLabel('main', { exact: true }).last().fill('a draft');
  await pane(page, 'main').locator('header').dragTo(pane(page, 'group-3').getByTestId('pane-frame'));
  assert.deepEqual(await placesOf(page), { ...quarters, main: quarters['group-3'], 'group-3': quarters.main });
  assert.equal(await pane(page, 'main').getByRole('textbox').inputValue(), 'a draft');

  // Main sits at the bottom right after the drag, so moving it up lands it in the quarter that
  // group-1 had at first.
  await page.keyboard.press('Control+Alt+Shift+ArrowUp');
  assert.deepEqual((await placesOf(page)).main, quarters['group-1']);
  await page.keyboard.press('Control+Shift+Enter');
  assert.deepEqual(await placesOf(page), { main: '0 0 100 100' });
  // Picking a hidden pane while one is maximised shows the picked one at full size instead.
  // Closing that one brings the other three back.
  await press(page, 'main', 'pane-hidden-panes');
  await page.getByRole('menuitem', { name: 'group-2' }).click();
  assert.deepEqual(await placesOf(page), { 'group-2': '0 0 100 100' });
  await press(page, 'group-2', 'pane-close');
  assert.deepEqual(Object.keys(await placesOf(page)).toSorted(), ['group-1', 'group-3', 'main']);
  assert.deepEqual(await page.evaluate('released'), ['group-2']);
  await page.close();
});

test('panes and the sidebar are resized by mouse and by key, without drawing a pane anew', async () => {
  const page = await openPage(1900, 1000);
  await press(page, 'main', 'pane-split-row');
  const bar = page.getByTestId('pane-gutter-bar::0');
  const drawn = await page.evaluate('draws');
  const { x, y, width, height } = (await bar.boundingBox())!;
  await page.mouse.move(x + width / 2, y + height / 2);
  await page.mouse.down();
  // Main starts at 50. The pointer moves nearly 100 pixels in a canvas at most 1900 wide, about 5
  // per cent or more, hence the bound of 54. It is checked with the button still down.
  await page.mouse.move(x + 100, y + height / 2, { steps: 10 });
  const dragged = await placesOf(page);
  assert.ok(Number(dragged.main?.split(' ')[2]) > 54, 'the panes follow at once');
  await page.mouse.up();
  assert.deepEqual(await placesOf(page), dragged);

  const sidebar = page.getByTestId('sidebar-resize');
  const before = await pane(page, 'main').evaluate((element) => element.clientWidth);
  await sidebar.focus();
  await page.keyboard.press('ArrowRight');
  // The wider sidebar takes its room from the canvas, so main loses pixels without any gutter
  // being moved.
  assert.ok((await pane(page, 'main').evaluate((element) => element.clientWidth)) < before);
  assert.equal(await page.evaluate('draws'), drawn);

  // The bar measures by a canvas that has just become narrower.
  const main = await pane(page, 'main').elementHandle();
  await page.waitForFunction(
    ([handle, element]) => Math.abs(Number(handle!.ariaValueNow) - element!.clientWidth) <= 1,
    [await bar.elementHandle(), main] as const,
  );
  await bar.focus();
  await page.keyboard.press('Home');
  // Home shrinks the pane before the bar to 448 pixels.
  assert.equal(Math.round(await pane(page, 'main').evaluate((element) => element.clientWidth)), 448);
  // Saving may come after the key press, so the page is polled until some saved patch holds a
  // first share below 0.4.
  await page.waitForFunction('saved.some(({ system }) => system?.mainLayout?.tree.sizes[0] < 0.4)');
  await page.close();
});

test('a narrow window shows one pane, and its sidebar over it', async () => {
  const page = await openPage(1300, 700);
  await press(page, 'main', 'pane-split-row');
  // Narrowed after the split, the window keeps both panes but draws only group-1, the newer one.
  // The button for hidden panes is the sign that the switch has happened.
  await page.setViewportSize({ width: 360, height: 700 });
  await pane(page, 'group-1').getByTestId('pane-hidden-panes').waitFor();
  assert.deepEqual(await placesOf(page), { 'group-1': '0 0 100 100' });
  await page.waitForTimeout(400); // a closed sidebar has settled by then, and must open all the same
  await page.getByTestId('sidebar-show').click();
  await page.getByText('tree').waitFor();
  await page.locator('.bg-overlay\\/30').waitFor();
  assert.equal(await page.getByText('tree').count(), 1, 'it stays once it has slid in');
  // In a window 360 wide, x = 350 is close to the right edge, beside the sidebar, and a click
  // there closes it.
  await page.mouse.click(350, 400);
  await page.getByText('tree').waitFor({ state: 'detached' });
  await page.close();
});
