/*
 * Exercises text generation, request-only marks, adapter loading and the OpenAI connection against
 * a scripted provider. That provider replays fixed events and records each request in `seen`, so a
 * test can check both what came back and what was sent.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ChatMessage } from '../../shared/chat-message.ts';
import type { LlmSettings } from '../../shared/models/llm-settings.ts';
import { estimateTokens } from '../../shared/models/token-estimate.ts';
import { LazySdkProvider } from './provider-lazy.ts';
import { OpenAiProvider, type OpenAiTransport } from './provider-openai.ts';
import { appendRequestOnlyTexts, generateLlmText, generateLlmTextWithEnd } from './provider-text.ts';
import type { LlmProvider, ModelTurnRequest, ProviderStreamEvent } from './provider.ts';

/**
 * Holds just the fields these tests need, hence the cast. The API runtime means that a provider
 * with a subscription does not fit.
 */
const llm = {
  provider: 'openai',
  vendors: { openai: { model: 'm' } },
  activeChatRuntime: { kind: 'api' },
} as unknown as LlmSettings;
const text = (piece: string): ProviderStreamEvent => ({ type: 'text_delta', text: piece });
const done = { type: 'message_complete', stopReason: 'end_turn' } as const;

/**
 * Each call of `streamTurn` replays the same events from the start. The request is recorded when
 * iteration begins, not when the method is called, because the body is a generator.
 */
function answering(...events: ProviderStreamEvent[]): LlmProvider & { seen: ModelTurnRequest[] } {
  const seen: ModelTurnRequest[] = [];
  return {
    vendor: 'openai',
    seen,
    async *streamTurn(request) {
      seen.push(request);
      for (const event of events) {
        // Lets an aborted request end in a throw, which the provider contract permits.
        request.abortSignal?.throwIfAborted();
        yield event;
      }
    },
  };
}

test('one text is collected, trimmed, and asked for with the prompt of its kind', async () => {
  const provider = answering(text(' a\r\n'), { type: 'reasoning_delta', text: 'hm' }, text('b '), done);
  // The deltas join to " a\r\nb "; the line break is normalized and the ends trimmed. The
  // reasoning delta between them must leave no trace.
  assert.equal(await generateLlmText(provider, llm, 'write'), 'a\nb');
  // No prompt was passed, so this is the translated default, recognized by its opening words.
  assert.match(provider.seen[0]!.systemPrompt, /^You write one text/);
  assert.equal(provider.seen[0]!.model, 'm');
});

test('a limit cuts the text, ends the call, and can be noticed', async () => {
  // Offers 5,000 characters in pieces of 50. The cheap length test first lets a real count through
  // at 150 characters, as 150 / 3 + 2 = 52 reaches the limit of 50.
  const provider = answering(...Array.from({ length: 100 }, () => text('word '.repeat(10))), done);
  const { text: cut, isCut } = await generateLlmTextWithEnd(provider, llm, 'write', undefined, undefined, {
    outputTokenLimit: 50,
  });
  // The upper bound proves the cut, and the lower one that not too much was thrown away.
  assert.ok(isCut && estimateTokens(cut) <= 50 && cut.length > 150, cut);
  // The caller gave no signal, so this abort can only come from the limit.
  assert.ok(provider.seen[0]!.abortSignal?.aborted);
  // A provider that stops at its own maximum is reported as cut too, without any local limit.
  const stopped = answering(text('half'), { ...done, stopReason: 'max_tokens' });
  assert.deepEqual(await generateLlmTextWithEnd(stopped, llm, 'write'), { text: 'half', isCut: true });
});

test('what can go wrong with one text has a name', async () => {
  // Copies the scripted provider and adds a runtime, which clashes with the API route in `llm`.
  const subscription = {
    ...answering(done),
    subscriptionRuntime: { kind: 'subscription', provider: 'codex' } as const,
  };
  const aborted = AbortSignal.abort();
  for (const [call, message] of [
    [generateLlmText(null, llm, 'x'), 'LLM provider not configured'],
    [generateLlmText(subscription, llm, 'x'), 'LLM provider not configured'],
    [generateLlmText(answering(done), llm, 'x', '', aborted), 'LLM generation aborted'],
    [generateLlmText(answering({ type: 'error', error: 'no' }), llm, 'x'), 'LLM stream error: no'],
  ] as const) {
    // A string in `message` must match the whole error message, not a part of it.
    await assert.rejects(call, { message });
  }
});

test('texts for one request are marked, behind what the provider may reuse', () => {
  const user: ChatMessage = { role: 'user', content: 'hi' };
  const answer: ChatMessage = { role: 'assistant', content: 'yes' };
  // The last row is an assistant's, so a new user row is added; the empty text is skipped and
  // leaves no extra blank lines.
  assert.deepEqual(appendRequestOnlyTexts([answer], ['a', '', 'b']).at(-1), {
    role: 'user',
    content: 'a\n\nb',
    meta: { requestOnly: true },
  });
  // The second call finds content that is already a list of parts, and must raise the count
  // instead of starting again at 1.
  const twice = appendRequestOnlyTexts(appendRequestOnlyTexts([user], ['a']), ['b']);
  assert.deepEqual(twice, [
    {
      role: 'user',
      content: ['hi', 'a', 'b'].map((part) => ({ type: 'text', text: part })),
      meta: { requestOnlyParts: 2 },
    },
  ]);
  const rows = [user];
  // Strict equality on arrays checks identity: with nothing to add, no copy is made.
  assert.equal(appendRequestOnlyTexts(rows, ['']), rows);
});

test('an adapter that failed to load is loaded again by the next call', async () => {
  let loads = 0;
  // The first load fails and later ones succeed, so the counter shows whether the failure was
  // remembered.
  const provider = new LazySdkProvider({ vendor: 'openai', apiKey: '', model: 'm' }, async () => {
    loads += 1;
    if (loads === 1) throw new Error('no such file');
    return answering(done);
  });
  const turn = async () => {
    for await (const event of provider.streamTurn({ systemPrompt: '', messages: [], model: 'm' }))
      assert.deepEqual(event, done);
  };
  await assert.rejects(turn, /no such file/);
  // Two turns at once must share a single load: one failed and one successful load make 2, where
  // separate loads would make 3.
  await Promise.all([turn(), turn()]);
  assert.equal(loads, 2);
});

test('an OpenAI connection sends no host data, and knows which subscription it speaks for', async () => {
  const inner = answering(done);
  const selection = { kind: 'subscription', provider: 'codex', model: 'x' } as const;
  const provider = new OpenAiProvider({ kind: 'codex-subscription', transport: inner, selection });
  // The published runtime is a copy, so it is compared by value.
  assert.deepEqual(provider.subscriptionRuntime, selection);
  const messages: ChatMessage[] = [{ role: 'assistant', content: 'a', thought: 'hm', meta: { messageId: 'm' } }];
  const tools = [{ name: 't', description: 'd', input_schema: {}, pluginId: 'p' }];
  // The empty loop drains the stream; without iteration the scripted provider would record no
  // request.
  for await (const _ of provider.streamTurn({ systemPrompt: '', messages, tools, model: 'm' }));
  // `thought` and `meta` are gone from the message, as is `pluginId` from the tool below.
  assert.deepEqual(inner.seen[0]!.messages, [{ role: 'assistant', content: 'a' }]);
  assert.deepEqual(inner.seen[0]!.tools, [{ name: 't', description: 'd', input_schema: {} }]);
  // The kind is a subscription, but the scripted transport has no catalog method.
  await assert.rejects(provider.listSubscriptionModels(), /model catalog unavailable/);
  // The selection names "codex", which does not belong to a "chatgpt-plan" connection.
  assert.throws(
    () => new OpenAiProvider({ kind: 'chatgpt-plan', transport: inner as OpenAiTransport, selection }),
    /invalid OpenAI subscription connection/,
  );
});
