/*
 * Checks the messages that permission calls send and the mode changes a page hears. The surface is
 * built directly on a fake host's link, without installing any globals. A table covers how
 * requests are put together, and two tests of their own cover a missing gesture and malformed
 * events.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createFakeHost, setUserActivation } from '../../test/fake-host.ts';
import { PERMISSIONS } from '../shared/ipc-channels.ts';
import { openChannels } from './channels.ts';
import { permissionSurface } from './permission-surface.ts';

type Surface = ReturnType<typeof permissionSurface>;
const open = () => {
  const host = createFakeHost();
  return { host, surface: permissionSurface(openChannels(host.link)) };
};
/**
 * The proof expected while the fake browser reports a gesture. The test without a gesture spreads
 * it and changes one field.
 */
const live = { inputOrigin: 'user-keyboard', userActivation: true };

// Each row has a name, a call and the request expected without its proof. In the first row the
// caller's intent 'mine' must be gone. The next two show that leaving out the keys and passing an
// empty list send different messages.
for (const [name, call, request] of [
  [
    'a grant cannot bring its own proof',
    (s) => s.permission.egressGrantRevoke({ host: 'a.test', intent: 'mine' }),
    { host: 'a.test' },
  ],
  ['no keys: all that was shown', (s) => s.permission.homeTrustApprove('snap'), { snapshotId: 'snap' }],
  ['an empty list: nothing', (s) => s.permission.homeTrustApprove('snap', []), { snapshotId: 'snap', keys: [] }],
  [
    'a patch of the judge names what changes',
    (s) => s.permission.judgeSet({ timeoutMs: 9 }),
    { settings: { timeoutMs: 9 } },
  ],
] as [string, (surface: Surface) => Promise<unknown>, object][]) {
  test(`permission requests: ${name}`, async () => {
    const { host, surface } = open();
    // Must come before the call, because the proof is read while the call is being made.
    setUserActivation(true);
    // No answer is set up, so a rejection is swallowed: the message has been recorded by then.
    await call(surface).catch(() => {});
    assert.deepEqual(host.sent[0]?.args, [{ ...request, intent: live }]);
  });
}

test('outside a gesture a rule is asked for without proof', async () => {
  const { host, surface } = open();
  setUserActivation(false);
  // The bridge does not hold the request back. It goes out marked with userActivation false, and
  // the decision is left to the receiver.
  await surface.permission.addRule('Bash(ls)', 'allow').catch(() => {});
  assert.deepEqual(host.sent[0]?.args, [
    { pattern: 'Bash(ls)', action: 'allow', intent: { ...live, userActivation: false } },
  ]);
});

test('a mode is told only when it is one', () => {
  const { host, surface } = open();
  const modes: string[] = [];
  surface.permission.onModeChanged((mode) => modes.push(mode));
  // A number, a missing mode and a payload of undefined must all be passed over without an
  // exception.
  for (const change of [{ mode: 'auto' }, { mode: 3 }, {}, undefined])
    host.fire(PERMISSIONS.modeChanged, change as never);
  assert.deepEqual(modes, ['auto']);
});
