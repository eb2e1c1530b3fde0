/*
 * Drives FallbackProvider against scripted providers and checks what a caller sees: the events,
 * the status reports and the error that ends a turn. The helper fake plays a scripted provider and
 * records its requests, run collects the outcome of one turn, and withoutWaiting fires the retry
 * delays at once. The last tests leave streaming aside and check the input projection and the rule
 * for errors that are final.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { FallbackProvider, isNonRetryableProviderError, type ProviderStatus } from './fallback.ts';
import type { LlmProvider, ModelTurnRequest, ProviderErrorEvent, ProviderStreamEvent } from './provider.ts';

const request: ModelTurnRequest = { systemPrompt: '', messages: [], model: 'm1' };
const done: ProviderStreamEvent = { type: 'message_complete', stopReason: 'end_turn' };
const failure = (statusCode: number, rest: Partial<ProviderErrorEvent> = {}): ProviderErrorEvent => ({
  type: 'error',
  error: `failed with ${statusCode}`,
  providerError: { origin: 'provider', statusCode, messagePreview: '' },
  ...rest,
});
const text = (piece: string): ProviderStreamEvent => ({ type: 'text_delta', text: piece });

interface Fake extends LlmProvider {
  requests: ModelTurnRequest[];
}

/** Plays one list of events after the other, the last one again and again. */
function fake(...turns: ProviderStreamEvent[][]): Fake {
  // The returned object shares this list, so a test can read afterwards what the provider was
  // asked.
  const requests: ModelTurnRequest[] = [];
  return {
    vendor: 'openai',
    requests,
    async *streamTurn(turn) {
      requests.push(turn);
      // The request is already counted here. With two turns the first call plays index 0, the
      // second index 1, and a third index 1 again.
      yield* turns[Math.min(requests.length, turns.length) - 1]!;
    },
  };
}

async function run(provider: FallbackProvider, turn = request) {
  const events: ProviderStreamEvent[] = [];
  const statuses: string[] = [];
  // Statuses are flattened to short strings such as "retry 2", so that one deepEqual checks their
  // kind, number and order together.
  const onStatus = (status: ProviderStatus) =>
    statuses.push(status.phase === 'fallback' ? `${status.from} → ${status.to}` : `${status.phase} ${status.attempt}`);
  let error: unknown;
  try {
    for await (const event of provider.withCallbacks({ onStatus }).streamTurn(turn)) events.push(event);
  } catch (thrown) {
    // Kept and not rethrown, so a test can also look at the events that came before the error.
    error = thrown;
  }
  return { events, statuses, error };
}

/** Retries wait for seconds, which no test should. */
async function withoutWaiting<T>(work: () => Promise<T>): Promise<T> {
  mock.timers.enable({ apis: ['setTimeout'] });
  let settled = false;
  const result = work().finally(() => (settled = true));
  // Only setTimeout is mocked, so setImmediate still runs for real. Each round lets pending
  // promises settle first, so that the code under test can set its timer, and then fires that
  // timer.
  while (!settled) {
    await new Promise((resolve) => setImmediate(resolve));
    mock.timers.runAll();
  }
  // Runs before the result is handed on, so the real timers are back even when the work failed.
  mock.timers.reset();
  return result;
}

const noKey = async () => '';

test('a passing failure is tried again, and the answer arrives once', async () => {
  const primary = fake([failure(429)], [text('Hello'), done]);
  const { events, statuses } = await withoutWaiting(() => run(new FallbackProvider(primary, [], noKey)));
  assert.deepEqual(events, [text('Hello'), done]);
  assert.deepEqual(statuses, ['attempt 1', 'retry 2', 'attempt 2']);
});

for (const [name, sent] of [
  ['a delta', text('Hel')],
  ['a tool call', { type: 'tool_call', id: 't1', name: 'bash', input: {} }],
] as const) {
  test(`once ${name} has left, nothing is tried again anywhere`, async () => {
    // The second turn would succeed, and so would the chain. Neither may be reached, because the
    // caller already holds a piece of the first answer.
    const primary = fake([sent, failure(500)], [text('Hello'), done]);
    const provider = new FallbackProvider(primary, [{ provider: 'claude', model: 'm2' }], noKey, () => fake([done]));
    const { events, statuses, error } = await run(provider);
    assert.deepEqual(events, [sent]);
    assert.deepEqual(statuses, ['attempt 1']);
    assert.match(String(error), /failed with 500/);
  });
}

test('the chain takes over after the last attempt, with what was asked for and not what fitted the first model', async () => {
  const second = fake([done]);
  const keys: string[] = [];
  const provider = new FallbackProvider(
    fake([failure(503)]),
    [{ provider: 'claude', model: 'm2', baseUrl: 'https://c.example' }],
    async (vendor) => `key of ${vendor}`,
    (config) => {
      keys.push(config.apiKey, config.baseUrl!);
      return second;
    },
  );
  // The first model was held to 8 tokens although 32 were requested. The second must be asked for
  // 32 and must not inherit the ceiling or the catalog name.
  const turn = {
    ...request,
    outputTokenLimit: 8,
    requestedOutputTokenLimit: 32,
    outputCeiling: 8,
    catalogModel: 'a/b',
  };
  const { statuses } = await withoutWaiting(() => run(provider, turn));
  // The single 503 turn repeats, so all three attempts fail before the walk moves on. The count
  // starts over at 1 for the next provider.
  assert.deepEqual(statuses, [
    'attempt 1',
    'retry 2',
    'attempt 2',
    'retry 3',
    'attempt 3',
    'openai/m1 → claude/m2',
    'attempt 1',
  ]);
  assert.deepEqual(keys, ['key of claude', 'https://c.example']);
  const { model, outputTokenLimit, outputCeiling, catalogModel } = second.requests[0]!;
  assert.deepEqual([model, outputTokenLimit, outputCeiling, catalogModel], ['m2', 32, undefined, undefined]);
});

test('a refused key goes on to the next provider at once, a conversation that is too long to nobody', async () => {
  const chain = [{ provider: 'claude', model: 'm2' }] as const;
  const refused = new FallbackProvider(fake([failure(401)]), chain, noKey, () => fake([done]));
  assert.deepEqual((await run(refused)).statuses, ['attempt 1', 'openai/m1 → claude/m2', 'attempt 1']);

  // Like the 401 above, this 400 allows no second attempt. Its classification is what makes it
  // skip the chain as well.
  const tooLong = failure(400, { classification: 'context-length' });
  const { statuses, error } = await run(new FallbackProvider(fake([tooLong]), chain, noKey, () => fake([done])));
  assert.deepEqual(statuses, ['attempt 1']);
  assert.equal((error as ProviderErrorEvent).classification, 'context-length');
});

test('a subscription runtime is asked once, and its failure stays an event', async () => {
  const subscriptionRuntime = { kind: 'subscription', provider: 'codex' } as const;
  // Copying the fake with a spread works because its streamTurn relies on its closure and not on
  // this.
  const primary = { ...fake([failure(500)]), subscriptionRuntime };
  const { events, statuses, error } = await run(new FallbackProvider(primary, [], noKey));
  assert.deepEqual([events, statuses, error], [[failure(500)], ['attempt 1'], undefined]);
});

test('an abort ends the wait between two attempts', async () => {
  const controller = new AbortController();
  const primary = fake([failure(503)]);
  const provider = new FallbackProvider(primary, [], noKey);
  const reason = new Error('stop pressed');
  // By the time this fires, the first attempt has failed and its wait of up to 500 ms has begun,
  // so the abort meets the timer and not the stream. The timers are real here.
  setImmediate(() => controller.abort(reason));
  // The very Error given to abort must come out, not a generic AbortError.
  assert.equal((await run(provider, { ...request, abortSignal: controller.signal })).error, reason);
  assert.equal(primary.requests.length, 1);
});

test('with a chain the largest projection counts', () => {
  const thinkingBlocks = [{ thinking: 'b'.repeat(4_000), signature: 's' }];
  const input = {
    systemPrompt: '',
    messages: [{ role: 'assistant' as const, content: 'x', thinkingBlocks }],
    toolSchemas: [],
  };
  const project = (chain: ConstructorParameters<typeof FallbackProvider>[1]) =>
    new FallbackProvider(fake([done]), chain, noKey).projectRequestInput(input)?.totalTokens;
  // The fake has no projection of its own, and without a chain nothing else is asked.
  assert.equal(project([]), undefined);
  assert.ok(project([{ provider: 'gemini', model: 'g' }])! < 100);
  // Of the vendors used here only claude is charged for the 4,000 characters of thinking, so
  // having it in the chain raises the result.
  assert.ok(project([{ provider: 'claude', model: 'c' }])! > 1_000);
});

// A classification outweighs a status that would allow a retry, as the 500 with "model" shows. An
// error without any details stays retryable.
for (const [error, expected] of [
  [failure(400), true],
  [failure(404), true],
  [failure(429), false],
  [failure(500), false],
  [failure(500, { classification: 'model' }), true],
  [{ providerError: { origin: 'unknown', messagePreview: '', isRetryable: false } }, true],
  [{}, false],
] as const) {
  test(`${JSON.stringify(error)} is ${expected ? 'final' : 'worth another attempt'}`, () => {
    assert.equal(isNonRetryableProviderError(error), expected);
  });
}
