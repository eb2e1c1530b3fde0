import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ModelMessage } from 'ai';
import type { ChatMessage } from '../../../shared/chat-message.ts';
import type { ProviderStreamEvent } from '../provider.ts';
import { placeCacheBreakpoints } from './cache-breakpoints.ts';
import { toSdkMessages } from './messages.ts';
import { enforceOutputLimitFetch } from './output-limit-fetch.ts';
import { rewriteSchemaPatterns } from './schema-patterns.ts';
import { bufferDeltaText, normalizeProviderToolAliasText } from './tool-alias.ts';
import { parseToolCallInput } from './tool-input.ts';

// Backslashes are doubled by the string literals. Inside brackets \d becomes a bare range, while
// \D has no such spelling there and stays. An escaped bracket opens no class, an escaped backslash
// does not make the d after it a shorthand, and a lone backslash at the end passes through.
for (const [pattern, expected] of [
  ['^\\d+$', '^[0-9]+$'],
  ['[\\d-]', '[0-9-]'],
  ['\\D', '[^0-9]'],
  ['[\\D]', '[\\D]'],
  ['a\\.b', 'a\\.b'],
  ['\\[\\d', '\\[[0-9]'],
  ['\\\\d', '\\\\d'],
  ['end\\', 'end\\'],
] as const) {
  test(`the pattern ${pattern} is sent as ${expected}`, () => {
    // The pattern sits two levels deep under a property that is itself called "pattern": the outer
    // one is an object and is walked through, only the inner string is rewritten.
    const schema = { type: 'object', properties: { pattern: { type: 'string', pattern } } };
    const sent = rewriteSchemaPatterns(schema);
    assert.equal(sent.properties.pattern.pattern, expected);
    // Identity matters here, not just equal content: an untouched schema must come back without
    // being copied.
    assert.equal(sent === schema, pattern === expected, 'what needs no change is the same object');
  });
}

test('arguments that are empty are none, and no fault', () => {
  assert.deepEqual(
    [parseToolCallInput(''), parseToolCallInput(' '), parseToolCallInput(null)],
    [{ input: {} }, { input: {} }, { input: {} }],
  );
  // Shows that real arguments are still parsed, and not emptied along with the blank ones.
  assert.deepEqual(parseToolCallInput('{"a":1}'), { input: { a: 1 } });
});

/**
 * Feeds the events through bufferDeltaText and collects what comes out, with the boundaries
 * between events intact.
 */
async function streamed(...events: ProviderStreamEvent[]): Promise<ProviderStreamEvent[]> {
  async function* source() {
    yield* events;
  }
  const passed: ProviderStreamEvent[] = [];
  for await (const event of bufferDeltaText(source())) passed.push(event);
  return passed;
}

test("a tool's alias becomes its name, wherever the stream happens to break", async () => {
  // Holds an escaped underscore, capitals, longer words on either side that must not match, and a
  // final "q" that could begin an alias and has to be released when the stream ends.
  const answer = 'Ask qor\\_tool_search, or QOR_TOOL_SEARCH; not qor_tool_searches nor my_qor_tool_search. q';
  const expected = normalizeProviderToolAliasText(answer);
  // Pins the expected text to a literal, so that the loop below does not merely compare the stream
  // with a faulty normalizer.
  assert.equal(expected, 'Ask tool_search, or tool_search; not qor_tool_searches nor my_qor_tool_search. q');
  // Runs from single characters up to the whole text in one piece, so the alias is cut at many
  // different places.
  for (let size = 1; size <= answer.length; size += 1) {
    const pieces = answer.match(new RegExp(`.{1,${size}}`, 'gs'))!;
    const passed = await streamed(...pieces.map((text) => ({ type: 'text_delta' as const, text })));
    // Only the joined text is compared; how it is divided into events may differ from the input.
    assert.equal(passed.map((event) => ('text' in event ? event.text : '')).join(''), expected, `in pieces of ${size}`);
  }
});

test('text waits for no more than it must, and for nothing at a change of kind', async () => {
  const text = (piece: string) => ({ type: 'text_delta' as const, text: piece });
  const reasoning = { type: 'reasoning_delta' as const, text: 'hm' };
  // "a quick " can go at once, but the last "q" might begin the alias and is held. The reasoning
  // event releases it, and it must come out first to keep the order.
  assert.deepEqual(await streamed(text('a quick q'), reasoning, text('b')), [
    text('a quick '),
    text('q'),
    reasoning,
    text('b'),
  ]);
  // The name in a tool call is translated too, not only the text around it.
  const call = { type: 'tool_call' as const, id: 't', name: 'qor_tool_search', input: {} };
  assert.deepEqual(await streamed(call), [{ ...call, name: 'tool_search' }]);
});

const image = { data: 'AAAA', mimeType: 'image/png' };
/**
 * Each case overrides just what it needs, such as isError, on an otherwise complete result with an
 * image.
 */
const result = (rest: object = {}): ChatMessage => ({
  role: 'tool_result',
  toolUseId: 't1',
  toolName: 'shot',
  content: 'ok',
  image,
  ...rest,
});
const introduction = /^\[Host tool-result image: tool "shot", call "t1"\.\] The following image/;

test('an image travels in its tool result where it can, else at the head of the next user message', () => {
  const native = toSdkMessages([result()], 'claude');
  // Output of type 'content' can hold text and a file together, which shows that the image stayed
  // inside.
  assert.deepEqual((native[0]!.content as { output: { type: string } }[])[0]!.output.type, 'content');

  // Two ways to the same outcome: a protocol that does not carry images in results, and a failed
  // result on one that does.
  for (const [rows, protocol] of [
    [[result(), { role: 'user', content: 'and now?' }], 'openai-compatible'],
    [[result({ isError: true }), { role: 'user', content: 'and now?' }], 'claude'],
  ] as const) {
    // With nothing left in rest, the image and the question must share a single user message.
    const [tool, user, ...rest] = toSdkMessages([...rows], protocol);
    assert.deepEqual([tool!.role, user!.role, rest.length], ['tool', 'user', 0]);
    const [intro, file, question] = user!.content as { type: string; text: string }[];
    assert.match(intro!.text, introduction);
    assert.deepEqual([file!.type, question!.text], ['file', 'and now?']);
  }
});

test('an address in a history is never fetched, and empty rows are not sent', () => {
  // The first row names a web address instead of bytes, the second has only a thought without a
  // signature, and the third has input that is no object. Only the third leaves a message, with
  // its input emptied; the cast gets the wrong type past the compiler.
  const rows = [
    { role: 'user', content: [{ type: 'image', image: 'http://169.254.169.254/latest', mimeType: 'image/png' }] },
    { role: 'assistant', content: '', thinkingBlocks: [{ thinking: 'hm', signature: '' }] },
    { role: 'assistant', content: '', toolCalls: [{ id: 't1', name: 'x', input: 'no object' as never }] },
  ] satisfies ChatMessage[];
  const messages = toSdkMessages(rows, 'claude');
  assert.deepEqual(messages, [
    { role: 'assistant', content: [{ type: 'tool-call', toolCallId: 't1', toolName: 'x', input: {} }] },
  ]);
});

const user = (...texts: string[]): ModelMessage => ({
  role: 'user',
  content: texts.map((text) => ({ type: 'text', text })),
});
const assistant = (blocks: number): ModelMessage => ({
  role: 'assistant',
  content: Array.from({ length: blocks }, () => ({ type: 'text', text: 'x' })),
});
/**
 * Writes marks as short strings: "2" is a mark on the third message, "0.1" one on the second part
 * of the first. Content must be an array, as the two builders above make it.
 */
const marks = (messages: ModelMessage[]) =>
  messages.flatMap((message, index) => [
    ...(message.providerOptions ? [`${index}`] : []),
    ...(message.content as { providerOptions?: unknown }[]).flatMap((part, at) =>
      part.providerOptions ? [`${index}.${at}`] : [],
    ),
  ]);

// The threshold is 20 blocks: 19 from the assistant plus 1 from the last user message reach it and
// mark message 0 as well, 18 plus 1 do not. With one of three parts for this request only, two
// remain and the mark falls on index 1.
for (const [name, messages, requestOnly, expected] of [
  ['the last user message', [user('a'), assistant(1), user('b')], 0, ['2']],
  ['also the one before a long round', [user('a'), assistant(19), user('b')], 0, ['0', '2']],
  ['not the one before a round that still fits', [user('a'), assistant(18), user('b')], 0, ['2']],
  ['the last part that will come again', [user('a', 'b', 'only now')], 1, ['0.1']],
  ['nothing without a user', [assistant(1)], 0, []],
] as const) {
  test(`a cache breakpoint marks ${name}`, () => {
    // The spread makes a mutable array out of the readonly one that "as const" gives.
    assert.deepEqual(marks(placeCacheBreakpoints([...messages], [], requestOnly)), expected);
  });
}

const shape = { outputTokenLimit: 2_000, reportedCeiling: false, numericThinking: true, interleavedThinking: false };
/**
 * The default maximum lies far above the limit of 2000, so a case shows the cut unless it sends a
 * smaller one.
 */
const body = (budget: number, max = 40_000) => ({
  max_tokens: max,
  thinking: { type: 'enabled', budget_tokens: budget },
});

// Each row gives the changes to the shape, the body sent, and either the body that must arrive or
// a pattern for the error.
for (const [name, change, sent, expected] of [
  [
    'thinking is cut to fit',
    {},
    body(16_000),
    { max_tokens: 2_000, thinking: { type: 'enabled', budget_tokens: 1_999 } },
  ],
  [
    'interleaved thinking may exceed it',
    { interleavedThinking: true },
    body(16_000),
    { max_tokens: 2_000, thinking: { type: 'enabled', budget_tokens: 16_000 } },
  ],
  ['a smaller request stays', { numericThinking: false }, { max_tokens: 5 }, { max_tokens: 5 }],
  [
    'a reported ceiling is used whole',
    { numericThinking: false, reportedCeiling: true },
    { max_tokens: 5 },
    { max_tokens: 2_000 },
  ],
  ['there is no room to think', { outputTokenLimit: 1_024 }, body(16_000), /must exceed 1024/],
  ['thinking was asked for without a budget', {}, { max_tokens: 5 }, /invalid thinking limits/],
  ['there is no limit', {}, {}, /invalid output limit/],
  ['the body is a list', {}, [], /must contain a JSON object/],
] as const) {
  test(`output limit: ${name}`, async () => {
    let left: unknown;
    // Takes the place of the network and records the body after correction. In the failing cases
    // the error comes before it is reached.
    const send = enforceOutputLimitFetch({ ...shape, ...change }, async (_url, init) => {
      left = JSON.parse(init!.body as string);
      return new Response();
    });
    const call = send('https://a.example', { method: 'POST', body: JSON.stringify(sent) });
    // The wrapper is an async function, so even an error thrown while parsing arrives as a
    // rejection and not at the call itself.
    if (expected instanceof RegExp) return assert.rejects(call, expected);
    await call;
    assert.deepEqual(left, expected);
  });
}
