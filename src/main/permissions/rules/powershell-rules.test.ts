/*
 * Runs the PowerShell rule matcher with a stub reader, so the outcomes depend on the rules and the
 * extracted commands and not on real parsing. Each row gives one rule, what the reader sees, and
 * the expected decision, where null means that the rules say nothing.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { matchPowerShellRules, type PowerShellReader } from './powershell-rules.ts';
import { shellRuleLists } from './shell-rules.ts';
import { newStoredRule } from './stored-rule.ts';

/**
 * Ignores the command text and reports nothing that would hold back an allow, except a given
 * opaque reason.
 */
const readerOf = (commands: string[][], opaque: string | null = null): PowerShellReader => ({
  extractCommands: () => ({ ok: true, commands, opaque }),
  staticFloor: () => ({ outcome: 'static-complete', sensitive: null, exfiltration: null }),
  proveArgv: () => ({ proven: true }),
});

/**
 * The parameter begins with an en dash and has a capital, so the first row matches only through
 * the normalised form.
 */
const removal = [['Remove-Item', '\u2013Recurse', 'x']];
for (const [name, rule, reader, expected] of [
  ['another spelling of what is forbidden', 'deny PowerShell(remove-item -recurse x)', readerOf(removal), 'deny'],
  ['every use of a forbidden command', 'deny PowerShell(remove-item)', readerOf(removal), 'deny'],
  ['a line that is not all seen', 'deny PowerShell(x)', readerOf(removal, 'dynamic'), 'ask'],
  ['a line that nobody can read', 'deny PowerShell(x)', undefined, 'ask'],
  ['an allowed line that nobody can read', 'allow PowerShell(x)', undefined, null],
  ['an allowed command', 'allow PowerShell(Get-Date)', readerOf([['Get-Date']]), 'allow'],
  ['more words than were allowed', 'allow PowerShell(Get-Date)', readerOf([['Get-Date', '-x']]), null],
  ['one command of two', 'allow PowerShell(Get-Date)', readerOf([['Get-Date'], ['b']]), null],
] as const) {
  test(`PowerShell: ${name}`, () => {
    const [action, ...pattern] = rule.split(' ');
    const stored = newStoredRule({ action: action as 'allow', pattern: pattern.join(' ') });
    const lists = shellRuleLists('powershell', [[stored]]);
    // The command x is a placeholder; the reader supplies the commands that are matched.
    assert.equal(matchPowerShellRules({ command: 'x', cwd: '/' }, lists, reader).decision, expected);
  });
}
