import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { test } from 'node:test';

const HOST = `
  import { spawn } from 'node:child_process';
  import { guardBridges } from ${JSON.stringify(new URL('bridge-guard.ts', import.meta.url).href)};
  guardBridges();
  // It holds the host's output open for as long as it lives.
  const bridge = spawn('/bin/sh', ['-c', 'echo started; exec sleep 600', 'UNIX-LISTEN:x'], { stdio: 'inherit' });
  setInterval(() => {}, 1000);
`;

test('the bridges of the sandbox end with a host that is killed', { skip: process.platform !== 'linux' }, async () => {
  const host = spawn(process.execPath, ['--input-type=module', '-e', HOST], { stdio: ['ignore', 'pipe', 'inherit'] });
  assert.equal(String((await once(host.stdout, 'data'))[0]), 'started\n');
  host.kill('SIGKILL');
  await once(host.stdout, 'close');
});
