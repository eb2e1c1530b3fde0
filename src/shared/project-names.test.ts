/*
 * Checks when two spellings count as one project root, how a root gets its short name, and how
 * projects of the same name are told apart. The tables feed plain records to the functions, so no
 * folder has to exist.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { disambiguateProjectNames, projectBasename, projectRootEquals } from './project-names.ts';

for (const [a, b, equal] of [
  ['C:\\Work\\App\\', 'c:/work/app', true],
  ['\\\\Server\\Share', '//server/share/', true],
  ['/work/app/', '/work/app', true],
  ['/work/App', '/work/app', false],
  ['/', '//', true],
  ['', '', false],
  [undefined, undefined, false],
] as const) {
  test(`${a} and ${b} are ${equal ? 'one root' : 'not one root'}`, () => assert.equal(projectRootEquals(a, b), equal));
}

test('a root is named by its last folder', () => {
  assert.deepEqual(['/a/b/', 'C:\\a\\b\\', 'b', '/'].map(projectBasename), ['b', 'b', 'b', '/']);
});

// In the second row both projects first show 'x'. '/x/app' has no further parent and falls back to
// its whole root, while '/y/x/app' grows to 'y/x'. In the fourth row both spellings share one root
// key, so the name stored last serves both.
for (const [roots, names] of [
  [
    ['/work/a/app', '/work/b/app'],
    ['app — a', 'app — b'],
  ],
  [
    ['/x/app', '/y/x/app'],
    ['app — /x/app', 'app — y/x'],
  ],
  [
    ['/app', '/b/app'],
    ['app — /', 'app — b'],
  ],
  [
    ['/work/app', '/work/app/'],
    ['app — /work/app/', 'app — /work/app/'],
  ],
  [['/work/app'], ['app']],
] as const) {
  test(`projects named alike: ${roots.join(', ')}`, () => {
    const projects = roots.map((projectRoot) => ({ projectName: 'app', projectRoot, isDefault: false }));
    assert.deepEqual(
      disambiguateProjectNames(projects).map((project) => project.projectName),
      names,
    );
  });
}

// Default projects are left out of the grouping, but the new names are looked up by root: the last
// entry takes the name of '/a/app', while '/home/app' matches no renamed root and stays as it was.
test('a default project takes no part, but shares the name of its root', () => {
  const project = (projectRoot: string, isDefault = false) => ({ projectName: 'app', projectRoot, isDefault });
  const named = disambiguateProjectNames([
    project('/home/app', true),
    project('/a/app'),
    project('/b/app'),
    project('/a/app', true),
  ]);
  assert.deepEqual(
    named.map((each) => each.projectName),
    ['app', 'app — a', 'app — b', 'app — a'],
  );
});
