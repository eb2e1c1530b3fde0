/*
 * Checks the memory's logs on real files in a temporary home: the capped append, the history with
 * its gaps and scrubbing, and the record of uses. Several tests damage or block a file by hand
 * between calls, so the order of their steps matters.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryHome } from '../home/temporary-home.fixture.ts';
import { attachLogTarget } from '../logging/logger.ts';
import { appendJsonlCapped } from './capped-jsonl.ts';
import { MemoryHistory } from './history.ts';
import { MemoryUsageLog, memoryUsagePath } from './usage-log.ts';

// Swallows the log output, since some of the failures here are provoked on purpose.
attachLogTarget({ write: () => {} });

const [one, two] = ['11111111-1111-4111-8111-111111111111', '22222222-2222-4222-8222-222222222222'] as const;
const change = (memoryId: string, text: string, at?: string) =>
  ({ memoryId, op: 'updated', actor: 'user', before: text, after: text, ...(at && { at }) }) as const;

test('a log that would pass its cap keeps its newest half', async (t) => {
  const path = join(temporaryHome(t), 'log.jsonl');
  const record = (n: number) => ({ n, pad: 'x'.repeat(80) });
  // Numbers of one digit make all records equally long, so a cap of `8 * size` means eight lines.
  const size = Buffer.byteLength(`${JSON.stringify(record(1))}\n`);
  await appendJsonlCapped(path, [1, 2, 3, 4, 5, 6, 7].map(record), 8 * size);
  // Leaves a line without an end, as an interrupted write would.
  writeFileSync(path, `${readFileSync(path, 'utf8')}{"unfinished`);
  // Seven lines, the fragment and two more pass the cap of eight. Half of it holds four lines, so
  // 6 to 9 remain and the fragment is gone.
  assert.deepEqual(await appendJsonlCapped(path, [8, 9].map(record), 8 * size), { rotated: true });
  const kept = readFileSync(path, 'utf8')
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line).n);
  assert.deepEqual(kept, [6, 7, 8, 9]);
  for (const cap of [0, -1, 1.5]) await assert.rejects(appendJsonlCapped(path, [], cap), /positive integer/);
});

test('a history says what it no longer knows', async (t) => {
  const folder = join(temporaryHome(t), 'memories');
  mkdirSync(folder);
  const history = new MemoryHistory(folder, { maxBytes: 1_000 });
  const times = [1, 2, 3, 4, 5].map((day) => `2026-01-0${day}T00:00:00.000Z`);
  // A line takes roughly 260 bytes, so three fit into 1,000 and the fourth makes the log rotate.
  for (const at of times) await history.record(change(one, 'x'.repeat(60), at));
  const { entries, truncatedBefore, historyIncomplete } = await history.read(one.toUpperCase());
  assert.equal(entries.length < times.length, true);
  assert.equal(truncatedBefore, entries[0]!.at);
  // Lines lost to rotation are told by `truncatedBefore` alone and are no gap of this note.
  assert.equal(historyIncomplete, undefined);

  const path = join(folder, 'memory-history.jsonl');
  // Adds two damaged lines: one that still names its note, and one that names nobody.
  writeFileSync(path, `${readFileSync(path, 'utf8')}{"v":1,"memoryId":"${two}","after":"secret"\nnoise\n`);
  assert.equal((await history.read(one)).historyIncomplete, true, 'nobody knows whose the noise was');
  await history.scrub(two);
  await history.scrub(one);
  const text = readFileSync(path, 'utf8');
  assert.doesNotMatch(text, /secret|xxx/);
  // It holds neither id, so no scrub may claim it.
  assert.match(text, /noise/);
});

test('a change that could not be recorded is remembered as a gap until the note is forgotten', async (t) => {
  const folder = join(temporaryHome(t), 'memories');
  // A folder in the place of the log makes the append fail, while the state file beside it can
  // still be written.
  mkdirSync(join(folder, 'memory-history.jsonl'), { recursive: true });
  const history = new MemoryHistory(folder);
  await history.record(change(one, 'lost'));
  rmSync(join(folder, 'memory-history.jsonl'), { recursive: true });
  await history.record(change(two, 'kept'));
  // A new object starts with no marks in memory, so the gap it reports must come from the state
  // file.
  const again = new MemoryHistory(folder);
  assert.deepEqual(await again.read(one), { entries: [], historyIncomplete: true });
  assert.equal((await again.read(two)).historyIncomplete, undefined);
  await again.scrub(one);
  assert.deepEqual(await again.read(one), { entries: [] });
});

test('each use of a note is one record, and what is no use is refused', async (t) => {
  const home = temporaryHome(t);
  const log = new MemoryUsageLog({ qorDir: home, now: () => new Date(0) });
  log.record({ memoryIds: [one, two], via: 'searched', sessionId: 's1' });
  // A use without notes writes no line, as the comparison at the end shows.
  log.record({ memoryIds: [], via: 'read', sessionId: 's1' });
  const use = { memoryIds: [one], via: 'read', sessionId: 's1' } as const;
  // One wrong value at a time over an otherwise valid use, so each refusal has a single cause.
  // They are thrown at once and leave nothing in the file.
  for (const wrong of [{ via: 'written' }, { store: 'attic' }, { sessionId: '../x' }, { anchorMessageId: '' }]) {
    assert.throws(() => log.record({ ...use, ...wrong } as typeof use));
  }
  // `record` does not wait for the disk, so the file is complete only after this.
  await log.whenIdle();
  const at = '1970-01-01T00:00:00.000Z';
  const lines = [one, two].map((memoryId) => JSON.stringify({ v: 1, memoryId, via: 'searched', sessionId: 's1', at }));
  assert.equal(readFileSync(memoryUsagePath(home), 'utf8'), `${lines.join('\n')}\n`);
});
