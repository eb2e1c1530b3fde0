/*
 * Runs the menu and the dialogs of a window in a headless browser and answers them with key
 * presses. Each dialog is opened without awaiting it, because its promise settles after the
 * answer; the test waits for the overlay, presses keys and then awaits the result. The last test
 * lets a page ask again and again.
 */
import assert from 'node:assert/strict';
import { mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { test } from 'node:test';
import type { Contents } from '../../src/desktop/contents.ts';
import type { AppWindow } from '../../src/desktop/types.ts';
import { inPage, overlayShown, testShell } from './test-shell.ts';

// The user's keys. The layer lets nobody send them to a window, so the test goes around it.
async function press(window: AppWindow, ...keys: string[]): Promise<void> {
  const { session } = window.contents as Contents;
  for (const key of keys) {
    // Keys other than Enter and Escape get no virtual key code and are known by their name alone.
    const code = { key, code: key, windowsVirtualKeyCode: { Enter: 13, Escape: 27 }[key] };
    await session.send('Input.dispatchKeyEvent', {
      type: 'keyDown',
      ...code,
      text: key === 'Enter' ? '\r' : undefined,
    });
    await session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...code });
  }
}

test('a menu and the dialogs are answered by the user, out of reach of the page', async (t) => {
  const { shell, page, home } = await testShell(t);
  await shell.start({ headless: true });
  const window = await shell.openWindow(page);
  const { dialogs } = window;

  const clicked: string[] = [];
  const item = (label: string) => ({ label, click: () => void clicked.push(label) });
  const menu = dialogs.popupMenu(
    [item('one'), { label: 'off', enabled: false }, { label: 'more', submenu: [item('two')] }],
    5,
    5,
  );
  await overlayShown(window);
  // The page can find the overlay's element, but a closed shadow root reads as null, so the
  // content stays hidden from its scripts.
  assert.equal(await inPage(window, `document.querySelector(':popover-open').shadowRoot`), null);
  // One step down passes over the disabled entry to the one with the submenu, the right arrow
  // opens that, and Enter takes its item.
  await press(window, 'ArrowDown', 'ArrowRight', 'Enter');
  await menu;
  assert.deepEqual(clicked, ['two']);

  const escaped = dialogs.showMessage({
    title: 'Delete?',
    buttons: ['Keep', 'Delete'],
    defaultButton: 1,
    cancelButton: 0,
  });
  await overlayShown(window);
  await press(window, 'Escape');
  // Escape gives the cancel button, 0, although button 1 is the default.
  assert.equal((await escaped).button, 0);

  await mkdir(path.join(home, 'folder/inner'), { recursive: true });
  const folders = dialogs.openFolders({ title: 'Choose', startIn: path.join(home, 'folder') });
  await overlayShown(window);
  await press(window, 'Enter');
  // Enter without any choice takes the folder where the dialog started, not the one inside it.
  assert.deepEqual(await folders, [path.join(home, 'folder')]);

  // An existing file is replaced only after a question.
  const file = path.join(home, 'taken.txt');
  await writeFile(file, '');
  const saved = dialogs.saveFile({ title: 'Save', path: file });
  // Enter accepts the taken name and brings up the question, the first Escape declines it, and the
  // second leaves the save dialog. The overlay is awaited before each key, as a new one may have
  // to appear.
  for (const keys of [['Enter'], ['Escape'], ['Escape']]) {
    await overlayShown(window);
    await press(window, ...keys);
  }
  assert.equal(await saved, undefined);

  const { session } = window.contents as Contents;
  // The browser's own file chooser cannot be used with these keys, so it is intercepted and filled
  // in through the protocol. This has to be in place before openFiles is called.
  await session.send('Page.setInterceptFileChooserDialog', { enabled: true });
  session.on('Page.fileChooserOpened', ({ backendNodeId }) => {
    void session.send('DOM.setFileInputFiles', { files: [file], backendNodeId });
  });
  await session.send('DOM.enable');
  assert.deepEqual(await dialogs.openFiles(), [file]);
  // Opening the files must not leave the page with a user gesture that it could use for itself.
  assert.equal(await inPage(window, 'navigator.userActivation.isActive'), false);
});

test('a page that asks without end lets go of the user at some time', async (t) => {
  const { shell, page } = await testShell(t);
  await shell.start({ headless: true });
  const window = await shell.openWindow(page);
  const { contents } = await window.createView('persist:web');
  const session = await contents.debug();
  const expression = `Array.from({ length: 12 }, () => confirm('Again?')).filter(Boolean).length`;
  // Not awaited here: the evaluation cannot end before its dialogs are answered, and that happens
  // in the loop below.
  const asked = session.send('Runtime.evaluate', { expression, returnByValue: true });
  for (let dialog = 0; dialog < 10; dialog++) {
    await overlayShown(window);
    await press(window, 'Enter');
  }
  // Enter confirms ten times. The remaining two of the twelve calls return without an answer from
  // the user and do not count as true.
  assert.equal((await asked).result.value, 10);
});
