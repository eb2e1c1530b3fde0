/*
 * Drops a folder and then a file on the window through the DevTools protocol, and takes each
 * through the steps that the page's interfaces offer. A dropped path is exchanged for a token, and
 * the token for the project or the attachment. A neighbouring folder that was not dropped is named
 * as well and must be refused.
 */
import assert from 'node:assert/strict';
import { mkdir, mkdtemp, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { startQor } from './application.ts';

test('a folder dropped on the window becomes a project, one that the page names by itself does not', async (t) => {
  // The folder for temporary files may be a link; the resolved path is the one to compare with.
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'qor-dropped-')));
  t.after(() => rm(folder, { recursive: true }));
  const at = (name: string) => join(folder, name);
  await mkdir(at('atlas'));
  await mkdir(at('other'));
  await writeFile(at('atlas/plan.md'), 'text');

  const qor = await startQor(t);
  const drop = async (path: string) => {
    // Listens before the drag begins and keeps the files in window.dropped for later. The void
    // matters: evaluate waits for a promise it is given, and this one is settled only by the drop
    // that follows. Without preventDefault on dragover the page would not accept a drop, and
    // stopPropagation keeps the event from listeners further down.
    await qor.evaluate(`void (window.dropped = new Promise((resolve) => {
      addEventListener('dragover', (event) => event.preventDefault(), { capture: true });
      addEventListener('drop', (event) => {
        event.preventDefault();
        event.stopPropagation();
        resolve([...event.dataTransfer.files]);
      }, { capture: true, once: true });
    }))`);
    const data = { items: [], files: [path], dragOperationsMask: 1 };
    for (const type of ['dragEnter', 'dragOver', 'drop']) {
      await qor.command('Input.dispatchDragEvent', { type, x: 300, y: 300, data });
    }
  };

  await drop(at('atlas'));
  // File objects cannot leave the page by value, so they are turned into paths there.
  const [path] = await qor.evaluate('dropped.then((files) => qorDrop.resolveDroppedPaths(files))');
  assert.equal(path, at('atlas'));
  const prepare = (target: string) => qor.evaluate(`qor.workspace.dropPrepare(${JSON.stringify(target)})`);
  // This folder exists too, so the refusal is about permission and not about a missing path.
  assert.deepEqual(await prepare(at('other')), { ok: false, error: 'path-not-authorized' });
  const { ackToken } = await prepare(path);
  const added = await qor.evaluate(`qor.workspace.pickRoot({ ackToken: ${JSON.stringify(ackToken)} })`);
  assert.equal(added.added, at('atlas'));
  const { matches } = await qor.evaluate(`qor.workspace.searchFiles('plan')`);
  // The path is relative to the new root: plan.md, not atlas/plan.md.
  assert.deepEqual(
    matches.map(({ relativePath }: { relativePath: string }) => relativePath),
    ['plan.md'],
  );

  // A second call of drop replaces window.dropped, so this reads the file and not the folder from
  // before.
  await drop(at('atlas/plan.md'));
  const { token } = await qor.evaluate('dropped.then((files) => qorDrop.prepareFileDrop(files))');
  const { files } = await qor.evaluate(`qor.attach.redeemDrop(${JSON.stringify(token)})`);
  assert.deepEqual([files.length, files[0].path], [1, at('atlas/plan.md')]);
});
