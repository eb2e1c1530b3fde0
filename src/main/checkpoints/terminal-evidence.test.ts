/*
 * Three things are tested here against one real temporary folder: which files a shell command is
 * found to use, how recorded writes turn into warnings and hunks, and how two texts are cut into
 * hunks. The folder gets its package.json, Makefile and fake binary while the module loads, before
 * the tests run. Two tables generate a test for each row, and the test between them adds its own
 * scripts to the same folder.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { listShellLeafCommands } from '../shell-analysis/leaf-commands.ts';
import { CommandFiles } from './command-files.ts';
import { computeDiffHunks } from './diff-hunks.ts';
import { TerminalFileEvidence } from './terminal-evidence.ts';

const folder = realpathSync(mkdtempSync(join(tmpdir(), 'qor-evidence-')));
after(() => rmSync(folder, { recursive: true, force: true }));
const at = (name: string) => join(folder, name);

// `npm test` has to follow both scripts: prepare.sh is reached through pretest, and the vite
// binary through test.
writeFileSync(
  at('package.json'),
  JSON.stringify({ scripts: { pretest: 'sh prepare.sh', test: 'vite', build: 'make' } }),
);
// `make` without a target starts at `all`, whose prerequisites continue after the backslash, so
// `yarn build` reaches build.js, lib.sh and docs.py. `make -j4 lib` reaches lib.sh alone.
writeFileSync(
  at('Makefile'),
  'include other.mk\n.PHONY: all\nall: lib \\\n  docs\n\t@node build.js\nlib: ; ./lib.sh\ndocs:\n\t-python3 -u docs.py\n',
);
mkdirSync(at('node_modules/.bin'), { recursive: true });
writeFileSync(at('node_modules/.bin/vite'), '');

// Each row holds a command, the sorted files it should lead to, and whether some part of it stays
// unresolved. Both can apply at once: `npx vite` finds the binary and is still unresolved.
for (const [command, files, unresolved] of [
  ['./run.sh && bash -x other.sh', ['other.sh', 'run.sh'], false],
  ['bash -c code', [], true],
  ['node $SCRIPT', [], true],
  ['cd sub && ls', [], true],
  ['npm test', ['node_modules/.bin/vite', 'package.json', 'prepare.sh'], false],
  ['npm install', [], false],
  ['yarn build', ['Makefile', 'build.js', 'docs.py', 'lib.sh', 'package.json'], true],
  ['make -j4 lib', ['Makefile', 'lib.sh'], true],
  ['make -j0', [], true],
  ['npx vite', ['node_modules/.bin/vite'], true],
  ['vite', [], true],
] as const) {
  test(`${command} uses ${files.length > 0 ? files.join(', ') : 'no file that is known'}`, async () => {
    const resolution = new CommandFiles(listShellLeafCommands);
    await resolution.resolveCommandFiles(command, folder);
    // Paths come back absolute and in the order they were found, so the folder and its separator
    // are cut off and the rest is sorted.
    const found = [...resolution.paths].map((path) => path.slice(folder.length + 1)).toSorted();
    assert.deepEqual([found, resolution.unresolved], [files, unresolved]);
  });
}

test('a command warns of what an agent wrote before it began, and shows what changed', async () => {
  const evidence = new TerminalFileEvidence(listShellLeafCommands);
  // The file has to be on disk before this is called, because the identity is taken from its
  // present state.
  const record = (name: string, before: string | null) =>
    evidence.recordWrite('s', at(name), before, statSync(at(name), { bigint: true }));
  writeFileSync(at('run.sh'), 'echo 1\necho 3\n');
  writeFileSync(at('binary.sh'), 'x');
  await record('run.sh', 'echo 1\necho 2\n');
  // The NUL makes this earlier text unfit to keep, which is why binary.sh is listed below without
  // a review.
  await record('binary.sh', 'a\0b');
  // One millisecond ahead, so that both records count as made before block 2. Block 1 began a
  // minute earlier and must not warn.
  const startedAt = Date.now() + 1;
  const block = { cwd: folder, command: './run.sh && ./binary.sh' };
  const blocks = [
    { ...block, id: 1, startedAt: startedAt - 60_000 },
    { ...block, id: 2, startedAt },
  ];
  const { warnings, files, latestBlockId } = await evidence.snapshot(folder, blocks);
  assert.deepEqual(warnings, [{ blockId: 2, command: block.command, files: [at('run.sh'), at('binary.sh')] }]);
  assert.deepEqual(
    files.map(({ path, lastUsed, review }) => [path, lastUsed?.when, review?.hunks.map(({ newText }) => newText)]),
    [
      [at('run.sh'), startedAt, ['echo 3\n']],
      [at('binary.sh'), startedAt, undefined],
    ],
  );
  assert.equal(latestBlockId, 2);
  await assert.rejects(evidence.recordWrite('', at('run.sh'), null, undefined), /Missing changed-file session/);
});

const lines = (count: number, changed = -1) =>
  Array.from({ length: count }, (_, index) => (index === changed ? 'other\n' : `line ${index}\n`)).join('');

for (const [name, before, after_, whole, hunks] of [
  ['equal texts', 'a\n', 'a\n', false, []],
  ['equal texts of a whole file', 'a\n', 'a\n', true, [['a\n', 'a\n', 1, 1]]],
  [
    'two places',
    'a\nb\nc\nd',
    'A\nb\nc\nd\ne',
    false,
    [
      ['a\n', 'A\n', 1, 1],
      ['d', 'd\ne', 4, 5],
    ],
  ],
  ['a removed end', 'a\r\nb\r\n', 'a\r\n', false, [['b\r\n', '', 1, 1]]],
  ['one line of a long file', lines(20_000), lines(20_000, 9_999), false, [['line 9999\n', 'other\n', 10_000, 10_000]]],
] as const) {
  test(`the difference of ${name}`, () => {
    const found = computeDiffHunks(before, after_, whole).map((hunk) => [
      hunk.oldText,
      hunk.newText,
      hunk.startLine,
      hunk.endLine,
    ]);
    assert.deepEqual(found, hunks);
  });
}
