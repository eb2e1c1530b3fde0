/*
 * Runs the app's provider against the local server with the trial script, so that script, wire
 * format and provider are checked together. One test is made for each wire: a first turn orders a
 * tool call, and a second turn sends the result back. The last test checks which order counts when
 * a message holds two.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { UnifiedSdkProvider } from '../../src/main/models/sdk-adapter/unified-sdk-provider.ts';
import type { ChatMessage } from '../../src/shared/chat-message.ts';
import { installModelCatalog, type ModelCatalog } from '../../src/shared/models/catalog.ts';
import { startModelServer } from './model-server.ts';
import { trialReply } from './trial-script.ts';

installModelCatalog({ schemaVersion: 1, providers: {} } as ModelCatalog);

// The wire picks the base URL and the vendor picks the provider's side; the two must speak the
// same format.
for (const [wire, vendor, extras] of [
  ['claude', 'claude', {}],
  ['gemini', 'gemini', {}],
  ['openai-chat', 'ollama', {}],
  ['openai-responses', 'openai', { openaiWire: 'responses' }],
] as const) {
  test(`the trial model calls a tool when told to, and reads its result, over ${wire}`, async () => {
    // The later `pauseMs` wins over the script's own pause between words. `await using` closes the
    // server even when an assertion throws.
    await using server = await startModelServer({ script: (request) => ({ ...trialReply(request), pauseMs: 0 }) });
    const provider = new UnifiedSdkProvider(vendor, 'key', server.baseUrl(wire), undefined, extras);
    const messages: ChatMessage[] = [{ role: 'user', content: 'call bash {"command": "ls"}' }];
    // Each tool call adds two messages to the shared list, so the second `ask` sends the user's
    // order, the assistant's call and the tool's result.
    const ask = async () => {
      let text = '';
      for await (const event of provider.streamTurn({ systemPrompt: '', model: 'trial', messages })) {
        if (event.type === 'error') assert.fail(event.error);
        if (event.type === 'text_delta') text += event.text;
        if (event.type === 'tool_call') {
          messages.push({ role: 'assistant', content: text, toolCalls: [event] });
          messages.push({ role: 'tool_result', toolUseId: event.id, toolName: event.name, content: 'README.md' });
        }
      }
      return text;
    };
    await ask();
    assert.deepEqual(messages[1]?.role === 'assistant' && messages[1].toolCalls?.[0]?.input, { command: 'ls' });
    // `[^]*` also matches line breaks, which stand between the heading and the result.
    assert.match(await ask(), /The tool answered:[^]*README\.md/);
  });
}

test('trouble can be ordered again right after trouble', async () => {
  await using server = await startModelServer({ script: trialReply });
  const provider = new UnifiedSdkProvider('ollama', '', server.baseUrl('openai-chat'));
  // The last paragraph is the order, so 404 is expected and not 500.
  const messages: ChatMessage[] = [{ role: 'user', content: 'fail 500\n\nfail 404' }];
  for await (const event of provider.streamTurn({ systemPrompt: '', model: 'trial', messages })) {
    assert.equal(event.type === 'error' && event.providerError?.statusCode, 404);
  }
});
