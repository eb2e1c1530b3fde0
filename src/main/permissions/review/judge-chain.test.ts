/*
 * Drives chains of scripted judges and looks at the evidence returned, the audit rows or shadow
 * entries written, and the breaker that counts refusals. The first tests settle how single
 * outcomes, timeouts and aborts end. Then come the breaker, the headless lane, shadow mode and the
 * masking of secrets. The last ones put policy hooks around the judges, which may make an answer
 * stricter but not looser.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { NO_APPROVER_REASON } from '../contracts.ts';
import { judgeRequest, testChain, type TestStage } from './judge.fixture.ts';
import { type JudgeHooks, JudgeStageError } from './judge.ts';

/**
 * A confidence of 0.4 lies below the threshold of 0.5, so this judge hands the call on.
 */
const unsure = { escalateBelow: 0.5, answer: { confidence: 0.4 } } as const;
const broken = { answer: new JudgeStageError('unparseable', 'not JSON') };

// In the first row the second judge is never reached, so there is only one outcome. In the third,
// the doubt of one judge and the failure of the next end as ask, with the failure as the fallback.
// A plain Error, as in the last row, counts as the kind error.
for (const [name, stages, outcomes, decision, fallback] of [
  ['one that is sure', [{ answer: {} }, broken], ['decided'], 'allow', undefined],
  ['one that fails before one that decides', [broken, { answer: { decision: 'deny' } }], ['failed', 'decided'], 'deny'],
  ['one that is not sure and one that fails', [unsure, broken], ['escalated', 'failed'], 'ask', 'unparseable'],
  ['one alone that is not sure', [unsure], ['escalated'], 'ask', undefined],
  ['one with a fault of its own', [{ answer: new Error('bug') }], ['failed'], 'ask', 'error'],
] as const satisfies readonly (readonly [string, readonly TestStage[], readonly string[], string, string?])[]) {
  test(`of judges, ${name} lead to "${decision}"`, async () => {
    const { ask, stageOutcomes } = testChain(stages);
    const { evidence } = await ask();
    assert.ok(evidence.judged);
    assert.deepEqual([evidence.decision, evidence.fallback], [decision, fallback]);
    assert.deepEqual(stageOutcomes(), outcomes);
  });
}

test('a judge that is silent loses its turn, and the deadline ends the turns of all', async () => {
  const silent: TestStage = { answer: 'silence' };
  // The 5 ms hold for each judge, so the silent one fails and the next still decides.
  const slow = testChain([silent, { answer: {} }], { timeoutMs: 5 });
  assert.equal(((await slow.ask()).evidence as { decision: string }).decision, 'allow');
  assert.deepEqual(slow.stageOutcomes(), ['failed', 'decided']);
  // Here the 5 ms cover the chain as a whole; once they are used up, the second judge is skipped
  // without being asked.
  const late = testChain([silent, { answer: {} }], { chainDeadlineMs: 5 });
  assert.equal(((await late.ask()).evidence as { fallback: string }).fallback, 'timeout');
  assert.deepEqual(late.stageOutcomes(), ['failed', 'skipped']);

  const controller = new AbortController();
  const stopped = testChain([silent]).ask(judgeRequest(), controller.signal);
  // Unlike a timeout, an abort by the caller rejects the call and yields no fallback verdict.
  controller.abort(new Error('stopped'));
  await assert.rejects(stopped, /stopped/);
});

test('the third refusal in a row hands the calls of the conversation to the user', async () => {
  const { ask, rows, configuration } = testChain([{ answer: { decision: 'ask' } }]);
  const refusals = [];
  // Awaited one by one, so the breaker has counted each refusal before the next call begins.
  for (const id of ['1', '2', '3', '4']) refusals.push((await ask(judgeRequest({ invocationId: id }))).evidence);
  const [, second, third, fourth] = refusals as { source: string; pause?: string; breakerTripped: boolean }[];
  assert.deepEqual([second!.source, second!.pause], ['judge', undefined]);
  // The third refusal trips the breaker and is already answered by it. The fourth finds it open,
  // so it trips nothing.
  assert.deepEqual([third!.source, third!.pause, third!.breakerTripped], ['breaker', 'consecutive', true]);
  assert.deepEqual([fourth!.source, fourth!.pause, fourth!.breakerTripped], ['breaker', 'consecutive', false]);
  assert.deepEqual((rows.at(-1)!['judgeRecord'] as { stages: unknown[] }).stages, [], 'no judge was asked again');
  // A new turn closes the breaker. Of the four refusals that follow none is counted, though three
  // would be enough to open it again.
  configuration.breaker.beginTurn('s1');
  const deferred = judgeRequest({ deferDenialCounting: true });
  for (let n = 0; n < 4; n += 1) await ask(deferred);
  assert.equal(configuration.breaker.isOpen('s1'), false, 'the model may still justify these');
});

test('where nobody can be asked, a doubt is a refusal, and the model is told no reasons', async () => {
  const { evidence } = await testChain([{ answer: { decision: 'ask', rationale: 'odd' } }]).ask(
    judgeRequest({ lane: 'headless' }),
  );
  assert.ok(evidence.judged);
  assert.deepEqual([evidence.decision, evidence.rationale], ['deny', NO_APPROVER_REASON]);
  // The judge's own words end up here instead of in the rationale. The word judge stands twice
  // because the second one is the source of the decision.
  assert.equal(evidence.recentlyDenied?.verdict.reason, 'judge judge: odd');
});

test('a judge in the shadow is written down beside the chain, and counts for nothing', async () => {
  const { ask, rows, shadows, configuration } = testChain([{ answer: { decision: 'deny' } }], { mode: 'shadow' });
  // Three denials would open the breaker if the chain were active.
  for (const id of ['1', '2', '3']) await ask(judgeRequest({ invocationId: id }));
  assert.equal(rows.length, 0);
  assert.equal(shadows[0]!.input, 'permission-judge write_file decision=deny applied=false');
  assert.equal(configuration.breaker.isOpen('s1'), false);
});

test('what is written down holds no secret, and a call of any size fits in', async () => {
  const { ask, rows } = testChain([{ answer: {} }]);
  const key = `sk-${'a1B2'.repeat(12)}`;
  // 400 fields of 9,000 characters make 3.6 million, against fewer than 200,000 allowed for the
  // row.
  const many = Object.fromEntries(Array.from({ length: 400 }, (_, n) => [`f${n}`, 'x'.repeat(9_000)]));
  await ask(judgeRequest({}, { command: `curl -H "Authorization: Bearer ${key}"`, ...many }));
  const row = JSON.stringify(rows[0]);
  assert.ok(!row.includes(key));
  assert.ok(row.length < 200_000);
});

// An array holds the expected decision and source. A pattern means that the call must reject,
// because a policy that breaks its contract doesn't end as a fallback. The cast to never gets an
// allow past the types, so that the check at run time is what is tried.
for (const [name, hooks, expected] of [
  [
    'ends the matter',
    { beforeJudge: () => ({ action: 'short-circuit', decision: 'deny', reason: 'policy' }) },
    ['deny', 'hook'],
  ],
  ['makes it stricter', { afterJudge: () => 'ask' }, ['ask', 'judge']],
  [
    'lets a call pass',
    { beforeJudge: () => ({ action: 'short-circuit', decision: 'allow', reason: '' }) as never },
    /only short-circuit to ask or deny/,
  ],
  [
    'hides what is not there',
    { beforeJudge: () => ({ action: 'continue', redactInputKeys: ['b'] }) },
    /does not have: b/,
  ],
] as const satisfies readonly (readonly [string, JudgeHooks, RegExp | readonly string[]])[]) {
  test(`a policy around the judges that ${name} ${Array.isArray(expected) ? 'holds' : 'is a fault'}`, async () => {
    const run = testChain([{ answer: {} }], { hooks }).ask();
    if (expected instanceof RegExp) {
      await assert.rejects(run, expected);
      return;
    }
    const { evidence } = await run;
    assert.ok(evidence.judged);
    assert.deepEqual([evidence.decision, evidence.source], expected);
  });
}

test('a policy never turns a refusal into permission', async () => {
  // The policy's allow is not quietly replaced by the judge's deny: the call as a whole rejects.
  const chain = testChain([{ answer: { decision: 'deny' } }], { hooks: { afterJudge: () => 'allow' } });
  await assert.rejects(chain.ask(), { message: 'afterJudge may only downgrade (got deny → allow)' });
});
