/*
 * Drives the built chat page in Chromium and checks sending, queueing, interrupting, stopping,
 * switching conversations and scrolling. The tests share one page and depend on their order: the
 * second counts on exactly two messages having gone out in the first. What was sent is read from a
 * list that the page keeps as a global, and waits for visible text mark when a step is done.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { type Browser, chromium, type Page } from 'playwright-core';
import { buildTestPage } from '../../../../../test/pages/built-page.ts';

let browser: Browser;
let page: Page;
before(async () => {
  const open = await buildTestPage('chat');
  // playwright-core brings no browser along, so one must be installed at this path.
  browser = await chromium.launch({ executablePath: '/usr/bin/chromium', args: ['--no-sandbox'] });
  page = await open(browser, { width: 900, height: 700 });
  page.setDefaultTimeout(60_000);
});
after(() => browser.close());

/**
 * Each item is the session id and the text, as in "s1: wait for me", so a test can also tell where
 * a message went.
 */
const received = () => page.evaluate(() => (globalThis as unknown as { received: string[] }).received);
const composer = () => page.getByTestId('composer');
const stopButton = () => page.getByTestId('composer-cancel-button');

test('one key sends, another interrupts, and Escape stops', async () => {
  await page.getByText('Two panes wait for one another.').waitFor();
  await composer().fill('wait for me');
  await page.keyboard.press('Enter');
  await page.getByText('You said: wait for me').waitFor();
  // The first answer is still under way, so Enter puts this text in the queue instead of sending
  // it.
  await composer().fill('later');
  await page.keyboard.press('Enter');
  await page.getByTestId('message-queue-panel').getByText('later').waitFor();
  await composer().fill('now, and wait');
  await page.keyboard.press('Control+Enter');
  await page.getByText('You said: now, and wait').waitFor();
  // "later" is missing here on purpose: the interrupting message went past it.
  assert.deepEqual(await received(), ['s1: wait for me', 's1: now, and wait']);
  await page.keyboard.press('Escape');
  await stopButton().waitFor({ state: 'detached' });
  // A third item would mean that the stop had let the queued text go.
  assert.equal((await received()).length, 2);
  assert.ok(await page.getByTestId('message-queue-panel').isVisible()); // after a stop the user decides
});

test('while nobody knows which conversation is open, nothing is sent; then it goes to the one on screen', async () => {
  const load = (sessionId: string) =>
    page.evaluate(
      (id) => (globalThis as any).services.chatGroups.read('main').loadSession(id) as Promise<boolean>,
      sessionId,
    );
  // Each call replaces the whole set of failing channels, so an empty list makes all of them work
  // again.
  const breakHost = (channels: string[]) =>
    page.evaluate((names) => void ((globalThis as any).broken = new Set(names)), channels);
  await breakHost(['history', 'session-history']);
  assert.equal(await load('s2'), false);
  await page.getByTestId('session-unknown').waitFor();
  await composer().fill('To whom?');
  await page.keyboard.press('Enter');
  // Still the two messages of the first test: Enter did nothing while the session was unknown.
  assert.equal((await received()).length, 2);

  await breakHost([]); // what waits in the first conversation is not for this one
  await page.getByTestId('session-unknown').getByRole('button').click();
  await page.getByText('All twelve have their new names.').waitFor();
  // The text is not typed again, so this also shows that the refused Enter left it in the
  // composer.
  await composer().press('Enter');
  await page.getByText('You said: To whom?').waitFor();
  assert.equal((await received()).at(-1), 's2: To whom?');
});

test('what the user says leads to the end, and so does another conversation', async () => {
  // The button to the end stands there only while the log is scrolled away from it, so its absence
  // means that the end was reached.
  const leadsToEnd = () => page.getByLabel('To the end').waitFor({ state: 'detached' });
  const readFurtherUp = async () => {
    await page.getByRole('log').hover();
    await page.mouse.wheel(0, -400);
    await page.getByLabel('To the end').waitFor();
  };
  // Twelve lines a message, sent three times, give the log enough height for the wheel to move it
  // up.
  const lines = (name: string) => Array.from({ length: 12 }, (_, at) => `${name} ${at}`).join('\n');
  for (const name of ['one', 'two', 'three']) {
    await composer().fill(lines(name));
    await composer().press('Enter');
    await page.getByText(`You said: ${name}`).waitFor();
  }
  await readFurtherUp();
  await composer().fill('And this?');
  await composer().press('Enter');
  await page.getByText('You said: And this?').waitFor();
  await leadsToEnd();

  await readFurtherUp();
  await page.evaluate(() => (globalThis as any).services.chatGroups.read('main').loadSession('s1'));
  await page.getByText('Two panes wait for one another.').waitFor();
  await leadsToEnd();
});
