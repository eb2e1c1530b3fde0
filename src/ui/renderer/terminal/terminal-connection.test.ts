/*
 * Runs the connection and the tab store against a fake host, through the same API surface the
 * window uses. Tests fire host events by hand and then look at the collected output, the snapshots
 * or the arguments the host received. The first two cover one connection from spawn to exit and
 * after a refusal; the last two cover what the store does when tabs leave and when terminals ring.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { createFakeHost } from '../../../../test/fake-host.ts';
import { buildTerminalApiSurface } from '../../../bridge/terminal-api-surface.ts';
import { openChannels } from '../../../bridge/channels.ts';
import { CHANNELS } from '../../../contract/channels.ts';
import type { TerminalSessionInfo, TerminalSpawnResult } from '../../../shared/terminal-session.ts';
import { TerminalConnection } from './terminal-connection.ts';
import { TerminalTabs } from './terminal-tabs.ts';

const { terminal } = CHANNELS;
const tabId = 'terminal:0123abcd-1';
const session: TerminalSessionInfo = {
  ...{ tabId, lane: 'manual', terminalSessionId: 'one', substrate: 'host', initialCwd: '/p', currentCwd: null },
  ...{ cwdSource: 'unavailable', shellIntegration: false },
};
/**
 * Fields in `more` win over the defaults, so `{ replayed: true }` turns a fresh start into a
 * joined one.
 */
const started = (more: object = {}): TerminalSpawnResult => ({
  ...{ ok: true, tabId, replayed: false, session, blockMarkerToken: 'token' },
  ...more,
});

/**
 * `spawn` runs while the connection waits for its answer, so a test can fire events from inside
 * it. The folder and the project root differ on purpose: the request shows which one was used.
 */
function connect(spawn: () => TerminalSpawnResult | Promise<TerminalSpawnResult>) {
  const control = { mode: 'available', generation: 0, agentInput: 'supported' } as const;
  const host = createFakeHost({
    [terminal.spawn]: spawn,
    [terminal.control]: () => ({ ok: true, control }),
    [terminal.resize]: () => ({ ok: true }),
    [terminal.input]: () => ({ ok: true }),
    [terminal.kill]: () => ({ ok: true }),
  });
  const output: [string, boolean][] = [];
  const api = buildTerminalApiSurface(openChannels(host.link));
  const connection = new TerminalConnection({
    ...{ api, tabId, purpose: 'workspace', cwd: '/p/gone', projectRoot: '/p' },
    onOutput: (chunk, replayed) => output.push([chunk, replayed]),
    onSession: () => {},
  });
  return { host, api, connection, output };
}
const size = { cols: 80, rows: 24 };

test('output that comes before the answer belongs to the session that the answer names', async () => {
  const { host, connection, output } = connect(() => {
    // Both chunks come before the answer and are held back. The answer names session `one`, so
    // `old` is dropped and `again` is passed on as replayed.
    host.fire(terminal.data, { ...session, terminalSessionId: 'older', chunk: 'old' });
    host.fire(terminal.data, { ...session, chunk: 'again' });
    return started({ replayed: true });
  });
  await connection.start(size);
  // From here on output passes straight through and counts as new, while the chunk of the other
  // tab stops at the tab check.
  host.fire(terminal.data, { ...session, chunk: 'new' });
  host.fire(terminal.data, { ...session, tabId: 'terminal:0123abcd-2', chunk: 'other' });
  assert.deepEqual(output, [
    ['again', true],
    ['new', false],
  ]);
  // The size never changed, so this single resize is due to the replay alone.
  assert.equal(host.argsOf(terminal.resize).length, 1, 'the shell may still have the size of another view');
  host.fire(terminal.exit, { ...session, exitCode: 3 });
  assert.equal(connection.getSnapshot().kind, 'ended');
  connection[Symbol.dispose]();
  assert.equal(host.listeners(terminal.data), 0);
});

test('a terminal whose folder was refused starts in the project the next time', async () => {
  // Answers are handed out in order. The second start finds the state `refused` and therefore asks
  // for `/p`.
  const answers: TerminalSpawnResult[] = [{ ok: false, reason: 'spawn-failed', message: 'terminal cwd …' }, started()];
  const { host, connection } = connect(() => answers.shift()!);
  await connection.start(size);
  assert.equal(connection.getSnapshot().kind, 'refused');
  await connection.start(size);
  assert.equal(connection.getSnapshot().kind, 'running');
  assert.deepEqual(
    host.argsOf(terminal.spawn).map(([request]) => (request as { cwd?: string }).cwd),
    ['/p/gone', '/p'],
  );
});

test('a shell ends when its tab has left the window, and not while it moves', () => {
  // `follow` looks again in a timeout of 0, which under the mocked clock fires only on a tick.
  mock.timers.enable({ apis: ['setTimeout'] });
  const { host, api } = connect(started);
  let isOpen = true;
  const tabs = new TerminalTabs({ api, openTerminals: () => new Set(isOpen ? [tabId] : []) });
  tabs.follow();
  // The first look finds the tab open, so it is merely known from now on.
  mock.timers.tick(1);
  tabs.noteStarted(session);
  // The tab is gone when `follow` is called but back when the timer fires, and only the second
  // moment counts.
  isOpen = false;
  tabs.follow();
  isOpen = true; // it has arrived elsewhere
  mock.timers.tick(1);
  assert.deepEqual(host.argsOf(terminal.kill), []);
  isOpen = false;
  tabs.follow();
  mock.timers.tick(1);
  assert.deepEqual(host.argsOf(terminal.kill), [[{ tabId }]]);
  mock.timers.reset();
});

test('a terminal that rings while the user looks elsewhere wants to be looked at', () => {
  const { host, api } = connect(started);
  const tabs = new TerminalTabs({ api, openTerminals: () => new Set([tabId]) });
  const wantsLook = () => tabs.getSnapshot().attention.has(tabId);
  const write = (chunk: string) => host.fire(terminal.data, { ...session, chunk });
  // Two bell characters, and each closes a sequence opened by `ESC ]`. What is left is `text` and
  // `$ `, which does not ring.
  write('\u001b]0;title\u0007text\u001b]133;A\u0007$ ');
  assert.equal(wantsLook(), false, 'titles and reports end with the same character');
  write('done\u0007');
  assert.equal(wantsLook(), true);
  // Watching clears the mark and keeps later bells from setting it, until `leave` is called.
  const leave = tabs.watch(tabId, true);
  assert.equal(wantsLook(), false);
  write('\u0007');
  assert.equal(wantsLook(), false);
  leave?.();
  // The first bell character ends the report; the second stands outside it and rings.
  write('\u001b]133;D\u0007\u0007');
  assert.equal(wantsLook(), true);
});
