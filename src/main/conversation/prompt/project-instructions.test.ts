/*
 * Runs the discovery of instruction files against real folders, links, pipes and git repositories
 * in a temporary home. Each test lays out its files with `homeWith` and passes that home as
 * `homeDir`, so the search for a repository root stops there and not at the home of whoever runs
 * the tests. The cases cover the layers above the work, imports, size limits and the folders below
 * a project.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { referencesOf } from './instruction-files.ts';
import { discoverDirectoryInstructions, discoverProjectAgentsMd } from './project-instructions.ts';

/** A home with files in it; a name that ends in a slash is a folder. */
function homeWith(t: TestContext, files: Record<string, string>): string {
  // Discovery answers with canonical paths, and the temporary folder may itself be reached through
  // a link; without `realpathSync` the comparisons of paths could fail.
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'qor-instructions-')));
  t.after(() => rmSync(home, { recursive: true, force: true }));
  for (const [name, text] of Object.entries(files)) {
    const path = join(home, name);
    mkdirSync(name.endsWith('/') ? path : dirname(path), { recursive: true });
    if (!name.endsWith('/')) writeFileSync(path, text);
  }
  return home;
}

test('the layers lead from the repository to the project, each file once', (t) => {
  const home = homeWith(t, {
    'repo/.git/': '',
    'repo/AGENTS.md': 'Root rules\r\nSecond line\n',
    'repo/apps/AGENTS.md': ' \n',
    'repo/apps/CLAUDE.md': 'Apps rules',
    'repo/apps/web/': '',
  });
  // The link leads to `repo/AGENTS.md`, which has joined as the first layer, so the web folder
  // adds none. In `apps`, the blank `AGENTS.md` gives way to `CLAUDE.md`.
  symlinkSync('../../AGENTS.md', join(home, 'repo/apps/web/CLAUDE.md'));
  const found = discoverProjectAgentsMd(join(home, 'repo/apps/web'), { homeDir: home });
  assert.deepEqual(
    found.layers.map(({ content }) => content),
    ['<!-- instructions: AGENTS.md -->\nRoot rules\nSecond line', '<!-- instructions: apps/CLAUDE.md -->\nApps rules'],
  );
  // The total includes the marker lines, but not the separators that a prompt puts between layers.
  assert.equal(found.totalBytes, Buffer.byteLength(found.layers.map(({ content }) => content).join('')));
  assert.ok(found.watchedPaths.includes(join(home, 'repo/apps/web/AGENTS.md')), 'a file that may still come');
});

test('a repository in the home folder does not reach into projects below it', (t) => {
  const home = homeWith(t, { '.git/': '', 'AGENTS.md': 'dotfiles', 'work/app/AGENTS.md': 'App rules' });
  const { layers } = discoverProjectAgentsMd(join(home, 'work/app'), { homeDir: home });
  // The search upwards ends at the home, so `work/app` is its own root: the path is relative to
  // it, and a single layer gets no marker.
  assert.deepEqual(layers, [{ relativePath: 'AGENTS.md', content: 'App rules', truncated: false }]);
  // Started in the home itself, the search does accept the `.git` there.
  assert.equal(discoverProjectAgentsMd(home, { homeDir: home }).layers[0]?.content, 'dotfiles');
});

test('imports stay in the repository, out of secrets, and end', (t) => {
  const home = homeWith(t, {
    'secret.md': 'outside',
    'repo/.env': 'KEY=1',
    'repo/AGENTS.md': 'See @docs/a.md. @../secret.md @~/secret.md @.env @/etc/hostname @missing.md',
    'repo/docs/a.md': 'A @b.md @../AGENTS.md',
    'repo/docs/b.md': 'B @c.md',
    'repo/docs/c.md': 'C @d.md',
    'repo/docs/d.md': 'D @e.md',
    'repo/docs/e.md': 'E',
  });
  // The name lies in the repository but its target does not; confinement is judged by the resolved
  // path.
  symlinkSync(join(home, 'secret.md'), join(home, 'repo/missing.md'));
  const { layers } = discoverProjectAgentsMd(join(home, 'repo'), { homeDir: home });
  const content = layers[0]!.content;
  // `AGENTS.md` has depth 0 and `d.md` depth 4, where expansion ends: its text joins, but its
  // reference to `e.md` stays as written. The way back from `a.md` to `AGENTS.md` is dropped as
  // seen.
  assert.deepEqual(content.match(/(?<=imported: )\S+/g), ['docs/a.md', 'docs/b.md', 'docs/c.md', 'docs/d.md']);
  assert.match(content, /D @e\.md$/);
  assert.doesNotMatch(content, /outside|KEY=1/);
});

test('references are read outside code alone', () => {
  const text = ['@a.md, x@b.md (@c.md) @d.md;', '`@e.md` @f.md`', '  ~~~', '@g.md', '~~~', '@h.md).', '@ @.'].join(
    '\n',
  );
  assert.deepEqual(referencesOf(text), ['a.md', 'd.md', 'f.md', 'h.md']);
});

test('what a hostile project puts in place of its instructions neither hangs nor floods', (t) => {
  // The huge file has 51 MB, of which 128 KiB are read. The 500 references of the other take 6,389
  // bytes, so the budget of 32,768 is overdrawn after 27 imports of 1,000 bytes, and the rest stay
  // unread.
  const home = homeWith(t, {
    'pipe/docs/': '',
    'huge/AGENTS.md': '한'.repeat(17_000_000),
    'many/AGENTS.md': Array.from({ length: 500 }, (_, index) => `@part-${index}.md`).join(' '),
    ...Object.fromEntries(Array.from({ length: 500 }, (_, index) => [`many/part-${index}.md`, 'x'.repeat(1_000)])),
  });
  // Opening a pipe to read normally waits for a writer, and none ever comes here.
  execFileSync('mkfifo', [join(home, 'pipe/AGENTS.md'), join(home, 'pipe/docs/CLAUDE.md')]);
  assert.deepEqual(discoverProjectAgentsMd(join(home, 'pipe'), { homeDir: home }).layers, []);
  assert.deepEqual(discoverDirectoryInstructions(join(home, 'pipe'), 'docs/x.md', new Set(), { homeDir: home }), []);
  for (const name of ['huge', 'many']) {
    const { layers, totalBytes } = discoverProjectAgentsMd(join(home, name), { homeDir: home });
    assert.equal(layers[0]?.truncated, true);
    // The limit is no multiple of three: 10,922 characters of three bytes make 32,766, hence a
    // range and not one number.
    assert.ok(totalBytes <= 32_768 && totalBytes > 32_700, String(totalBytes));
    assert.ok(!layers[0].content.includes('\ufffd'));
  }
  // Three characters take 9 bytes; a fourth would need 12.
  const short = discoverProjectAgentsMd(join(home, 'huge'), { homeDir: home, maxTotalBytes: 10 });
  assert.deepEqual(short.layers, [{ relativePath: 'AGENTS.md', content: '한한한', truncated: true }]);
});

test('folders below the project add theirs on the way to a file, unless git ignores them', (t) => {
  const home = homeWith(t, {
    'repo/.gitignore': 'build/\n',
    'repo/AGENTS.md': 'root',
    'repo/src/AGENTS.md': 'src',
    'repo/src/ui/CLAUDE.md': 'ui',
    'repo/build/AGENTS.md': 'generated',
    'repo/src/node_modules/x/AGENTS.md': 'foreign',
    'repo/vendor/.git/': '',
    'repo/vendor/AGENTS.md': 'nested',
    'outside/AGENTS.md': 'outside',
  });
  const root = join(home, 'repo');
  execFileSync('git', ['init', '-q', root]);
  const gitIgnoreVerdicts = new Map<string, boolean>();
  const read = (path: string, attached: string[] = []) =>
    discoverDirectoryInstructions(root, path, new Set(attached), { homeDir: home, gitIgnoreVerdicts }).map(
      ({ relativePath }) => relativePath,
    );
  // A missing file stands for its folder, and a folder for itself. The walk ends at `node_modules`
  // or a nested `.git` but keeps what it found before, whereas an ignored or attached layer is
  // merely skipped. A path with a NUL cannot be examined, so its parent `src` is used.
  for (const [path, expected, attached] of [
    ['src/ui/button.ts', ['src/AGENTS.md', 'src/ui/CLAUDE.md']],
    ['src/ui', ['src/ui/CLAUDE.md'], ['src/AGENTS.md']],
    ['README.md', []],
    ['build/out.js', []],
    ['src/node_modules/x/index.js', ['src/AGENTS.md']],
    ['vendor/main.c', []],
    ['../outside/a.md', []],
    ['no/such/folder', []],
    ['src/\0', ['src/AGENTS.md']],
  ] as [string, string[], string[]?][]) {
    assert.deepEqual(read(path, attached), expected, path);
  }
  // The answers are those for `src`, `src/ui` and `build`, in the order of asking. Attached layers
  // are skipped before git is asked.
  assert.deepEqual([...gitIgnoreVerdicts.values()], [false, false, true], 'git is asked once for a file');

  const asked = { homeDir: home, isHostGitWorkspaceAvailable: () => false };
  // Without git nothing counts as ignored, so even the generated file is returned.
  assert.equal(discoverDirectoryInstructions(root, 'build/out.js', new Set(), asked).length, 1, 'git stays out of it');
});
