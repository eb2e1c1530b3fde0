/*
 * Checks which folders count as projects, using real folders in a temporary home whose `workspace`
 * is the working directory. The tests share one settings file and run in order. The last one lends
 * the process a workload that nothing here takes back, so it has to stay last.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import {
  isAuthorizedWorkspaceProjectRoot,
  listAuthorizedWorkspaceProjects,
  resolveAuthorizedWorkspaceProject,
  sessionBoundProjectRootMatches,
} from './authorized-projects.ts';
import { bindBrokeredWorkload } from './workload-project.ts';

const startFolder = process.cwd();
/**
 * The temporary folder may itself be reached through a link, while `process.cwd()` gives the real
 * path. Without this the expected roots could differ.
 */
const home = realpathSync(mkdtempSync(join(tmpdir(), 'qor-projects-')));
const at = (...names: string[]) => join(home, ...names);
process.env.QOR_HOME = home;
for (const name of ['workspace', 'a/web', 'b/web']) mkdirSync(at(name), { recursive: true });
symlinkSync(at('workspace'), at('link'));
process.chdir(at('workspace'));
// The working directory is left first, since some systems refuse to remove a folder in use.
after(() => {
  process.chdir(startFolder);
  rmSync(home, { recursive: true });
});

const setDirectories = (additionalDirectories: unknown) =>
  writeFileSync(at('settings.json'), JSON.stringify({ permissions: { additionalDirectories } }));

test('the workspace and the folders that the user opened are projects, each under a name of its own', () => {
  // The repeated folder, the workspace, the number and the relative path add nothing. Both
  // remaining folders are called `web`, so their parents tell them apart.
  setDirectories([at('a/web'), `${at('a/web')}/`, at('b/web'), at('workspace'), 7, 'relative']);
  assert.deepEqual(listAuthorizedWorkspaceProjects(), [
    { projectRoot: at('workspace'), projectName: 'default', isDefault: true },
    { projectRoot: at('a/web'), projectName: 'web — a' },
    { projectRoot: at('b/web'), projectName: 'web — b' },
  ]);
  // A link to the workspace counts as the workspace, but neither the parent of a project nor a
  // folder inside one is authorized.
  for (const [path, root] of [
    [undefined, at('workspace')],
    [at('link'), at('workspace')],
    [at('b/web'), at('b/web')],
    [at('b'), undefined],
    [at('b/web/inside'), undefined],
  ] as const) {
    const { project, authorized } = resolveAuthorizedWorkspaceProject(path);
    assert.deepEqual([project?.projectRoot, authorized], [root, root !== undefined], path);
  }
  assert.equal(sessionBoundProjectRootMatches(at('workspace'), at('link')), true);
  assert.equal(sessionBoundProjectRootMatches(null, at('link')), false);
});

test('settings that cannot be read open nothing', () => {
  // The JSON breaks off, and `b/web`, listed a moment ago, is no longer allowed.
  writeFileSync(at('settings.json'), '{"permissions": {"additionalDirectories": [');
  assert.equal(isAuthorizedWorkspaceProjectRoot(at('b/web')), false);
  assert.equal(isAuthorizedWorkspaceProjectRoot(at('workspace')), true);
});

test('a host that was lent one workload works on nothing else', () => {
  setDirectories([at('b/web')]);
  bindBrokeredWorkload({ cwd: at('a/web'), contains: (path) => path.startsWith(at('a/web')) });
  assert.deepEqual(listAuthorizedWorkspaceProjects(), [{ projectRoot: at('a/web'), projectName: 'web' }]);
  // Unlike with opened folders, a path inside the workload is allowed, while even the working
  // directory is not.
  assert.deepEqual([at('a/web/inside'), at('b/web'), at('workspace')].map(isAuthorizedWorkspaceProjectRoot), [
    true,
    false,
    false,
  ]);
  assert.equal(resolveAuthorizedWorkspaceProject().project?.projectRoot, at('a/web'));
});
