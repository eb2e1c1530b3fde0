/*
 * Drives FolderBrowser with no user interface and with a listDir whose promises stay open until a
 * test answers them. That lets a test decide when a listing arrives, even after the column it
 * belongs to has been closed. A test calls the browser, answers through list, and reads the
 * outcome from the snapshot or from the places passed to onMoved.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { WorkspaceEntry } from '../../../contract/types/workspace.ts';
import { FolderBrowser } from './folder-browser.ts';
import type { Listing } from './folder-state.ts';

const entry = (path: string, type: WorkspaceEntry['type'] = 'directory'): WorkspaceEntry => ({
  ...{ path, type, name: path.split('/').at(-1)!, size: 1, mtimeMs: 1, birthtimeMs: 1 },
});
const folders: Record<string, WorkspaceEntry[]> = {
  '/p': [entry('/p/a'), entry('/p/ab'), entry('/p/link', 'link'), entry('/p/x.md', 'file')],
  '/p/a': [entry('/p/a/b')],
  '/p/a/b': [entry('/p/a/b/c.ts', 'file')],
  '/p/ab': [],
};
/**
 * setImmediate fires after the waiting promise callbacks have run, so by then the browser has
 * taken in the listing that was just answered.
 */
const settled = () => new Promise(setImmediate);

async function browse() {
  const asked: { dir: string; answer: (result: Listing) => void }[] = [];
  const places: unknown[] = [];
  const browser = new FolderBrowser('/p', {
    listDir: (dir) => new Promise((answer) => asked.push({ dir, answer })),
    onMoved: (place) => places.push(place),
  });
  const list = async (...dirs: string[]) => {
    for (const dir of dirs) {
      // A retried folder has been asked for twice; the first question is already settled, so the
      // answer must go to the latest one.
      const open = asked.findLast((question) => question.dir === dir)!;
      open.answer({ ok: true, entries: folders[dir]!, truncated: false, hidden: 0 });
      // Must come before the next folder: reveal asks for /p/a/b only once /p/a has been taken in.
      await settled();
    }
  };
  await list('/p');
  const dirs = () => browser.getSnapshot().columns.map(({ dir, status }) => `${dir} ${status}`);
  return { browser, asked, places, list, dirs };
}

test('a choice closes what was open beside it, and a late listing of that opens nothing', async () => {
  const { browser, list, dirs, places } = await browse();
  browser.select(0, entry('/p/a'));
  await list('/p/a');
  browser.select(1, entry('/p/a/b'));
  browser.select(0, entry('/p/ab'));
  await list('/p/a/b');
  assert.deepEqual(dirs(), ['/p ok', '/p/ab loading']);
  // A link is ignored, so /p/ab stays open until the file on the next line is chosen, which leaves
  // only column 0.
  browser.select(0, entry('/p/link', 'link'));
  browser.select(0, entry('/p/x.md', 'file'));
  assert.deepEqual([dirs(), browser.chosenFile?.name], [['/p ok'], 'x.md']);
  assert.deepEqual(places.at(-1), { path: '/p', selection: '/p/x.md' });
});

test('a folder that may not be read is marked until it can be', async () => {
  const { browser, asked, list, dirs } = await browse();
  browser.select(0, entry('/p/a'));
  asked.at(-1)!.answer({ ok: false, error: 'permission-denied' });
  await settled();
  assert.deepEqual([dirs()[1], [...browser.getSnapshot().locked]], ['/p/a error', ['/p/a']]);
  browser.retry('/p/a');
  await list('/p/a');
  assert.deepEqual([dirs()[1], [...browser.getSnapshot().locked]], ['/p/a ok', []]);
});

test('a file is shown again through all the folders that lead to it', async () => {
  const { browser, list, dirs } = await browse();
  browser.reveal('/p/a/b/c.ts');
  await list('/p/a', '/p/a/b');
  assert.deepEqual(dirs(), ['/p ok', '/p/a ok', '/p/a/b ok']);
  assert.deepEqual([browser.chosenFile?.name, browser.getSnapshot().focusedPath], ['c.ts', '/p/a/b/c.ts']);
});

test('the keyboard goes from row to row, into folders and out of them', async () => {
  const { browser, list } = await browse();
  const rows = new Map(Object.values(folders).flatMap((entries) => entries.map((row) => [row.path, row])));
  const press = (key: string) => {
    // Before the first press no row has the focus, so the walk starts from /p/a.
    const { columns, focusedPath = '/p/a' } = browser.getSnapshot();
    const column = columns.findIndex(({ entries }) => entries.some(({ path }) => path === focusedPath));
    browser.press(key, column, rows.get(focusedPath)!);
    return browser.getSnapshot().focusedPath;
  };
  // The second ArrowUp starts at row 0 and looks for row -1, which does not exist, so the focus
  // stays.
  assert.deepEqual(['ArrowDown', 'ArrowUp', 'ArrowUp', 'End', 'Home'].map(press), [
    '/p/ab',
    '/p/a',
    '/p/a',
    '/p/x.md',
    '/p/a',
  ]);
  // The listing of /p/a is still open here, so the move into it has to wait.
  press('ArrowRight');
  await list('/p/a');
  assert.equal(browser.getSnapshot().focusedPath, '/p/a/b', 'the first row, once it is there');
  assert.equal(press('ArrowLeft'), '/p/a');
});
