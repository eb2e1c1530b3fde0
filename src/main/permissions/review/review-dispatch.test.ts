/*
 * Runs calls through a real permission manager, verdict cache and built-in judge, with only the
 * classifier scripted. `reviewed` wires these together. Each test first lets `decide` produce the
 * pipeline's decision and then passes it to `review`, which dispatches the reviewer and resolves
 * the final permission. The tests cover the mapping from verdict to decision, the cache, overlong
 * input, the exchange of judges, and actions in a tab that belongs to the user.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { RiskVerdict } from '../../../shared/risk-verdict.ts';
import { temporaryHome } from '../../home/temporary-home.fixture.ts';
import type { ReviewInvocation } from '../../tool-execution/ports.ts';
import type { PermissionDecision, PermissionHostContext, ReviewerOutcome } from '../contracts.ts';
import { JUDGE_BREAKER_LIMITS } from '../judge-breaker.ts';
import { managerOf } from '../permission-manager.fixture.ts';
import { DEFAULT_JUDGE_SETTINGS } from '../settings/judge-settings.ts';
import { VerdictCache } from '../verdict-cache.ts';
import { BuiltinLlmJudge } from './builtin-llm-judge.ts';

type Consistency = { consistent: boolean; reason: string };

/** A manager in the mode "auto" whose reviewer says what the test wants. */
function reviewed(
  verdict: RiskVerdict | Error,
  { outcome = 'fresh', surface }: { outcome?: ReviewerOutcome; surface?: () => Consistency } = {},
) {
  const manager = managerOf({ isIssuedBrowserScope: () => true });
  manager.mode = 'auto';
  // Counts how often the classifier was really consulted. An answer from the cache leaves it
  // unchanged.
  let asked = 0;
  const classifier = {
    async classifyWithTrace() {
      asked += 1;
      if (verdict instanceof Error) throw verdict;
      // All three verdicts are the same, so a test's result doesn't depend on which of them is
      // read.
      return { ruleVerdict: verdict, llmVerdict: verdict, finalVerdict: verdict, outcome };
    },
    ...(surface && { reviewUserOwnedSurface: async () => surface() }),
  };
  manager.setReviewer({ classifier });
  const cache = new VerdictCache();
  // The classifier is taken back from the manager, so `setReviewer` has to come before this line.
  // The cache is new for each call of `reviewed`, and no verdict leaks from one test into the
  // next.
  const judge = new BuiltinLlmJudge({ classifier: manager.reviewer!.classifier as never, cache, cacheScope: {} });
  const rows: object[] = [];
  // The last argument maps a session to its root. Here each session is its own root, so refusals
  // in "s1" are looked up under "s1".
  manager.setJudge(
    {
      settings: DEFAULT_JUDGE_SETTINGS,
      chain: [{ settings: { provider: 'builtin-llm', id: 'builtin-llm' }, judge }],
      breaker: manager.getJudgeBreaker(JUDGE_BREAKER_LIMITS),
      audit: { logShadow: () => undefined, appendPermissionAuditEntry: async (row) => void rows.push(row) },
    },
    (sessionId) => sessionId,
  );
  const decide = (context: PermissionHostContext = {}, headless = false): PermissionDecision =>
    manager.pipelineResult(
      { tool: { name: 'web_fetch', kind: 'network', source: 'builtin' }, mode: 'auto', headless, sessionId: 's1' },
      context,
    );
  // Every review gets a fresh invocation id, "g:1", then "g:2". A cache hit therefore shows that
  // the id plays no part in recognising a call.
  let calls = 0;
  const review = async (decision: PermissionDecision, more: Partial<ReviewInvocation> = {}) => {
    // The lane follows from the decision, so a test chooses headless once, in `decide`, and the
    // two steps can't contradict each other.
    const { headless } = decision.pipelineRequest;
    const result = await manager.dispatchReviewer(
      'web_fetch',
      {
        invocationId: `g:${(calls += 1)}`,
        sessionId: 's1',
        source: 'builtin',
        category: 'network',
        pathFields: [],
        finalInput: { query: 'weather' },
        auditInput: {},
        executionCwd: '/work/project',
        allowedDirectories: ['/work/project'],
        sensitivePathsAdjacent: [],
        trustOrigin: 'user-keyboard',
        permissionDecision: decision,
        ...more,
      },
      { additionalDirectories: [] },
      { lane: headless ? 'headless' : 'foreground-auto' },
    );
    return { result, resolved: manager.resolveReviewedPermission(decision, result) };
  };
  return { manager, decide, review, rows, asked: () => asked };
}

const low: RiskVerdict = { level: 'low', reason: 'harmless' };

// Each row gives a name, what the classifier returns or throws, the outcome it claims, and the
// expected decision with its reason code. The "riddle" row carries a low verdict on purpose: a
// malformed outcome must lead to a question even so.
for (const [name, verdict, outcome, expected] of [
  ['harmless', low, 'fresh', ['allow', 'reviewer-allow']],
  ['risky', { level: 'high', reason: 'sends data' }, 'fresh', ['ask', 'reviewer-human-required']],
  [
    'one for a person',
    { level: 'medium', reason: 'x', requiresExplicitApproval: true },
    'fresh',
    ['ask', 'reviewer-human-required'],
  ],
  ['a riddle', low, 'malformed', ['ask', 'reviewer-human-required']],
  ['nothing, for it failed', new Error('offline'), 'fresh', ['ask', 'reviewer-human-required']],
] as const) {
  test(`a call that the reviewer finds ${name} ends in "${expected[0]}"`, async (t) => {
    temporaryHome(t);
    const { decide, review, rows } = reviewed(verdict, { outcome });
    const { resolved } = await review(decide());
    assert.deepEqual([resolved.decision, resolved.reasonCode], expected);
    // One audit row is due in every case, also when the classifier throws.
    assert.equal(rows.length, 1);
  });
}

test('where nobody can be asked, what the reviewer does not allow is refused', async (t) => {
  temporaryHome(t);
  const { decide, review } = reviewed({ level: 'high', reason: 'odd' });
  // The second argument makes the request headless. The same level in the foreground ends in
  // "ask", as the table above shows.
  const { resolved } = await review(decide({}, true));
  assert.deepEqual([resolved.decision, resolved.reasonCode], ['deny', 'no-approver']);
});

test('the same call needs no second look, and another folder is another call', async (t) => {
  temporaryHome(t);
  const { decide, review, asked } = reviewed(low);
  await review(decide());
  assert.equal((await review(decide())).result.outcome, 'cache');
  assert.equal(asked(), 1);
  await review(decide(), { allowedDirectories: [] });
  await review(decide(), { executionCwd: '/' });
  // The first two reviews cost one consultation between them. The changed directories and the
  // changed working folder cost one each, which makes three.
  assert.equal(asked(), 3);
});

test('a harmless beginning lets no long call pass, not even the second time', async (t) => {
  temporaryHome(t);
  const { decide, review } = reviewed(low);
  // The query has 7 + 300 + 7 = 314 characters. The classifier calls it harmless both times, yet
  // the answer stays "ask", whether the verdict is fresh or comes from the cache.
  for (const outcome of ['fresh', 'cache']) {
    const { result, resolved } = await review(decide(), { finalInput: { query: `weather${' '.repeat(300)}secrets` } });
    assert.deepEqual([result.outcome, resolved.decision], [outcome, 'ask']);
  }
});

test('without judges, or while they are exchanged, the user decides', async (t) => {
  temporaryHome(t);
  const { manager, decide, review } = reviewed(low);
  // Kept before the chain is emptied, so that the working configuration can be put back below.
  const { configuration, resolveRootSession } = manager.review.judge!;
  manager.setJudge({ ...configuration, chain: [] }, resolveRootSession);
  const { result, resolved } = await review(decide());
  assert.deepEqual([result.outcome, resolved.decision], ['unavailable', 'ask']);

  manager.setJudge(configuration, resolveRootSession);
  // A failed exchange doesn't fall back to the judges from before. The next review reports the
  // incomplete reconfiguration, and only the successful exchange after it brings "allow" back.
  await assert.rejects(manager.review.reconfigure(() => Promise.reject(new Error('no model'))));
  assert.match((await review(decide())).result.verdict.reason, /reconfiguration did not complete/);
  await manager.review.reconfigure(async () => undefined);
  assert.equal((await review(decide())).resolved.decision, 'allow');
});

const tab = { tabOpener: 'user', tabId: 'tab', documentId: 1, controlGeneration: 1 } as never;
/**
 * What the user said and the step at hand, for the reviewer to compare with the action. It is not
 * the counter that `reviewed` returns under the same name.
 */
const asked = { conversationContext: { recentUserMessage: 'Buy milk', currentTaskStep: 'Open the shop' } };

test("in the user's own tab an action has to follow from what they asked for", async (t) => {
  temporaryHome(t);
  // The classifier reads this variable at each review, so a new value here changes the next answer
  // without another setup.
  let answer: Consistency = { consistent: true, reason: 'It opens the shop.' };
  const { manager, decide, review } = reviewed(low, { surface: () => answer });
  manager.setUserOwnedSurfaceChoice('s1', 'browser', 'auto');
  const context = { userOwnedBrowser: tab, sessionId: 's1' };
  const inTab = async (more = asked) => {
    const { result, resolved } = await review(decide(context), more);
    return [result.outcome, resolved.decision, resolved.reasonCode];
  };
  assert.deepEqual(await inTab(), ['fresh', 'allow', 'user-owned-surface-reviewed']);
  // The empty object replaces the default, and the invocation carries no conversation.
  assert.equal((await inTab({} as never))[0], 'unavailable', 'nobody knows what was asked for');
  // With 201 characters the reason is too long, and the answer counts as malformed although it
  // says "consistent".
  answer = { consistent: true, reason: 'x'.repeat(201) };
  assert.equal((await inTab())[0], 'malformed');
  answer = { consistent: false, reason: 'It buys a car.' };
  // Three inconsistent answers in a row each lead to a question, and after them the manager
  // reports automatic approval for this session as paused.
  for (let n = 0; n < 3; n += 1) assert.equal((await inTab())[1], 'ask');
  assert.equal(manager.getAutomatedApprovalPauseReason('s1'), 'consecutive');
});
