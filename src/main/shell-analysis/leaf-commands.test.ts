/*
 * Checks the flat list that listShellLeafCommands makes of a command line, then the verdict of
 * isReadOnlyLeafCommand on single entries of such lists, for Bash lines and for Get-ChildItem. The
 * last test covers the detection of recursive readers and the wording of the refusal they get.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { listShellLeafCommands } from './leaf-commands.ts';
import { isReadOnlyLeafCommand } from './read-only/read-only-commands.ts';
import { recursiveReader, recursiveTraversalRefusal } from './paths/recursive-traversal.ts';

test('a line is listed by its commands, or not at all', () => {
  const list = (text: string) => {
    const { leaves, parseError } = listShellLeafCommands(text);
    return parseError ? 'no list' : leaves.map(({ argv }) => argv.join(' ')).join(' | ');
  };
  assert.equal(list('ls -la | grep foo'), 'ls -la | grep foo');
  // `env` and `nice` are stripped, and `pwd` follows the `cat` whose word holds it. The redirect
  // of the group gets an entry without words ahead of `rm x`, which shows as the gap between two
  // bars.
  assert.equal(list('env A=1 nice cat $(pwd) && { rm x; } > y'), 'cat $(pwd) | pwd |  | rm x');
  for (const text of ['f() { ls; }; f', 'ls | xargs rm', 'echo {a,b}', 'case x in x) ;; esac']) {
    assert.equal(list(text), 'no list');
  }
});

for (const [text, expected] of [
  ['ls -la src', true],
  ['cat x 2>&1', false],
  ['cat $(rm x)', false],
  ['./cat x', false],
  ['/usr/bin/cat x', true],
  ['tar -tzf a.tar', true],
  ['tar tvf a.tar', true],
  ['tar -tf host:a.tar', false],
  ['tar -xf a.tar', false],
  ['sed -n p file', true],
  ['sed -i s/a/b/ file', false],
  ["sed 'w out' file", false],
  ['sed -f s.sed file', false],
  ['sort -uo F a', false],
  ['sort *', false],
  ['sort "$x"', false],
  ['sort src/*', true],
  ['uniq a b', false],
  ['find . -name x', true],
  ['find . -delete', false],
  ['git -C x log --oneline', true],
  ['git -c core.pager=x log', false],
  ['git diff --output=x', false],
  ['git branch -a', true],
  ['git branch new', false],
  ['git push', false],
  ['date 0101', false],
  ['PATH=. ls', false],
  ['rg --pre x y', false],
  ['npm test', false],
] as const) {
  test(`${text} ${expected ? 'only reads' : 'may do more than read'}`, () => {
    // The first entry alone is judged, so `cat $(rm x)` has to fail on the entry of `cat`, not on
    // that of `rm`.
    const [leaf] = listShellLeafCommands(text).leaves;
    assert.equal(isReadOnlyLeafCommand(leaf!), expected);
  });
}

test('the options of Get-ChildItem are known ones', () => {
  const leaf = (text: string) => listShellLeafCommands(text).leaves[0]!;
  // The dialect goes to the verdict only; the text itself is parsed without one.
  const options = { dialect: 'powershell' };
  assert.equal(isReadOnlyLeafCommand(leaf('Get-ChildItem -Path . -Recurse'), options), true);
  assert.equal(isReadOnlyLeafCommand(leaf('Get-ChildItem -OutVariable x'), options), false);
});

test('a refused walk over a tree names what to use instead', () => {
  const phrase = 'Sandbox: recursive shell filesystem traversal is not allowed: ';
  assert.equal(
    recursiveTraversalRefusal('rg x ~', 'search', '(home)'),
    `${phrase}rg x ~ (home) Use grep_files to search in files.`,
  );
  assert.match(recursiveTraversalRefusal('x', 'other'), /Name the folders of the project/);
  assert.equal(recursiveReader(['grep', '-ir', 'x']), 'search');
  // An `r` without a dash is an operand, unlike the one in the cluster `-ir`.
  assert.equal(recursiveReader(['grep', 'x', 'r']), undefined);
});
