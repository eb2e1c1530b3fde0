/*
 * Runs the path check on command lines against a small tree on disk and compares its answers. The
 * tree is made once when the module loads and removed after the last test: a project with a file,
 * a folder and two links, and a neighbour folder outside it. The first tests go through `check`,
 * which turns the first violation into one line of text; the later ones call the collecting
 * function and look at its paths, its open question and its notes.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import path from 'node:path';
import { after, test } from 'node:test';
import { checkShellCommandPaths, collectShellCommandPaths } from './path-checks.ts';

/**
 * The real path is taken because the temporary folder may itself lie behind a link, and the
 * expected texts hold resolved paths.
 */
const base = realpathSync(mkdtempSync(path.join(tmpdir(), 'qor-paths-')));
const project = path.join(base, 'project');
mkdirSync(path.join(project, 'src'), { recursive: true });
mkdirSync(path.join(base, 'other/deep'), { recursive: true });
writeFileSync(path.join(project, 'a.txt'), 'a');
// Its target is never made, so it leads to a path outside that does not exist yet.
symlinkSync('../other/made-later', path.join(project, 'dangling'));
symlinkSync('../other/deep', path.join(project, 'link'));
after(() => rmSync(base, { recursive: true }));

const environment = { HOME: homedir(), OUT: 'out.txt' };
function check(command: string, blockReads = false): string {
  // The project is both the folder of the command and the boundary; the replacements keep the
  // expected texts free of this machine's folders.
  const violation = checkShellCommandPaths(command, project, project, [], blockReads, { dialect: 'bash', environment });
  return violation
    ? `${violation.kind}: ${violation.reason}`.replaceAll(base, 'BASE').replaceAll(homedir(), '~')
    : 'allowed';
}

const outside = (place: string) =>
  `sandbox-boundary: Sandbox: path ${place} is outside the sandbox boundary (BASE/project)`;

// Two rows need thought: `cd ..` is refused at the change of folder, hence BASE and not BASE/x,
// and `e/x` is traced through a link that an earlier command of the same line would make.
for (const [command, expected] of [
  ['cat a.txt ../other/x > src/b; ls *.txt; mkdir -p src/new && cd src/new && touch z', 'allowed'],
  ['npm test 2>&1 | tail -20; echo "exit $?" > /dev/null', 'allowed'],
  ['git commit -m "$(cat <<\'E\'\nhi\nE\n)"', 'allowed'],
  ['echo x > /etc/hosts', outside('/etc/hosts')],
  ['cp a.txt ../other/', outside('BASE/other')],
  ['cd .. && touch x', outside('BASE')],
  ['echo key > dangling', outside('BASE/other/made-later')],
  ['touch link/../x', outside('BASE/other/x')],
  ['ln -s ../other e; touch e/x', outside('BASE/other/x')],
  ['bash -c "rm -r /opt/x"', outside('/opt/x')],
  ['find /opt -delete', outside('/opt')],
  ['cat /proc/self/cwd/x', 'dynamic-path: Shell path policy: filesystem namespace is unresolved: /proc/self/cwd/x'],
  ['cat $F', 'dynamic-path: Shell path policy: $F is only known at run time: write the path itself'],
] as const) {
  test(`${command.slice(0, 60)}: ${expected.slice(0, 40)}`, () => assert.equal(check(command), expected));
}

test('reads stay inside only where that is asked for', () => {
  assert.equal(check('cat ../other/x', true), outside('BASE/other/x'));
});

test('secrets are found however their names are written', () => {
  for (const command of [
    'cat ~/.ssh/id_rsa',
    'cat "$HOME"/.ssh/id_rsa',
    'sh -c "cat ~/.ssh/id_rsa"',
    'cat < .env.local',
  ]) {
    assert.match(check(command), /^sensitive-path: Sensitive path: command operand /, command);
  }
  assert.match(check('grep -r "" ~'), /^sensitive-path: Sandbox: recursive shell filesystem traversal is not allowed/);
});

test('collecting goes on behind what is not known', () => {
  // Both `$F` and `$G` are open, but `unproven` keeps the first alone; the write to `$G` shows in
  // the note.
  const { paths, unproven, unknownProtectedWrite } = collectShellCommandPaths(
    'cat $F a.txt; echo x > $G; rm b',
    project,
    {
      dialect: 'bash',
      environment,
    },
  );
  assert.deepEqual(
    paths.map(({ canonical, effect, deleteIntent }) => [path.basename(canonical), deleteIntent ? 'delete' : effect]),
    [
      ['a.txt', 'read'],
      ['b', 'delete'],
    ],
  );
  assert.deepEqual(unproven, {
    kind: 'dynamic-path',
    reason: 'Shell path policy: unresolved command operand',
    candidate: '$F',
  });
  assert.equal(unknownProtectedWrite, 'The write target may be protected: $G');
});

test('a target that the environment of the host settles is no open question', () => {
  const collect = (command: string, given: Record<string, string>) =>
    collectShellCommandPaths(command, project, { dialect: 'bash', environment: given });
  assert.equal(collect('printf x > $OUT', environment).resolvedWriteTargetsOnly, true);
  // An assignment in the command line takes the value out of the host's hands.
  assert.equal(collect('OUT=y; printf x > $OUT', environment).resolvedWriteTargetsOnly, undefined);
  assert.equal(collect('printf x > $OUT', {}).resolvedWriteTargetsOnly, undefined);
});

test('a nested text shares the budget of its root', () => {
  const limit = { kind: 'analysis-limit', reason: 'Shell analysis total token limit exceeded' };
  const budget = { tokens: { count: 0 }, depth: 16 };
  assert.deepEqual(collectShellCommandPaths('ls', project, undefined, { budget }), { paths: [], unproven: limit });
  // Two nested shells of 150 commands each are counted together.
  const many = `sh -c '${'ls x; '.repeat(150)}'; sh -c '${'ls x; '.repeat(150)}'`;
  assert.equal(collectShellCommandPaths(many, project).unproven?.kind, 'analysis-limit');
});
