/*
 * Runs the handoff and the relay against real shells, fifos and pseudo-terminals, and checks the
 * pure helpers by the text of their errors. The tests that start a handoff share one temporary
 * root, and some end by asserting that it is empty, so a file or folder left behind by one test
 * can fail a later one. The handoff tests are skipped on Windows, and the relay test runs on Linux
 * only.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { spawnPty } from './host-lane.ts';
import { assertInnerPtyRelay, innerPtyShellCommand } from './inner-pty-relay.ts';
import {
  createTerminalTtyHandoff,
  ownPtySlavePath,
  renderHandoffScript,
  spawnThroughHandoff,
  TRAMPOLINE_ENV,
} from './tty-handoff.ts';

const skip = process.platform === 'win32';
const root = mkdtempSync(join(tmpdir(), 'qor-handoff-'));
after(() => rmSync(root, { recursive: true }));

test('a waiting shell becomes the program that it is handed, with its environment alone', { skip }, async () => {
  const handoff = await createTerminalTtyHandoff(root);
  const { file, args } = handoff.trampoline;
  // LEFT belongs to the waiting shell alone. The script replaces that shell through `env -i`, so
  // LEFT must be missing from the output below.
  const shell = spawn(file, args, { env: { ...TRAMPOLINE_ENV, LEFT: 'over' }, stdio: ['ignore', 'pipe', 'inherit'] });
  let output = '';
  shell.stdout.setEncoding('utf8').on('data', (text) => (output += text));
  const closed = once(shell, 'close'); // it can be over before the delivery has settled
  // A holds a quote that would end a naively quoted word, and B is empty, which must still arrive
  // as a variable.
  await handoff.deliver(renderHandoffScript(['/usr/bin/env'], { A: "it's", B: '' }));
  await closed;
  assert.deepEqual(output.trim().split('\n'), ["A=it's", 'B=']);
  // Both calls share one removal; a second rmdir of the same folder would fail.
  await Promise.all([handoff.dispose(), handoff.dispose()]);
  assert.deepEqual(readdirSync(root), []);
});

test('nobody waits for a shell that never reads', { skip }, async () => {
  const handoff = await createTerminalTtyHandoff(root);
  // With no reader, opening the fifo for writing blocks until the 20 ms are over.
  await assert.rejects(handoff.deliver('x', { timeoutMs: 20 }), /did not take its command within 20 ms/);
  const abort = new AbortController();
  const delivery = handoff.deliver('x', { signal: abort.signal });
  abort.abort();
  await assert.rejects(delivery, /exited before taking its command/);
  await handoff.dispose();
});

const startTerminal = (script: string) =>
  spawnThroughHandoff(
    (file, args) => spawnPty(file, args, { cwd: root, cols: 80, rows: 24, env: { ...TRAMPOLINE_ENV } }),
    async () => renderHandoffScript(['/bin/sh', '-c', script], {}),
    { signal: new AbortController().signal, root },
  );

test('what the handed program says before somebody listens is kept', { skip }, async () => {
  const said = join(root, 'said');
  const pty = await startTerminal(`echo first; : > '${said}'; read line`);
  // The file appears after `echo first` has run, so the output already exists while the terminal
  // is still paused and has no listener.
  while (!existsSync(said)) await new Promise((resolve) => setTimeout(resolve, 10));
  const first = new Promise((resolve) => pty.onData(resolve));
  pty.resume();
  assert.equal(await first, 'first\r\n');
  const ended = new Promise((resolve) => pty.onExit(resolve));
  pty.write('\r');
  await ended;
  // The next test expects an empty root.
  rmSync(said);
});

test('a terminal that ends before it takes its command is a failed start', { skip }, async () => {
  // This spawn ignores the trampoline that it is given, so the fifo never gets a reader.
  const start = spawnThroughHandoff(
    () => spawnPty('/bin/sh', ['-c', 'exit 3'], { cwd: root, cols: 80, rows: 24, env: {} }),
    async () => 'exit\n',
    { signal: new AbortController().signal, root },
  );
  // The message depends on timing: an exit during the delivery gives the first, one noticed before
  // it the second.
  await assert.rejects(start, /exited before taking its command|ended as soon as it was started/);
  assert.deepEqual(readdirSync(root), []);
});

// '/a=b' is absolute, but env(1) would take it for a variable and not for the program.
for (const [name, argv, environment, message] of [
  ['a relative program', ['ls'], {}, /must start with an absolute program path \(got "ls"\)/],
  ['a program that reads as a variable', ['/a=b'], {}, /absolute program path/],
  ['no program', [], {}, /got undefined/],
  ['a name with a dash', ['/a'], { 'A-B': '' }, /environment entry "A-B"/],
  ['a NUL', ['/a', '\0'], {}, /contains a NUL byte/],
] as const) {
  test(`${name} is not handed over`, () => {
    assert.throws(() => renderHandoffScript(argv, environment as Record<string, string>), message);
  });
}

test('the name of the terminal is known or an error', () => {
  // At least three digits are required, so ttys012 passes and ttys12 does not.
  assert.equal(ownPtySlavePath({ ptsName: '/dev/ttys012' }), '/dev/ttys012');
  assert.throws(() => ownPtySlavePath({ ptsName: '/dev/ttys12' }), /reported no slave device \(got "\/dev\/ttys12"\)/);
});

test('the relay is the one whose options we know', { skip: process.platform !== 'linux' }, async () => {
  await assert.rejects(
    assertInnerPtyRelay('/usr/bin/nothing'),
    /needs util-linux script\(1\) at \/usr\/bin\/nothing to give/,
  );
  // This program exists and answers, so the refusal rests on what it reports about itself.
  await assert.rejects(assertInnerPtyRelay('/usr/bin/env'), /; it reports "env/);
  await assertInnerPtyRelay();
  const command = innerPtyShellCommand('/bin/sh', {
    command: '/usr/bin/env',
    args: ['sh', '-c', 'tty; echo "$SHELL"; exit 4'],
  });
  const shell = spawn('/bin/sh', ['-c', command], { stdio: ['ignore', 'pipe', 'inherit'] });
  let output = '';
  shell.stdout.setEncoding('utf8').on('data', (text) => (output += text));
  const [code] = await once(shell, 'close');
  // The exit code of the inner program has to come through the relay, and `tty` has to name a
  // terminal although the outer output is a pipe.
  assert.equal(code, 4);
  assert.match(output, /^\/dev\/pts\/\d+\r\n\/bin\/sh\r\n$/);
});
