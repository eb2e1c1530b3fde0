/*
 * Checks which subjects a matcher takes and which matcher texts are refused with which message.
 * Two tables give one test for each row, and a last test covers a syntax error and an overlong
 * subject.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { compileHookMatcher, hookMatcherError } from './matcher.ts';

// Plain names are compared whole, so 'Bash' leaves 'BashOutput'; the ^ makes '^Bash' an
// expression, which need not reach the end.
for (const [matcher, subject, expected] of [
  [undefined, 'Bash', true],
  ['*', 'Bash', true],
  ['Bash|Read, Write', 'Write', true],
  ['Bash', 'BashOutput', false],
  ['^Bash', 'BashOutput', true],
  ['mcp__.*__write', 'a mcp__files__write', true],
] as const) {
  test(`the matcher ${matcher} ${expected ? 'takes' : 'leaves'} ${subject}`, () =>
    assert.equal(compileHookMatcher(matcher)(subject), expected));
}

// Three quantifiers pass only with a leading ^ and no | outside groups. Escaped characters and
// those in a class do not count.
for (const [matcher, error] of [
  ['(a|b)+', 'matcher quantified groups are not supported'],
  ['a{300}', 'matcher repetition exceeds subject limit'],
  ['(a)\\1', 'matcher backreferences are not supported'],
  ['a+b+c+', 'matcher supports at most 2 quantified atoms or grouped alternatives'],
  ['^a+b+c+|d', 'matcher supports at most 2 quantified atoms or grouped alternatives'],
  ['^a+b+c+', undefined],
  ['\\(?a\\)+', undefined],
  ['[(+*]a+?(?:b)', undefined],
  ['a'.repeat(257), 'matcher exceeds 256 characters'],
] as const) {
  test(`the matcher ${matcher.slice(0, 20)} ${error ? 'is refused' : 'can be used'}`, () =>
    assert.equal(hookMatcherError(matcher), error));
}

test('a broken expression is refused, and so is an endless subject', () => {
  assert.ok(hookMatcherError('['));
  assert.throws(() => compileHookMatcher('*')('x'.repeat(257)), { name: 'HookMatcherError' });
});
