// Requests that the browser hands to us before they reach the network: those to names of our own, and every document.
import type { MessageHub } from './messages.ts';
import { wire } from './messages.ts';
import { APP_ORIGIN, CONTENT_PATH, INTERNAL_HOST, SYNC_ORIGIN } from './origins.ts';
import type { ProtocolClient } from './protocol.ts';
import type { Protocol } from './protocol-types.ts';
import type { Sender } from './types.ts';

type Paused = Protocol.Fetch.requestPausedPayload;

export interface Answer {
  status: number;
  headers?: Record<string, string>;
  body?: string | Uint8Array;
}

interface InterceptionNeeds {
  client: ProtocolClient;
  hub: MessageHub;
  senderOf: (frameId: string) => Sender | undefined;
}

// Enabled before the first window: what loads earlier is never intercepted.
export async function interceptRequests(needs: InterceptionNeeds): Promise<void> {
  const { client } = needs;
  client.on('Fetch.requestPaused', (paused) => void handle(needs, paused).catch(() => {}));
  await client.send('Fetch.enable', {
    patterns: [
      { urlPattern: `https://*.${INTERNAL_HOST}/*` },
      { urlPattern: `isolated-app://*${CONTENT_PATH}*` },
      { urlPattern: '*', resourceType: 'Document' },
    ],
  });
}

async function handle({ client, hub, senderOf }: InterceptionNeeds, paused: Paused): Promise<void> {
  const { requestId, request, frameId } = paused;
  if (request.url.startsWith(`${SYNC_ORIGIN}/`)) {
    return fulfill(client, requestId, await answerSync(hub, senderOf(frameId), request.url));
  }
  await client.send('Fetch.continueRequest', { requestId });
}

async function answerSync(hub: MessageHub, sender: Sender | undefined, address: string): Promise<Answer> {
  // Only our own windows can read the answer, whoever asked.
  const headers = { 'access-control-allow-origin': APP_ORIGIN, 'cross-origin-resource-policy': 'cross-origin' };
  if (!sender) return { status: 403, headers, body: 'unknown sender' };
  try {
    const url = new URL(address);
    const args = wire.decode(url.searchParams.get('args') ?? '[]') as unknown[];
    const value = await hub.answerSync(sender, decodeURIComponent(url.pathname.slice(1)), args);
    return { status: 200, headers, body: wire.encode(value) ?? 'null' };
  } catch (error) {
    return { status: 500, headers, body: error instanceof Error ? error.message : String(error) };
  }
}

async function fulfill(
  client: ProtocolClient,
  requestId: string,
  { status, headers = {}, body = '' }: Answer,
): Promise<void> {
  await client.send('Fetch.fulfillRequest', {
    requestId,
    responseCode: status,
    responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
    body: Buffer.from(body).toString('base64'),
  });
}
