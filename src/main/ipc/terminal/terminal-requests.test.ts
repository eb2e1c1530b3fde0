/*
 * Checks that terminals obey their own window alone, by calling the registered handlers directly
 * against a terminal manager from the fixture. Window 1 spawns a terminal and runs one command in
 * it; then every request of a table is made by window 2, which must be refused, and by window 1,
 * which must succeed.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { CHANNELS } from '../../../contract/channels.ts';
import { openTerminalWorld, TAB, until } from '../../terminal/terminal.fixture.ts';
import { registerTerminalIpc, type TerminalDomainContext } from './register-terminal-ipc.ts';

const { terminal } = CHANNELS;
const world = openTerminalWorld();
after(() => world.close());
const handlers = new Map<string, (sender: object, request: unknown) => unknown>();
registerTerminalIpc({
  // Keeps each handler under its channel instead of registering it, so `ask` can call it as a
  // window would.
  handle: (channel: string, _admission: object, answer: never) => void handlers.set(channel, answer),
  desktop: { getAppWindows: () => [1, 2].map((id) => ({ id, contents: { id: id * 10 } })) },
  terminals: world.manager,
  terminalFileEvidence: {
    // Gives back what it was handed, which lets the test see the directory and the blocks that the
    // handler chose.
    snapshot: async (cwd: string, blocks: { id: number }[]) => ({
      cwd,
      latestBlockId: blocks.at(-1)?.id ?? null,
      files: [],
      warnings: [],
    }),
  },
} as unknown as TerminalDomainContext);
/**
 * Window 2 sends with contents id 20, which the list of app windows above leads back to id 2.
 */
const ask = async (window: number, channel: string, request: object): Promise<any> =>
  handlers.get(channel)!({ contents: { id: window * 10 } }, request);

test('a window works with its own terminals, and no other reads, steers or closes them', async () => {
  const spawned = await ask(1, terminal.spawn, { tabId: TAB, lane: 'manual', purpose: 'workspace' });
  const { session } = spawned;
  const record = world.manager.liveRecord(session, 1)!;
  // Input waits for the prompt, and the table below for the finished block, since it expects that
  // block's command and output.
  await until(record, () => record.blocks.promptState() === 'ready');
  await ask(1, terminal.input, { ...session, data: 'echo secret\r' });
  await until(record, () => record.blocks.get(1)?.status === 'done');

  // Kill stands last, because the other requests need the terminal alive.
  const requests: [string, object, (answer: any) => unknown, unknown][] = [
    [terminal.preview, { tabId: TAB }, ({ command }) => command, 'echo secret'],
    [terminal.blocks, session, ({ blocks }) => [blocks.length, 'output' in blocks[0]], [1, false]],
    [terminal.block, { ...session, blockId: 1 }, ({ block }) => block.output, 'secret\n'],
    [terminal.fileReviews, session, ({ snapshot }) => [snapshot.cwd, snapshot.latestBlockId], [world.project, 1]],
    [terminal.control, { ...session, action: 'get' }, ({ control }) => control.agentInput, 'supported'],
    [terminal.resize, { ...session, cols: 100, rows: 30 }, ({ ok }) => ok, true],
    [terminal.kill, { tabId: TAB }, ({ ok }) => ok, true],
  ];
  for (const [channel, request, read, expected] of requests) {
    // The stranger asks first, so a kill that wrongly worked would make the owner's request after
    // it fail.
    assert.deepEqual(await ask(2, channel, request), { ok: false, error: 'stale-terminal-session' }, channel);
    assert.deepEqual(read(await ask(1, channel, request)), expected, channel);
  }
  await record.gone;
  // A ref that was good before is stale once the terminal has gone, for its owner too.
  assert.equal((await ask(1, terminal.input, { ...session, data: 'x' })).error, 'stale-terminal-session');
});
