/*
 * Checks how sign-in states of plugins are asked for and published, with each answer held back
 * until the test settles it. That makes it possible to let answers arrive late, fail or belong to
 * an outdated request.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { PluginAuthStatuses } from './plugin-auth-statuses.ts';
import type { PluginAuthStatus } from './sign-in-status.ts';

const mail = { id: 'mail', loadStatus: 'loaded', auth: { statusTool: 'mail.status' } };
/**
 * setImmediate fires after the pending promise callbacks have run, so an answer given before it
 * has been handled by then.
 */
const settled = () => new Promise(setImmediate);

/**
 * Records each call with its open promise, and keeps the latest published map as a plain object
 * for comparison.
 */
function watch() {
  const calls: { method: string; answer: PromiseWithResolvers<unknown> }[] = [];
  let published: Record<string, PluginAuthStatus> = {};
  const statuses = new PluginAuthStatuses({
    callPluginMethod: (method) => {
      const answer = Promise.withResolvers<unknown>();
      calls.push({ method, answer });
      return answer.promise;
    },
    publish: (map) => (published = Object.fromEntries(map)),
  });
  return { statuses, calls, published: () => published };
}

test('running plugins with a sign-in are asked once at a time, and forgotten when they go', async () => {
  const { statuses, calls, published } = watch();
  const [off, plain] = [
    { ...mail, id: 'off', loadStatus: 'disabled' },
    { id: 'plain', loadStatus: 'loaded' },
  ];
  // Of the three only mail is both loaded and has a status tool; four requests in a row must still
  // make one call.
  statuses.follow([mail, off, plain]);
  statuses.follow([mail, off, plain]);
  statuses.refreshAll();
  statuses.refreshAll();
  assert.deepEqual([calls.map(({ method }) => method), published()], [['mail.status'], { mail: { kind: 'loading' } }]);
  calls[0]!.answer.resolve({ authenticated: true, account: 'a' });
  await settled();
  assert.deepEqual(published(), { mail: { kind: 'authed', account: 'a' } });

  void statuses.refresh('mail');
  calls[1]!.answer.reject(new Error('offline'));
  await settled();
  assert.deepEqual(published(), { mail: { kind: 'error', message: 'offline' } });

  void statuses.refresh('mail');
  // The plugin goes while its request is still open.
  statuses.follow([]);
  calls[2]!.answer.resolve({ authenticated: true });
  await settled();
  assert.deepEqual(published(), {}, 'a late answer brings nobody back');
});

test('an answer of the version before counts for nothing', async () => {
  const { statuses, calls, published } = watch();
  statuses.follow([mail]);
  // A different status tool must start a new request although the first is unanswered; the old
  // answer then leaves the state at loading.
  statuses.follow([{ ...mail, auth: { statusTool: 'mail.status2' } }]);
  calls[0]!.answer.resolve({ authenticated: true });
  await settled();
  assert.deepEqual([calls[1]?.method, published()], ['mail.status2', { mail: { kind: 'loading' } }]);
});
