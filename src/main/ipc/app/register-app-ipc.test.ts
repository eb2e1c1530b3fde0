/*
 * Sends restart requests in one fixed sequence, where a request is stopped by one check, the cause
 * is removed, and the next request gets further until one succeeds. The two mutable variables
 * stand for the state of the application and are read at the time of each request, so the order of
 * the assertions matters. The audit log is compared at the end, in the order of the refusals.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CHANNELS } from '../../../contract/channels.ts';
import { openTestWindows } from '../window-requests.fixture.ts';
import { registerAppIpc } from './register-app-ipc.ts';

const { relaunch } = CHANNELS.app;
const pressed = { intent: { inputOrigin: 'user-keyboard', userActivation: true } };

test('only the user restarts the application, from its main window, and not in the middle of something', async () => {
  const windows = openTestWindows();
  let isPluginInstalling = true;
  let failure: Error | undefined = new Error('no disk');
  const { handle, auditLogger } = windows.context;
  registerAppIpc({
    handle,
    auditLogger,
    isPluginInstallInProgress: () => isPluginInstalling,
    relaunchApp() {
      if (failure) throw failure;
    },
  });
  // A refusal becomes its error text and a success becomes true, so one comparison covers both.
  const ask = async (payload: unknown, from = windows.main) => {
    const answer = (await windows.askRaw(relaunch, [payload], from)) as { ok: boolean; error?: string };
    return answer.error ?? answer.ok;
  };
  assert.equal(await ask(pressed, windows.second), 'unauthorized-frame');
  assert.equal(await ask({}), 'user-keyboard-required');
  assert.equal(await ask(pressed), 'plugin-install-in-progress');
  isPluginInstalling = false;
  assert.equal(await ask(pressed), 'relaunch-failed');
  failure = undefined;
  assert.equal(await ask(pressed), true);
  // The success just before left the handler's flag set, so this request is refused although
  // nothing else stands in its way.
  assert.equal(await ask(pressed), 'relaunch-in-progress');
  // Six requests leave five entries, because the one that succeeded is not written as a refusal.
  assert.deepEqual(
    windows.audit.map(({ input }) => JSON.parse(input).error),
    [
      'unauthorized-frame',
      'user-keyboard-required',
      'plugin-install-in-progress',
      'relaunch-failed',
      'relaunch-in-progress',
    ],
  );
});
