/*
 * Checks a StarredStore through its file: a second store on the same path shows what was really
 * written, and load() makes a store read a file that the test has changed. All files lie under one
 * temporary root, which is removed after the last test.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { StarredStore } from './starred-store.ts';

const root = mkdtempSync(join(tmpdir(), 'qor-starred-'));
after(() => rmSync(root, { recursive: true }));
let files = 0;
/**
 * Each call names a new numbered folder that is not created here, so the tests do not share stars.
 */
const newFile = () => join(root, String((files += 1)), 'starred.json');
const star = (messageIndex: number, text = 't') => ({ sessionId: 's', messageIndex, role: 'user', text });

test('stars are kept, the first one of a message wins, and the latest is listed first', () => {
  const filePath = newFile();
  const store = new StarredStore({ filePath });
  const second = store.add({ ...star(2), starredAt: '2026-01-02' });
  const tenth = store.add({ ...star(10), starredAt: '2026-01-10' });
  // Strict equality on objects: the second add hands back the first star itself, and the text
  // 'other' is dropped.
  assert.equal(store.add(star(2, 'other')), second);

  const next = new StarredStore({ filePath });
  assert.deepEqual(next.list(), [tenth, second]);
  // Within a session the lower index comes first. 2 and 10 tell number order from text order,
  // where '10' would precede '2'.
  assert.deepEqual(next.listBySession('s'), [second, tenth]);
  assert.equal(next.remove('unknown'), false);
  assert.equal(next.removeBySessionAndIndex('s', 2), true);
  assert.deepEqual(new StarredStore({ filePath }).list(), [tenth]);
  next.clear();
  assert.deepEqual(new StarredStore({ filePath }).list(), []);
});

test('one invalid entry costs only itself, a damaged file is put aside', () => {
  const filePath = newFile();
  const store = new StarredStore({ filePath });
  const item = store.add(star(1));
  // The first entry has a number for its text and the second is null; only the third is valid.
  writeFileSync(filePath, JSON.stringify([{ ...item, text: 5 }, null, item]));
  store.load();
  assert.deepEqual(store.list(), [item]);

  // Thirty characters cut the JSON off in the middle, so the file as a whole cannot be parsed.
  const half = JSON.stringify([item]).slice(0, 30);
  writeFileSync(filePath, half);
  store.load();
  assert.deepEqual(store.list(), []);
  store.add(star(2));
  const folder = join(filePath, '..');
  const aside = readdirSync(folder).find((name) => name.includes('damaged'));
  // The damaged text is still there unchanged under another name, even after a new star was added.
  assert.equal(readFileSync(join(folder, aside!), 'utf8'), half);
});

test('a change that cannot be written did not happen, and nothing unread is written over', () => {
  const filePath = newFile();
  const store = new StarredStore({ filePath });
  // A folder where the file should be makes both writing and reading fail.
  mkdirSync(filePath, { recursive: true });
  assert.throws(() => store.add(star(1)));
  // The failed add must not leave its star in memory either.
  assert.deepEqual(store.list(), []);
  store.load();
  // After the failed load the refusal names the unread file as its reason.
  assert.throws(() => store.add(star(1)), /could not be read/);
});
