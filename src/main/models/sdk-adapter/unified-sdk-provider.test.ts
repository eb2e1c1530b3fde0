/*
 * Drives UnifiedSdkProvider against a scripted model server, or against replaced fetch functions,
 * and checks the host events that a turn yields. The one server is shared: a test sets its script,
 * streams a turn to the end, and may then read the request that the server recorded. A table of
 * wires repeats the basic checks for each protocol. The tests after it cover silence, aborts,
 * error classes, broken arguments, bad settings, output limits and Claude on Vertex.
 */
import assert from 'node:assert/strict';
import { after, before, mock, test } from 'node:test';
import {
  brokenToolCall,
  contextTooLong,
  type ModelServer,
  rateLimited,
  type Reply,
  startModelServer,
  type Wire,
} from '../../../../test/model-server/model-server.ts';
import { installModelCatalog, type ModelCatalog } from '../../../shared/models/catalog.ts';
import type { LLMVendor } from '../../../shared/models/vendors.ts';
import { TOOL_TIMEOUT_POLICY } from '../../../shared/tool-timeout-policy.ts';
import type { FetchFunction } from '../../permissions/network/safe-fetch.ts';
import type { ModelTurnRequest, ProviderErrorEvent, ProviderStreamEvent } from '../provider.ts';
import type { AdapterExtras } from './sdk-models.ts';
import { ProviderSilenceError } from './stream-watch.ts';
import { UnifiedSdkProvider } from './unified-sdk-provider.ts';

/**
 * Two ways to ask for thinking: 'numeric' takes a token budget and 'adaptive' an effort level.
 * Both allow 8,000 output tokens, which the limit test below counts on.
 */
const claudeModels = {
  numeric: { reasoning: { supported: true, budgetTokens: {} }, limits: { context: 200_000, output: 8_000 } },
  adaptive: { reasoning: { supported: true, effort: ['low', 'high'] }, limits: { context: 200_000, output: 8_000 } },
};
/**
 * Listed under 'google-vertex-anthropic', the catalogue provider by which the adapter tells Claude
 * models on Vertex from Google's own.
 */
const vertexModels = { 'claude-v': { limits: { context: 200_000, output: 8_000 } } };
// Installed while the module loads, before a test can look up a model; the cast allows entries
// with only the fields needed here.
installModelCatalog({
  schemaVersion: 1,
  providers: { anthropic: { models: claudeModels }, 'google-vertex-anthropic': { models: vertexModels } },
} as unknown as ModelCatalog);

const KEY = 'k-12345';
/**
 * The smallest request; tests spread their own fields over it.
 */
const ask: ModelTurnRequest = { systemPrompt: 'Be kind.', model: 'm', messages: [{ role: 'user', content: 'hi' }] };
let server: ModelServer;
before(async () => void (server = await startModelServer()));
after(() => server.close());

/**
 * The wire picks the address on the test server, while vendor and extras pick what the provider
 * speaks, so the two have to match.
 */
interface Route {
  vendor?: LLMVendor;
  wire?: Wire;
  extras?: AdapterExtras;
  fetch?: FetchFunction;
}

/**
 * Collects a whole turn, by default as ollama over chat completions. The script is set before the
 * turn starts, because the server answers from it. With a fetch of the test's own, the script may
 * never be used.
 */
async function stream(script: Reply, request: Partial<ModelTurnRequest> = {}, route: Route = {}) {
  const { vendor = 'ollama', wire = 'openai-chat', extras, fetch } = route;
  server.setScript(script);
  const provider = new UnifiedSdkProvider(vendor, KEY, server.baseUrl(wire), fetch, extras);
  const events: ProviderStreamEvent[] = [];
  for await (const event of provider.streamTurn({ ...ask, ...request })) events.push(event);
  return events;
}

/**
 * The error has to be the last event, though text may come before it; a failed check prints the
 * whole list.
 */
const errorOf = (events: ProviderStreamEvent[]) => {
  assert.equal(events.at(-1)?.type, 'error', JSON.stringify(events));
  return events.at(-1) as ProviderErrorEvent;
};

/**
 * Each row holds a name for the test titles, the route, and the header in which the key must
 * arrive.
 */
const WIRES: [string, Route & { wire: Wire }, string][] = [
  ['Claude messages', { vendor: 'claude', wire: 'claude' }, 'x-api-key'],
  ['Gemini', { vendor: 'gemini', wire: 'gemini' }, 'x-goog-api-key'],
  ['chat completions', { vendor: 'ollama', wire: 'openai-chat' }, 'authorization'],
  ['responses', { vendor: 'openai', wire: 'openai-responses', extras: { openaiWire: 'responses' } }, 'authorization'],
  ['Azure', { vendor: 'azure-foundry', wire: 'openai-responses' }, 'api-key'],
  [
    'a custom Claude endpoint',
    { vendor: 'openai-compatible', wire: 'claude', extras: { wire: 'anthropic-messages' } },
    'x-api-key',
  ],
  [
    'a custom Gemini endpoint',
    { vendor: 'openai-compatible', wire: 'gemini', extras: { wire: 'google-gemini' } },
    'x-goog-api-key',
  ],
];

// Seven rows with three tests each make 21 tests.
for (const [name, route, keyHeader] of WIRES) {
  test(`${name}: reasoning, text, a tool call and usage arrive, and the key goes in its header`, async () => {
    const events = await stream(
      {
        reasoning: ['Let me', ' see'],
        text: ['Hel', 'lo'],
        toolCalls: [{ id: 't1', name: 'read_file', arguments: { path: 'a' } }],
        usage: { input: 100, cacheRead: 40, output: 20, reasoning: 5 },
      },
      { tools: [{ name: 'read_file', description: 'Reads', input_schema: { type: 'object' }, pluginId: 'p' }] },
      route,
    );
    // Taken off the list so that the comparison below covers the streamed events alone.
    const last = events.pop();
    assert.deepEqual(events, [
      { type: 'reasoning_delta', text: 'Let me' },
      { type: 'reasoning_delta', text: ' see' },
      { type: 'text_delta', text: 'Hel' },
      { type: 'text_delta', text: 'lo' },
      { type: 'tool_call', id: 't1', name: 'read_file', input: { path: 'a' } },
    ]);
    assert.ok(last?.type === 'message_complete');
    assert.equal(last.stopReason, 'tool_use');
    const { inputTokens, outputTokens, cacheReadTokens, reasoningTokens } = last.usage!;
    // The input count stays at the full 100, with the 40 cached tokens reported beside it and not
    // taken off.
    assert.deepEqual([inputTokens, outputTokens, cacheReadTokens, reasoningTokens], [100, 20, 40, 5]);
    // The two reasoning deltas must come back as one signed block on the Claude wire. On the
    // others the field must be missing, though the reasoning was streamed.
    const signed = route.wire === 'claude' ? [{ thinking: 'Let me see', signature: 'signed' }] : undefined;
    assert.deepEqual(last.thinkingBlocks, signed);
    const { headers, body } = server.requests.at(-1)!;
    // The authorization header puts "Bearer " before the key, and the vendors' own headers carry
    // it bare.
    assert.match(headers[keyHeader]!, new RegExp(`^(Bearer )?${KEY}$`));
    // pluginId belongs to the host, and toolSet copies only name, description and schema.
    assert.ok(!JSON.stringify(body).includes('pluginId'));
  });

  test(`${name}: a lost connection is an error, not an answer`, async () => {
    const events = await stream({ text: ['Hel', 'lo', ' there'], ending: 'cut' }, {}, route);
    // Only the first delta is checked, since the test leaves open how much more gets through
    // before the cut.
    assert.deepEqual(events[0], { type: 'text_delta', text: 'Hel' });
    errorOf(events);
  });

  test(`${name}: a refusal says what it was, without the key`, async () => {
    // The server repeats the key in its message on purpose, or the last check would have nothing
    // to find.
    const refusal = { status: 401, message: `Wrong key ${KEY} at the door`, type: 'authentication_error' };
    const error = errorOf(await stream(refusal, {}, route));
    assert.equal(error.classification, 'api-key');
    assert.equal(error.providerError?.statusCode, 401);
    assert.ok(!JSON.stringify(error).includes(KEY), JSON.stringify(error));
  });
}

test('a provider that falls silent in the middle of an answer ends in a time-out', async () => {
  const silenceMs = TOOL_TIMEOUT_POLICY.modelStreamIdleCeilingMs;
  server.setScript({ text: ['Hel', 'lo', ' there'], ending: 'silence' });
  const provider = new UnifiedSdkProvider('ollama', KEY, server.baseUrl('openai-chat'));
  const events: ProviderStreamEvent[] = [];
  // Switched on before streamTurn is called, so that the watcher's timer is a mocked one. Only
  // setTimeout is replaced; the setImmediate below stays real.
  mock.timers.enable({ apis: ['setTimeout'] });
  try {
    for await (const event of provider.streamTurn(ask)) {
      // push returns the new length, so the clock jumps once, after the first event. The wait is
      // then over without the test spending the real time.
      if (events.push(event) === 1) setImmediate(() => mock.timers.tick(silenceMs));
    }
  } finally {
    // Without this, later tests would run on a clock that stands still.
    mock.timers.reset();
  }
  assert.deepEqual(events[0], { type: 'text_delta', text: 'Hel' });
  const { code, classification, error } = errorOf(events);
  // The message must be the watcher's own, which shows that the time-out was not buried under an
  // error of the SDK.
  assert.deepEqual([code, classification, error], ['timeout', 'network', new ProviderSilenceError(silenceMs).message]);
});

test('an abort ends a stream that says nothing', async () => {
  const controller = new AbortController();
  server.setScript({ text: ['Hel', 'lo', ' there'], ending: 'silence' });
  const provider = new UnifiedSdkProvider('ollama', KEY, server.baseUrl('openai-chat'));
  let last: ProviderStreamEvent | undefined;
  for await (const event of provider.streamTurn({ ...ask, abortSignal: controller.signal })) {
    last = event;
    // Runs after each event, which does no harm, as a second abort has no effect. If the abort did
    // not reach the stream, this loop would hang.
    controller.abort();
  }
  assert.equal(last?.type, 'error');
});

for (const [name, reply, classification] of [
  ['a rate limit', rateLimited(7), 'rate-limit'],
  ['a conversation that is too long', contextTooLong, 'context-length'],
  ['an unknown model', { status: 404, message: 'no such model' }, 'model'],
] as const) {
  test(`${name} is recognised`, async () => {
    const error = errorOf(await stream(reply));
    assert.equal(error.classification, classification);
    if (classification === 'rate-limit') {
      // The figures fit together: 29,500 used and 1,200 requested make 30,700, over the limit of
      // 30,000. The 7 seconds are the argument given to rateLimited.
      const expected = { kind: 'unknown', limit: 30_000, used: 29_500, requested: 1_200, retryAfterSeconds: 7 };
      assert.deepEqual(error.providerError?.rateLimit, expected);
    }
  });
}

test('what a server says of a refusal counts, in whichever shape it says it', async () => {
  const words = "This model's maximum context length is 4096 tokens.";
  // Three shapes of body: a message at the top, a plain string under error, and one under detail.
  // In each case the user must read those words and not the status text "Bad Request".
  for (const body of [{ object: 'error', message: words }, { error: words }, { detail: words }]) {
    const fetch: FetchFunction = async () => Response.json(body, { status: 400, statusText: 'Bad Request' });
    const { error, classification } = errorOf(await stream({ text: '' }, {}, { fetch }));
    assert.deepEqual([error, classification], [words, 'context-length']);
  }
  // With an empty body only the status is left to report.
  const silent: FetchFunction = async () => new Response('', { status: 502 });
  assert.equal(errorOf(await stream({ text: '' }, {}, { fetch: silent })).error, 'HTTP 502');
});

test('arguments that are no object are handed on as such, and the call is not lost', async () => {
  for (const [args, reason] of [
    ['{', 'unparsable-json'],
    ['[1,2]', 'non-object'],
  ] as const) {
    // Only the first event matters here. For '[1,2]' it must carry an empty input, the raw text
    // and a rawChars of 5.
    const [call] = await stream(brokenToolCall('bash', args));
    assert.ok(call?.type === 'tool_call');
    assert.deepEqual([call.input, call.invalidInput], [{}, { raw: args, reason, rawChars: args.length }]);
  }
});

test('an endpoint that takes no images is told from other refusals', async () => {
  const image = { type: 'image' as const, image: 'data:image/png;base64,iVBORw0KGgo=', mimeType: 'image/png' };
  const refusal = { status: 400, message: 'This model does not support image input.' };
  assert.equal(
    errorOf(await stream(refusal, { messages: [{ role: 'user', content: [image] }] })).code,
    'image-input-unsupported',
  );
  // The same words without an image in the request get no code, since sending the turn again
  // without images would change nothing.
  assert.equal(errorOf(await stream(refusal)).code, undefined);
});

test('settings that lead nowhere fail before anything is sent, and for good', async () => {
  // In order: a custom provider without an address, Azure without one, a line break in the key,
  // and a user name and password inside the address.
  for (const [provider, message] of [
    [new UnifiedSdkProvider('openai-compatible', ''), /Custom provider baseUrl is required/],
    [new UnifiedSdkProvider('azure-foundry', KEY), /baseUrl is required/],
    [new UnifiedSdkProvider('openai', 'two\nlines'), /no key can have/],
    [new UnifiedSdkProvider('openai', KEY, 'https://me:pw@a.example'), /must not include credentials/],
  ] as const) {
    const events: ProviderStreamEvent[] = [];
    // The constructor accepts all four, and streamTurn reports the failure as an event, so nothing
    // here throws.
    for await (const event of provider.streamTurn(ask)) events.push(event);
    assert.match(errorOf(events).error, message);
    assert.equal(errorOf(events).providerError?.isRetryable, false);
  }
});

test('on the Claude protocol the limit of the user stands, and thinking fits below it', async () => {
  // The budget asked for, 16,000, is twice the output limit of 8,000, so one of them has to give
  // way.
  const thinking = { enableThinking: true, thinkingBudgetTokens: 16_000, outputTokenLimit: 8_000 };
  const claude: Route = { vendor: 'claude', wire: 'claude', extras: {} };
  const body = async (request: Partial<ModelTurnRequest>) => {
    // The catalogue speaks of the vendor's own endpoint, so the call is led away from it.
    const fetch: FetchFunction = (url, init) =>
      globalThis.fetch(`${server.baseUrl('claude')}${new URL(url as string).pathname.replace('/v1', '')}`, init);
    server.setScript({ text: 'ok' });
    const provider = new UnifiedSdkProvider(claude.vendor!, KEY, undefined, fetch);
    for await (const event of provider.streamTurn({ ...ask, ...request }))
      assert.notEqual(event.type, 'error', JSON.stringify(event));
    return server.requests.at(-1)!.body;
  };
  const numeric = await body({ ...thinking, model: 'numeric' });
  // The limit stays at 8,000 and the budget drops to 7,999, one token below it.
  assert.deepEqual([numeric.max_tokens, numeric.thinking], [8_000, { type: 'enabled', budget_tokens: 7_999 }]);
  const adaptive = await body({ ...thinking, model: 'adaptive' });
  assert.deepEqual([adaptive.max_tokens, adaptive.output_config], [8_000, { effort: 'high' }]);
  // Without a limit in the request, the catalogue's 8,000 holds back the larger host default.
  assert.equal((await body({ model: 'adaptive' })).max_tokens, 8_000, 'the ceiling of the catalogue');
  // A model that the catalogue does not know has no ceiling there, so 32,000 goes out.
  assert.equal((await body({ model: 'unheard-of' })).max_tokens, 32_000);
});

test("Vertex serves Claude's models over their own protocol", async () => {
  const seen: string[] = [];
  // Notes the address the SDK wanted to reach, then sends the call to the test server on the wire
  // that the address implies.
  const fetch: FetchFunction = (input, init) => {
    const url = input as string;
    seen.push(url);
    const isClaude = url.includes('anthropic');
    return globalThis.fetch(
      isClaude ? `${server.baseUrl('claude')}/messages` : `${server.baseUrl('gemini')}/models/g:streamGenerateContent`,
      init,
    );
  };
  // Stands in for Google's login, so the test needs no credentials of its own.
  const authClient = {
    getAccessToken: async () => ({ token: 'cloud-token' }),
    getRequestHeaders: async () => new Headers(),
  };
  const extras = { vertexProject: 'p', googleAuthOptions: { authClient } } as unknown as AdapterExtras;
  server.setScript({ text: 'ok' });
  const provider = new UnifiedSdkProvider('vertex-ai', '', undefined, fetch, extras);
  for (const model of ['claude-v', 'gemini-g']) {
    const events: ProviderStreamEvent[] = [];
    for await (const event of provider.streamTurn({ ...ask, model })) events.push(event);
    assert.deepEqual(events[0], { type: 'text_delta', text: 'ok' }, JSON.stringify(events));
  }
  // The extras name no location, so this also pins the default region.
  assert.match(seen[0]!, /us-central1.*\/projects\/p\/.*publishers\/anthropic\/models\/claude-v/);
  assert.match(seen[1]!, /publishers\/google\/models\/gemini-g/);
});
