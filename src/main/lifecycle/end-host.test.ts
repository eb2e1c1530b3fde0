import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { fileURLToPath } from 'node:url';
import { createInterface } from 'node:readline';
import { test } from 'node:test';
import { isProcessGroupAlive } from '../managed-children/process-groups.ts';

// Each case is a real host with a child that ignores signals and a shell that left a server behind. However it ends,
// nothing of them may remain, the outcome is the true one, and the process ends by itself.
const second = 'second stage';
const usual = ['container released', 'cleaned up'];

for (const [name, outcome, events, exitCode = 0] of [
  ['orderly', 'completed', [second, 'ready', ...usual]],
  ['a signal', 'completed', [second, 'ready', ...usual]],
  ['a step hangs', 'timed-out', [second, 'ready', ...usual]],
  ['a service hangs', 'timed-out', [second, 'ready', ...usual]],
  ['a step throws', 'failed', [second, 'ready', ...usual]],
  ['a document never closes', 'completed', [second, 'ready', 'beforeShutdown', ...usual]],
  ['the host does not close', 'timed-out', [second, 'ready', ...usual]],
  ['the boot fails', 'completed', ['boot failed', ...usual], 1],
  ['quit during the boot', 'completed', ['boot failed', ...usual], 1],
] as const) {
  test(`a host ends and leaves nothing behind: ${name}`, async () => {
    const fixture = fileURLToPath(new URL('end-host.fixture.ts', import.meta.url));
    const host = spawn(process.execPath, [fixture, name], { stdio: ['ignore', 'pipe', 'ignore'] });
    const exit = once(host, 'exit');
    const seen: { event: string; detail?: unknown }[] = [];
    for await (const line of createInterface({ input: host.stdout })) {
      seen.push(JSON.parse(line));
      if (name === 'a signal' && line.includes('ready')) host.kill('SIGTERM');
    }
    assert.deepEqual(await exit, [exitCode, null]);
    assert.deepEqual(
      seen.filter(({ event }) => event === 'outcome'),
      [{ event: 'outcome', detail: outcome }],
    );
    assert.deepEqual(
      seen.map(({ event }) => event).filter((event) => event !== 'started' && event !== 'outcome'),
      events,
    );
    const groups = seen.flatMap(({ event, detail }) => (event === 'started' ? [(detail as number[])[0]!] : []));
    assert.equal(groups.length, 2);
    assert.deepEqual(groups.filter(isProcessGroupAlive), []);
  });
}
