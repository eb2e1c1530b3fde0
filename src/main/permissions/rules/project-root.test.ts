/*
 * Builds small repositories in a temporary folder and checks which folder findProjectRoot names
 * for a path inside them. The real path of the base is taken first, because findProjectRoot
 * answers with real paths and a link in the temporary path would spoil the comparisons.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { findProjectRoot } from './project-root.ts';

const base = realpathSync(mkdtempSync(join(tmpdir(), 'qor-root-')));
after(() => rmSync(base, { recursive: true }));

function repository(path: string, head = 'ref: refs/heads/main\n') {
  for (const name of ['objects', 'refs']) mkdirSync(join(path, name), { recursive: true });
  writeFileSync(join(path, 'HEAD'), head);
}

function folder(...names: string[]): string {
  const path = join(base, ...names);
  mkdirSync(path, { recursive: true });
  return path;
}

test('a folder belongs to the repository around it, and to nothing that only looks like one', () => {
  const inner = folder('repo', 'a', 'b');
  repository(join(base, 'repo', '.git'));
  assert.equal(findProjectRoot(inner), join(base, 'repo'));
  // The nearest .git decides even when it leads nowhere: the climb from b stops at a and gives
  // back the start folder, not the sound repository in repo.
  writeFileSync(join(base, 'repo', 'a', '.git'), 'gitdir: nowhere');
  assert.equal(findProjectRoot(inner), inner);
  const plain = folder('plain', 'x');
  repository(join(base, 'plain', '.git'), 'anything');
  assert.equal(findProjectRoot(plain), plain);
});

test('a work tree is one only when its repository knows it', () => {
  const tree = folder('tree', 'src');
  const own = folder('main', '.git', 'worktrees', 'tree');
  repository(join(base, 'main', '.git'));
  writeFileSync(join(own, 'HEAD'), 'a'.repeat(40));
  // Two levels up from main/.git/worktrees/tree is main/.git, where objects and refs lie.
  writeFileSync(join(own, 'commondir'), '../..\n');
  writeFileSync(join(own, 'gitdir'), `${join(base, 'tree', '.git')}\n`);
  writeFileSync(join(base, 'tree', '.git'), `gitdir: ${own}\n`);
  assert.equal(findProjectRoot(tree), join(base, 'tree'));

  const thief = folder('thief', 'src');
  writeFileSync(join(base, 'thief', '.git'), `gitdir: ${own}\n`);
  // The gitdir in own leads back to tree/.git, which is another file than thief/.git.
  assert.equal(findProjectRoot(thief), thief);
});
