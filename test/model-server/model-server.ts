/*
 * Listens on the loopback address and answers HTTP calls in the formats of four wires. A GET for a
 * models path gets a list. A POST is matched to a wire by its path, its JSON body is recorded, and
 * the script then chooses a reply. An error reply goes back as JSON with its own status; an answer
 * is cut into pieces by `answerOf`, framed by the wire's generator and streamed. The script, its
 * turn counter, the recorded calls and the stop signal live in the closure of `startModelServer`,
 * so each running server has its own.
 */
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as pause } from 'node:timers/promises';
import { answerOf, type AnswerReply, type ErrorReply, isErrorReply, type Reply, type Wire } from './reply.ts';
import { claudeError, claudeModels, claudeStream } from './wires/claude.ts';
import { geminiError, geminiModels, geminiStream } from './wires/gemini.ts';
import { openAiChatStream, openAiError, openAiModels } from './wires/openai-chat.ts';
import { openAiResponsesStream } from './wires/openai-responses.ts';

// One local server that plays all the model vendors, so that no test and no trial needs an account. It sends what the
// script says, and remembers what it was asked.
export interface ModelServerRequest {
  wire: Wire;
  path: string;
  headers: Record<string, string>;
  body: Record<string, unknown>;
  model: string;
}

/** A list is answered in order, its last reply again and again. */
export type Script = Reply | Reply[] | ((request: ModelServerRequest) => Reply | Promise<Reply>);

export interface ModelServerOptions {
  script?: Script;
  models?: string[];
  port?: number;
}

export interface ModelServer extends AsyncDisposable {
  port: number;
  /** The base URL of a wire, as a user would type it. */
  baseUrl(wire: Wire): string;
  /** The model calls so far. */
  requests: ModelServerRequest[];
  setScript(script: Script): void;
  close(): Promise<void>;
}

/**
 * Each generator takes the same `Answer` and yields complete events as strings. A new wire needs
 * an entry here, one in `ERRORS` and a path in `wireOf`.
 */
const STREAMS = {
  claude: claudeStream,
  gemini: geminiStream,
  'openai-chat': openAiChatStream,
  'openai-responses': openAiResponsesStream,
};
const ERRORS = {
  claude: claudeError,
  gemini: geminiError,
  'openai-chat': openAiError,
  'openai-responses': openAiError,
};

export async function startModelServer(options: ModelServerOptions = {}): Promise<ModelServer> {
  // Port 0 lets the system pick a free port, so several servers can run side by side.
  const { models = ['test-model'], port = 0 } = options;
  let script: Script = options.script ?? { text: 'Hello.' };
  let turn = 0;
  const requests: ModelServerRequest[] = [];
  // One signal wakes all streams that wait in a pause or for a drain when the server closes.
  const stopping = new AbortController();

  const nextReply = (request: ModelServerRequest): Reply | Promise<Reply> => {
    if (typeof script === 'function') return script(request);
    if (!Array.isArray(script)) return script;
    // The index stops at the last entry: with two replies, the calls get 0, 1, 1 and so on. An
    // empty list gives index -1, which finds nothing and falls back to an empty text.
    return script[Math.min(turn++, script.length - 1)] ?? { text: '' };
  };

  const server = createServer((request, response) => {
    response.on('error', () => undefined); // the caller has gone
    answer(request, response).catch((error: unknown) => {
      if (stopping.signal.aborted || response.destroyed) return;
      // A status can be set only before the headers are out. A failure in the middle of a stream
      // just ends the body with the error text.
      if (!response.headersSent) response.writeHead(500);
      response.end(String(error));
    });
  });

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const path = request.url ?? '/';
    if (request.method === 'GET' && /\/models(\?|$)/.test(path)) return json(response, 200, modelList(request, models));
    const wire = wireOf(path);
    if (request.method !== 'POST' || !wire) return json(response, 404, { error: { message: `Nothing at ${path}` } });

    const body = await readJson(request);
    // Gemini names the model in the path: `/v1beta/models/trial:streamGenerateContent` gives
    // `trial`.
    const model = typeof body.model === 'string' ? body.model : (/models\/([^:]+):/.exec(path)?.[1] ?? '');
    const call = { wire, path, headers: request.headers as Record<string, string>, body, model };
    // Recorded before the script runs, so the call is kept even if the script throws.
    requests.push(call);
    const reply = await nextReply(call);
    if (isErrorReply(reply)) return json(response, reply.status, ERRORS[wire](reply), reply.headers);
    await stream(response, wire, reply, model);
  }

  async function stream(response: ServerResponse, wire: Wire, reply: AnswerReply, model: string): Promise<void> {
    const { pauseMs = 0, ending = 'complete' } = reply;
    const pieces = [...STREAMS[wire](answerOf(reply, model))];
    const said = ending === 'complete' ? pieces : pieces.slice(0, -2); // never the part that says how it ended
    response.writeHead(200, { 'content-type': 'text/event-stream', 'cache-control': 'no-cache' });
    response.flushHeaders();
    for (const piece of said) {
      if (pauseMs > 0) await pause(pauseMs, undefined, { signal: stopping.signal });
      if (response.destroyed) return;
      // `write` returns false when the buffer is full; waiting for the drain keeps a slow reader
      // from piling up memory here.
      if (!response.write(piece)) await once(response, 'drain', { signal: stopping.signal });
    }
    // With `silence` neither line applies, and the response stays open until the client leaves or
    // the server closes.
    if (ending === 'complete') response.end();
    // Destroying in a later turn of the event loop gives the pieces just written a chance to reach
    // the socket.
    if (ending === 'cut') setImmediate(() => response.destroy());
  }

  server.listen(port, '127.0.0.1');
  // `once` rejects if the server emits an error first, so a port in use makes the start fail, and
  // `main.ts` then falls back to a free one.
  await once(server, 'listening');
  const { port: actual } = server.address() as AddressInfo;

  const close = async () => {
    // The abort comes first, so that waiting streams end quietly through the catch above. Open
    // connections go next, because `server.close` waits for them and a silent stream would hold it
    // up. A second call finds the server no longer listening and skips that step.
    stopping.abort();
    server.closeAllConnections();
    if (server.listening) await new Promise((resolve) => server.close(resolve));
  };
  return {
    port: actual,
    baseUrl: (wire) => `http://127.0.0.1:${actual}/${wire === 'gemini' ? 'v1beta' : 'v1'}`,
    requests,
    setScript(next) {
      script = next;
      // A new list starts again at its first reply.
      turn = 0;
    },
    close,
    [Symbol.asyncDispose]: close,
  };
}

function wireOf(path: string): Wire | undefined {
  const { pathname } = new URL(path, 'http://server');
  if (pathname.endsWith('/messages')) return 'claude';
  if (pathname.endsWith('/chat/completions')) return 'openai-chat';
  if (pathname.endsWith('/responses')) return 'openai-responses';
  return pathname.endsWith(':streamGenerateContent') ? 'gemini' : undefined;
}

function modelList(request: IncomingMessage, models: string[]): object {
  // Claude and OpenAI both list at `/v1/models`, so only the header tells them apart.
  if (request.headers['anthropic-version']) return claudeModels(models);
  return request.url?.includes('/v1beta/') ? geminiModels(models) : openAiModels(models);
}

async function readJson(request: IncomingMessage): Promise<Record<string, unknown>> {
  const chunks: Buffer[] = [];
  for await (const chunk of request as AsyncIterable<Buffer>) chunks.push(chunk);
  // The chunks are joined before decoding, so a character split between two of them stays whole.
  // An empty body counts as `{}`; broken JSON throws and ends as a 500.
  return JSON.parse(Buffer.concat(chunks).toString('utf8') || '{}') as Record<string, unknown>;
}

function json(response: ServerResponse, status: number, body: object, headers: ErrorReply['headers'] = {}): void {
  response.writeHead(status, { 'content-type': 'application/json', ...headers }).end(JSON.stringify(body));
}

export * from './reply.ts';
