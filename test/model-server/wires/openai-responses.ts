/*
 * Writes an `Answer` as the event stream of OpenAI's Responses API. Between the opening and the
 * closing response event, reasoning, text and each tool call become output items, every one of
 * them added, filled by deltas and marked done. The items share a running output index, which
 * moves on only after an item is done.
 */
import type { Answer } from '../reply.ts';

const event = (data: { type: string } & Record<string, unknown>) =>
  `event: ${data.type}\ndata: ${JSON.stringify(data)}\n\n`;

export function* openAiResponsesStream({ model, reasoning, text, toolCalls, stop, usage }: Answer) {
  const response = { id: 'resp_1', object: 'response', created_at: 1_767_225_600, model };
  yield event({ type: 'response.created', response: { ...response, status: 'in_progress', output: [] } });

  // Missing parts leave no gap: without reasoning the text gets output index 0, and with it 1.
  let index = 0;
  if (reasoning.length > 0) {
    const at = { item_id: 'rs_1', output_index: index, summary_index: 0 };
    const item = { type: 'reasoning', id: 'rs_1' };
    yield event({ type: 'response.output_item.added', output_index: index, item: { ...item, summary: [] } });
    yield event({ type: 'response.reasoning_summary_part.added', ...at, part: { type: 'summary_text', text: '' } });
    for (const delta of reasoning) yield event({ type: 'response.reasoning_summary_text.delta', ...at, delta });
    // The closing events repeat the whole text, so the joined deltas and the finished part have to
    // agree.
    const part = { type: 'summary_text', text: reasoning.join('') };
    yield event({ type: 'response.reasoning_summary_part.done', ...at, part });
    yield event({ type: 'response.output_item.done', output_index: index, item: { ...item, summary: [part] } });
    index += 1;
  }
  if (text.length > 0) {
    const at = { item_id: 'msg_1', output_index: index, content_index: 0 };
    const item = { type: 'message', id: 'msg_1', role: 'assistant' };
    // The added item has to be empty, because the deltas bring its text.
    const added = { ...item, status: 'in_progress', content: [] };
    yield event({ type: 'response.output_item.added', output_index: index, item: added });
    for (const delta of text) yield event({ type: 'response.output_text.delta', ...at, delta, logprobs: [] });
    const content = [{ type: 'output_text', text: text.join(''), annotations: [] }];
    const done = { ...item, status: 'completed', content };
    yield event({ type: 'response.output_item.done', output_index: index, item: done });
    index += 1;
  }
  for (const { id, name, json } of toolCalls) {
    // A call has two ids: `call_1` goes out as `call_id`, which a later result refers to, while
    // `fc_call_1` names the item itself and is the one that the delta uses.
    const item = { type: 'function_call', id: `fc_${id}`, call_id: id, name };
    const added = { ...item, arguments: '', status: 'in_progress' };
    yield event({ type: 'response.output_item.added', output_index: index, item: added });
    // The arguments go out as text in a single delta, so broken JSON arrives as the script wrote
    // it.
    const delta = { item_id: item.id, output_index: index, delta: json };
    yield event({ type: 'response.function_call_arguments.delta', ...delta });
    const done = { ...item, arguments: json, status: 'completed' };
    yield event({ type: 'response.output_item.done', output_index: index, item: done });
    index += 1;
  }

  // Only `length` ends as incomplete. A turn with tool calls ends as completed, and the reader
  // learns of the calls from their items, since `output` in the closing event is empty.
  const cutShort = stop === 'length';
  yield event({
    type: cutShort ? 'response.incomplete' : 'response.completed',
    response: {
      ...response,
      status: cutShort ? 'incomplete' : 'completed',
      incomplete_details: cutShort ? { reason: 'max_output_tokens' } : null,
      output: [],
      usage: {
        input_tokens: usage.input,
        input_tokens_details: { cached_tokens: usage.cacheRead },
        output_tokens: usage.output,
        output_tokens_details: { reasoning_tokens: usage.reasoning },
        total_tokens: usage.input + usage.output,
      },
    },
  });
}
