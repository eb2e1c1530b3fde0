/*
 * Chooses a reply from what the request last said. `trialReply` looks for a tool result first,
 * then reads the last paragraph of the user's text as an order, and otherwise writes an essay that
 * lists the orders. The helpers at the end find the messages in the body, whichever of the four
 * wires it came over. No state is kept between calls, so the whole choice rests on the request.
 */
import { type AnswerReply, contextTooLong, type ModelServerRequest, rateLimited, type Reply } from './model-server.ts';

// What a person gets who tries Qor against this server: an answer worth looking at, and every kind of trouble on request.
export const TRIAL_WORDS: [word: string, effect: string][] = [
  ['call NAME {"a": 1}', 'calls the tool NAME with these arguments'],
  ['call NAME {', 'calls it with arguments that are no JSON'],
  ['fail 500', 'refuses with this HTTP status'],
  ['rate limit', 'refuses for a moment'],
  ['too long', 'says that the conversation does not fit'],
  ['cut', 'loses the connection in the middle of the answer'],
  ['silence', 'stops talking in the middle of the answer'],
  ['long', 'writes for about a minute'],
];

const PAUSE_MS = 25;

export function trialReply({ body, model }: ModelServerRequest): Reply {
  const said = lastUserText(body);
  const toolResult = lastToolResult(body);
  // This must come before the orders are read: after a tool has run, the last user text is still
  // `call NAME`, and reading it again would call the tool without end.
  if (toolResult !== undefined) return answer(`The tool answered:\n\n\`\`\`\n${toolResult.slice(0, 2_000)}\n\`\`\`\n`);

  // A message that got no answer is sent again in front of the next one.
  const order = said.split(/\n\s*\n/).at(-1)!;
  // No closing brace is asked for, so `call bash {` gives the name `bash` and the arguments `{`,
  // which go out as broken text. Without a brace the arguments become `{}`.
  const call = /^call\s+([\w.-]+)\s*(\{.*)?$/is.exec(order);
  if (call) return { ...answer(`I call \`${call[1]}\`.`), toolCalls: [{ name: call[1]!, arguments: call[2] ?? '{}' }] };
  // Exactly three digits are taken: `fail 500` gives status 500, while `fail 50` falls through to
  // the essay.
  const status = /^fail\s+(\d{3})$/i.exec(order)?.[1];
  if (status) return { status: Number(status), message: `You asked for status ${status}.` };
  switch (order.toLowerCase()) {
    case 'rate limit':
      return rateLimited(2);
    case 'too long':
      return contextTooLong;
    case 'cut':
    case 'silence':
      // The order's word is itself a value of `ending`, so it is passed on in lower case.
      return { ...answer(essay(model, said)), ending: order.toLowerCase() as 'cut' | 'silence' };
    case 'long':
      return answer(Array.from({ length: 8 }, () => essay(model, said)).join('\n\n'));
    default:
      return answer(essay(model, said));
  }
}

function answer(text: string): AnswerReply {
  // Each piece keeps the space after its word, so the joined pieces give the text back unchanged:
  // `a  b` becomes `a  ` and `b`. The second alternative catches leading space, and an empty text,
  // which matches nothing, gives no pieces.
  const words = (value: string) => value.match(/\S+\s*|\s+/g) ?? [];
  return {
    reasoning: words('The user wants an answer. I have one, with some code in it.'),
    text: words(text),
    pauseMs: PAUSE_MS,
  };
}

const essay = (model: string, said: string) => `You said: **${said.slice(0, 200) || 'nothing'}**

I am \`${model}\`, a model that thinks nothing and answers at once. So that you see how an answer looks, here is some code:

\`\`\`ts
export function greet(name: string): string {
  return \`Hello, \${name}!\`;
}
\`\`\`

| Say | and I |
|---|---|
${TRIAL_WORDS.map(([word, effect]) => `| \`${word}\` | ${effect} |`).join('\n')}
`;

type Row = { role?: string; type?: string; content?: unknown; parts?: unknown; text?: unknown; output?: unknown };

/** The rows of a request, whichever wire it came over, without those in which only the host speaks. */
const rowsOf = (body: Record<string, unknown>) =>
  ((body.messages ?? body.input ?? body.contents ?? []) as Row[]).filter(
    (row) =>
      !textOf(row.content ?? row.parts)
        .trim()
        .startsWith('<turn-context>'),
  );

function lastUserText(body: Record<string, unknown>): string {
  // The last user row counts, since a request carries the whole conversation. What follows a
  // `<turn-context>` mark inside that row is cut off below.
  const user = rowsOf(body).findLast((row) => row.role === 'user');
  return textOf(user?.content ?? user?.parts)
    .replace(/<turn-context>.*/s, '')
    .trim();
}

function lastToolResult(body: Record<string, unknown>): string | undefined {
  // Only the last row is looked at. A result further back was already answered, and would
  // otherwise hide the user's newer message.
  const last = rowsOf(body).at(-1);
  if (last?.role === 'tool') return textOf(last.content);
  if (last?.type === 'function_call_output') return textOf(last.output);
  const parts = last?.content ?? last?.parts;
  if (!Array.isArray(parts)) return undefined;
  // Claude and Gemini put results among the parts of a row. The first one found is returned, even
  // if the row holds several.
  for (const part of parts as (Row & { functionResponse?: { response?: unknown } })[]) {
    if (part.type === 'tool_result') return textOf(part.content);
    if (part.functionResponse) return JSON.stringify(part.functionResponse.response);
  }
  return undefined;
}

function textOf(content: unknown): string {
  if (typeof content === 'string') return content;
  if (!Array.isArray(content)) return '';
  // Parts without text, such as images or tool calls, add nothing.
  return (content as Row[]).map((part) => (typeof part.text === 'string' ? part.text : '')).join('');
}
