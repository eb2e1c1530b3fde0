/*
 * Exercises the binding of a remote authority to one conversation, with stub guards in place of a
 * real pairing. The tests cover what counts as bound, which authorities are refused at binding,
 * and how a refresh deals with a share that is revoked, fails or was never there.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  bindRemoteControllerToSession,
  isRemoteControllerBoundToSession,
  type PlatformBridgeAuthority,
  refreshRemoteControllerBoundToSession,
  type TailnetControllerAuthority,
} from './remote-controller.ts';

const share = { shareId: 's1' };

/**
 * Gives an authority whose guard agrees to everything; the spread comes last, so a test overrides
 * just the answer it is about.
 */
function paired(
  guard: Partial<NonNullable<TailnetControllerAuthority['pairedShareGuard']>>,
): TailnetControllerAuthority {
  const pairedShareGuard = { isCurrent: () => true, refreshCurrent: async () => true, ...guard };
  return { kind: 'tailnet-controller', actorId: 'tailnet:1', pairedShare: share, pairedShareGuard };
}

test('only the returned copy is bound, and only to its conversation', () => {
  const authority = paired({});
  const bound = bindRemoteControllerToSession(authority, 'c1');
  assert.equal(isRemoteControllerBoundToSession(bound, 'c1'), true);
  assert.equal(isRemoteControllerBoundToSession(bound, 'c2'), false);
  // Binding is remembered for the returned object alone. Neither the authority that was passed in
  // nor a spread copy of the bound one is that object, so both count as unbound.
  assert.equal(isRemoteControllerBoundToSession(authority, 'c1'), false);
  assert.equal(isRemoteControllerBoundToSession({ ...bound }, 'c1'), false);
  // No authority means a local user, who needs no binding and not even a session.
  assert.equal(isRemoteControllerBoundToSession(undefined, undefined), true);
});

test('an authority that nothing vouches for cannot be bound', () => {
  // Calling isCurrent on the missing guard throws a TypeError, which has to end as a refusal and
  // not escape to the caller.
  const bridge = { kind: 'platform-bridge', actorId: 'bridge:1' } as PlatformBridgeAuthority; // its guard is missing
  const failing = () => {
    throw new Error('the share store is gone');
  };
  for (const [name, authority, session] of [
    ['a blank conversation', paired({}), '  '],
    ['a revoked share', paired({ isCurrent: () => false }), 'c1'],
    ['a guard that fails', paired({ isCurrent: failing }), 'c1'],
    ['a share without its guard', { ...paired({}), pairedShareGuard: undefined }, 'c1'],
    ['a bridge without its guard', bridge, 'c1'],
    ['a blank actor', { ...paired({}), actorId: ' ' }, 'c1'],
  ] as const) {
    // Every row must give the same message, so the row's name is passed along to show which case
    // failed.
    assert.throws(
      () => bindRemoteControllerToSession(authority, session),
      { message: 'Invalid remote controller session binding' },
      name,
    );
  }
});

test('a refresh notices what was revoked while it waited', async () => {
  let current = true;
  // The assignment yields false and `!` turns it into true: the refresh reports success while it
  // revokes the share. Only the second check after the wait can notice this.
  const revoked = bindRemoteControllerToSession(
    paired({ isCurrent: () => current, refreshCurrent: async () => !(current = false) }),
    'c1',
  );
  assert.equal(await refreshRemoteControllerBoundToSession(revoked, 'c1'), false);

  // A refresh that rejects is answered with false and not passed on as an error.
  const failing = bindRemoteControllerToSession(paired({ refreshCurrent: () => Promise.reject(new Error('x')) }), 'c1');
  assert.equal(await refreshRemoteControllerBoundToSession(failing, 'c1'), false);
  assert.equal(
    await refreshRemoteControllerBoundToSession(bindRemoteControllerToSession(paired({}), 'c1'), 'c1'),
    true,
  );

  // Binding succeeds here because a controller with neither share nor guard counts as current. A
  // refresh has nothing to ask, so it rejects with a coded error instead of answering false.
  const unpaired = bindRemoteControllerToSession({ kind: 'tailnet-controller', actorId: 'tailnet:1' }, 'c1');
  await assert.rejects(refreshRemoteControllerBoundToSession(unpaired, 'c1'), {
    name: 'RemoteControllerContractError',
    code: 'tailnet-controller-pairing-required',
    message: 'tailnet-controller-pairing-required',
  });
});
