/*
 * Runs a table of requests through decidePermission and compares the outcome and reason code of
 * each. A row states only what differs from a harmless default, and requestOf fills in the rest.
 * The loop derives the other expectations, such as the flags for a review or a checkpoint, from
 * the reason code, so rows don't repeat them. Because the decision reads only its record, rows
 * share fixtures freely and may run in any order. Many rows combine two conditions, which pins
 * down which of them is looked at first.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { NO_APPROVER_REASON, type PermissionPipelineRequest } from './contracts.ts';
import { decidePermission } from './decide-permission.ts';

/**
 * The members of `tool` are lifted to the top level, and `tool` itself is left out, so that a row
 * can't replace the whole of it by accident.
 */
type Given = Partial<Omit<PermissionPipelineRequest, 'tool'>> & {
  kind?: string;
  source?: string;
  readOnlyHint?: boolean;
};

/**
 * Left alone, the defaults give an allowed ordinary read with a person present. `rest` is spread
 * last, so a row's own mode and headless win.
 */
const requestOf = ({ kind = 'read', source = 'builtin', readOnlyHint, ...rest }: Given): PermissionPipelineRequest => ({
  tool: { name: 'tool', kind, source, readOnlyHint },
  mode: 'default',
  headless: false,
  ...rest,
});

/**
 * All that decideShell needs for a sandbox run, but not proven to be read-only. Rows change one
 * member to leave that path.
 */
const confined = { sandboxed: true, escalated: false, unproven: false, destructive: false, readOnlyProven: false };
/**
 * decideFloor compares this very code. With another one, the answer for the conversation would not
 * count.
 */
const noSandbox = { floor: { code: 'sandbox-unavailable', reason: 'none' }, floorSessionEligible: true };
/**
 * Spreading is shallow: a row that sets `rules` beside this one loses the floorSession text. The
 * row with an ask rule therefore starts from noSandbox and names both.
 */
const granted = { ...noSandbox, rules: { floorSession: 'granted' } };
const usersTab = (choice: 'allow' | 'auto' | 'ask') => ({ userOwnedSurface: { kind: 'browser', choice } }) as const;
const leak = { exfiltration: { reason: 'leak' } };
/**
 * Also switches the mode to auto, since applyMode looks at a reviewer in no other mode. The user's
 * own tab is decided by its choice, so there the mode makes no difference.
 */
const review = (level: 'low' | 'medium' | 'high', status: 'success' | 'error' = 'success') => ({
  mode: 'auto' as const,
  reviewer: { level, status, breakerOpen: false },
});
const denial = { admissionDenial: { code: 'policy-changed', reason: 'changed' } };
const restorable = { fileWrite: { insideProject: true, checkpointAvailable: true } };

/**
 * Take the granted floor with kind `shell` and no evidence: without the floor it would be asked as
 * shell-approval, which is not an allow, so the floor stays and the result is ask-forced. Names
 * such as "nor for a leak" continue the row above, so moving a row can rob it of its meaning.
 */
const cases: [name: string, given: Given, outcome: string, code: string][] = [
  ['an admission denial wins over a deny rule', { ...denial, rules: { deny: 'x' } }, 'deny', 'policy-changed'],
  ['a deny rule wins over an unknown kind', { kind: 'meta', rules: { deny: '' } }, 'deny', 'rule-deny'],
  ['an unknown kind is refused', { kind: 'meta', mode: 'allow' }, 'deny', 'unsupported-tool-kind'],
  ['no mode lifts a floor', { ...noSandbox, mode: 'allow' }, 'ask-forced', 'sandbox-unavailable'],
  ['a floor with nobody to ask', { ...granted, headless: true }, 'deny', 'no-approver'],
  ['a floor answered for the conversation', granted, 'allow', 'floor-session-allow'],
  [
    'that answer is not for a call that would be asked',
    { ...granted, kind: 'shell' },
    'ask-forced',
    'sandbox-unavailable',
  ],
  ['nor for a confined one', { ...granted, kind: 'shell', shell: confined }, 'ask-forced', 'sandbox-unavailable'],
  [
    'nor beside an ask rule',
    { ...noSandbox, rules: { floorSession: '', ask: 'x' } },
    'ask-forced',
    'sandbox-unavailable',
  ],
  ['nor for a rerun', { ...granted, manualRerun: true }, 'ask-forced', 'sandbox-unavailable'],
  ['nor for a leak', { ...granted, ...leak }, 'ask-forced', 'sandbox-unavailable'],
  ['a rerun asks in spite of an allow rule', { manualRerun: true, rules: { allow: 'x' } }, 'ask', 'manual-rerun'],
  ['a rerun with nobody to ask', { manualRerun: true, rules: { allow: 'x' }, headless: true }, 'deny', 'no-approver'],
  ['an ask rule', { rules: { ask: 'x', allow: 'y' } }, 'ask', 'rule-ask'],
  ['the mode overrides an ask rule', { mode: 'allow', rules: { ask: 'x' } }, 'allow', 'allow-mode'],
  ["but not on the user's own tab", { mode: 'allow', rules: { ask: 'x' }, ...usersTab('allow') }, 'ask', 'rule-ask'],
  ["a leak from the user's own tab", { ...usersTab('allow'), ...leak }, 'ask', 'exfiltration-guardrail'],
  ["the user's own tab, allowed", usersTab('allow'), 'allow', 'user-owned-surface-allow'],
  ["the user's own tab, with nobody there", { ...usersTab('allow'), headless: true }, 'deny', 'no-approver'],
  ["the user's own tab wants a review", usersTab('auto'), 'ask', 'user-owned-surface-review'],
  ['which must say low', { ...usersTab('auto'), ...review('medium') }, 'ask', 'user-owned-surface-human-required'],
  ['and then it may', { ...usersTab('auto'), ...review('low') }, 'allow', 'user-owned-surface-reviewed'],
  ["the agent's own browser", { agentBrowser: true, kind: 'network' }, 'allow', 'agent-browser-tool'],
  ['an allow rule with an empty text', { kind: 'shell', rules: { allow: '' } }, 'allow', 'rule-allow'],
  ['a remembered answer', { kind: 'shell', rules: { remembered: 'x' } }, 'allow', 'remembered-approval'],
  ['a leak with nobody there', { ...leak, headless: true, mode: 'allow' }, 'deny', 'no-approver'],
  ['a secret file', { secretRead: true }, 'ask', 'secret-read'],
  ['an outside tool that reads by its kind alone', { source: 'mcp' }, 'ask', 'external-tool'],
  ['an outside tool that says that it reads', { source: 'mcp', readOnlyHint: true }, 'allow', 'read-only-tool'],
  ['a write that can be undone', { kind: 'write', ...restorable }, 'allow', 'project-write'],
  ['a write in the strict mode', { kind: 'file-write', mode: 'strict', ...restorable }, 'ask', 'file-write'],
  ['a write outside', { kind: 'write' }, 'ask', 'file-write'],
  ['a confined command', { kind: 'shell', shell: confined }, 'sandbox-auto', 'sandboxed-shell'],
  [
    'a confined command in the strict mode',
    { kind: 'shell', shell: confined, mode: 'strict' },
    'ask',
    'shell-approval',
  ],
  [
    'a confined command that only reads',
    { kind: 'shell', mode: 'strict', shell: { ...confined, readOnlyProven: true } },
    'allow',
    'read-only-shell',
  ],
  ['a command that nothing is known of', { kind: 'shell' }, 'ask', 'shell-approval'],
  ['an automatic review comes first', { kind: 'shell', mode: 'auto', headless: true }, 'ask', 'review-required'],
  ['a reviewed command', { kind: 'shell', ...review('medium') }, 'allow', 'reviewer-allow'],
  ['a failed review', { kind: 'shell', ...review('low', 'error') }, 'ask', 'reviewer-human-required'],
  ['a declined command', { kind: 'shell', ...review('high'), headless: true }, 'deny', 'no-approver'],
  [
    'a declined command that may be justified',
    { kind: 'shell', ...review('high'), headless: true, rationaleAvailable: true },
    'ask',
    'reviewer-human-required',
  ],
];

for (const [name, given, outcome, reasonCode] of cases) {
  test(`${name}: ${outcome}`, () => {
    const decided = decidePermission(requestOf(given));
    assert.deepEqual([decided.outcome, decided.reasonCode], [outcome, reasonCode]);
    // A denial for want of an approver replaces the reason of the step that wanted to ask, so the
    // fixed text is checked too.
    if (reasonCode === 'no-approver') assert.equal(decided.reason, NO_APPROVER_REASON);
    // Checked both ways: the flag must be there for the two review codes and absent for all
    // others. `user-owned-surface-reviewed` ends differently and rightly counts as no request for
    // a review.
    assert.equal(decided.reviewRequired === true, reasonCode.endsWith('review') || reasonCode === 'review-required');
    assert.equal(decided.requiresCodeCheckpoint === true, reasonCode === 'project-write');
  });
}
