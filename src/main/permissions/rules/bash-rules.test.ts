/*
 * Runs Bash lines against small sets of rules and compares the decision together with its reason.
 * decide goes from the text of a rule through newStoredRule to matchShellRules, so the reading of
 * rules and the shell analysis are tested along with the matching. Two further tests cover
 * proveLiteralArgv and how heredoc bodies count towards the length limit.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isOverLongCommand } from '../../shell-analysis/prepared-command.ts';
import type { ShellCall } from '../evidence/evidence-sources.ts';
import { proveLiteralArgv } from './bash-rules.ts';
import { stripHeredocLiteralData } from './heredoc-admission.ts';
import { newStoredRule } from './stored-rule.ts';
import { matchShellRules } from './shell-rules.ts';

const call = (command: string): ShellCall => ({ dialect: 'bash', command, cwd: '/tmp', plan: undefined });
/**
 * Too long for an allow rule to be considered, yet deny rules still look into a line of this size.
 * The table has a row for each.
 */
const long = 'x'.repeat(9_000);

function decide(command: string, rules: readonly string[]) {
  const stored = rules.map((rule) => {
    // Only the first word is the action. The rest is joined again because patterns hold blanks:
    // 'deny Bash(git push *)' gives 'deny' and 'Bash(git push *)'.
    const [action, ...pattern] = rule.split(' ');
    return newStoredRule({ action: action as 'allow', pattern: pattern.join(' ') });
  });
  const { decision, reason } = matchShellRules(call(command), [stored]);
  // A missing decision is printed as the word null, which the /^null/ rows look for.
  return `${decision}: ${reason}`;
}

for (const [command, rules, expected] of [
  ['rm -rf x', ['deny Bash(rm)'], /^deny/],
  ['/bin/rm x', ['deny Bash(rm)'], /^deny/],
  ['git push --force', ['deny Bash(git push)'], /^null/],
  ['git push --force', ['deny Bash(git push *)'], /^deny/],
  ['git -C a push --force', ['deny Bash(git push *)'], /^deny/],
  ['nice rm x', ['deny Bash(rm)'], /^deny/],
  ['echo rm x', ['deny Bash(rm)'], /^null/],
  ['echo $(rm x)', ['deny Bash(rm)'], /^deny/],
  ['f() { rm x; }; f', ['deny Bash(rm)'], /^deny/],
  ['a a a b c', ['deny Bash(a a b *)'], /^null/],
  ['a a a b c', ['deny Bash(a a a b *)'], /^deny/],
  [`echo ${long}; rm x`, ['deny Bash(rm)'], /^deny/],
  ['ls; rm x', ['ask Bash(ls)', 'deny Bash(rm)'], /^deny/],
  ['ls', ['ask Bash(ls)', 'allow Bash(ls)'], /^ask: ask rule/],
  ['bash -c "rm x"', ['deny Bash(rm)'], /^ask: .*could not inspect/],
  ['$X a', ['deny Bash(rm)'], /^ask: .*dynamic program name/],
  ['ls | sort "', ['deny Bash(rm)'], /^ask: .*could not inspect/],
  ['echo hi', ['allow Bash(echo *)'], /^allow/],
  ['echo hi && ls', ['allow Bash(echo *)'], /not covered/],
  ['echo hi && ls', ['allow Bash(echo *)', 'allow Bash(ls)'], /^allow: allow rules Bash\(echo \*\), Bash\(ls\)/],
  ['echo $(ls)', ['allow Bash(echo *)', 'allow Bash(ls)'], /^null/],
  ['echo hi > f', ['allow Bash(echo *)'], /^null: redirection/],
  ['> f; ls', ['allow Bash(ls)'], /^null: redirection/],
  ['X=1 ls', ['allow Bash(ls)'], /^null/],
  ['cat ~/.ssh/id_rsa', ['allow Bash(cat *)'], /^null: sensitive path/],
  [`echo ${long}`, ['allow Bash(echo *)'], /^null: literal command length/],
  ['eval "ls"', ['allow Bash(eval "ls")'], /^allow/],
] as const) {
  test(`${command.slice(0, 30)} under ${rules.join(', ')}`, () => assert.match(decide(command, rules), expected));
}

test('a line of plain words can be named by a rule', () => {
  assert.equal(proveLiteralArgv('ls -l', '/tmp').proven, true);
  assert.deepEqual(proveLiteralArgv('ls $X', '/tmp'), { proven: false, reason: 'non-literal argument' });
});

test('a long text that a command only writes does not count for its length', () => {
  const written = (delimiter: string, reader = 'cat') => `${reader} > f <<${delimiter}\n${long}\nEOF\n`;
  // When nothing can be stripped, the line is measured whole.
  const isJudged = (command: string) => !isOverLongCommand(stripHeredocLiteralData(command) ?? command);
  assert.equal(isJudged(written("'EOF'")), true);
  // Three lines that stay too long: the shell expands the body after an unquoted delimiter, bash
  // would run the body it reads, and the last has a long echo outside the heredoc.
  for (const command of [written('EOF'), written("'EOF'", 'bash'), `${written("'EOF'")}echo ${long}`]) {
    assert.equal(isJudged(command), false);
  }
});
