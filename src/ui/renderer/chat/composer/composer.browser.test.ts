/*
 * Drives the composer in a real Chromium page, with real focus, clipboard and key events. Keys go
 * through Playwright, while input method events are sent over the DevTools protocol, which can
 * leave a syllable unfinished. The test page exposes globals such as `sent`, `warnings`, `release`
 * and `showSession`, and the cases compare the field's value with the messages recorded there.
 * Each test gets a new page, so no draft or sent message carries over.
 */
import assert from 'node:assert/strict';
import { after, before, beforeEach, test } from 'node:test';
import { type Browser, type CDPSession, chromium, type Page } from 'playwright-core';
import { buildTestPage } from '../../../../../test/pages/built-page.ts';
import { findBrowser } from '../../../../desktop/find-browser.ts';

let browser: Browser;
let openPage: Awaited<ReturnType<typeof buildTestPage>>;
let page: Page;
let protocol: CDPSession;

before(async () => {
  openPage = await buildTestPage('composer');
  browser = await chromium.launch({ executablePath: findBrowser(), args: ['--no-sandbox'] });
});
// The browser is undefined if its launch failed, and the cleanup must not hide that error.
after(() => browser?.close());
beforeEach(async () => {
  await page?.close();
  page = await openPage(browser, { width: 700, height: 600 });
  // The session belongs to this page, so it is renewed along with it.
  protocol = await page.context().newCDPSession(page);
  await field().click();
});

/**
 * A function, because `page` is replaced before each test.
 */
const field = () => page.getByTestId('composer');
const inputs = async () => {
  const sent = (await page.evaluate('sent')) as { channel: string; args: { input: string }[] }[];
  return sent.filter(({ channel }) => channel === 'qor:chat:send').map(({ args }) => args[0]!.input);
};
const value = () => field().inputValue();
/**
 * Polls, since the field empties only after the send was answered.
 */
const untilValue = (text: string) =>
  page.waitForFunction((wanted) => document.querySelector('textarea')?.value === wanted, text);

/** As a Korean input method does it: the syllable grows in place, and Enter only ends it. */
const compose = (text: string) =>
  protocol.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
const pressWhileComposing = async (key: string) => {
  // Browsers report key code 229 for a key that an input method handles, and handleComposerKey
  // tests for it.
  const press = { key, code: key, windowsVirtualKeyCode: 229 };
  await protocol.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...press });
  await protocol.send('Input.dispatchKeyEvent', { type: 'keyUp', ...press });
};

test('Korean is composed as typed, Enter within a syllable sends nothing, and the next one sends it all', async () => {
  for (const syllable of [
    ['ㅎ', '하', '한'],
    ['ㄱ', '그', '글'],
  ]) {
    for (const step of syllable) await compose(step);
    // Commits the first syllable; the second stays in composition, so the Enter below falls within
    // it.
    if (syllable[0] === 'ㅎ') await protocol.send('Input.insertText', { text: '한' });
  }
  assert.equal(await value(), '한글');
  await pressWhileComposing('Enter');
  assert.deepEqual(await inputs(), []);
  assert.equal(await value(), '한글');
  // Ends the composition, so the next Enter is an ordinary one.
  await protocol.send('Input.insertText', { text: '글' });
  await page.keyboard.press('Enter');
  await untilValue('');
  assert.deepEqual(await inputs(), ['한글']);
});

test('no text is lost: not by a refusal, by another conversation, or by a message that arrives within a syllable', async () => {
  await page.keyboard.type('refuse this');
  await page.keyboard.press('Enter');
  await page.waitForFunction('warnings.length > 0');
  assert.equal(await value(), 'refuse this'); // and the user still has it
  // The draft belongs to the pane and stays when another conversation is shown.
  await page.evaluate("showSession('s2')");
  assert.equal(await value(), 'refuse this');

  await field().fill('wait ');
  await page.keyboard.press('Enter');
  // The message is still on its way, and a syllable starts behind it.
  await compose('ㄷ');
  await page.evaluate('release()');
  await page.waitForFunction("!document.querySelector('textarea').matches('.text-muted-foreground')"); // it arrived
  await compose('두');
  // The message has arrived, but its text stays until the syllable is finished: removing it now
  // would disturb the composition.
  assert.equal(await value(), 'wait 두');
  await protocol.send('Input.insertText', { text: '둘' });
  // Committing the syllable runs the waiting removal, which takes "wait " and leaves what was
  // typed behind it.
  await untilValue('둘');
  assert.deepEqual(await inputs(), ['refuse this', 'wait']);
});

test('commands, tools and files are found while typing, and what is chosen is what is sent', async () => {
  await page.keyboard.type('/comp');
  await page.getByTestId('inline-slash-item-0').waitFor();
  await page.keyboard.press('Escape');
  assert.equal(await page.getByTestId('inline-slash-menu').count(), 0);
  // Escape closed the menu for the text as it was; one more letter opens it again.
  await page.keyboard.type('a');
  await page.getByTestId('inline-slash-item-0').waitFor();
  // The open menu takes this Enter, so it chooses and does not send.
  await page.keyboard.press('Enter');
  assert.equal(await value(), '/compact ');

  await field().fill('ask /notes');
  await page.getByTestId('inline-slash-item-0').click();
  // A tool goes in by name, and the typed slash is replaced along with the search text.
  assert.equal(await value(), 'ask notes_search ');
  await page.keyboard.type('about @lock');
  await page.getByTestId('resource-mention-item-0').waitFor();
  await page.keyboard.press('Tab');
  assert.equal(await value(), 'ask notes_search about [File #1] ');
  assert.match((await page.getByTestId('attachment-chip').textContent()) ?? '', /lock\.ts/);

  await page.keyboard.type('@day');
  await page.getByTestId('resource-mention-template-badge-0').waitFor();
  await page.keyboard.press('Enter');
  // The template has a parameter, so its value is asked for before a token is inserted.
  await page.getByTestId('mcp-resource-template-input-day').fill('monday');
  await page.keyboard.press('Enter');
  await untilValue('ask notes_search about [File #1] [Resource #2] ');
  await page.keyboard.press('Enter');
  await untilValue('');
  // The file's token grows into a mention of its path. The resource keeps its short token, and its
  // content travels as an attachment.
  assert.deepEqual(await inputs(), ['ask notes_search about [File #1 — path: /work/atlas/src/lock.ts] [Resource #2]']);
  const [request] = (await page.evaluate(
    "sent.filter(({ channel }) => channel === 'qor:chat:send').map(({ args }) => args[0])",
  )) as { attachments: unknown; userActivation: boolean }[];
  assert.deepEqual(request!.attachments, [{ type: 'text', text: 'note of monday' }]);
  // Holds because onSend is called within the key press itself.
  assert.equal(request!.userActivation, true);
});

test('pasted text that looks like a token stays text; a token of our own can be moved and deleted whole', async () => {
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'], { origin: 'https://page.test' });
  await page.keyboard.type('see @');
  await page.getByTestId('resource-mention-item-0').waitFor();
  await page.keyboard.press('Enter');
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Control+x');
  // Cutting the token takes the attachment off the draft, but its data is kept, so pasting the
  // token brings it back.
  assert.equal(await page.getByTestId('attachment-chip').count(), 0);
  await page.keyboard.press('Control+v');
  assert.equal(await value(), 'see [File #1] ');
  assert.equal(await page.getByTestId('attachment-chip').count(), 1);

  // The same characters from elsewhere are not our token, so they become a paste with a number of
  // its own.
  await page.evaluate(() => navigator.clipboard.writeText('[File #1]'));
  await page.keyboard.press('Control+v');
  assert.equal(await value(), 'see [File #1] [Pasted text #2 +1 lines] ');
  await page.keyboard.press('Enter');
  await untilValue('');
  // Between the dashed lines, the pasted token must still stand unexpanded.
  assert.match((await inputs())[0]!, /^see \[File #1 — path: [^\]]+\] \n\n-{5}.*-{5}\n\[File #1\]\n-{5}/);

  await page.keyboard.press('ArrowUp');
  assert.match(await value(), /^see/);
  await page.keyboard.press('ArrowDown');
  assert.equal(await value(), '');
  // No attachment belongs to this token, yet one Backspace deletes it whole.
  await page.keyboard.type('[Image #1]');
  await page.keyboard.press('Backspace');
  assert.equal(await value(), '');
});

test('a proposed reply is taken with Tab, and goes when another conversation is shown', async () => {
  const suggest = (reply: string) =>
    page.evaluate((text) => {
      const { fire } = globalThis as unknown as { fire: (channel: string, frame: object) => void };
      fire('qor:chat:stream', { type: 'suggested_replies', reply: text, chatGroupId: 'main' });
    }, reply);
  await suggest('Run the tests');
  await page.getByTestId('suggested-reply').waitFor();
  await page.evaluate("showSession('s3')");
  await page.getByTestId('suggested-reply').waitFor({ state: 'detached' });
  await suggest('Fix them');
  await page.getByTestId('suggested-reply').waitFor();
  await page.keyboard.press('Tab');
  assert.equal(await value(), 'Fix them');
  // Tab was taken by the composer, so the focus did not move on.
  assert.ok(await field().evaluate((element) => element === document.activeElement));
});
