/*
 * Starts a host process that guards a sleeping child, then ends that host in one of two ways. The
 * child inherits the host's output, so the pipe closes only when both are gone, and that close is
 * what each test waits for.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { test } from 'node:test';

const host = (end: string) => `
  import { spawn } from 'node:child_process';
  import { guardBridges } from ${JSON.stringify(new URL('bridge-guard.ts', import.meta.url).href)};
  const guard = guardBridges();
  // It holds the host's output open for as long as it lives.
  const bridge = spawn('/bin/sh', ['-c', 'exec sleep 600', 'UNIX-LISTEN:x'], { stdio: 'inherit' });
  bridge.once('spawn', () => { ${end} });
  setInterval(() => {}, 1000);
`;

const skip = process.platform !== 'linux';
const start = (end: string) =>
  spawn(process.execPath, ['--input-type=module', '-e', host(end)], { stdio: ['ignore', 'pipe', 'inherit'] });

test('the bridges of the sandbox end with a host that is killed', { skip }, async () => {
  const killed = start('console.log("started");'); // the guard has heard of the bridge before
  assert.equal(String((await once(killed.stdout, 'data'))[0]), 'started\n');
  // No code of the host runs after SIGKILL: only the shell, at the end of its input, is left to
  // end the bridge.
  killed.kill('SIGKILL');
  await once(killed.stdout, 'close');
});

test('bridges that the runtime has forgotten end with their guard', { skip }, async () => {
  const ending = start('guard[Symbol.dispose](); setTimeout(() => process.exit(), 100);');
  // Unread output would hold back the close.
  ending.stdout.resume();
  await once(ending.stdout, 'close');
});
