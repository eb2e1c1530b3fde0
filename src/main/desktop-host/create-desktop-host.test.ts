/*
 * Drives a desktop host on a headless test shell through one window, first with a folder picker
 * open on it and then through the closing of its document.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { overlayShown, testShell } from '../../../test/desktop/test-shell.ts';
import type { SecretEncryption } from '../secrets/secret-encryption.ts';
import { createDesktopHost } from './create-desktop-host.ts';

test('the host asks for folders once for each plugin, and closes pages that would stay', async (t) => {
  const { shell, page, home } = await testShell(t);
  const host = createDesktopHost({
    shell,
    applicationRoot: home,
    isPackaged: false,
    encryption: {} as SecretEncryption,
    windowServices: { beforeShutdown() {} } as never,
  });
  t.after(() => host.close());
  const { desktop } = host;
  assert.ok(desktop);
  await shell.start({ headless: true });
  const window = await shell.openWindow(page);
  const parentWindow = { parentWindow: () => window };
  const picking = desktop.pickFolders('notes', parentWindow);
  // The first question is still unanswered, so the same plugin is refused.
  await assert.rejects(desktop.pickFolders('notes', parentWindow), { code: 'folder-picker-open' });
  await overlayShown(window);
  // The page vetoes an ordinary close, and closeDocuments has to get past that.
  window.on('close', (event) => event.preventDefault());
  const broken = assert.rejects(picking); // its window goes
  // A signal that is aborted beforehand closes nothing, so the window is still there for the next
  // call.
  await assert.rejects(desktop.closeDocuments(AbortSignal.abort()), /Main window document close aborted/);
  await desktop.closeDocuments(AbortSignal.timeout(5000));
  await broken;
  assert.deepEqual(desktop.getAppWindows(), []);
  // The code no-window, not folder-picker-open, also shows that the broken picker gave its plugin
  // id back.
  await assert.rejects(desktop.pickFolders('notes', { parentWindow: () => undefined }), { code: 'no-window' });
});
