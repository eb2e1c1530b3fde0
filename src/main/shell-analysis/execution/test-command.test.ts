/*
 * Runs command texts through the real parser and then through `parseTestCommand`, and compares a
 * one-line summary of the result. The summary holds the status followed by the raw path operands,
 * or the error's reason with the operand index.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { analyzeShellSource } from '../syntax/shell-parser.ts';
import { wordStaticValue } from '../syntax/shell-words.ts';
import { parseTestCommand } from './test-command.ts';

function read(text: string, dialect: 'bash' | 'posix' = 'bash') {
  const analysis = analyzeShellSource(text);
  assert.ok(analysis.ok && analysis.program.statements[0]?.kind === 'command');
  const [{ words, testForm }] = analysis.program.statements;
  // The parser's form comes first, because a text with "[[" starts with "[" as well.
  const form = testForm ?? (text.startsWith('[') ? 'bracket' : 'test');
  const result = parseTestCommand(form, words, words.map(wordStaticValue), dialect);
  if (!result.ok) return `${result.error.reason} at ${result.error.operandIndex}`;
  const { status, pathIndices } = result.expression;
  // Path indices count from the command name at 0, so in `[ -f a.txt ]` index 2 is the file.
  return [status, ...[...pathIndices].map((index) => words[index]!.source.raw)].join(' ');
}

for (const [text, expected] of [
  ['test', 'failure'],
  ['[ -z "" ]', 'success'],
  ['[ a = b ]', 'failure'],
  ['[ ! a = b ]', 'success'],
  ['[ "$x" ]', 'unknown'],
  ['[ $x ]', 'unresolved test argument count at 1'],
  ['[ a', 'missing or unresolved closing ] at 1'],
  ['[', 'missing or unresolved closing ] at undefined'],
  ['[ a -a b ]', 'ambiguous test logical operator at 2'],
  ['[ -f a.txt ]', 'unknown a.txt'],
  ['test a -nt b', 'unknown a b'],
  ['test 10 -gt 9', 'success'],
  ['test -v "a[$(id)]"', 'unsupported test variable name at 2'],
  ['test a b c d', 'ambiguous test expression arity at 1'],
  ['[[ a == b ]]', 'unknown'],
  ['[[ x -eq 1 ]]', 'unproven arithmetic test operand at 1'],
] as const) {
  test(text, () => assert.equal(read(text), expected));
}

// Equal texts settle `==` for bash only; under posix the answer stays open.
test('sh does not know ==', () => {
  assert.equal(read('test a == a'), 'success');
  assert.equal(read('test a == a', 'posix'), 'unknown');
});
