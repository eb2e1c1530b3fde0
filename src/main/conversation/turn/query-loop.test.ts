/*
 * Runs whole turns against a scripted model server and checks three sides of each: what the user
 * gets, what the requests contained and what the history keeps. The script is a function of the
 * request, a list of replies or a single reply. Two tests need no server and call `requestRows`
 * directly on a history made by hand.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Span, Tracer } from '@opentelemetry/api';
import type { ErrorReply } from '../../../../test/model-server/reply.ts';
import type { ChatMessage } from '../../../shared/chat-message.ts';
import { fakeTools, startConversation } from '../conversation.fixture.ts';
import { requestRows } from './request-projection.ts';

const pixel = 'data:image/png;base64,iVBORw0KGgo=';

test('a model without eyes gets the message without its image', async () => {
  const refusal: ErrorReply = { status: 400, message: 'This model does not support image input.' };
  // The server refuses for as long as an image is in the body, so getting an answer proves that a
  // later request went without it.
  await using chat = await startConversation(({ body }) =>
    JSON.stringify(body).includes('image_url') ? refusal : { text: 'I cannot see it.' },
  );
  const { text } = await chat.say('Look', { attachments: [{ type: 'image', image: pixel, mimeType: 'image/png' }] });
  assert.equal(text, 'I cannot see it.');
  assert.match(JSON.stringify(chat.server.requests.at(-1)!.body), /cannot take images/);
  // Only the request loses the image; the stored message keeps it.
  assert.match(JSON.stringify(chat.loop.history.getMessages()[0]), /iVBORw0KGgo/);
});

test('one tool with a schema that the provider refuses does not cost the turn', async () => {
  const refusal: ErrorReply = { status: 400, message: "Invalid schema for function 'odd': bad pattern" };
  // Again refused until the tool is gone: the answer shows that `odd` was left out, the last
  // request that `even` stayed.
  await using chat = await startConversation(
    ({ body }) => (JSON.stringify(body.tools).includes('odd') ? refusal : { text: 'Fine.' }),
    fakeTools({ odd: async () => ({}), even: async () => ({}) }),
  );
  assert.equal((await chat.say('Hello')).text, 'Fine.');
  assert.match(JSON.stringify(chat.server.requests.at(-1)!.body.tools), /even/);
});

test('a model that works on in silence is asked for a word', async () => {
  const look = { toolCalls: [{ name: 'look', arguments: {} }] };
  await using chat = await startConversation(
    [...Array.from({ length: 11 }, () => look), { text: 'Done.' }],
    fakeTools({ look: async () => ({}) }),
  );
  await chat.say('Look long');
  const asked = chat.server.requests.map(({ body }) => /without a word/.test(JSON.stringify(body)));
  // Ten silent rounds come first, so the eleventh request, at index 10, carries the nudge. The
  // twelfth does not: the count began anew, and the nudge was never stored in the history.
  assert.equal(asked.indexOf(true), 10);
  assert.equal(asked.filter(Boolean).length, 1);
});

test('every span of a turn ends, also of a call that never did', async () => {
  // A name stays here from the start of its span to its end, so what is left after the turn was
  // never closed.
  const open = new Set<string>();
  const spanOf = (name: string) => {
    open.add(name);
    return { setAttribute: () => undefined, end: () => void open.delete(name) } as unknown as Span;
  };
  const tracer = {
    startSpan: spanOf,
    startActiveSpan: (name: string, _options: unknown, run: (span: Span) => unknown) => run(spanOf(name)),
  } as unknown as Tracer;
  await using chat = await startConversation([{ toolCalls: [{ name: 'look', arguments: {} }] }, { text: 'ok' }], {
    tracer,
    ...fakeTools({ look: () => Promise.reject(new Error('gone')) }),
  });
  await chat.say('Look');
  assert.deepEqual([...open], []);
});

test('what a provider gets never holds an open call, two user messages in a row, or notices of the host', () => {
  const calls = [{ id: 'a', name: 'look', input: {} }];
  const history: ChatMessage[] = [
    { role: 'user', content: 'one' },
    { role: 'assistant', content: 'It failed.', meta: { systemNotice: 'stream-error' } },
    { role: 'user', content: 'two' },
    { role: 'assistant', content: '', toolCalls: calls },
    { role: 'user', content: 'three' },
  ];
  // The notice falls out, and so does call `a`, which has no result, together with its empty row.
  // That leaves three user rows side by side, which are joined with blank lines.
  assert.deepEqual(requestRows(history, []), [{ role: 'user', content: 'one\n\ntwo\n\nthree' }]);
});

test('a long row of screenshots leaves the request in steps, the newest stay', () => {
  const image = { data: 'AAAA', mimeType: 'image/png' } as const;
  const picturesIn = (count: number) => {
    const history = Array.from({ length: count }, (_, index): ChatMessage[] => [
      { role: 'assistant', content: '', toolCalls: [{ id: `${index}`, name: 'look', input: {} }] },
      { role: 'tool_result', toolUseId: `${index}`, toolName: 'look', content: 'seen', isError: false, image },
    ]).flat();
    const rows = requestRows(history, []);
    assert.equal(rows.length, history.length);
    // Each picture takes two rows, a call and its result, so the odd rows are the results; 1 means
    // that the image is still there.
    return rows.map((row) => Number('image' in row)).filter((_, row) => row % 2 === 1);
  };
  // Pictures leave twenty at a time. At 40 the oldest 20 go, and the same 20 are gone at 59; at 60
  // it is 40. Between two steps the older rows therefore stay as they were.
  for (const [count, gone] of [
    [19, 0],
    [39, 0],
    [40, 20],
    [59, 20],
    [60, 40],
  ] as const) {
    assert.deepEqual(picturesIn(count), [...Array(gone).fill(0), ...Array(count - gone).fill(1)]);
  }
});

test('an answer that was cut at its length goes on, and stays one answer', async () => {
  const cut = (text: string) => ({ text, stop: 'length' }) as const;
  await using chat = await startConversation([cut('One, two, '), { text: 'three.' }, cut('and ')]);
  const { text, stopReason } = await chat.say('Count');
  // The stop reason is that of the last part, not the length limit that cut the first.
  assert.deepEqual([text, stopReason], ['One, two, three.', 'end_turn']);
  const { messages, continue_final_message: goesOn } = chat.server.requests[1]!.body as Record<string, unknown>;
  // The second request ends with the cut text as an assistant row, which the server is to go on
  // with.
  assert.deepEqual((messages as unknown[]).at(-1), { role: 'assistant', content: 'One, two, ' });
  assert.equal(goesOn, true);
  // Two requests, but one user row and one answer.
  assert.equal(chat.loop.history.length, 2);
  await chat.say('And then?'); // it never comes to an end
  const marks = chat.loop.history.getMessages().map(({ meta }) => meta?.turnSummary?.cutAtLengthLimit);
  // The rows are question, answer, question, answer; only the last answer stayed cut.
  assert.deepEqual(marks, [undefined, undefined, undefined, true]);
});

test('the reply that a model suggests is offered, and is no part of its answer', async () => {
  // The opening tag is split over two pieces, so it has to be recognised across them.
  await using chat = await startConversation({
    text: ['Shall I?\n\n<suggested', '_replies>\n- Yes, do\n</suggested_replies>'],
  });
  // The blank lines before the block go as well.
  assert.equal((await chat.say('Well?')).text, 'Shall I?');
  assert.deepEqual(
    chat.events.filter(({ kind }) => kind === 'suggestions.updated'),
    [{ kind: 'suggestions.updated', reply: 'Yes, do' }],
  );
  assert.doesNotMatch(JSON.stringify(chat.loop.history.getMessages()), /suggested_replies/);
});
