/*
 * Writes an `Answer` as the chunks of OpenAI's chat completions, and builds the error body and
 * model list for the OpenAI side. After an opening chunk with the role come reasoning, text and
 * tool calls, then the finish reason, the usage and the `[DONE]` mark.
 */
import type { Answer, ErrorReply } from '../reply.ts';

const line = (data: object) => `data: ${JSON.stringify(data)}\n\n`;

export function* openAiChatStream({ model, reasoning, text, toolCalls, stop, usage }: Answer) {
  const chunk = (delta: object, finishReason: string | null = null) =>
    line({
      id: 'chatcmpl-1',
      object: 'chat.completion.chunk',
      created: 1_767_225_600,
      model,
      choices: [{ index: 0, delta, finish_reason: finishReason }],
    });

  yield chunk({ role: 'assistant', content: '' });
  for (const piece of reasoning) yield chunk({ reasoning_content: piece });
  for (const piece of text) yield chunk({ content: piece });
  // The first chunk of a call brings its id and name, the second only its arguments. The index
  // ties the two together and keeps several calls apart.
  for (const [index, { id, name, json }] of toolCalls.entries()) {
    yield chunk({ tool_calls: [{ index, id, type: 'function', function: { name, arguments: '' } }] });
    yield chunk({ tool_calls: [{ index, function: { arguments: json } }] });
  }
  yield chunk({}, { end: 'stop', length: 'length', tools: 'tool_calls' }[stop]);
  // The usage comes after the finish reason in a chunk without choices, so a reader must not
  // expect `choices[0]` in it.
  yield line({
    id: 'chatcmpl-1',
    object: 'chat.completion.chunk',
    created: 1_767_225_600,
    model,
    choices: [],
    usage: {
      prompt_tokens: usage.input,
      completion_tokens: usage.output,
      total_tokens: usage.input + usage.output,
      prompt_tokens_details: { cached_tokens: usage.cacheRead },
      completion_tokens_details: { reasoning_tokens: usage.reasoning },
    },
  });
  yield 'data: [DONE]\n\n';
}

export const openAiError = ({ message, type = 'invalid_request_error', code }: ErrorReply) => ({
  error: { message, type, param: null, code: code ?? null },
});

export const openAiModels = (ids: string[]) => ({
  object: 'list',
  data: ids.map((id) => ({ id, object: 'model', created: 1_767_225_600, owned_by: 'qor-test' })),
});
