/*
 * These tests run `homeNamespace` against real temporary folders, so the modes, error codes and
 * links checked are those of the file system. They cover three promises: a folder made on the
 * first write and open to its owner alone, a broken file that throws instead of giving way to the
 * fallback, and names or links that cannot lead a write elsewhere. Each test makes its own home
 * and has it removed afterwards, so none depends on another.
 */
import assert from 'node:assert/strict';
import { mkdir, mkdtemp, readdir, rm, stat, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { homeNamespace } from './home-namespace.ts';

async function temporaryHome(t: TestContext): Promise<string> {
  const home = await mkdtemp(join(tmpdir(), 'qor-home-'));
  t.after(() => rm(home, { recursive: true, force: true }));
  return home;
}

const modeOf = async (path: string): Promise<number> => (await stat(path)).mode & 0o777;

test('a namespace appears with its first file and is the owner’s alone', async (t) => {
  const home = await temporaryHome(t);
  const board = homeNamespace('work-board', home);
  assert.deepEqual(await board.readJson('board.json', { items: [] }), { items: [] });
  // Reading must not make the folder: the home is still empty after the fallback came back.
  assert.deepEqual(await readdir(home), []);

  await board.writeJson('board.json', { items: [1] });
  assert.deepEqual(await board.readJson('board.json', undefined), { items: [1] });
  const nested = await board.childDir('a/b');
  await using file = await board.createFile('a/c/new.txt');
  await file.writeFile('x');
  // `childDir` made `a` on the way to `a/b`, and the file then goes into `a/c`, so folders made as
  // mere parents are passed through here too.
  assert.deepEqual(await Promise.all([board.dir, nested].map(modeOf)), [0o700, 0o700]);
  assert.equal(await modeOf(join(board.dir, 'a/c/new.txt')), 0o600);
  await assert.rejects(board.createFile('a/c/new.txt'), { code: 'EEXIST' });
  await assert.rejects(board.childDir('a/b', { exclusive: true }), { code: 'EEXIST' });
});

test('a damaged file is reported, not taken for a missing one', async (t) => {
  const alerts = homeNamespace('alerts', await temporaryHome(t));
  await alerts.ensureDir();
  await writeFile(join(alerts.dir, 'alerts.json'), '{"half');
  await assert.rejects(alerts.readJson('alerts.json', {}), SyntaxError);
});

test('no name and no link leads out of the namespace', async (t) => {
  const home = await temporaryHome(t);
  const slots = homeNamespace('slots', home);
  // Each path yields a refused segment: `/etc` splits into an empty one and `etc`, `a//b` has an
  // empty one in the middle, and `a\..\b` is a single segment refused for its backslash.
  for (const path of ['..', '../x', 'a/../../x', '/etc', '', 'a//b', 'a\\..\\b']) {
    await assert.rejects(async () => slots.childDir(path), { code: 'home-path-invalid' }, path);
  }
  await slots.ensureDir();
  await mkdir(join(home, 'elsewhere'));
  await symlink(join(home, 'elsewhere'), join(slots.dir, 'linked'));
  // `mkdir` on `linked` reports EEXIST, which is passed over; the `lstat` after it sees a link and
  // throws before anything is written.
  await assert.rejects(slots.writeJson('linked/x.json', 1), { code: 'home-folder-replaced' });
  assert.deepEqual(await readdir(join(home, 'elsewhere')), []);
});
