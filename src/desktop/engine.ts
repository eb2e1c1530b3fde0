// One run of the browser, from its start to the moment when windows can open.
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { CodedError } from '../shared/coded-error.ts';
import { browserFailure } from './browser-failure.ts';
import { type BrowserEnd, type BrowserProcess, startBrowser } from './browser-process.ts';
import { serveDocuments } from './document-server.ts';
import { askWhereToSave, followDownloads } from './downloads.ts';
import { findBrowser } from './find-browser.ts';
import { interceptRequests, type ProxyCredentials } from './interception.ts';
import type { MessageHub } from './messages.ts';
import { APP_ORIGIN, DOCUMENT_HOST, INTERNAL_HOST } from './origins.ts';
import type { ProtocolClient } from './protocol.ts';
import { removeStarterEntries } from './starter-entries.ts';
import { Targets } from './targets.ts';
import type { Download, SchemeHandler, SchemeName, Sender } from './types.ts';

export interface EngineOptions {
  /** The folder of everything that the shell keeps: the browser's profile with all that guests store. */
  userDataPath: string;
  /** The folder of the application's pages. */
  documentsPath: string;
  name: string;
  version: string;
  /** The program file of the browser; otherwise the one that is found. */
  browser?: string;
  browserArguments?: readonly string[];
  proxyCredentials?: ProxyCredentials;
  icon?: string;
  /** What new windows look like before their page has painted. */
  theme?: 'system' | 'dark' | 'light';
  /** How guests name themselves, made from the browser's version. */
  guestUserAgent?: (engineVersion: string) => string;
}

interface EngineNeeds {
  headless: boolean;
  onSpawned?: () => void;
  /** The user does not want it any more. */
  signal: AbortSignal;
  hub: MessageHub;
  senderOf: (frameId: string) => Sender | undefined;
  schemes: ReadonlyMap<SchemeName, SchemeHandler>;
  admitsDownload: (download: Download) => boolean;
}

// The first lets a page draw its own title bar. The others are asked for by guests, each of them, and reach them only when
// the application holds them itself.
const OWN_PERMISSIONS = [
  'window-management',
  'camera',
  'microphone',
  'geolocation',
  'notifications',
  'clipboard-read',
  'clipboard-write',
  'idle-detection',
];

export interface Engine {
  readonly client: ProtocolClient;
  readonly targets: Targets;
  readonly version: string;
  readonly ended: Promise<BrowserEnd>;
  end(): Promise<BrowserEnd>;
}

// A browser whose application was killed still holds its profile for a moment, in which a second one ends at once.
const HANDOVER_MS = 10_000;

/** For its first word. On a machine under load this takes many seconds, a program that is no browser never says it. */
const ANSWER_MS = 60_000;

export async function startEngine(options: EngineOptions, needs: EngineNeeds): Promise<Engine> {
  for (const start = Date.now(); ; await delay(100)) {
    try {
      return await startOnce(options, needs);
    } catch (error) {
      needs.signal.throwIfAborted();
      const inUse = error instanceof CodedError && error.code === 'profile-in-use';
      if (!inUse || Date.now() - start > HANDOVER_MS) throw error;
    }
  }
}

async function startOnce(options: EngineOptions, needs: EngineNeeds): Promise<Engine> {
  const { name, version, icon, documentsPath, userDataPath, browserArguments } = options;
  if (process.platform === 'linux' && !needs.headless && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY)
    throw new CodedError('no-display', 'There is no display. Start Qor from a desktop session, or use qor-headless.');
  const executable = findBrowser(options.browser);
  const profilePath = path.join(userDataPath, 'browser');
  if (!needs.headless) await askWhereToSave(profilePath);
  const documents = await serveDocuments({ root: documentsPath, name, version, icon });
  const browser = startBrowser({
    executable,
    profilePath,
    headless: needs.headless,
    extraArguments: browserArguments,
    theme: options.theme,
    hostRules: [`MAP ${DOCUMENT_HOST} 127.0.0.1:${documents.port}`, `MAP *.${INTERNAL_HOST} ~NOTFOUND`],
  });
  const stop = () => void browser.end();
  needs.signal.addEventListener('abort', stop);
  if (needs.signal.aborted) stop();
  needs.onSpawned?.();
  const ended = browser.ended.then(async (end) => {
    documents.close();
    await removeStarterEntries(profilePath);
    return end;
  });
  let product: string | undefined;
  try {
    product = await productOf(browser);
    setTimeout(() => void removeStarterEntries(profilePath), 5000).unref(); // it writes them a moment later
    const { proxyCredentials } = options;
    const targets = await prepare(browser, path.join(userDataPath, 'downloads'), { ...needs, proxyCredentials });
    return { client: browser.client, targets, version: product, ended, end: () => browser.end().then(() => ended) };
  } catch (error) {
    const hasAnswered = product !== undefined;
    throw browserFailure(await browser.end(), { product: product ?? executable, hasAnswered, profilePath, error });
  } finally {
    needs.signal.removeEventListener('abort', stop);
  }
}

async function productOf({ client }: BrowserProcess): Promise<string> {
  const silence = Promise.withResolvers<never>();
  const timer = setTimeout(() => silence.reject(new Error('it does not answer')), ANSWER_MS);
  try {
    return (await Promise.race([client.send('Browser.getVersion'), silence.promise])).product;
  } finally {
    clearTimeout(timer);
  }
}

async function prepare(
  { client }: BrowserProcess,
  downloads: string,
  needs: EngineNeeds & Pick<EngineOptions, 'proxyCredentials'>,
): Promise<Targets> {
  const { headless, senderOf, admitsDownload: admits } = needs;
  const targets = new Targets(client);
  await client.send('Target.setDiscoverTargets', { discover: true });
  await interceptRequests({ client, targets, ...needs });
  const pageOf = (frameId: string) => senderOf(frameId)?.contents;
  await followDownloads({ client, headless, folder: downloads, pageOf, admits });
  await client
    .send('PWA.install', { manifestId: `${APP_ORIGIN}/`, installUrlOrBundleUrl: `http://${DOCUMENT_HOST}/` })
    .catch((error: Error) => {
      if (!/already installed/i.test(error.message)) throw error;
    });
  await Promise.all(
    OWN_PERMISSIONS.map((name) =>
      client.send('Browser.setPermission', { permission: { name }, setting: 'granted', origin: APP_ORIGIN }),
    ),
  );
  return targets;
}
