/*
 * Runs the real bridge script in a window of the desktop shell and talks to it from both ends. The
 * test writes a small page and the script to disk, registers main-process handlers, and only then
 * opens the window, because the bridge blocks on the appearance while the page loads. After that
 * inPage evaluates code in the page, and emit sends to it from the main side.
 */
import assert from 'node:assert/strict';
import { mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { test } from 'node:test';
import { inPage, testShell } from '../../test/desktop/test-shell.ts';
import { CHANNELS } from '../contract/app-contract.ts';
import { APP_PAGE_PATHS } from '../contract/app-pages.ts';
import { bridgeSetupScript } from '../contract/bridge-setup.ts';
import { pageScript } from '../desktop/page-scripts.ts';
import { createIpc, emit } from '../main/ipc/handle.ts';
import { DEFAULT_APPEARANCE } from '../shared/appearance.ts';
import { PERMISSIONS } from '../shared/ipc-channels.ts';

const { chat, settings, window: windowChannels } = CHANNELS;

test('a window is themed before its first script, asks and hears, and cannot forge a gesture', async (t) => {
  const { shell, home } = await testShell(t);
  const documents = path.join(home, 'documents');
  await mkdir(path.join(documents, path.dirname(APP_PAGE_PATHS.main)));
  await writeFile(
    path.join(documents, APP_PAGE_PATHS.main),
    '<!doctype html><title>page</title><script src="/first.js"></script>',
  );
  // Records the scheme at the moment the page's first script runs; a theme applied later would
  // leave it undefined.
  await writeFile(path.join(documents, 'first.js'), 'window.firstScheme = document.documentElement.dataset.scheme;');
  const bridge = path.join(home, 'bridge.js');
  const setup = bridgeSetupScript({ platform: 'darwin', environment: { NODE_ENV: 'production', SECRET: 'x' } });
  // The setup comes first in the file, since main.ts reads bridgeSetup as soon as it runs.
  await writeFile(bridge, setup + (await pageScript(path.join(import.meta.dirname, 'main.ts'))));

  const refused: string[] = [];
  const ipc = createIpc({
    messages: shell.messages,
    // Passed as functions because no window exists yet at this point.
    getMainWindow: () => shell.windows()[0],
    getAppWindows: () => shell.windows(),
    auditLogger: { log: ({ input }) => refused.push(input) },
  });
  const appearance = { ...DEFAULT_APPEARANCE, mode: 'dark' as const, darkScheme: 'nord' as const };
  ipc.handleSync(settings.initialAppearance, {}, () => ({ ok: true, appearance, glass: 'unsupported' }));
  // Echoes its arguments, which shows below that chatGroup puts the group's name before the focus.
  ipc.handle(chat.compact, {}, (_sender, group, focus) => ({ group, focus }));
  ipc.handle(PERMISSIONS.setMode, { intent: 'payload' }, () => ({ ok: true }));

  await shell.start({ headless: true });
  const window = await shell.openWindow({ page: APP_PAGE_PATHS.main, bridge });
  // The load event may already have passed, so the ready state is tried first.
  await inPage(window, `new Promise((ok) => (document.readyState === 'complete' ? ok() : (onload = () => ok())))`);
  assert.deepEqual(refused, []);
  assert.equal(await inPage(window, 'firstScheme'), 'nord');
  assert.deepEqual(await inPage(window, '({ ...qorPlatform, dev: __qorDevMode })'), {
    isDarwin: true,
    windowControls: 'native',
    dev: false,
  });
  assert.deepEqual(await inPage(window, `qorApi.chatGroup('pane-2').chatCompact('names')`), {
    group: 'pane-2',
    focus: 'names',
  });

  // The trailing 0 keeps inPage from waiting for the promise, which can settle only after the emit
  // below.
  await inPage(window, `heard = new Promise((ok) => qorWindow.onMaximizedChanged(ok)); 0`);
  emit(window, windowChannels.maximizedChanged, true);
  assert.equal(await inPage(window, 'heard'), true);

  // The page's own word on its activation is not asked.
  const forged = `Object.defineProperty(navigator, 'userActivation', { value: { isActive: true } });
    qorApi.captureUserKeyboardIntent()`;
  assert.deepEqual(await inPage(window, forged), { inputOrigin: 'user-keyboard', token: '' });
});
