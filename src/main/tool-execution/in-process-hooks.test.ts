/*
 * Checks that pre hooks pass the input along in order of registration, that a failing hook is
 * skipped, and that a denial holds unless hooks are switched off.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { runWithInvocationAuthority } from '../conversation/invocation-authority.ts';
import { HookRunner } from './in-process-hooks.ts';

const call = { toolName: 'look', toolInput: { at: 1 } };

test('each hook gets what the one before made of the input; one that fails is passed over', async () => {
  const hooks = new HookRunner();
  const add =
    (feedback?: string) =>
    async ({ toolInput }: typeof call) => ({
      action: 'modify' as const,
      updatedInput: { at: toolInput.at + 1 },
      ...(feedback && { feedback }),
    });
  hooks.registerPreHook('first', add('one') as never);
  hooks.registerPreHook('broken', async () => {
    throw new Error('no');
  });
  hooks.registerPreHook('second', add('two') as never);
  // `at` goes from 1 to 2 in the first hook, stays 2 past the broken one and becomes 3 in the
  // second.
  assert.deepEqual(await hooks.runPreHooks(call), { action: 'modify', updatedInput: { at: 3 }, feedback: 'one\ntwo' });
  assert.deepEqual([hooks.getGeneration(), hooks.preHookCount], ['3', 3]);

  hooks.registerPreHook('guard', async () => ({ action: 'deny' }));
  assert.deepEqual(await hooks.runPreHooks(call), { action: 'deny', reason: 'The hook guard blocked this call.' });
  // The denying guard is still registered but not asked, so the original input comes back.
  const without = await runWithInvocationAuthority({ allowExternalHooks: false }, () => hooks.runPreHooks(call));
  assert.deepEqual(without, { action: 'allow', updatedInput: { at: 1 } });
});
