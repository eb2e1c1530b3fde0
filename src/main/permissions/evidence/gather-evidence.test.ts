/*
 * Feeds hand-made evidence to a permission manager and checks the decision together with its
 * reason code, so that a right answer for the wrong reason fails. Most cases go through one helper
 * that fixes the tool and command and varies the shell plan, rules, mode, grant and source. Later
 * tests cover old name rules, the confirmation of an allowed command, remembered denials and the
 * host's own shell analysis.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PermissionContext, ShellPlanEvidence } from '../contracts.ts';
import { managerOf, PROJECT } from '../permission-manager.fixture.ts';
import { hostEvidence } from './host-evidence.ts';
import type { EvidenceSources, ShellFindings, ShellRuleVerdict } from './evidence-sources.ts';

const confined: ShellPlanEvidence = {
  identity: 'confined',
  mode: 'asrt',
  sandboxed: true,
  executionRequest: 'default',
  requiresExplicitUserApproval: false,
};
/**
 * Differs from the confined plan in having no sandbox and needing explicit approval; the next one
 * also asks for the host, which leads to another reason code.
 */
const unconfined: ShellPlanEvidence = {
  ...confined,
  identity: 'plain',
  mode: 'plain',
  sandboxed: false,
  requiresExplicitUserApproval: true,
};
const outside: ShellPlanEvidence = { ...unconfined, executionRequest: 'host' };

/**
 * Not read-only, so an allow in the table has to come from the sandbox, a rule or a grant.
 */
const harmless: ShellFindings = { isProven: true, isDestructive: false, isReadOnly: false };
/**
 * An explicit null stays null, since a default parameter only replaces undefined. That is how the
 * table expresses a line that could not be inspected as a whole.
 */
const rule = (decision: ShellRuleVerdict['decision'], pattern: string | null = 'Bash(x)') => ({
  matchShellRules: () => ({ decision, pattern, reason: 'not to be inspected' }),
});

const decide = (
  {
    sources = {},
    mode = 'default' as const,
    granted = false,
    ...context
  }: PermissionContext & {
    sources?: EvidenceSources;
    mode?: 'strict' | 'default' | 'allow';
    granted?: boolean;
  },
  source: 'builtin' | 'plugin' = 'builtin',
) => {
  // The sources are spread last, so a case that passes inspectShell as undefined takes the
  // harmless analysis away instead of falling back to it.
  const manager = managerOf({ evidence: { inspectShell: () => harmless, ...sources } });
  manager.setMode(mode);
  // The grant is stored under the same session id that the context below carries.
  if (granted) manager.addFloorSessionGrant('s', { code: 'sandbox-unavailable', reason: '' });
  const given = { sessionId: 's', projectRulesCwd: PROJECT, ...context };
  const { decision, reasonCode } = manager.checkDetailed('bash', source, 'shell', { command: 'x' }, given);
  return `${decision} ${reasonCode}`;
};

// The rows fix which evidence wins. Without its sandbox a command is asked about despite allow
// mode or an allowing rule, and only rule and grant together let it through here. A command that
// wants the host is also asked about in allow mode, but there a rule alone is enough.
for (const [name, given, expected] of [
  ['a confined command', { hostShellExecutionPlan: confined }, 'allow sandboxed-shell'],
  [
    'a confined command that nobody could analyse',
    { hostShellExecutionPlan: confined, sources: { inspectShell: undefined } },
    'ask shell-approval',
  ],
  ['a command without a plan', {}, 'ask shell-approval'],
  [
    'a command without its sandbox, whatever the mode',
    { hostShellExecutionPlan: unconfined, mode: 'allow' },
    'ask sandbox-unavailable',
  ],
  [
    'a command without its sandbox that a rule allows',
    { hostShellExecutionPlan: unconfined, sources: rule('allow') },
    'ask sandbox-unavailable',
  ],
  [
    'the same where the user does without',
    { hostShellExecutionPlan: unconfined, sources: rule('allow'), granted: true },
    'allow floor-session-allow',
  ],
  [
    'a command that wants out, whatever the mode',
    { hostShellExecutionPlan: outside, mode: 'allow' },
    'ask host-execution',
  ],
  ['the same with a rule for it', { hostShellExecutionPlan: outside, sources: rule('allow') }, 'allow rule-allow'],
  ['a forbidden command', { hostShellExecutionPlan: confined, sources: rule('deny') }, 'deny rule-deny'],
  [
    'a command that rules could not look into',
    { hostShellExecutionPlan: confined, sources: rule('ask', null) },
    'ask rule-ask',
  ],
  [
    'a command that sends a file away',
    { hostShellExecutionPlan: confined, sources: { inspectShell: () => ({ ...harmless, exfiltration: 'upload' }) } },
    'ask exfiltration-guardrail',
  ],
] as const) {
  test(`${name}: ${expected}`, () => assert.equal(decide(given), expected));
}

test('a rule for commands may forbid what a plugin runs, and allows it nothing', () => {
  assert.equal(decide({ sources: rule('deny') }, 'plugin'), 'deny rule-deny');
  // Same outcome as the builtin command without a plan, so the allowing rule added nothing.
  assert.equal(decide({ sources: rule('allow') }, 'plugin'), 'ask shell-approval');
});

test('an old rule allows a tool by its whole name, and never one that runs commands', () => {
  const manager = managerOf();
  // Both names are stored alike, so the different results below come from the call. The name notes
  // begins with note and would pass if prefixes counted.
  for (const pattern of ['note', 'bash']) manager.alwaysAllowed.set(pattern, 'write');
  const codeOf = (name: string, category: 'write' | 'shell') =>
    manager.checkDetailed(name, 'builtin', category, {}, {}).reasonCode;
  assert.equal(codeOf('note', 'write'), 'rule-allow');
  assert.equal(codeOf('notes', 'write'), 'file-write');
  assert.equal(codeOf('bash', 'shell'), 'shell-approval');
});

test('an allowed command is confirmed for itself alone', () => {
  const manager = managerOf({ evidence: rule('allow') });
  // The working folder is one that exists, because the confirmation reports its real path.
  const context = { projectRulesCwd: import.meta.dirname, hostShellExecutionPlan: outside };
  const decision = manager.recheckPermission(
    manager.checkDetailed('bash', 'builtin', 'shell', { command: 'x' }, context),
  );
  const asked = { toolName: 'bash', dialect: 'bash', command: 'x', cwd: import.meta.dirname };
  // Each call changes at most one fact of the approved command, so a refusal can be traced to that
  // change.
  const confirm = (change: object = {}) =>
    manager.shellAuthorizations.confirm(decision, 'rule-allow', { ...asked, ...change });
  assert.equal(confirm()?.cwdIdentity.realPath, import.meta.dirname);
  assert.equal(confirm({ command: 'x y' }), undefined);
  assert.equal(confirm({ cwd: PROJECT }), undefined);
  // The very request that was confirmed above no longer is once the generation has moved on, so a
  // decision does not outlive a change of policy.
  manager.raisePolicyGeneration();
  assert.equal(confirm(), undefined);
});

test('what the user forbade for good is refused in every mode', () => {
  // The deny text comes back as the reason of the decision, which shows that this source caused
  // the refusal.
  const manager = managerOf({ evidence: { rememberedDenial: () => ({ deny: 'never' }) } });
  manager.setMode('allow');
  assert.equal(manager.checkDetailed('note', 'builtin', 'write', {}, {}).reason, 'never');
});

for (const [command, expected] of [
  ['ls -la', 'allow read-only-shell'],
  ['touch x', 'ask shell-approval'],
  ['cat ~/.ssh/id_rsa', 'ask secret-read'],
] as const) {
  test(`the host's own analysis in the strictest mode: ${command}`, () => {
    // Remembered answers are switched off, so the host's remaining sources decide. No mode is set,
    // which leaves the one managerOf starts with; there even a confined touch x is asked about.
    const manager = managerOf({ evidence: { ...hostEvidence, rememberedDenial: undefined } });
    const context = { projectRulesCwd: PROJECT, hostShellExecutionPlan: confined };
    const { decision, reasonCode } = manager.checkDetailed('bash', 'builtin', 'shell', { command }, context);
    assert.equal(`${decision} ${reasonCode}`, expected);
  });
}
