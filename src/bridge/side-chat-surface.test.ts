/*
 * Sends four messages through a fake host and reads back the requests that reached the side chat
 * channel. The page counts as active throughout and the clock is mocked, so the results differ
 * only by the origin given and by the state of its token: no origin, a new token, the same token
 * again, and one that has expired.
 */
import assert from 'node:assert/strict';
import { afterEach, mock, test } from 'node:test';
import { installFakeHost, setUserActivation } from '../../test/fake-host.ts';
import { CHANNELS } from '../contract/app-contract.ts';
import { captureUserKeyboardIntent, USER_KEYBOARD_INTENT_TTL_MS } from './user-intent.ts';

afterEach(() => mock.timers.reset());

test('a message of a side chat says who wrote it, and proves it once', async () => {
  mock.timers.enable({ apis: ['Date'] });
  setUserActivation(true);
  const host = installFakeHost({ [CHANNELS.sidechat.send]: () => ({ ok: true, result: {} }) });
  const { sideChat } = host.globals.qorApi;
  const userIntent = captureUserKeyboardIntent();
  const typed = { inputOrigin: 'user-keyboard', userIntent } as const;
  const surface = { kind: 'browser', tabId: 't1' } as const;
  await sideChat.send('queued', [], 's1');
  await sideChat.send('typed', [], 's1', 'r1', surface, 's2', typed);
  // The send before has spent this token. The message still goes out as user-keyboard, but
  // userActivation is false.
  await sideChat.send('again', [], 's1', undefined, undefined, undefined, typed);
  const late = { inputOrigin: 'user-keyboard', userIntent: captureUserKeyboardIntent() } as const;
  // Ticking the full lifetime makes the expiry equal to the current time, and a token counts only
  // while its expiry is greater.
  mock.timers.tick(USER_KEYBOARD_INTENT_TTL_MS);
  await sideChat.send('late', [], 's1', undefined, undefined, undefined, late);

  const request = { attachments: [], originSessionId: 's1' };
  const keyboard = { ...request, inputOrigin: 'user-keyboard' };
  // Strict deep equality tells a missing key from one set to undefined, so optional arguments left
  // out must leave no key behind.
  assert.deepEqual(
    host.argsOf(CHANNELS.sidechat.send).map(([sent]) => sent),
    [
      { ...request, input: 'queued', inputOrigin: 'queue-auto' },
      { ...keyboard, input: 'typed', sendRequestId: 'r1', surface, sessionId: 's2', userActivation: true },
      { ...keyboard, input: 'again', userActivation: false },
      { ...keyboard, input: 'late', userActivation: false },
    ],
  );
});
