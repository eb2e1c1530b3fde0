/*
 * Runs the workspace and attachment requests against real files in a temporary tree, with fake
 * windows, dialogs and opener. The tree is built and 'web' is picked as a project before the first
 * test, while 'else' lies beside it and stays foreign. The tests share the windows, the opened
 * paths, the audit rows and the attachments granted so far, so their order matters: the refusals
 * must run before the tests that pick or drop the same files.
 */
import assert from 'node:assert/strict';
import { chmodSync, mkdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { after, test } from 'node:test';
import { CHANNELS } from '../../../contract/channels.ts';
import { openWithoutSwap } from '../../workspace/safe-open.ts';
import { at, leave, openWindows } from './workspace-ipc.fixture.ts';

const { workspace, attach } = CHANNELS;
/**
 * The picked object is what the dialogs will answer, opened collects what reached the system
 * opener, and rows holds the audit entries. Tests that compare opened or rows empty them first.
 */
const { ask, askAs, from, main, second, picked, opened, rows, channels } = openWindows();
const intent = { inputOrigin: 'user-keyboard', userActivation: true };
/**
 * A real image of 2 by 3 pixels, the size that the later tests expect to be read from its bytes.
 */
const png = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAIAAAADCAIAAAA2iEnWAAAADElEQVR4nGNgoBwAAAA8AAGe2zp3AAAAAElFTkSuQmCC',
  'base64',
);

after(leave);
for (const name of ['web/src', 'web/.ssh', 'web/empty', 'else']) mkdirSync(at(name), { recursive: true });
// The content 'text' is 4 bytes long, which the search test expects as the file size.
for (const name of ['web/readme.md', 'web/.env', 'web/.ssh/id', 'web/src/reader.ts', 'web/run.sh', 'else/diary.txt']) {
  writeFileSync(at(name), 'text');
}
// The name promises text, but the first bytes and the executable bit say program. Opening it must
// fail with 'executable', unlike run.sh, which fails by its type.
writeFileSync(at('web/tool.txt'), '#!/bin/sh');
chmodSync(at('web/tool.txt'), 0o755);
writeFileSync(at('web/page.pdf'), png); // a name proves nothing
symlinkSync(at('else/diary.txt'), at('web/out.txt'));
// This link stays within the project, but chain.ts below reaches its file through it. That second
// step makes chain.ts count as leading outside.
symlinkSync(at('web/src'), at('web/inside'));
symlinkSync(at('web/inside/reader.ts'), at('web/chain.ts'));
// Creating a link does not touch its target, so no server is needed for this case.
symlinkSync('//server/share/a.txt', at('web/far.txt'));
picked.folders = [at('web')];
// Makes 'web' a project; without it the requests below that should succeed would be refused.
await ask(workspace.pickRoot);

test('a folder lists what the user may see, and says which links lead out', async () => {
  const { entries, ...listed } = await ask(workspace.listDir, at('web'));
  // The two hidden entries are .env and .ssh. They are counted but never named.
  assert.deepEqual(listed, { ok: true, path: at('web'), truncated: false, hidden: 2 });
  // The outside flag exists on links alone, so the mapping leaves it out elsewhere. Folders come
  // first, and the link to a folder is sorted among the files.
  assert.deepEqual(
    entries.map(({ name, type, outside }: any) => [name, type, ...(outside === undefined ? [] : [outside])]),
    [
      ['empty', 'directory'],
      ['src', 'directory'],
      ['chain.ts', 'link', true],
      ['far.txt', 'link', true],
      ['inside', 'link', false],
      ['out.txt', 'link', true],
      ['page.pdf', 'file'],
      ['readme.md', 'file'],
      ['run.sh', 'file'],
      ['tool.txt', 'file'],
    ],
  );
});

test('a search finds files by their names first, and never a secret or what lies behind a link', async () => {
  const found = async (query: string) =>
    (await ask(workspace.searchFiles, query)).matches.map(({ relativePath }: any) => relativePath);
  // Blanks around the query and its case are ignored. The same reader.ts can be reached through
  // the link 'inside', yet it is found once, under its real folder.
  assert.deepEqual(await found(' READ '), ['readme.md', 'src/reader.ts']);
  // A query may also match the path relative to the project, not just the file name.
  assert.deepEqual(await found('src/'), ['src/reader.ts']);
  assert.deepEqual(await found('diary'), []);
  assert.deepEqual(await found('env'), []);
  assert.deepEqual((await ask(workspace.searchFiles, 'readme')).matches, [
    { path: at('web/readme.md'), relativePath: 'readme.md', root: at('web'), bytes: 4 },
  ]);
});

// Every request that names a file, for everything that a window was not given.
const openPath = (path: string, projectRoot = at('web')) => ask(workspace.openPath, { projectRoot, path, intent });
// Existing and missing folders outside the projects get the same error, so an answer does not tell
// whether something is there. Inside a project a missing folder is reported as 'not-found'. The
// case for another project names a root that is registered, or the error would be
// 'root-not-registered'.
for (const [name, request, error] of [
  ['listing outside the projects', () => ask(workspace.listDir, at('else')), 'path-not-allowed'],
  ['listing what is not there outside', () => ask(workspace.listDir, at('nowhere')), 'path-not-allowed'],
  ['listing what is gone', () => ask(workspace.listDir, at('web/gone')), 'not-found'],
  ['listing a file', () => ask(workspace.listDir, at('web/readme.md')), 'not-a-dir'],
  ['listing keys', () => ask(workspace.listDir, at('web/.ssh')), 'sensitive-path'],
  ['listing a way up', () => ask(workspace.listDir, at('web') + '/../else'), 'path-not-allowed'],
  ['showing a file outside', () => ask(workspace.reveal, at('else/diary.txt')), 'path-not-allowed'],
  ['showing what a link leads to', () => ask(workspace.reveal, at('web/out.txt')), 'path-not-allowed'],
  ['opening with a way up', () => openPath(at('web') + '/src/../readme.md'), 'invalid-request'],
  ['opening a relative path', () => openPath('readme.md'), 'invalid-request'],
  ['opening for no project', () => openPath(at('web/readme.md'), at('else')), 'root-not-registered'],
  ['opening for another project', () => openPath(at('web/readme.md'), at('.own/workspace')), 'outside-project'],
  ['opening what a link leads to', () => openPath(at('web/out.txt')), 'path-not-allowed'],
  ['opening a file on a server', () => openPath(at('web/far.txt')), 'network-target'],
  ['opening a secret', () => openPath(at('web/.env')), 'sensitive-path'],
  ['opening a script', () => openPath(at('web/run.sh')), 'type-not-allowed'],
  ['opening a program with an innocent name', () => openPath(at('web/tool.txt')), 'executable'],
  [
    'opening without a gesture',
    () => ask(workspace.openPath, { projectRoot: at('web'), path: at('web/readme.md') }),
    'user-keyboard-required',
  ],
  ['reading an image that was never attached', () => ask(attach.readImage, at('web/page.pdf')), 'path-not-authorized'],
  [
    'opening a file that was never attached',
    () => ask(attach.openExternal, at('else/diary.txt')),
    'path-not-authorized',
  ],
  [
    'deleting a file that was never pasted',
    () => ask(attach.discardClipboardImage, at('web/readme.md')),
    'path-not-authorized',
  ],
  ['attaching what was not dropped', () => ask(attach.registerDrop, [at('web/readme.md')]), 'nothing-attachable'],
  ['attaching with a made-up token', () => ask(attach.redeemDrop, 'token'), 'drop-token-invalid'],
  ['pasting what is no image', () => ask(attach.saveClipboardImage, { base64: 'aGVsbG8=' }), 'not-image'],
] as const) {
  test(`${name} is refused: ${error}`, async () => {
    // Emptied so that the comparison proves that this very request handed nothing to the opener.
    opened.length = 0;
    const answer = await request();
    assert.deepEqual([answer.ok, answer.error, opened], [false, error, []]);
  });
}

test('no request of either group is answered to a frame inside the page', async () => {
  // The false asks for a sender that is not the page's top frame. The path is a valid project, so
  // the frame is what the refusal has to rest on.
  const refusals = await Promise.all(
    [...channels.keys()].map(async (channel) => [channel, (await askAs(from(main, false), channel, at('web'))).error]),
  );
  // Fixes the number of channels, because an empty or shortened list would pass the next check
  // without proving anything. A new channel has to raise it.
  assert.equal(refusals.length, 16);
  assert.deepEqual(
    refusals.filter(([, error]) => error !== 'unauthorized' && error !== 'unauthorized-frame'),
    [],
  );
});

test('a file of a project is shown and opened, and written down', async () => {
  rows.length = 0;
  opened.length = 0;
  assert.deepEqual(await openPath(at('web/readme.md')), { ok: true });
  assert.deepEqual(await ask(workspace.reveal, at('web/src')), { ok: true });
  // The file was never attached, but lying in an open project is enough for this request.
  assert.deepEqual(await ask(attach.openExternal, at('web/page.pdf')), { ok: true });
  assert.deepEqual(opened, [at('web/readme.md'), at('web/src'), at('web/page.pdf')]);
  // Three files reached the opener, but one row was written: opening through the workspace is
  // recorded, showing and the attachment request are not.
  assert.deepEqual([rows.length, rows[0]!.sessionId, JSON.parse(rows[0]!.input!).ok], [1, 'workspace-open-path', true]);
});

test('a file that is swapped between the two looks is not opened', async () => {
  writeFileSync(at('else/a.txt'), '');
  writeFileSync(at('else/b.txt'), '');
  const answer = await openWithoutSwap(at('else/a.txt'), {
    // The swap happens inside the first check, after the file was looked at and before it would be
    // opened. The path stays the same but now leads to b.txt, and the check itself objects to
    // nothing, so the refusal must come from comparing the two looks.
    refuses: (_path, stage) => {
      if (stage === 'first') {
        renameSync(at('else/a.txt'), at('else/old.txt'));
        symlinkSync(at('else/b.txt'), at('else/a.txt'));
      }
      return undefined;
    },
    open: () => assert.fail('opened'),
  });
  assert.deepEqual(answer, { ok: false, error: 'changed' });
});

test('a picked file may be named by its window alone, and only while it stays the same', async () => {
  writeFileSync(at('else/photo.png'), png);
  // The first two are accepted. The script, the secret and the folder are rejected, although the
  // user picked them as well.
  picked.files = [at('else/photo.png'), at('else/diary.txt'), at('web/run.sh'), at('web/.env'), at('else')];
  const { canceled, files, rejected } = await ask(attach.openFile);
  assert.equal(canceled, false);
  assert.deepEqual(rejected, picked.files.slice(2));
  assert.deepEqual(files[0], {
    path: at('else/photo.png'),
    name: 'photo.png',
    ext: '.png',
    bytes: png.length,
    isImage: true,
    mimeType: 'image/png',
  });
  const { dataUrl, ...image } = await ask(attach.readImage, at('else/photo.png'));
  assert.deepEqual(image, { ok: true, mimeType: 'image/png', width: 2, height: 3, bytes: png.length });
  assert.equal(dataUrl, `data:image/png;base64,${png.toString('base64')}`);
  // The same file was refused in the table above; having been picked is what permits it now.
  assert.deepEqual(await ask(attach.openExternal, at('else/diary.txt')), { ok: true });
  // The permission belongs to the window that picked, so the second window is refused for the same
  // path.
  assert.equal((await askAs(from(second), attach.readImage, at('else/photo.png'))).error, 'path-not-authorized');

  // The path is unchanged, but a link now stands in place of the image, and the earlier permission
  // must not carry over to it.
  rmSync(at('else/photo.png'));
  symlinkSync(at('else/b.txt'), at('else/photo.png'));
  assert.equal((await ask(attach.readImage, at('else/photo.png'))).error, 'path-not-authorized');
});

test('dropped files are attached once, to the window they fell on', async () => {
  // Stands in for a real drop. The diary is left out, so it is rejected as never given, while the
  // folder src was given and is rejected all the same.
  main.contents.givenPaths.add(at('web/readme.md')).add(at('web/src'));
  const drop = [at('web/readme.md'), at('web/src'), at('else/diary.txt')];
  const { token, rejected } = await ask(attach.registerDrop, drop);
  assert.deepEqual(rejected, drop.slice(1));
  const { files } = await ask(attach.redeemDrop, token);
  assert.deepEqual(
    files.map(({ name, isImage }: any) => [name, isImage]),
    [['readme.md', false]],
  );
  // The token was used up by the first redemption.
  assert.equal((await ask(attach.redeemDrop, token)).error, 'drop-token-invalid');
});

test('a pasted image has a file until it is discarded', async () => {
  const { path, width } = await ask(attach.saveClipboardImage, { base64: png.toString('base64') });
  assert.equal(width, 2);
  // Saving the image also permits this window to read the new file, without a pick or a drop.
  assert.equal((await ask(attach.readImage, path)).bytes, png.length);
  assert.deepEqual(await ask(attach.discardClipboardImage, path), { ok: true });
  // Discarding ends the permission too, so the answer is a refusal and not a missing file.
  assert.equal((await ask(attach.readImage, path)).error, 'path-not-authorized');
});
