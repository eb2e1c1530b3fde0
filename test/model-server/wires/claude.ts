/*
 * Writes an `Answer` as the event stream of Claude's Messages API, and builds the matching error
 * body and model list. The stream opens with `message_start`, sends the blocks for reasoning, text
 * and tool calls in that order, and closes with the stop reason and `message_stop`. The blocks
 * share one running index, so they have to be yielded one after another.
 */
import type { Answer, ErrorReply } from '../reply.ts';

const event = (data: { type: string } & Record<string, unknown>) =>
  `event: ${data.type}\ndata: ${JSON.stringify(data)}\n\n`;

export function* claudeStream({ model, reasoning, signature, text, toolCalls, stop, usage }: Answer) {
  // `usage.input` is a total, but this wire counts cached tokens apart: input 100 with 30 read and
  // 10 written gives `input_tokens` 60.
  yield event({
    type: 'message_start',
    message: {
      id: 'msg_1',
      type: 'message',
      role: 'assistant',
      model,
      content: [],
      stop_reason: null,
      stop_sequence: null,
      usage: {
        input_tokens: usage.input - usage.cacheRead - usage.cacheWrite,
        cache_read_input_tokens: usage.cacheRead,
        cache_creation_input_tokens: usage.cacheWrite,
        output_tokens: 1,
      },
    },
  });

  // `block` counts up before it yields, so the first block gets index 0, whichever kind it is.
  let index = -1;
  function* block(content: object, deltas: object[]) {
    index += 1;
    yield event({ type: 'content_block_start', index, content_block: content });
    for (const delta of deltas) yield event({ type: 'content_block_delta', index, delta });
    yield event({ type: 'content_block_stop', index });
  }
  if (reasoning.length > 0) {
    // The signature is the last delta, after all the thinking it belongs to.
    yield* block({ type: 'thinking', thinking: '', signature: '' }, [
      ...reasoning.map((thinking) => ({ type: 'thinking_delta', thinking })),
      { type: 'signature_delta', signature },
    ]);
  }
  if (text.length > 0) {
    yield* block(
      { type: 'text', text: '' },
      text.map((piece) => ({ type: 'text_delta', text: piece })),
    );
  }
  for (const { id, name, json } of toolCalls) {
    // The block starts with an empty input, and the arguments follow as text, so a broken `{` goes
    // out unchanged.
    yield* block({ type: 'tool_use', id, name, input: {} }, [{ type: 'input_json_delta', partial_json: json }]);
  }

  const stopReason = { end: 'end_turn', length: 'max_tokens', tools: 'tool_use' }[stop];
  yield event({
    type: 'message_delta',
    delta: { stop_reason: stopReason, stop_sequence: null },
    usage: {
      output_tokens: usage.output,
      ...(usage.reasoning > 0 && { output_tokens_details: { thinking_tokens: usage.reasoning } }),
    },
  });
  yield event({ type: 'message_stop' });
}

export const claudeError = ({ message, type = 'api_error' }: ErrorReply) => ({
  type: 'error',
  error: { type, message },
});

export const claudeModels = (ids: string[]) => ({
  data: ids.map((id) => ({ type: 'model', id, display_name: id, created_at: '2026-01-01T00:00:00Z' })),
  has_more: false,
  first_id: ids[0] ?? null,
  last_id: ids.at(-1) ?? null,
});
