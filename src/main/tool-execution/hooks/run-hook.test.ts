/*
 * Starts real processes, mostly small sh scripts, and checks what runScriptHook makes of their
 * status, output and end. A table covers the plain outcomes; the other tests cover unread input,
 * timeout and cancellation, an end that cannot be proven and a program that does not exist.
 */
import assert from 'node:assert/strict';
import { tmpdir } from 'node:os';
import { test } from 'node:test';
import { isProcessGroupAlive } from '../../managed-children/process-groups.ts';
import { startHookProcess } from './hook-process.ts';
import { runScriptHook } from './run-hook.ts';

const run = (script: string, options: { timeoutMs?: number; abortSignal?: AbortSignal; payload?: string } = {}) => {
  const { payload = '{}', timeoutMs = 30_000, abortSignal } = options;
  const held = startHookProcess({ command: 'sh', args: ['-c', script], cwd: tmpdir(), env: process.env });
  return runScriptHook(held, payload, { hook: { hookPath: 'hook' }, type: 'pre', timeoutMs, abortSignal });
};

// With nothing on stderr the detail falls back to the signal, if there is one, or to the status,
// hence 'hook blocked (exit 2): exit 2'.
for (const [name, script, expected] of [
  ['says nothing', 'cat >/dev/null', { decision: 'allow', reason: 'hook completed', exitCode: 0 }],
  [
    'blocks by its status',
    'exit 2',
    { decision: 'deny', reason: 'hook blocked (exit 2): exit 2', blockFeedback: 'exit 2', exitCode: 2 },
  ],
  [
    'fails',
    'echo broken >&2; exit 3',
    { decision: 'deny', reason: 'hook exited non-zero (3): broken', failure: 'nonzero-exit' },
  ],
  [
    'is killed',
    'kill -9 $$',
    { decision: 'deny', reason: 'hook exited non-zero (null): terminated by SIGKILL', failure: 'nonzero-exit' },
  ],
  ['talks', 'echo hello', { decision: 'deny', reason: 'hook stdout not valid decision JSON', failure: 'bad-output' }],
  [
    'prints without end',
    'head -c 2000000 /dev/zero',
    { decision: 'deny', reason: 'hook stdout exceeded capture limit', failure: 'bad-output' },
  ],
] as const) {
  test(`a hook that ${name}`, async () => {
    // Only part of the result is compared, since the duration differs from run to run.
    assert.partialDeepStrictEqual(await run(script), { ...expected, timedOut: false });
  });
}

test('a hook need not read what it is told', async () => {
  // The script closes its input while some 3 MB are still to be written, more than a pipe holds,
  // so the write breaks off without harm to the answer.
  const { decision, reason } = await run('exec 0<&-; echo "{}"', { payload: JSON.stringify('x'.repeat(3_000_000)) });
  assert.deepEqual([decision, reason], ['allow', 'hook completed']);
});

test('a hook that takes too long, or is no longer wanted, ends with all that it started', async () => {
  const late = await run('sleep 600 & sleep 600', { timeoutMs: 50 });
  assert.partialDeepStrictEqual(late, { decision: 'deny', reason: 'hook timed out after 50ms', timedOut: true });
  // The signal is aborted before the run begins, so no event will come and its state has to be
  // read.
  const cancelled = await run('sleep 600', { abortSignal: AbortSignal.abort() });
  assert.equal(cancelled.reason, 'Hook execution cancelled');
  // The shell's own pid comes back through stderr as blockFeedback and serves as the group's
  // number. The background sleep holds neither output pipe, so the output ends while it is still
  // running and it is release that has to end it.
  const left = await run('sleep 600 >/dev/null 2>&1 & echo $$ >&2; exit 2');
  assert.equal(isProcessGroupAlive(Number(left.blockFeedback)), false);
});

test('without proof that it ended, its yes does not count', async () => {
  const held = startHookProcess({ command: 'true', args: [], cwd: tmpdir(), env: process.env });
  // The real release comes first so that nothing is left running; the error then takes the place
  // of a missing proof. With status 0 and no output, the answer would otherwise be allow.
  const release = async () => {
    await held.release();
    throw new Error('still there');
  };
  const result = await runScriptHook({ ...held, release }, '{}', {
    hook: { hookPath: 'hook' },
    type: 'pre',
    timeoutMs: 9000,
  });
  assert.equal(result.decision, 'deny');
  assert.match(result.reason, /still there \(hook-termination-unverified\)/);
});

test('a program that there is not', async () => {
  const held = startHookProcess({ command: '/no/such/program', args: [], cwd: tmpdir(), env: process.env });
  const options = { hook: { hookPath: 'hook' }, type: 'pre', timeoutMs: 9000 } as const;
  // A failed start does not throw from startHookProcess; it arrives as a rejected completion,
  // which is reported as a stream fault.
  assert.match((await runScriptHook(held, '{}', options)).reason, /stream fault: .*ENOENT/);
});
