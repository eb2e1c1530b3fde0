/*
 * Holds the matcher and the regular expression to one table, so that the two ways of reading a
 * glob cannot drift apart.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { compileGlobMatcher, globMatch, globToRegExp } from './glob.ts';

for (const [glob, path, expected] of [
  ['src/**/test?.md', 'src/test1.md', true],
  ['src/**/test?.md', 'src/a/b/testX.md', true],
  ['src/**/test?.md', 'src/a/test12.md', false],
  ['src/**/test?.md', 'src/atest1.md', false],
  ['src\\*.ts', 'src/a.ts', true],
  ['src/*.ts', 'src\\a.ts', true],
  ['src/*.ts', 'src/a/b.ts', false],
  ['**/.env', '/home/me/.env', true],
  ['**/.env', '.env', true],
  ['**/.env', 'a.env', false],
  ['/a/**', '/a/b/c', true],
  ['/a/**', '/a', false],
  ['a**c', 'a/b/c', true],
  ['/secret/**', '/secret/line\nfeed', true],
  ['a?b', 'a👍b', true],
  ['a.b+(c)', 'axb+(c)', false],
  ['a.b+(c)', 'a.b+(c)', true],
  ['', '', true],
  ['*', '', true],
  ['A*', 'abc', false],
] as const) {
  test(`${JSON.stringify(glob)} ${expected ? 'matches' : 'leaves'} ${JSON.stringify(path)}`, () => {
    // Letter case is set explicitly, since the default depends on the platform that runs the test.
    assert.equal(globMatch(path, glob, { caseInsensitive: false }), expected);
    // `globToRegExp` converts backslashes in the pattern but not in the path, so the test does
    // that itself.
    assert.equal(globToRegExp(glob).test(path.replaceAll('\\', '/')), expected);
  });
}

test('letter case can be left out', () => {
  assert.equal(compileGlobMatcher('src/**/test?.md', true)('SRC/TEST1.MD'), true);
  assert.equal(globToRegExp('src/*', true).test('SRC/A'), true);
});

// The missing `b` would make a backtracking search try a vast number of splits. Here 61 tokens
// against 2,000 characters take at most 122,000 steps.
test('a pattern made to backtrack is answered at once', { timeout: 5000 }, () => {
  assert.equal(compileGlobMatcher(`${'*a'.repeat(30)}b`)('a'.repeat(2000)), false);
});
