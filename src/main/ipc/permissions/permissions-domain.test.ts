/*
 * Drives the permission requests with a real approval gate and permission manager in a temporary
 * home. Each test opens a fresh set, puts a question, takes the card that the window was sent, and
 * records or answers it over the channels. Recording and answering are separate steps: the first
 * stores an approval or a rule, the second settles the question. The rows of the two tables alter
 * the request or the entry and name the error that has to come back.
 */
import assert from 'node:assert/strict';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { CHANNELS } from '../../../contract/channels.ts';
import type { UserApprovalRecordEntry } from '../../../contract/types/permissions.ts';
import type { ApprovalCard, ApprovalChoice } from '../../../shared/approval.ts';
import { PERMISSIONS } from '../../../shared/ipc-channels.ts';
import { initializeConfigTrust } from '../../home/trust/config-trust.ts';
import { temporaryHome } from '../../home/temporary-home.fixture.ts';
import { lookupUserApproval } from '../../permissions/answers/approval-memory.ts';
import { ApprovalGate } from '../../permissions/approval/approval-gate.ts';
import { ApprovalSurfaceRegistry } from '../../permissions/approval/approval-surfaces.ts';
import { suggestShellRule } from '../../permissions/approval/shell-rule-suggestion.ts';
import type { ApprovalRequest } from '../../permissions/contracts.ts';
import { PermissionManager } from '../../permissions/permission-manager.ts';
import { ProjectRuleScopes } from '../../permissions/rules/project-rule-scopes.ts';
import { permissionsFilePath } from '../../permissions/rules/user-rules-file.ts';
import { openTestWindows } from '../window-requests.fixture.ts';
import { registerPermissionsIpc } from './register-permissions-ipc.ts';

/**
 * Recording and revoking carry it; listing and answering a card do without.
 */
const intent = { inputOrigin: 'user-keyboard', userActivation: true } as const;
const approvalPolicy = { current: () => ({}), change: async () => ({}) } as never;

/**
 * The order counts: the folders and the trust are set up before the gate and the manager are made,
 * and permissionsFilePath is called once the temporary home is in place. The gate is disposed of
 * at the end because some tests leave their question unanswered.
 */
function open(t: TestContext) {
  const home = temporaryHome(t);
  const cwd = join(home, 'workspace');
  for (const folder of [join(home, 'permissions'), cwd]) mkdirSync(folder, { mode: 0o700 });
  initializeConfigTrust(home);
  const windows = openTestWindows();
  const surfaces = new ApprovalSurfaceRegistry();
  // Ties session "s" to the main window, so the cards of that session go there and the second
  // window has none.
  surfaces.register('s', windows.main.contents);
  const approvalGate = new ApprovalGate({ surfaces: surfaces.resolver, suggestShellRule });
  const permissionManager = new PermissionManager({
    permissionsFilePath: permissionsFilePath(),
    projectRuleScopes: new ProjectRuleScopes(home),
    evidence: {},
  });
  t.after(() => approvalGate.disposeAll());
  registerPermissionsIpc({ ...windows.context, approvalGate, approvalPolicy, permissionManager } as never);

  const args = { path: join(cwd, 'a.txt') };
  // Hands back the decision as a promise without awaiting it, since it settles only when the card
  // is answered. The argument overrides single fields, so { evaluationContext: undefined } gives a
  // call without a project.
  const put = async (more: Partial<ApprovalRequest> = {}) => {
    const decision = approvalGate.requestAndWait({
      id: `r${Math.random()}`,
      category: 'tool',
      toolName: 'send_mail',
      toolCategory: 'network',
      sessionId: 's',
      args,
      reason: 'It sends something.',
      createdAt: 0,
      evaluationContext: { executionCwd: cwd } as never,
      ...more,
    });
    // Lets the event loop turn once so that the card can reach the window; the last one heard is
    // then the one for this question.
    await new Promise(setImmediate);
    const shown = windows.main.heard.findLast(({ channel }) => channel === CHANNELS.approval.request);
    return { decision, card: shown!.payload as ApprovalCard };
  };
  // The answer carries the nonce and hmac of its card along with the choice.
  const respond = ({ id: requestId, nonce, hmac }: ApprovalCard, choice: ApprovalChoice) =>
    windows.ask(PERMISSIONS.approvalRespond, { requestId, nonce, hmac, choice });
  // Asks the memory about the same tool, arguments, folder and session as the question, so
  // undefined means that nothing was remembered for it.
  const found = () => lookupUserApproval({ toolName: 'send_mail', args, source: 'builtin' }, { cwd, sessionId: 's' });
  return { ...windows, put, respond, found, approvalGate, permissionManager };
}

/**
 * An entry that fits the plain question: allowed, lasting, with the verdict "medium". The tests
 * override what is not to fit, such as "low" for the verdict.
 */
const entryOf = (card: ApprovalCard, more: Partial<UserApprovalRecordEntry> = {}) => ({
  requestId: card.id,
  toolName: card.toolName,
  args: '',
  source: 'builtin',
  decision: 'allow' as const,
  scope: 'persistent' as const,
  verdictAtApproval: 'medium' as const,
  nlJustification: null,
  intent,
  ...more,
});

test('an answer that is to be remembered is stored first, then given, and can be taken back', async (t) => {
  const { ask, put, respond, found } = open(t);
  const { decision, card } = await put();
  assert.deepEqual(await ask(PERMISSIONS.approvalPending), [card]);
  // Comes before the answer, because a question that has been answered is no longer pending.
  assert.deepEqual(await ask(PERMISSIONS.userApprovalRecord, entryOf(card)), { ok: true });
  assert.deepEqual(await respond(card, 'allow-always'), { ok: true });
  assert.equal((await decision).choice, 'allow-always');
  assert.equal(found()?.decision, 'allow');
  // The question is settled, so a second answer must not turn the allow into a deny.
  assert.deepEqual(await respond(card, 'deny-once'), { ok: false, error: 'not-pending' });

  const list = await ask(PERMISSIONS.userApprovalList);
  assert.ok(list.ok);
  assert.equal(list.approvals.length, 1);
  // The key has to come from the list, as recording answered with no more than ok.
  await ask(PERMISSIONS.userApprovalRevoke, { key: list.approvals[0]!.key, intent });
  assert.equal(found(), undefined);
});

// Each row holds what changes in the request, what changes in the entry, and the error. The plain
// entry asks for the persistent scope, so a question without a project or with choices for one
// time only is enough to have it refused.
for (const [name, request, entry, error] of [
  ['a riskier call than the card showed', {}, { verdictAtApproval: 'low' }, 'verdict-mismatch'],
  ['a question for one time', { durableApprovalRecordAllowed: false }, {}, 'one-shot-not-recordable'],
  ['a choice that was not offered', { allowedChoices: ['allow-once', 'deny-once'] }, {}, 'scope-not-offered'],
  ['no project', { evaluationContext: undefined }, {}, 'scope-not-offered'],
  ['another question', {}, { requestId: 'x' }, 'not-pending'],
  ['a scope that is none', {}, { scope: 'galaxy' }, 'invalid-approval'],
] as [string, Partial<ApprovalRequest>, object, string][]) {
  test(`nothing is remembered of ${name}`, async (t) => {
    const { ask, put, found } = open(t);
    const { card } = await put(request);
    const answer = await ask(PERMISSIONS.userApprovalRecord, entryOf(card, entry));
    assert.equal((answer as { error?: string }).error, error);
    // The error alone would not show that nothing was stored, so the memory is asked too.
    assert.equal(found(), undefined);
  });
}

test('a window neither sees nor answers the cards of another', async (t) => {
  const { askRaw, put, second } = open(t);
  const { card } = await put();
  assert.deepEqual(await askRaw(PERMISSIONS.approvalPending, [], second), []);
  // The nonce and hmac are the right ones, so the refusal depends on the window that answers and
  // not on the content of the answer.
  const response = { requestId: card.id, nonce: card.nonce, hmac: card.hmac, choice: 'allow-once' };
  assert.deepEqual(await askRaw(PERMISSIONS.approvalRespond, [response], second), { ok: false, error: 'not-pending' });
  // Recording from this window fails with another error than answering does: the frame is refused,
  // not the question.
  const refused = await askRaw(PERMISSIONS.userApprovalRecord, [entryOf(card)], second);
  assert.deepEqual(refused, { ok: false, error: 'unauthorized-frame' });
});

/**
 * A single shell command, for which a rule can be suggested. The plain send_mail question has
 * none, which one of the refused cases relies on.
 */
const command: Partial<ApprovalRequest> = {
  toolName: 'bash',
  toolCategory: 'shell',
  args: { command: 'touch a.txt' },
  ruleVerdict: { level: 'medium', reason: '' },
};
/**
 * A rule tells three scopes apart but the entry only two, so "project" and "always" both go with
 * "persistent". A pair that disagrees is among the refused cases.
 */
const allow = (scope: string, more: object = {}) => ({
  scope: scope === 'session' ? 'session' : 'persistent',
  rule: { action: 'allow', scope, ...more },
});

for (const scope of ['session', 'project', 'always']) {
  test(`a rule that a card saves for "${scope}" doesn't void the call that the card is about`, async (t) => {
    const { ask, put, respond, approvalGate, permissionManager: manager } = open(t);
    const { decision, card } = await put(command);
    const before = manager.getPolicyEpoch();
    const saved = await ask(PERMISSIONS.userApprovalRecord, entryOf(card, allow(scope) as never));
    // The entry names no pattern, so the suggested one is saved as it is and edited stays false.
    assert.deepEqual(saved, { ok: true, action: 'allow', scope, pattern: 'Bash(touch a.txt)', edited: false });
    await respond(card, 'allow-once');
    const after = manager.getPolicyEpoch();
    assert.notEqual(after, before);
    // Saving the rule moved the policy epoch while the call was still waiting. The gate has to
    // accept exactly this step for this decision, or the user's own rule would make the call they
    // just allowed look outdated.
    assert.equal(approvalGate.allowsPolicyTransition(await decision, before, after), true);
    // Rules of a conversation are held by session id, those of the other two scopes are in the
    // scoped list.
    const held = scope === 'session' ? manager.sessionRulesFor('s') : manager.listScopedRules().rules;
    assert.deepEqual(
      held.map(({ pattern }) => pattern),
      ['Bash(touch a.txt)'],
    );
  });
}

/**
 * Offers the session scope alone, so a rule for "always" goes further than the card allows.
 */
const egressHost = { host: 'a.test', port: 443, network: 'public', scopes: ['session'], rule: 'Network(a.test:443)' };
const connection = {
  kind: 'egress-host',
  egressHost,
  allowedChoices: ['allow-once', 'deny-once'],
  durableApprovalRecordAllowed: false,
} as never;
/**
 * Lasting records are off, yet floorSessionAllowed leaves the conversation open: the same question
 * refuses "always" in the table below and takes "session" in the last test.
 */
const floor = {
  ...command,
  forceExplicit: true,
  durableApprovalRecordAllowed: false,
  floorSessionAllowed: true as const,
};

// The rows differ in where the mistake lies: in the rule's text, in a field that a rule does not
// have, in a rule for "always" inside an entry for "session", or in the question itself, as with
// "a && b", which is two commands.
for (const [name, request, entry, error] of [
  ['for another command', command, allow('always', { pattern: 'Bash(ls)' }), 'rule-does-not-match'],
  ['that is none', command, allow('always', { pattern: 'Bash(' }), 'invalid-rule'],
  ['with more than a rule has', command, allow('always', { force: true }), 'invalid-rule'],
  ['that the entry contradicts', command, { ...allow('always'), scope: 'session' }, 'invalid-rule'],
  ['for a call without any', {}, allow('always'), 'invalid-rule'],
  [
    'for a command that does more',
    { ...command, args: { command: 'a && b' } },
    allow('always'),
    'one-shot-not-recordable',
  ],
  ['for longer than a missing sandbox', floor, allow('always'), 'one-shot-not-recordable'],
  ['that reaches further than offered', connection, allow('always'), 'scope-not-offered'],
] as [string, Partial<ApprovalRequest>, object, string][]) {
  test(`a card saves no rule ${name}`, async (t) => {
    const { ask, put, permissionManager } = open(t);
    const { card } = await put(request);
    const before = permissionManager.getPolicyEpoch();
    const answer = await ask(PERMISSIONS.userApprovalRecord, entryOf(card, entry));
    assert.equal((answer as { error?: string }).error, error);
    // An epoch that stayed the same shows that the refused rule did not change the policy.
    assert.equal(permissionManager.getPolicyEpoch(), before);
  });
}

test('the user does without the missing sandbox for one conversation', async (t) => {
  const { ask, put } = open(t);
  const { card } = await put(floor);
  // The answer names the missing sandbox as the pattern and not "Bash(touch a.txt)", which the
  // same command gives in the tests above.
  const answer = await ask(PERMISSIONS.userApprovalRecord, entryOf(card, allow('session') as never));
  assert.deepEqual(answer, {
    ok: true,
    action: 'allow',
    scope: 'session',
    pattern: 'sandbox-unavailable',
    edited: false,
  });
});
