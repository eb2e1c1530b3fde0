/*
 * Tests the reaper's bookkeeping against fake shells that record what is written to them, and its
 * real effect with a host process that is killed. The fakes show when a line is sent and what a
 * replacement shell is told. The last test uses real process groups and the real script.
 */
import assert from 'node:assert/strict';
import { spawn, type ChildProcess } from 'node:child_process';
import { EventEmitter, once } from 'node:events';
import { createInterface } from 'node:readline';
import { test } from 'node:test';
import { ProcessGroupReaper } from './process-group-reaper.ts';
import { isProcessGroupAlive } from './process-groups.ts';

/**
 * exitCode stays null even after an emitted exit, so the reaper has to learn of the end from the
 * event.
 */
function fakeReaper() {
  const lines: string[] = [];
  const stdin = Object.assign(new EventEmitter(), {
    writable: true,
    write: (text: string) => lines.push(text),
    end: () => (stdin.writable = false),
  });
  const child = Object.assign(new EventEmitter(), { exitCode: null, signalCode: null, stdin, unref: () => {} });
  return { child: child as unknown as ChildProcess, lines };
}

test('a group is registered once for all its holders, and a new reaper learns every group', () => {
  const reapers: ReturnType<typeof fakeReaper>[] = [];
  const start = () => (reapers.push(fakeReaper()), reapers.at(-1)!.child);
  const reaper = new ProcessGroupReaper({ spawn: start, respawnIntervalMs: 60_000 });
  for (const group of [20, 20, 30]) reaper.retain(group);
  reaper.release(20);
  // 20 was retained twice and released once. One holder is left, so there is no second +20 and no
  // -20.
  assert.deepEqual(reapers[0]!.lines, ['+20\n', '+30\n']);

  // The first respawn is not held back by the interval, and the new shell gets the groups in the
  // order of their registration.
  reapers[0]!.child.emit('exit', 1, null);
  assert.deepEqual(reapers[1]!.lines, ['+20\n', '+30\n']);
  reapers[1]!.child.emit('exit', 1, null); // twice within the interval: the next registration starts one
  assert.equal(reapers.length, 2);
  reaper.retain(40);
  reaper.release(20);
  // 40 is already on the list when the third shell starts, so it is sent once. The release then
  // takes the last holder of 20.
  assert.deepEqual(reapers[2]!.lines, ['+20\n', '+30\n', '+40\n', '-20\n']);
});

// A kill of -1 would strike every process that the user may signal. The failing spawn shows that
// the check comes before any shell is started.
for (const id of [1, 0, -5, 2.5, Number.NaN]) {
  test(`group ${id} is refused`, () => {
    const reaper = new ProcessGroupReaper({ spawn: () => assert.fail('started') });
    assert.throws(() => reaper.retain(id), { message: `[process-group-reaper] invalid process group id ${id}` });
  });
}

// The host registers two groups, lets go of the first and is killed: only the second may be ended.
test('a host that is killed leaves no registered group behind', async () => {
  const host = spawn(
    process.execPath,
    [
      '--input-type=module',
      '-e',
      `import { spawn } from 'node:child_process';
       import { ProcessGroupReaper } from ${JSON.stringify(import.meta.resolve('./process-group-reaper.ts'))};
       const reaper = new ProcessGroupReaper();
       const groups = [0, 1].map(() => spawn('/bin/sleep', ['600'], { detached: true, stdio: 'ignore' }).pid);
       for (const group of groups) reaper.retain(group);
       reaper.release(groups[0]);
       console.log(JSON.stringify(groups));
       setInterval(() => {}, 1000);`,
    ],
    { stdio: ['ignore', 'pipe', 'inherit'] },
  );
  // The line is printed after the release, so the host is not killed before it has made all three
  // calls.
  const [line] = await once(createInterface({ input: host.stdout }), 'line');
  const [released, held] = JSON.parse(line) as [number, number];
  host.kill('SIGKILL');
  while (isProcessGroupAlive(held)) await new Promise(setImmediate);
  // The script kills in the order of its list, so had the first group still been on it, it would
  // have been struck before the held one.
  assert.ok(isProcessGroupAlive(released));
  process.kill(-released, 'SIGKILL');
});
