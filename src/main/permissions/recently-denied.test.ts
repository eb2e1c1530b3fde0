/*
 * Exercises the store of refused calls against a real temporary folder, with a namespace per test
 * so that the files do not mix. The tests cover a rerun within the same run, a rerun through the
 * resolver after a restart, and what happens to stored entries that are malformed or too many. A
 * restart is imitated by opening a second store on the same folder.
 */
import assert from 'node:assert/strict';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { homeNamespace } from '../home/home-namespace.ts';
import { type DeniedCall, RecentlyDeniedStore, type RerunAnswer } from './recently-denied.ts';

let home: string;
before(async () => {
  home = await mkdtemp(join(tmpdir(), 'qor-denied-'));
});
after(() => rm(home, { recursive: true, force: true }));

const call = (change: Partial<DeniedCall> = {}): DeniedCall => ({
  toolName: 'bash',
  source: 'builtin',
  category: 'shell',
  inputSummary: '{}',
  sessionId: 's',
  ...change,
});

test('a refused call runs again once, and only once at a time', async () => {
  const totals: number[] = [];
  const store = new RecentlyDeniedStore(homeNamespace('one', home), ({ total }) => totals.push(total));
  // Holds the first rerun open until the second has been answered.
  const gate = Promise.withResolvers<void>();
  const id = await store.append(call({ rerun: () => gate.promise }));
  assert.deepEqual(
    (await store.list()).map((entry) => [entry.id, entry.reason, entry.rerunAvailable]),
    [[id, 'Denied', true]],
  );
  const first = store.rerun(id);
  // Both calls start before either is marked as running, so this one is turned away by the check
  // after the wait, not by the one at the entrance.
  const second = store.rerun(id);
  assert.deepEqual(await second, { ok: false, error: 'rerun-in-progress' });
  gate.resolve();
  assert.deepEqual(await first, { ok: true });
  // The first rerun used up the function, and no resolver is set to replace it.
  assert.deepEqual(await store.rerun(id), { ok: false, error: 'rerun-unavailable' });
  // One notice for the append, one when the rerun starts and one when it ends.
  assert.ok(totals.length >= 3);
});

test('after a restart a call is run again from its conversation, as long as that can be done', async () => {
  const folder = homeNamespace('two', home);
  const invocationRef = { toolUseId: 't' };
  // This function would reject if it were called, so the success further down must have come from
  // the resolver.
  await new RecentlyDeniedStore(folder).append(call({ invocationRef, rerun: () => Promise.reject(new Error('gone')) }));
  const store = new RecentlyDeniedStore(folder);
  const answers: RerunAnswer[] = [{ ok: true }, { ok: false, error: 'rerun-unavailable' }];
  store.setReplayResolver(async (asked) => {
    assert.deepEqual(asked, { invocationRef, sessionId: 's', toolName: 'bash', source: 'builtin' });
    return answers.shift()!;
  });
  const [entry] = await store.list();
  assert.equal(entry!.rerunAvailable, true);
  assert.deepEqual(await store.rerun(entry!.id), { ok: true });
  assert.deepEqual(await store.rerun(entry!.id), { ok: false, error: 'rerun-unavailable' });
  // The resolver's 'rerun-unavailable' is remembered, so the entry is no longer offered.
  assert.equal((await store.list())[0]!.rerunAvailable, false);
});

test('entries of another form are dropped, and old ones fall off the end', async () => {
  const folder = homeNamespace('three', home);
  const good = { ...call(), id: '0'.repeat(36), ts: '2024-01-02T03:04:05.678Z', reason: 'x' };
  // The second lacks milliseconds in its time, and the third has a source name as its category;
  // the first alone passes.
  const stored = [good, { ...good, ts: '2024-01-02T03:04:05Z' }, { ...good, category: 'mcp' }];
  await folder.writeJson('recently-denied.json', stored);
  const store = new RecentlyDeniedStore(folder);
  assert.equal((await store.list()).length, 1);
  // Started together but queued in call order. With the stored entry that makes 51, so the stored
  // one drops out, and the newest is listed first.
  await Promise.all(Array.from({ length: 50 }, (_, at) => store.append(call({ toolName: `tool ${at}` }))));
  const list = await store.list();
  assert.deepEqual([list.length, list[0]!.toolName, list.at(-1)!.toolName], [50, 'tool 49', 'tool 0']);
});
