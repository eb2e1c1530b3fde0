/*
 * Writes small git settings into a temporary folder and compares the places that configuredPlaces
 * finds through them. A second test holds a folder and asks which workspaces stay open to the
 * host's own git until the hold is released.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { configuredPlaces } from './control-files.ts';
import { buildHostGitArgs, holdSandboxGitWrites, isHostGitWorkspaceAvailable } from './host-git.ts';

/**
 * Resolved first, because configuredPlaces lists a file under its real path too and would name it
 * twice if the temporary folder were behind a link.
 */
const base = realpathSync(mkdtempSync(join(tmpdir(), 'qor-config-')));
const at = (...names: string[]) => join(base, ...names);
after(() => rmSync(base, { recursive: true }));

// The first text is the file, the others are what it must add. The last one includes itself, so
// reading has to stop there.
for (const [text, ...named] of [
  ['[core]\n\thooksPath = my hooks ; theirs', 'tree/my hooks'],
  ['[CORE] HooksPath="a b # c"', 'tree/a b # c'],
  ['[core]\nhooksPath = one\\\ntwo', 'tree/onetwo'],
  ['[core]\nhooksPath = /dev/null\n[other]\nhooksPath = no'],
  ['[core]\nhooksPath = %(prefix)/x\nhooksPath = "open'],
  ['[includeIf "gitdir:[a]/"]\npath = more', 'more'],
  ['[include]\npath = config', ''],
] as const) {
  test(`git would also look at ${named.join() || 'nothing else'} for ${JSON.stringify(text)}`, () => {
    writeFileSync(at('config'), text);
    const places = configuredPlaces([at('config')], [at('tree')]);
    assert.deepEqual(places, [at('config'), ...named.filter((name) => name !== '').map((name) => at(name))]);
  });
}

test('the host runs no git around a folder that confined commands write in', () => {
  const release = holdSandboxGitWrites([at('a/b')]);
  // A hold closes the folder, what is in it and what it is in. The name a/bc merely begins alike
  // and stays open.
  const asked = ['a/b/c', 'a/b', 'a', 'a/bc', 'x'].map((name) => isHostGitWorkspaceAvailable(at(name)));
  assert.deepEqual(asked, [false, false, false, true, true]);
  release();
  assert.ok(isHostGitWorkspaceAvailable(at('a')));
  assert.equal(buildHostGitArgs(['status']).join(' ').split(' -c ').length, 3);
  assert.match(buildHostGitArgs(['status']).join(' '), /core\.hooksPath=\/dev\/null status$/);
});
