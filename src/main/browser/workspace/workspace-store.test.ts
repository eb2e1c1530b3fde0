/*
 * Runs the store against real files in a temporary home, replacing only the clock or `writeJson`
 * where a test needs control over them. One test follows the lists through a second store
 * instance, to show that order, replacement and refusals reach the disk. The others give the store
 * a file it must refuse, a write that fails, and a burst of visits that has to end in very few
 * writes. Each test calls `temporaryHome` before it builds a store, because the default folder is
 * looked up in the constructor.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { homeNamespace } from '../../home/home-namespace.ts';
import { temporaryHome } from '../../home/temporary-home.fixture.ts';
import { BrowserWorkspaceStore } from './workspace-store.ts';

/**
 * The address already has the form that the store writes, with the slash at the end, so it can
 * stand in a file as it is.
 */
const page = { url: 'https://a.example/', title: 'A', at: 1 };
const rule = { origin: 'https://a.example', permission: 'camera', decision: 'allow' } as const;
const sound = { version: 1, bookmarks: [page], history: [], sitePermissions: [rule] };

test('the library survives a restart, the newest first and nothing twice', async (t) => {
  temporaryHome(t);
  // Ticks once for each entry that is stamped, so the `at` values below show which calls made an
  // entry.
  let now = 0;
  const store = new BrowserWorkspaceStore(undefined, () => ++now);
  assert.deepEqual(await store.snapshot(), { bookmarks: [], history: [], sitePermissions: [], storageStatus: 'ready' });
  const bookmark = (url: string, bookmarked = true) => store.setBookmark({ url, title: '', bookmarked });
  // The first and third address are the same page once normalised. The stamps are 1, 2 and 3, and
  // the third entry replaces the first, which leaves a at 3 before b at 2.
  await Promise.all([bookmark('https://a.example'), bookmark('https://b.example'), bookmark('https://a.example/')]);
  await bookmark('https://c.example');
  // Removal does not read the clock: c was stamped 4 when it was added, so the visit below gets 5.
  await bookmark('https://c.example', false);
  // Only the first address is recorded. The other two are refused without an error and without a
  // tick.
  for (const address of ['https://a.example/', 'file:///etc/passwd', 'https://user@b.example/'])
    await store.recordVisit(address, 'x'.repeat(400));
  await store.updateHistoryTitle('https://a.example/', 'A');
  await store.setSitePermission(rule);
  await store.setSitePermission({ ...rule, decision: 'block' });
  await store.setSitePermission({ ...rule, permission: 'microphone' });
  // Going back to "ask" removes the microphone rule, so only the camera rule is left in the file.
  await store.setSitePermission({ ...rule, permission: 'microphone', decision: 'ask' });

  const again = new BrowserWorkspaceStore();
  assert.equal(again.peekDecision(rule.origin, 'microphone'), 'block', 'nothing is known yet');
  const { bookmarks, history, sitePermissions } = await again.snapshot();
  assert.deepEqual(
    bookmarks.map(({ url, at }) => [url, at]),
    [
      ['https://a.example/', 3],
      ['https://b.example/', 2],
    ],
  );
  assert.deepEqual(history, [{ url: 'https://a.example/', title: 'A', at: 5 }]);
  assert.deepEqual(sitePermissions, [{ ...rule, decision: 'block' }]);
  assert.deepEqual(
    [again.peekDecision(rule.origin, 'camera'), again.peekDecision(rule.origin, 'microphone')],
    ['block', 'ask'],
  );
});

// Every case but the first keeps the camera rule or bookmark of `sound`, so a store that took over
// part of such a file would be noticed.
for (const [name, content] of [
  ['no JSON', '{'],
  ['of another version', { ...sound, version: 2 }],
  ['with a field too many', { ...sound, more: 1 }],
  ['with a rule for a path', { ...sound, sitePermissions: [{ ...rule, origin: 'https://a.example/x' }] }],
] as const) {
  test(`a library that is ${name} stays as it is, and no site is allowed anything`, async (t) => {
    temporaryHome(t);
    const { dir } = homeNamespace('browser-workspace');
    const file = join(dir, 'workspace.json');
    const text = typeof content === 'string' ? content : JSON.stringify(content);
    mkdirSync(dir, { recursive: true });
    writeFileSync(file, text);
    const store = new BrowserWorkspaceStore();
    const { storageStatus, bookmarks } = await store.snapshot();
    assert.deepEqual([storageStatus, bookmarks], ['corrupt', []]);
    // The change is refused before it is queued, which is why the text compared below is still the
    // same.
    await assert.rejects(store.clearHistory(), { code: 'storage-unavailable' });
    assert.equal(store.peekDecision(rule.origin, 'camera'), 'block');
    assert.equal(readFileSync(file, 'utf8'), text);
  });
}

test('a change that could not be written is told to who asked, and later ones are tried', async (t) => {
  temporaryHome(t);
  const folder = homeNamespace('browser-workspace');
  let isFull = true;
  // Reads `isFull` at each call, so the same store first fails and then succeeds.
  const writeJson = (name: string, value: unknown) =>
    isFull ? Promise.reject(new Error('ENOSPC')) : folder.writeJson(name, value);
  const store = new BrowserWorkspaceStore({ dir: folder.dir, writeJson });
  await assert.rejects(store.setSitePermission(rule), { code: 'storage-unavailable' });
  // The rule that failed must not linger in memory, where it would be lost at the next start.
  assert.equal(await store.decision(rule.origin, 'camera'), 'ask');
  isFull = false;
  await store.setSitePermission(rule);
  assert.equal(await store.decision(rule.origin, 'camera'), 'allow');
});

test('pages that navigate faster than the disk writes are written down together', async (t) => {
  temporaryHome(t);
  const folder = homeNamespace('browser-workspace');
  let writes = 0;
  const writeJson = (name: string, value: unknown) => {
    writes++;
    return folder.writeJson(name, value);
  };
  const store = new BrowserWorkspaceStore({ dir: folder.dir, writeJson });
  await store.load();
  // Each visit is put in front of those before it, so number 199 ends up first although all 200
  // share a write.
  const visits = Array.from({ length: 200 }, (_, at) => store.recordVisit(`https://a.example/${at}`, ''));
  await Promise.all(visits);
  const { history } = await store.snapshot();
  assert.deepEqual([history.length, history[0]?.url], [200, 'https://a.example/199']);
  assert.ok(writes <= 2, `${writes} writes`);
});
