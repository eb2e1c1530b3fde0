/*
 * Checks how a plugin's answer is read as a status, and when a change of status makes a view begin
 * anew.
 */
import { cleanup, renderHook } from '@testing-library/react';
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { authStatusOf, type PluginAuthStatus, useSignInGeneration } from './sign-in-status.ts';

afterEach(cleanup);

// Only a record whose authenticated is exactly true counts as signed in. An empty account is left
// out of the status, and the strict deepEqual would notice a key that is present but undefined.
for (const [name, answer, status] of [
  ['signed in', { authenticated: true, account: 'a@x' }, { kind: 'authed', account: 'a@x' }],
  ['signed in without a name', { authenticated: true, account: '' }, { kind: 'authed' }],
  ['a bare yes', true, { kind: 'unauthed' }],
  ['almost yes', { authenticated: 'true' }, { kind: 'unauthed' }],
] as const) {
  test(`an answer reads: ${name}`, () => assert.deepEqual(authStatusOf(answer), status));
}

const a: PluginAuthStatus = { kind: 'authed', account: 'a' };
const b: PluginAuthStatus = { kind: 'authed', account: 'b' };
const failed: PluginAuthStatus = { kind: 'error', message: 'offline' };

test('a view begins anew for another user, not for a question that failed', () => {
  const { result, rerender } = renderHook(useSignInGeneration, {
    initialProps: undefined as PluginAuthStatus | undefined,
  });
  const after = (status: PluginAuthStatus) => {
    rerender(status);
    return result.current;
  };
  // The first known user, a, sets the identity without a rise. Errors and loading carry no
  // identity, so a stays at 0; then b gives 1, signed out gives 2, and a again gives 3.
  const steps = [failed, a, failed, a, { kind: 'loading' } as const, b, { kind: 'unauthed' } as const, a];
  assert.deepEqual(steps.map(after), [0, 0, 0, 0, 0, 1, 2, 3]);
});
