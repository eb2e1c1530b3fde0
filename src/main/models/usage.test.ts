/*
 * Checks how usage on a plan is validated, recorded and added up. The tests share one well-formed
 * report and spread changes over it, going from the single record through the recorder and the
 * context state to a whole routine run.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { normalizeSubscriptionUsageTelemetry, type TurnUsageRecord } from '../../shared/subscription-runtimes.ts';
import {
  type ContextUsageState,
  createRoundUsageRecorder,
  measureRoutineRun,
  recordRoundUsage,
  registerRunUsageSource,
  reportRunSessionId,
} from './usage.ts';

const reported: TurnUsageRecord = {
  provider: 'codex',
  model: 'x',
  source: 'provider-reported',
  billable: false,
  inputTokens: 100,
  outputTokens: 20,
  totalTokens: 120,
  reasoningOutputTokens: 5,
  contextWindow: 9_000,
};
const round = { text: 'four', thinkingBlocks: [], toolCalls: [] };
const codex = { kind: 'subscription', provider: 'codex' } as const;

// One bad or unknown field drops the whole record; it is not repaired or stripped.
for (const [name, change, valid] of [
  ['as reported', {}, true],
  ['with a price', { billable: true }, false],
  ['with a stranger', { note: 'x' }, false],
  ['without a window', { contextWindow: 0 }, false],
  ['with half a token', { inputTokens: 0.5 }, false],
  ['with a model too long to be one', { model: 'm'.repeat(201) }, false],
] as const) {
  test(`a usage record ${name} is ${valid ? 'kept' : 'dropped'}`, () => {
    assert.deepEqual(normalizeSubscriptionUsageTelemetry({ ...reported, ...change }), valid ? reported : undefined);
  });
}

test('a round counts as the runtime reported it, else as estimated here', () => {
  const recorder = createRoundUsageRecorder();
  // Without a plan selected nothing is recorded, which is why three calls leave only two values at
  // the end.
  assert.equal(recorder.record(undefined, round, 7), undefined);
  assert.deepEqual(recorder.record(codex, { ...round, subscriptionUsage: reported }, 7), reported);
  // A report from a runtime other than the selected one is not used. The estimate takes its input
  // from the last argument, 7, and the selection names no model, so that becomes 'default'.
  const strangers = { ...reported, provider: 'kimi-code' };
  const estimate = recorder.record(codex, { ...round, subscriptionUsage: strangers }, 7);
  assert.deepEqual([estimate?.source, estimate?.model, estimate?.inputTokens], ['local-estimate', 'default', 7]);
  assert.equal(recorder.values().length, 2);
});

test("Codex's own figures tell how full the context is", () => {
  const projection = { totalTokens: 90, systemPromptTokens: 0, messageTokens: 90, toolSchemaTokens: 0 };
  const state: ContextUsageState = {
    lastRoundInputProjection: projection,
    lastRoundProviderInputTokens: 0,
    lastContextInputTokens: 0,
    lastContextInputProjectionTokens: 0,
    lastReportedSubscriptionContextWindow: null,
  };
  // Without a window of its own, the last report must leave the 9,000 of the one before in place.
  const { contextWindow: _, ...windowless } = reported;
  const record = (subscriptionUsage: unknown, track = true) =>
    recordRoundUsage(state, createRoundUsageRecorder(), codex, { ...round, subscriptionUsage }, track);
  // With tracking off the round is recorded but the state stays as it was.
  record(reported, false);
  assert.equal(state.lastContextInputTokens, 0);
  record(reported);
  record({ ...windowless, inputTokens: 110 });
  // The 110 comes from the last report, and the 90 is the projected total that stood beside it.
  assert.deepEqual(state, {
    lastRoundInputProjection: projection,
    lastRoundProviderInputTokens: 110,
    lastContextInputTokens: 110,
    lastContextInputProjectionTokens: 90,
    lastReportedSubscriptionContextWindow: { provider: 'codex', model: 'x', contextWindow: 9_000 },
  });
});

test('a routine run is measured by whatever ran inside it', async () => {
  // Holds the run open, so that its metrics can be asked for before it has ended.
  const { promise: go, resolve } = Promise.withResolvers<void>();
  const probe = measureRoutineRun(async () => {
    await go;
    // This and the sources below come after an await, so they also show that the run's context
    // lasts across it.
    reportRunSessionId('s1');
    registerRunUsageSource(() => ({ subscriptionUsage: [reported] }));
    registerRunUsageSource(() => ({
      usage: { inputTokens: 10, outputTokens: 3, cacheReadTokens: 4, cacheWriteTokens: 1 },
    }));
    // A source with nothing to tell must not disturb the sums.
    registerRunUsageSource(() => ({}));
    return 'done';
  });
  assert.throws(() => probe.metrics(), /Routine run has not ended/);
  resolve();
  assert.equal(await probe.result, 'done');
  assert.equal(probe.sessionId(), 's1');
  // Input is 100 + (10 - 4 - 1) = 105, output is 20 + 5 + 3 = 28, and the total is the reported
  // 120 plus 5 + 3.
  assert.deepEqual(probe.metrics().tokens, { input: 105, output: 28, total: 128 });

  const failed = measureRoutineRun(async () => Promise.reject(new Error('no')));
  await assert.rejects(failed.result, /no/);
  // A failed run has metrics too, but no source was registered, so tokens are absent and not zero.
  assert.equal(failed.metrics().tokens, undefined);
});
