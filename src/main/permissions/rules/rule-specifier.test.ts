/*
 * Runs a table of rule texts through canonicalRuleSpecifier, then checks the tidying of typed
 * input and the matching of hosts and paths. In the table a string is the exact text expected
 * back, and a regular expression is held against the message of the error. A row is a test of its
 * own, so one failure doesn't hide the others.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { matchesWebFetchHost } from './host-pattern.ts';
import {
  canonicalRuleSpecifier,
  type HostRuleSpecifier,
  matchesEditRulePath,
  normalizeRuleSpecifierInput,
  parseRuleSpecifier,
} from './rule-specifier.ts';

// Accepted rows come back as they went in, except Edit(C:\work\**), whose backslashes become
// slashes. The row of 2,043 letters has 2,049 characters with its frame, one over the limit, and
// its pattern also makes sure that the message doesn't carry the whole rule.
for (const [rule, expected] of [
  ['Bash(git status)', 'Bash(git status)'],
  ['Bash(rm -rf *)', 'Bash(rm -rf *)'],
  ["Bash(echo '$HOME a')", "Bash(echo '$HOME a')"],
  ['Bash(echo "$HOME")', /must be literal/],
  ['Bash(git  status)', /single spaces/],
  ['Bash(*)', /a bare \* is not a command/],
  ['Bash(ls *.txt)', /shell syntax/],
  ['Bash(a\\b)', /shell syntax/],
  ["Bash(a 'b)", /shell syntax/],
  ['PowerShell(.\\a\\b x)', 'PowerShell(.\\a\\b x)'],
  ["PowerShell(a 'b''c')", /PowerShell syntax/],
  ['PowerShell(. a)', /dot-source/],
  ['Edit(C:\\work\\**)', 'Edit(C:/work/**)'],
  ['Edit(/**)', 'Edit(/**)'],
  ['Edit(/a/)', /must not end/],
  ['Edit(~/a)', /invalid path/],
  ['Edit(a/../b)', /no \. or \.\./],
  ['Edit(a**)', /whole path segment/],
  ['WebFetch(domain:*.example.com:8443)', 'WebFetch(domain:*.example.com:8443)'],
  ['WebFetch(domain:10.0.0.1)', 'WebFetch(domain:10.0.0.1)'],
  ['WebFetch(domain:*.com)', /two labels/],
  ['WebFetch(domain:a.b:08)', /invalid port/],
  ['WebFetch(domain:A.b)', /lower case/],
  ['WebFetch(domain:a.b.)', /invalid host/],
  ['Network(10.0.0.1)', /IP address/],
  ['Network(0x7f)', /IP address/],
  ['Mcp(srv.beta)', 'Mcp(srv.beta)'],
  ['Mcp(srv:)', /tool name/],
  [`Bash(${'x'.repeat(2_043)})`, /^.{0,110}too long/],
  ['Tool(x)', /expected Bash/],
] as const) {
  test(`the rule ${rule.slice(0, 50)}`, () => {
    if (typeof expected === 'string') assert.equal(canonicalRuleSpecifier(rule), expected);
    else assert.throws(() => canonicalRuleSpecifier(rule), { name: 'RuleSpecifierError', message: expected });
  });
}

test('what somebody typed is tidied, but not inside quotes', () => {
  assert.equal(normalizeRuleSpecifierInput(' Bash( git \t status  "a  b" ) '), 'Bash(git status "a  b")');
});

test('a rule for hosts below another means neither that host nor another port', () => {
  const rule = parseRuleSpecifier('WebFetch(domain:*.example.com:8443)') as HostRuleSpecifier;
  // In order: a capital and a closing dot are still accepted, then come the parent itself, another
  // port, an underscore in a label, and a name that ends alike but has no dot before example.com.
  const asked: [string, number][] = [
    ['A.example.com.', 8443],
    ['example.com', 8443],
    ['a.example.com', 443],
    ['a_b.example.com', 8443],
    ['badexample.com', 8443],
  ];
  assert.deepEqual(
    asked.map(([host, port]) => matchesWebFetchHost(rule, host, port)),
    [true, false, false, false, false],
  );
});

test('a recursive path means the folder and all in it', () => {
  const rule = parseRuleSpecifier('Edit(/a/*/**)');
  assert.ok(rule.kind === 'edit');
  assert.deepEqual(
    ['/a/b', '/a/b/c/d', '/a', '/x/b'].map((path) => matchesEditRulePath(rule, rule.path, path)),
    [true, true, false, false],
  );
});
