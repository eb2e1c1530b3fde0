/*
 * Writes an `Answer` as Gemini's stream of `data:` lines, and builds the matching error body and
 * model list. Reasoning, text and tool calls become one flat list of parts, each sent in a line of
 * its own, and a last line brings the finish reason and the usage.
 */
import type { Answer, ErrorReply } from '../reply.ts';

const line = (data: object) => `data: ${JSON.stringify(data)}\n\n`;

export function* geminiStream({ model, reasoning, text, toolCalls, stop, usage }: Answer) {
  const parts = [
    ...reasoning.map((piece) => ({ text: piece, thought: true })),
    ...text.map((piece) => ({ text: piece })),
    ...toolCalls.map(({ id, name, json }) => ({ functionCall: { id, name, args: parsed(json) } })),
  ];
  for (const part of parts) {
    yield line({ candidates: [{ index: 0, content: { role: 'model', parts: [part] } }], modelVersion: model });
  }
  // Thoughts are counted apart from the answer here: output 20 with 5 for reasoning gives 15 and
  // 5. A tool call also finishes with `STOP`.
  yield line({
    candidates: [{ index: 0, finishReason: stop === 'length' ? 'MAX_TOKENS' : 'STOP' }],
    modelVersion: model,
    usageMetadata: {
      promptTokenCount: usage.input,
      cachedContentTokenCount: usage.cacheRead,
      candidatesTokenCount: usage.output - usage.reasoning,
      thoughtsTokenCount: usage.reasoning,
      totalTokenCount: usage.input + usage.output,
    },
  });
}

/** Arguments are a value here and no text, so broken ones can only be of a wrong kind. */
function parsed(json: string): unknown {
  try {
    return JSON.parse(json);
  } catch {
    // Text such as `{` is sent as a JSON string where an object is expected.
    return json;
  }
}

export const geminiError = ({ status, message, type = 'INVALID_ARGUMENT' }: ErrorReply) => ({
  error: { code: status, message, status: type },
});

export const geminiModels = (ids: string[]) => ({
  models: ids.map((id) => ({
    name: `models/${id}`,
    displayName: id,
    inputTokenLimit: 200_000,
    outputTokenLimit: 32_000,
    supportedGenerationMethods: ['generateContent', 'streamGenerateContent'],
  })),
});
