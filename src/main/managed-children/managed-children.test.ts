/*
 * Exercises ManagedChildren with real shells on POSIX, and with a fake child and a fake taskkill
 * for Windows. The shell helper answers the pids that a script prints, so that a test can check
 * processes the registry was never told about. Each test builds its own registry, because a drain
 * or a sweep seals one for good.
 */
import assert from 'node:assert/strict';
import { spawn, type ChildProcess } from 'node:child_process';
import { EventEmitter, once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createInterface } from 'node:readline';
import { test } from 'node:test';
import type { KillTools } from './kill-tree.ts';
import { ManagedChildren } from './managed-children.ts';
import { isProcessGroupAlive } from './process-groups.ts';

// Answers the shell and the numbers that it printed, one a line: the ids of what it started.
async function shell(script: string, lines = 1, detached = true): Promise<{ child: ChildProcess; pids: number[] }> {
  // Detached makes the shell the leader of a group whose id is its pid, which register demands
  // before it kills by group.
  const child = spawn('/bin/sh', ['-c', script], { detached, stdio: ['ignore', 'pipe', 'ignore'] });
  const pids: number[] = [];
  // push answers the new length, so with lines = 2 the loop ends at the second pid. Waiting for
  // the end of the output would hang, as the script sleeps on.
  for await (const line of createInterface({ input: child.stdout! })) if (pids.push(Number(line)) === lines) break;
  return { child, pids };
}

/**
 * Signal 0 still succeeds for a dead process that nobody has waited for, so state Z counts as gone
 * too. If the process vanishes between the two calls, the read throws and the answer is also true.
 */
const isGone = (pid: number) => {
  try {
    process.kill(pid, 0);
    return /^\d+ \(.*\) Z/.test(readFileSync(`/proc/${pid}/stat`, 'latin1'));
  } catch {
    return true;
  }
};

/**
 * The background sleep inherits the ignored signals, so TERM ends neither it nor the shell.
 */
const ignoresSignals = `trap '' TERM INT HUP; sleep 600 & echo $!; while :; do wait; sleep 1; done`;

test('a drain ends a child that ignores signals, with all of its group, and admits nobody after it', async () => {
  const children = new ManagedChildren();
  const { child, pids } = await shell(ignoresSignals);
  children.register(child, { label: 'tool:bash', killProcessGroup: true });
  // Counts entries and not processes: the shell and its sleep both die, but the count is 1.
  assert.deepEqual(await children.drain('test'), { killedCount: 1, unresolvedCount: 0 });
  assert.equal(child.signalCode, 'SIGKILL');
  assert.ok(isGone(pids[0]!));

  assert.throws(() => children.admit('tool:bash'), { code: 'host-shutting-down' });
  const late = await shell('echo 1; sleep 600');
  // The seal stops admission, yet a child that is already running can still be registered, and is
  // killed by that.
  const unregister = children.register(late.child, { killProcessGroup: true });
  if (late.child.signalCode === null) await once(late.child, 'exit');
  assert.equal(late.child.signalCode, 'SIGKILL');
  // The exit may have ended the entry already; disposing of it twice does no harm.
  unregister();
  children.releaseReaper();
});

// The shell exits right after it prints, so a signal to the child reaches nothing. Each of these
// ways has to go by the group id.
for (const [name, end] of [
  ['a drain', async (children: ManagedChildren) => assert.equal((await children.drain('test')).unresolvedCount, 0)],
  ['a sweep', async (children: ManagedChildren) => assert.equal(children.forceKillAll('test'), 1)],
  ['a single kill', async (children: ManagedChildren, child: ChildProcess) => void children.forceKill(child, 'test')],
  ['a stop', (children: ManagedChildren, child: ChildProcess) => children.stop(child, 'test')],
] as const) {
  test(`${name} reaches the group that a finished shell left behind`, async () => {
    const children = new ManagedChildren();
    const { child, pids } = await shell('sleep 600 >/dev/null & echo $!');
    children.register(child, { killProcessGroup: true });
    if (child.exitCode === null) await once(child, 'exit');
    assert.ok(!isGone(pids[0]!));
    await end(children, child);
    // A sweep and a single kill return once the signal is sent, so the end of the group is polled
    // for.
    while (isProcessGroupAlive(child.pid!)) await new Promise(setImmediate);
    assert.ok(isGone(pids[0]!));
    children.releaseReaper();
  });
}

test('a child without a group of its own is killed with its descendants, never with the group of the host', async () => {
  const children = new ManagedChildren();
  const { child, pids } = await shell('sleep 600 & echo $!; (sleep 600 & echo $!; wait); wait', 2, false);
  // The claimed group is not the child's pid, so register drops it. Were it kept, the kill would
  // go to a group with the id of the test process.
  children.register(child, { killProcessGroup: true, processGroupId: process.pid });
  assert.equal(children.forceKillAll('test'), 1);
  await once(child, 'exit');
  while (!pids.every(isGone)) await new Promise(setImmediate);
});

test('a child whose group the reaper refuses is killed and not kept', async () => {
  const refusing = { retain: () => assert.fail('no reaper'), release: () => {}, shutdown: () => {} };
  const children = new ManagedChildren({ reaper: refusing });
  const { child } = await shell('echo 1; sleep 600');
  assert.throws(() => children.register(child, { killProcessGroup: true }), /no reaper/);
  await once(child, 'exit');
  // The entry is added only after the reaper accepts the group, so the drain finds nothing to
  // count.
  assert.deepEqual(await children.drain('test'), { killedCount: 0, unresolvedCount: 0 });
});

test('on Windows a tree is ended by taskkill, tried twice, and the pending kill is shared', async () => {
  const runs: (readonly string[])[] = [];
  const tools = {
    platform: 'win32',
    spawn: (command: string, args: readonly string[]) => {
      runs.push([command, ...args]);
      const run = new EventEmitter();
      // The microtask runs after the caller has attached its listeners. The first run answers 1, a
      // failure, and the second 0.
      queueMicrotask(() => run.emit('exit', runs.length === 1 ? 1 : 0, null));
      return run;
    },
  } as unknown as KillTools;
  const state = Object.assign(new EventEmitter(), {
    pid: 4242,
    exitCode: null,
    signalCode: null as string | null,
    // The fake taskkill ends nothing, so after the second run the child still looks live and the
    // direct kill is what sets signalCode.
    kill: (signal: string) => {
      state.signalCode = signal;
      return state.emit('exit', null, signal);
    },
  });
  const child = state as unknown as ChildProcess;
  const children = new ManagedChildren({ tools });
  children.register(child, { label: 'document-engine' });
  const kill = children.forceKill(child, 'test');
  // Started while the first kill is pending, it joins that kill: two taskkill runs are recorded
  // and not four.
  const drain = children.drain('test');
  await kill;
  assert.deepEqual(await drain, { killedCount: 1, unresolvedCount: 0 });
  assert.deepEqual(runs, Array(2).fill(['C:\\Windows\\System32\\taskkill.exe', '/PID', '4242', '/T', '/F']));
});
