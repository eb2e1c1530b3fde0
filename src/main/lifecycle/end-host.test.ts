/*
 * Starts the fixture host once for each scenario and reads its JSON lines until the output closes.
 * It then checks the exit code, the single reported outcome, the events and the process groups of
 * the children.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { fileURLToPath } from 'node:url';
import { createInterface } from 'node:readline';
import { test } from 'node:test';
import { isProcessGroupAlive } from '../managed-children/process-groups.ts';

// Each case is a real host with a child that ignores signals and a shell that left a server behind. However it ends,
// nothing of them may remain, the outcome and the exit code are the true ones, and the process ends by itself.
const started = ['second stage', 'ready'];
const ended = ['audit log closed', 'container released', 'cleaned up'];
/**
 * These boots fail in the first module, so the second never opens the audit log and has none to
 * close.
 */
const withoutServices = ['container released', 'cleaned up'];

for (const [name, outcome, events, exitCode = 0] of [
  ['orderly', 'completed', [...started, ...ended]],
  ['a signal', 'completed', [...started, ...ended]],
  ['a step hangs', 'timed-out', [...started, ...ended], 1],
  ['a service hangs', 'timed-out', [...started, ...ended], 1],
  ['a step throws', 'failed', [...started, ...ended], 1],
  ['a document never closes', 'completed', [...started, 'beforeShutdown', ...ended]],
  ['the host does not close', 'timed-out', [...started, ...ended], 1],
  ['the boot fails', 'completed', ['boot failed', ...withoutServices], 1],
  ['quit during the boot', 'completed', ['boot failed', ...withoutServices], 1],
] as const) {
  test(`a host ends and leaves nothing behind: ${name}`, async () => {
    const fixture = fileURLToPath(new URL('end-host.fixture.ts', import.meta.url));
    const host = spawn(process.execPath, [fixture, name], { stdio: ['ignore', 'pipe', 'ignore'] });
    // Listens before the output is read, since the exit event could otherwise pass unheard.
    const exit = once(host, 'exit');
    const seen: { event: string; detail?: unknown }[] = [];
    for await (const line of createInterface({ input: host.stdout })) {
      seen.push(JSON.parse(line));
      // Waits for ready, so the signal meets a host that is fully up with both children running.
      if (name === 'a signal' && line.includes('ready')) host.kill('SIGTERM');
    }
    // The null is the signal: the host exited by itself and was not killed by the SIGTERM.
    assert.deepEqual(await exit, [exitCode, null]);
    assert.deepEqual(
      seen.filter(({ event }) => event === 'outcome'),
      [{ event: 'outcome', detail: outcome }],
    );
    const order = seen.map(({ event }) => event).filter((event) => event !== 'started' && event !== 'outcome');
    // The order counts only for a completed shutdown. For the other outcomes both lists are
    // sorted, so just the same events must appear.
    assert.deepEqual(
      outcome === 'completed' ? order : order.toSorted(),
      outcome === 'completed' ? events : events.toSorted(),
    );
    const groups = seen.flatMap(({ event, detail }) => (event === 'started' ? [(detail as number[])[0]!] : []));
    // Without this count, a host that started no children would pass the next check with an empty
    // list.
    assert.equal(groups.length, 2);
    assert.deepEqual(groups.filter(isProcessGroupAlive), []);
  });
}
