/*
 * Runs staging, delivery and release against real files in a temporary home, and judges them by
 * error codes or messages and by what is left under browser-uploads. Each test builds its own
 * folders, but the set of live uploads is shared by the whole process, so the order of the tests
 * matters. The third leaves behind a selection whose release has failed, and the last ends uploads
 * for good, so a test added after it could stage nothing.
 */
import assert from 'node:assert/strict';
import {
  appendFile,
  link,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  realpath,
  rename,
  rm,
  symlink,
  writeFile,
} from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { test, type TestContext } from 'node:test';
import { disposeBrowserUploads } from './live-uploads.ts';
import { type BrowserUploadDestination, stageBrowserUpload } from './upload-selection.ts';

/**
 * Every call makes a new signal, yet two calls still count as the same destination, because the
 * comparison leaves the signal out.
 */
const destination = (more: Partial<BrowserUploadDestination> = {}): BrowserUploadDestination => ({
  ...{ windowId: 1, sessionId: 's', tabId: 'tab-1', origin: 'https://a.test:443', documentId: 1 },
  ...{ controlGeneration: 1, ref: 'e1', multiple: true, signal: new AbortController().signal, ...more },
});

async function folders(t: TestContext) {
  // The temporary folder is resolved first: a picked path that runs through a link is refused, and
  // on some systems tmpdir() is such a path.
  const folder = await mkdtemp(path.join(await realpath(tmpdir()), 'qor-upload-'));
  const before = process.env.QOR_HOME;
  process.env.QOR_HOME = path.join(folder, 'home');
  t.after(async () => {
    // Assigning undefined would store the text 'undefined' in the environment, so the variable is
    // deleted instead.
    if (before === undefined) delete process.env.QOR_HOME;
    else process.env.QOR_HOME = before;
    await rm(folder, { recursive: true, force: true });
  });
  // The content defaults to the name, which gives the sizes expected below: 'a.txt' has 5 bytes,
  // and 'two\nlines.txt' has 3 + 1 + 9 = 13.
  const file = async (name: string, content: string | Buffer = name) => {
    await writeFile(path.join(folder, name), content);
    return path.join(folder, name);
  };
  const stage = (paths: string[], check: () => void = () => {}) =>
    stageBrowserUpload(destination(), async () => paths, check);
  const left = () => readdir(path.join(folder, 'home', 'browser-uploads')).catch(() => []);
  return { folder, file, stage, left };
}

test('picked files reach one page as they were, once, and leave nothing behind', async (t) => {
  const { file, stage, left } = await folders(t);
  assert.equal(await stage([]), null);
  const paths = [await file('a.txt'), await file('two\nlines.txt')];
  const selection = await stage(paths);
  assert.ok(selection);
  assert.deepEqual(selection.result.files, [
    { name: 'a.txt', bytes: 5 },
    { name: 'two_lines.txt', bytes: 13 },
  ]);
  // The original changes after staging, so the page must be reading the copy.
  await writeFile(paths[0] ?? '', 'changed');
  const got: string[] = [];
  await selection.dispatch(destination(), async (copies) => {
    for (const copy of copies) got.push(await readFile(copy, 'utf8'));
  });
  assert.deepEqual(got, ['a.txt', 'two\nlines.txt']);
  await assert.rejects(
    selection.dispatch(destination(), async () => {}),
    { code: 'upload-revoked' },
  );
  let release = async () => {};
  selection.retainUntil((end) => {
    release = end;
    return () => {};
  });
  // Both calls get the same removal promise, so the copies are deleted once.
  await Promise.all([release(), selection.release()]);
  assert.deepEqual(await left(), []);

  const other = await stage([paths[1] ?? '']);
  const moved = destination({ controlGeneration: 2 });
  await assert.rejects(other?.dispatch(moved, async () => {}) ?? Promise.resolve(), /destination changed/);
  await other?.release();
});

test('files that are not plainly the user’s choice are refused without a word of which', async (t) => {
  const { folder, file, stage, left } = await folders(t);
  const plain = await file('plain.txt');
  // A hard link raises the link count of both names to 2, and only a count of 1 is accepted.
  await link(await file('twice.txt'), path.join(folder, 'again.txt'));
  await symlink(plain, path.join(folder, 'link.txt'));
  await mkdir(path.join(folder, 'real'));
  await writeFile(path.join(folder, 'real', 'in.txt'), 'in');
  await symlink(path.join(folder, 'real'), path.join(folder, 'linked'));
  // Each of these passes the limit of 20 MiB for a file, but after two of them only 10 MiB of the
  // 40 are left for the third.
  const large = Buffer.alloc(15 * 1024 * 1024);
  const cases: [string, string[]][] = [
    ['nine files', await Promise.all(Array.from({ length: 9 }, (_, i) => file(`${i}.txt`)))],
    ['the same twice', [plain, plain]],
    ['a script', [await file('run.PS1')]],
    ['a relative path', ['plain.txt']],
    ['a second name of a file', [path.join(folder, 'again.txt')]],
    ['a link', [path.join(folder, 'link.txt')]],
    ['a linked folder', [path.join(folder, 'linked', 'in.txt')]],
    ['a folder', [folder]],
    ['a secret', [await file('id_rsa')]],
    ['too large', [await file('large', Buffer.alloc(20 * 1024 * 1024 + 1))]],
    ['too much', [await file('l1', large), await file('l2', large), await file('l3', large)]],
  ];
  for (const [name, paths] of cases)
    await assert.rejects(
      stage(paths),
      {
        code: 'upload-refused',
        message: 'the selected files cannot be uploaded; choose ordinary non-sensitive files within the upload limits',
      },
      name,
    );

  // The fourth check comes after the first 65,536 of the 70,000 bytes: two run around the picker,
  // one before the file is opened, and one after each read.
  let checks = 0;
  const growing = await file('grows.txt', 'x'.repeat(70_000));
  const grow = () => {
    if (++checks === 4) void appendFile(growing, 'y');
  };
  await assert.rejects(stage([growing], grow), { code: 'upload-refused' });
  assert.deepEqual(await left(), []);
});

test('a file that somebody puts in the place of a staged one is not deleted', async (t) => {
  const { folder, file, stage } = await folders(t);
  const selection = await stage([await file('mine.txt')]);
  const [name = ''] = await readdir(path.join(folder, 'home', 'browser-uploads'));
  const staged = path.join(folder, 'home', 'browser-uploads', name, '0', 'mine.txt');
  // The rename puts another file, with another identity, under the staged name.
  await rename(await file('theirs.txt'), staged);
  await assert.rejects(selection?.release() ?? Promise.resolve(), /its replacement was preserved/);
  assert.equal(await readFile(staged, 'utf8'), 'theirs.txt');
});

test('at the end of the program no copy stays behind, and none is made any more', async (t) => {
  const { file, stage, left } = await folders(t);
  const picked = await file('mine.txt');
  await stage([picked]);
  assert.equal((await left()).length, 1);
  // The failed release is remembered and rejects again, while the copy of this test is still
  // removed.
  await disposeBrowserUploads().catch(() => {}); // the file of the test above is not ours
  assert.deepEqual(await left(), []);
  await assert.rejects(stage([picked]), /shutting down/);
});
