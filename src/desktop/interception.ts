// Requests that the browser hands to us before they reach the network: those to names of our own, and every document.
import type { Contents } from './contents.ts';
import type { MessageHub } from './messages.ts';
import { wire } from './messages.ts';
import { APP_ORIGIN, CONTENT_PATH, fromBrowserUrl, INTERNAL_HOST, SYNC_ORIGIN } from './origins.ts';
import type { ProtocolClient } from './protocol.ts';
import type { Protocol } from './protocol-types.ts';
import type { Targets } from './targets.ts';
import type { SchemeHandler, SchemeName, SchemeResponse, Sender } from './types.ts';

type Paused = Protocol.Fetch.requestPausedPayload;

interface InterceptionNeeds {
  client: ProtocolClient;
  targets: Pick<Targets, 'decided'>;
  hub: MessageHub;
  senderOf: (frameId: string) => Sender | undefined;
  schemes: ReadonlyMap<SchemeName, SchemeHandler>;
  proxyCredentials?: ProxyCredentials;
}

/** What the given proxy wants before it passes a request on; nothing when that is not known. */
export type ProxyCredentials = (
  proxyOrigin: string,
  url: string,
) => Promise<{ username: string; password: string } | undefined>;

// Enabled before the first window: what loads earlier is never intercepted.
export async function interceptRequests(needs: InterceptionNeeds): Promise<void> {
  const { client, proxyCredentials } = needs;
  if (proxyCredentials) signInToProxies(client, proxyCredentials);
  client.on('Fetch.requestPaused', (paused) => {
    handle(needs, paused).catch(() => {}); // its page has gone
  });
  await client.send('Fetch.enable', {
    handleAuthRequests: proxyCredentials !== undefined,
    patterns: [
      { urlPattern: `https://*.${INTERNAL_HOST}/*` },
      { urlPattern: `isolated-app://*${CONTENT_PATH}*` },
      { urlPattern: '*', resourceType: 'Document' },
    ],
  });
}

/** Once for each request: a password that was refused is not sent for ever, and the browser asks the user instead. */
function signInToProxies(client: ProtocolClient, credentialsFor: ProxyCredentials): void {
  const answered = new Set<string>();
  const answer = async ({ requestId, request, authChallenge }: Protocol.Fetch.authRequiredPayload) => {
    const { source, origin } = authChallenge;
    const isFirst = source === 'Proxy' && !answered.has(requestId);
    const credentials = isFirst ? await credentialsFor(origin, request.url).catch(() => undefined) : undefined;
    if (credentials) answered.add(requestId);
    if (answered.size > 500) answered.delete(answered.values().next().value!);
    const response = credentials ? ({ response: 'ProvideCredentials', ...credentials } as const) : UNCHANGED;
    await client.send('Fetch.continueWithAuth', { requestId, authChallengeResponse: response });
  };
  client.on('Fetch.authRequired', (challenge) => {
    answer(challenge).catch(() => {}); // its page has gone
  });
}

const UNCHANGED = { response: 'Default' } as const;

async function handle(needs: InterceptionNeeds, paused: Paused): Promise<void> {
  const { client, targets, hub, senderOf, schemes } = needs;
  const { requestId, request, frameId, resourceType } = paused;
  // A site must not hear of a page that may not open, or that is opened in another way.
  if (resourceType === 'Document' && !senderOf(frameId)) await targets.decided(frameId);
  const sender = senderOf(frameId);
  if (request.url.startsWith(`${SYNC_ORIGIN}/`))
    return fulfill(client, requestId, await answerSync(hub, sender, request.url));
  if (resourceType === 'Document' && sender && !(await mayNavigate(sender, paused))) {
    await client.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }); // the old page stays
    return;
  }
  const url = fromBrowserUrl(request.url);
  const scheme = schemes.get(url.slice(0, url.indexOf(':')) as SchemeName);
  if (scheme) {
    const { method, headers } = request;
    const answer = await scheme({ url, method, headers, sender }).catch((): SchemeResponse => ({ status: 500 }));
    await fulfill(client, requestId, answer);
  } else await client.send('Fetch.continueRequest', { requestId });
}

async function mayNavigate(sender: Sender, paused: Paused): Promise<boolean> {
  const contents = sender.contents as Contents;
  const isRedirect = paused.redirectedRequestId !== undefined;
  if (!isRedirect && sender.frame.isMain && contents.isLoadedByCommand) return true;
  let allowed = true;
  const holds: Promise<boolean>[] = [];
  const { url, method, hasPostData = false } = paused.request;
  contents.events.fire(isRedirect ? 'will-redirect' : 'will-navigate', {
    url: fromBrowserUrl(url),
    method,
    isMainFrame: sender.frame.isMain,
    isRedirect,
    hasBody: hasPostData,
    preventDefault: () => (allowed = false),
    hold: (decision) => void holds.push(decision),
  });
  const decisions = await Promise.all(holds.map((decision) => decision.catch(() => false)));
  return allowed && decisions.every(Boolean);
}

async function answerSync(hub: MessageHub, sender: Sender | undefined, address: string): Promise<SchemeResponse> {
  // Only our own windows can read the answer, whoever asked.
  const headers = { 'access-control-allow-origin': APP_ORIGIN, 'cross-origin-resource-policy': 'cross-origin' };
  // Sites can send as many of these as they like: they must not even fill the log of what was refused.
  if (sender?.contents.kind !== 'window') return { status: 403, headers, body: 'no window' };
  try {
    const url = new URL(address);
    const args = wire.decode(url.searchParams.get('args') ?? '[]') as unknown[];
    const value = await hub.answerSync(sender, decodeURIComponent(url.pathname.slice(1)), args);
    return { status: 200, headers, body: wire.encode(value) ?? 'null' };
  } catch (error) {
    return { status: 500, headers, body: error instanceof Error ? error.message : String(error) };
  }
}

async function fulfill(client: ProtocolClient, requestId: string, response: SchemeResponse): Promise<void> {
  const { status, headers = {}, body = '' } = response;
  await client.send('Fetch.fulfillRequest', {
    requestId,
    responseCode: status,
    responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
    body: Buffer.from(body).toString('base64'),
  });
}
