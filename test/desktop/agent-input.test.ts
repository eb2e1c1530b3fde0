/*
 * Checks that an agent can type into a hidden page while the window keeps its own focus. The test
 * first tries without the keyboard, then borrows it, types, gives it back and looks at both sides.
 * Two lists named heard, one in the page and one in the window, record which events got where.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { inPage, testShell } from './test-shell.ts';

/**
 * Focus and blur events have no key, so they are noted by their type. The body is tall enough to
 * scroll, and the field is fixed so that it stays in place.
 */
const PAGE = `<!doctype html><title>t</title><style>body { height: 4000px }</style><input id="field" style="position: fixed; left: 0; top: 0">
<script>heard = []; for (const type of ['focus', 'blur', 'keydown']) field.addEventListener(type, (event) => heard.push(event.key ?? type));</script>`;

test('what an agent types in a page never reaches the window, and the user gets the keyboard back', async (t) => {
  const { shell, page } = await testShell(t);
  await shell.start({ headless: true });
  const window = await shell.openWindow(page);
  const { contents } = await window.createView('agent'); // hidden, as the pages are in which agents work
  await contents.load(`data:text/html,${encodeURIComponent(PAGE)}`);
  const session = await contents.debug();
  const inGuest = async (expression: string) =>
    (await session.send('Runtime.evaluate', { expression, returnByValue: true, awaitPromise: true })).result.value;
  // The listener captures on the window itself, so it hears a key before any element could stop
  // it.
  await inPage(
    window,
    `composer = document.body.appendChild(document.createElement('textarea'));
    heard = [];
    addEventListener('keydown', ({ key }) => heard.push(key), true);
    composer.focus()`,
  );
  const pressKey = () =>
    session.send('Input.dispatchKeyEvent', { type: 'keyDown', key: 'x', text: 'x', windowsVirtualKeyCode: 88 });

  // The page now believes that it has the focus, which alone must not be enough to type.
  await session.send('Emulation.setFocusEmulationEnabled', { enabled: true });
  await inGuest('field.focus()');
  await pressKey(); // the keyboard is the user's, so it arrives in the window
  await assert.rejects(session.send('Input.insertText', { text: 'x' }), { code: 'gesture-refused' });
  assert.deepEqual(await inPage(window, '[composer.value, heard]'), ['', []]);

  const giveBack = await contents.borrowFocus();
  // Listening starts before the key is pressed, or the event could be missed.
  const typed = new Promise<boolean>((resolve) =>
    contents.on('input-event', ({ type, fromAgent }) => type === 'keydown' && resolve(fromAgent)),
  );
  await pressKey();
  assert.equal(await typed, true);
  await giveBack();
  // One focus and one x: the key pressed before the loan did not arrive, and giving the keyboard
  // back caused no blur.
  assert.deepEqual(await inGuest('[field.value, heard]'), ['x', ['focus', 'x']]); // it keeps what it shows only with the focus
  assert.equal(await inPage(window, 'document.activeElement === composer && document.hasFocus()'), true);
  assert.equal(window.focused, true);

  // The browser answers for a wheel before the page has heard of it.
  const turned = new Promise<boolean>((resolve) =>
    contents.on('input-event', ({ type, fromAgent }) => type === 'wheel' && resolve(fromAgent)),
  );
  // The keyboard has been given back by now. A wheel turned by the agent is still marked as its
  // own.
  await session.send('Input.dispatchMouseEvent', { type: 'mouseWheel', x: 50, y: 50, deltaX: 0, deltaY: 100 });
  assert.equal(await turned, true);
});
