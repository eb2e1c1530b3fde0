import assert from 'node:assert/strict';
import { test } from 'node:test';
import { interpreterScriptPaths, shellCommandTextsOf } from './command-texts.ts';
import { analyseShellCommand } from './prepared-command.ts';
import { shellFloorChecks, shellRuleInspectionChecks as checks } from './rule-inspection.ts';

function hidden(text: string) {
  const { analysis } = analyseShellCommand(text);
  assert.ok(analysis.ok && analysis.program.statements[0]?.kind === 'command');
  return checks.hiddenReason(analysis.program.statements[0]);
}

for (const [text, expected] of [
  ['ls -l', undefined],
  ['nice git push', undefined],
  ['bash -c "rm x"', 'embedded program'],
  ['bash -c "$x"', 'embedded program'],
  ['bash x.sh', undefined],
  ['fish -c ls', 'embedded program'],
  ['xargs rm', 'Unsupported stream or string execution wrapper: xargs'],
  ["sed '1e date' f", 'embedded program'],
  ['curl --expand-url x', 'unsupported curl option: --expand-url'],
] as const) {
  test(`a rule ${expected ? 'cannot see' : 'sees'} all of ${text}`, () => assert.equal(hidden(text), expected));
}

test('destruction is found wherever it stands in a line', () => {
  for (const text of [
    'ls; rm -rf x',
    'echo $(git reset --hard)',
    'bash -c "rm -rf x"',
    'if a; then rm -f b; fi',
    'echo "a; rm -rf x',
  ]) {
    assert.equal(shellFloorChecks.isDestructiveText(text), true, text);
  }
  assert.equal(shellFloorChecks.isDestructiveText('git commit -m "rm -rf x"'), false);
  assert.equal(shellFloorChecks.argvFloor(['nice', 'sudo', 'ls']), 'command with the rights of another user');
});

test('a literal line is proven, and a rule finds the operands of a program', () => {
  assert.equal(checks.literalProofFailure(analyseShellCommand('ls -l'), '/'), undefined);
  assert.equal(
    checks.literalProofFailure(analyseShellCommand('make'), '/'),
    'Shell command requires runtime evaluation',
  );
  assert.equal(checks.argumentStart(['git', '-C', 'x', 'push'], 0), 3);
  assert.equal(analyseShellCommand('x'.repeat(9_000)).analysis.ok, false);
});

test('scripts and command texts are found in what others hand over', () => {
  assert.deepEqual(interpreterScriptPaths(['python3', '-W', 'x', 'a.py', 'b']), ['a.py']);
  assert.deepEqual(interpreterScriptPaths(['python3', '-c', 'x']), []);
  assert.deepEqual(interpreterScriptPaths(['bash', '-x', 'a.sh']), ['a.sh']);
  assert.deepEqual(interpreterScriptPaths(['deno', 'run', '-A', 'a.ts']), ['a.ts']);
  assert.deepEqual(shellCommandTextsOf({ command: 'ls', commands: ['pwd', 1] }), ['ls', 'pwd']);
});
