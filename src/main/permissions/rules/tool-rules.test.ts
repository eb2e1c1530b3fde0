/*
 * Checks what rules decide about edits, page loads, server tools and network connections. A
 * temporary project with symbolic links is built when the module loads, so that the edit cases
 * resolve real paths. Most cases are table rows that become one test each: rules are written as
 * short strings, and the verdict is squeezed into a string to compare.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { ToolPermissionIntent } from '../contracts.ts';
import { managerOf, PROJECT } from '../permission-manager.fixture.ts';
import { canonicalHost } from './canonical-host.ts';
import { decideByNetworkRules } from './network-rules.ts';
import { newStoredRule } from './stored-rule.ts';
import { matchToolRules } from './tool-rules.ts';

/**
 * Resolved first, because the system's temporary folder may itself lie behind a link, and then
 * canonical paths would not start with the project path.
 */
const base = realpathSync(mkdtempSync(join(tmpdir(), 'qor-rules-')));
// Recursive removal unlinks symbolic links without following them, so the one that leads back to
// this folder makes no loop.
after(() => rmSync(base, { recursive: true }));
const project = join(base, 'project');
mkdirSync(join(project, 'src'), { recursive: true });
// Leads to the parent of the project, so out/a really lies outside it, while alias/a below is the
// same file as src/a.
symlinkSync(base, join(project, 'out'));
symlinkSync(join(project, 'src'), join(project, 'alias'));

const stored = (rules: readonly string[]) =>
  rules.map((rule) => {
    // Only the first word is the action; the rest is joined again, so a pattern may contain
    // spaces.
    const [action, ...pattern] = rule.split(' ');
    // The cast merely satisfies the compiler; newStoredRule checks the real action when the test
    // runs.
    return newStoredRule({ action: action as 'allow', pattern: pattern.join(' ') });
  });
const edit = (...paths: string[]): ToolPermissionIntent => ({ kind: 'edit', paths, cwd: project });
const load = (url: string, more: object = {}): ToolPermissionIntent => ({ kind: 'webfetch', url, ...more });
const serve = (nonDestructive: boolean): ToolPermissionIntent => ({
  kind: 'mcp',
  server: 's',
  tool: 't',
  nonDestructive,
});

// The last column names the decision, the floor code, "leak" and "refused" in this order, as far
// as the verdict has them. Undefined means that the rules leave the matter open, as with two
// edited files of which only one is covered.
for (const [name, intent, rules, expected] of [
  ['an allowed file', edit('src/a'), ['allow Edit(src/**)'], 'allow'],
  ['the same file by another name', edit('alias/a'), ['allow Edit(src/**)'], 'allow'],
  ['a forbidden file by another name', edit('alias/a'), ['allow Edit(/**)', 'deny Edit(src/**)'], 'deny'],
  ['a forbidden name for an allowed file', edit('alias/a'), ['allow Edit(src/**)', 'deny Edit(alias/**)'], 'deny'],
  ['one allowed file of two', edit('src/a', 'b'), ['allow Edit(src/**)'], undefined],
  ['a way out of the project', edit('out/a'), ['allow Edit(out/**)'], 'project-escape'],
  ['a forbidden way out', edit('out/a'), ['deny Edit(out/**)'], 'deny project-escape'],
  ['an allowed page', load('https://a.test/x'), ['allow WebFetch(domain:a.test)'], 'allow'],
  [
    'a page of a private network',
    load('https://a.test', { privateNetwork: true }),
    ['allow WebFetch(domain:a.test)'],
    undefined,
  ],
  ['an address with a password', load('https://u:p@a.test'), ['allow WebFetch(domain:a.test)'], 'allow leak'],
  ['a file address', load('file:///etc/passwd'), [], 'refused'],
  ['an allowed tool of a server', serve(true), ['allow Mcp(s)'], 'allow'],
  ['one that may destroy', serve(false), ['allow Mcp(s)'], undefined],
  ['one that asks', serve(false), ['ask Mcp(s:t)', 'allow Mcp(s)'], 'ask'],
] as const) {
  test(`what rules say of ${name}`, () => {
    const { decision, floorCode, exfiltration, admissionDenial } = matchToolRules(intent, project, stored(rules));
    const found = [decision, floorCode, exfiltration && 'leak', admissionDenial && 'refused'].filter(Boolean);
    // An empty verdict joins to an empty string, which becomes undefined to fit the table.
    assert.equal(found.join(' ') || undefined, expected);
  });
}

test('a rule that only reads allows no write, and one for a whole server only names its own', () => {
  // A new object, so the specifier is looked up for it separately. The pattern covers src/a, and
  // only the tier keeps the rule from allowing the edit.
  const rule = { ...stored(['allow Edit(/**)'])[0]!, tier: 'read' as const };
  assert.deepEqual(matchToolRules(edit('src/a'), project, [rule]), {});
});

test('what asks in one scope counts more than what allows in another', () => {
  const scopes = [
    ['user', stored(['ask Network(a.test)'])],
    ['session', stored(['allow Network(a.test)'])],
  ] as const;
  // Both scopes name the same host; the ask of the user scope wins over the allow of the session,
  // and the verdict says which scope it came from.
  const found = decideByNetworkRules({ host: 'a.test', port: 443 }, scopes);
  assert.deepEqual(found, { decision: 'ask', pattern: 'Network(a.test)', scope: 'user' });
  // Letter case, a final dot, brackets and short IPv4 forms disappear, so 127.1 becomes 127.0.0.1.
  // Text that is no host gives undefined rather than an error.
  assert.deepEqual(['A.test.', '[::1]', '127.1', 'a/b', ''].map(canonicalHost), [
    'a.test',
    '::1',
    '127.0.0.1',
    undefined,
    undefined,
  ]);
});

// Each row states only how it differs from a public connection to a.test on port 443. A private
// network turns the allow into a question but leaves the deny of b.test in force.
for (const [name, request, expected] of [
  ['an allowed public host', {}, 'allow rule-allow'],
  ['the same name in a private network', { network: 'local' }, 'ask network-approval'],
  ['a forbidden host there', { host: 'b.test', network: 'local' }, 'deny rule-deny'],
  ['an allow rule of a scope that does not count', { ruleScopes: ['project'] }, 'ask network-approval'],
  ['a port that is none', { port: 0 }, 'deny invalid-network-destination'],
] as const) {
  test(`a connection to ${name}`, async () => {
    const manager = managerOf();
    manager.setRules(stored(['allow Network(a.test)', 'deny Network(b.test)']));
    // The row is spread last so that its fields replace the defaults.
    const whole = {
      host: 'a.test',
      port: 443,
      source: 'shell',
      network: 'public',
      ruleScopes: ['user'],
      ...request,
    } as const;
    const { permission } = await manager.checkNetworkPermission(whole, { projectRulesCwd: PROJECT });
    assert.equal(`${permission.decision} ${permission.reasonCode}`, expected);
  });
}
