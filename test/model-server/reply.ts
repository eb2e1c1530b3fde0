// What a test wants the model to do, told the same way for every vendor's wire.
export type Wire = 'claude' | 'gemini' | 'openai-chat' | 'openai-responses';

export interface ToolCallReply {
  id?: string;
  name: string;
  /** Text goes out as it stands, so that a test can break it. */
  arguments: Record<string, unknown> | string;
}

export interface AnswerReply {
  reasoning?: string | string[];
  /** Comes back with the reasoning, on the one wire that has such a thing. */
  signature?: string;
  text?: string | string[];
  toolCalls?: ToolCallReply[];
  stop?: 'end' | 'length';
  usage?: Partial<Usage>;
  /** Between two pieces; 0 sends all at once. */
  pauseMs?: number;
  /** How the stream ends after what was said: as it should, by a lost connection, or never. */
  ending?: 'complete' | 'cut' | 'silence';
}

export interface ErrorReply {
  status: number;
  message: string;
  type?: string;
  code?: string;
  headers?: Record<string, string>;
}

export type Reply = AnswerReply | ErrorReply;
/** `input` and `output` are totals; the others say how much of them. */
export interface Usage {
  input: number;
  cacheRead: number;
  cacheWrite: number;
  output: number;
  reasoning: number;
}

export const isErrorReply = (reply: Reply): reply is ErrorReply => 'status' in reply;

export const rateLimited = (retryAfterSeconds = 1): ErrorReply => ({
  status: 429,
  message: `Rate limit reached: Limit 30,000, Used 29,500, Requested 1,200. Please try again in ${retryAfterSeconds}s.`,
  type: 'rate_limit_error',
  code: 'rate_limit_exceeded',
  headers: { 'retry-after': String(retryAfterSeconds) },
});

export const contextTooLong: ErrorReply = {
  status: 400,
  message: "This model's maximum context length is 128000 tokens, but the messages resulted in 140153 tokens.",
  type: 'invalid_request_error',
  code: 'context_length_exceeded',
};

export const brokenToolCall = (name: string, args = '{'): AnswerReply => ({ toolCalls: [{ name, arguments: args }] });

/** An answer as every wire needs it: in pieces, with ids and figures filled in. */
export interface Answer {
  model: string;
  reasoning: string[];
  signature: string;
  text: string[];
  toolCalls: { id: string; name: string; json: string }[];
  stop: 'end' | 'length' | 'tools';
  usage: Usage;
}

let lastId = 0;

export function answerOf(reply: AnswerReply, model: string): Answer {
  const pieces = (value: string | string[] | undefined) => (typeof value === 'string' ? [value] : (value ?? []));
  const toolCalls = (reply.toolCalls ?? []).map((call) => ({
    id: call.id ?? `call_${++lastId}`,
    name: call.name,
    json: typeof call.arguments === 'string' ? call.arguments : JSON.stringify(call.arguments),
  }));
  return {
    model,
    reasoning: pieces(reply.reasoning),
    signature: reply.signature ?? 'signed',
    text: pieces(reply.text),
    toolCalls,
    stop: reply.stop === 'length' ? 'length' : toolCalls.length > 0 ? 'tools' : 'end',
    usage: { input: 100, cacheRead: 0, cacheWrite: 0, output: 20, reasoning: 0, ...reply.usage },
  };
}
