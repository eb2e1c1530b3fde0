import type { UpstreamProxyPatch, UpstreamProxyView } from '../../../contract/types/permissions.ts';
import type { IpcFailure } from '../../../contract/ipc-result.ts';
import { PERMISSIONS } from '../../../shared/ipc-channels.ts';
import { KeyedQueue } from '../../../shared/keyed-queue.ts';
import {
  normalizeUpstreamProxy,
  UPSTREAM_PROXY_CREDENTIALS_SECRET,
  UPSTREAM_PROXY_MODES,
  type UpstreamProxySettings,
} from '../../../shared/settings/upstream-proxy.ts';
import { entriesOf } from '../../permissions/network/upstream-proxy/bypass.ts';
import { upstreamProxy } from '../../permissions/network/upstream-proxy/host-proxy.ts';
import { parseStoredProxyCredentials } from '../../permissions/network/upstream-proxy/proxy-credentials.ts';
import {
  parseProxyUrl,
  type ProxyCredentials,
  proxyOrigin,
} from '../../permissions/network/upstream-proxy/proxy-url.ts';
import type { PermissionsDomainContext } from './permissions-context.ts';

/** Stands for everything outside when the user is shown what the settings lead to. */
const PROBE = 'https://example.com/';

const MAX_URL = 2048;
const MAX_BYPASS = 8192;

type Service = NonNullable<PermissionsDomainContext['settingsService']>;

export function registerUpstreamProxyHandlers(context: PermissionsDomainContext): void {
  const { handle, settingsService, auditLogger } = context;
  if (!settingsService) return;
  const changes = new KeyedQueue();

  handle(PERMISSIONS.upstreamProxyGet, {}, async () => ({ ok: true, view: await viewOf(settingsService) }));

  handle(PERMISSIONS.upstreamProxySet, { intent: 'payload' }, (_sender, request) =>
    changes.run('', async () => {
      const change = readChange(settingsService.get('upstreamProxy'), request);
      if ('error' in change) return change;
      const { settings, credentials } = change;
      const state = await keepCredentials(settingsService, settings, credentials, request.clearCredentials === true);
      await settingsService.set('upstreamProxy', settings);
      upstreamProxy().invalidate(); // a new password alone changes no setting
      const facts = {
        mode: settings.mode,
        manual: settings.manualUrl || '-',
        credentials: state,
        bypassEntries: entriesOf(settings.bypass).length,
        resolvesNames: settings.resolvesNames,
      };
      auditLogger?.log({
        timestamp: new Date().toISOString(),
        sessionId: 'settings',
        type: 'approval',
        output: ['[upstream-proxy:set]', ...Object.entries(facts).map(([name, value]) => `${name}=${value}`)].join(' '),
      });
      const view = await viewOf(settingsService);
      return { ok: true, view, ...(state === 'removed' && { credentialsRemoved: true as const }) };
    }),
  );
}

async function viewOf(service: Service): Promise<UpstreamProxyView> {
  const [secret, effective] = await Promise.all([
    service.getSecret(UPSTREAM_PROXY_CREDENTIALS_SECRET).catch(() => null), // a locked keyring hides no setting
    upstreamProxy().describe(PROBE),
  ]);
  const hasCredentials = parseStoredProxyCredentials(secret) !== undefined;
  return { ...service.get('upstreamProxy'), hasCredentials, effective };
}

interface Change {
  readonly settings: UpstreamProxySettings;
  readonly credentials?: ProxyCredentials;
}

/** Nothing is written before all of it has been read. */
function readChange(
  current: Readonly<UpstreamProxySettings>,
  request: { readonly [Field in keyof UpstreamProxyPatch]: unknown },
): Change | IpcFailure {
  const refuse = (error: string, message: string) =>
    ({ ok: false, error, message: `upstream proxy: ${message}` }) as const;
  const { mode = current.mode, resolvesNames = current.resolvesNames, bypass = current.bypass } = request;
  if (!isMode(mode)) return refuse('invalid-upstream-proxy-mode', 'mode must be off, system or manual');
  if (typeof resolvesNames !== 'boolean') {
    return refuse('invalid-upstream-proxy-resolves-names', 'resolvesNames must be a boolean');
  }
  if (typeof bypass !== 'string' || bypass.length > MAX_BYPASS) {
    return refuse('invalid-upstream-proxy-bypass', `the bypass list must be text of at most ${MAX_BYPASS} characters`);
  }
  const { manualUrl: url } = request;
  if (url !== undefined && (typeof url !== 'string' || url.length > MAX_URL)) {
    return refuse('invalid-upstream-proxy-url', `the URL must be text of at most ${MAX_URL} characters`);
  }
  const proxy = url?.trim() ? parseProxyUrl(url) : undefined;
  if (proxy && !proxy.ok) {
    return proxy.reason === 'socks'
      ? refuse('upstream-proxy-socks-unsupported', "SOCKS proxies cannot be used as the sandbox's upstream")
      : refuse('invalid-upstream-proxy-url', 'enter http://host:port or https://host:port');
  }
  // What is stored may be unusable, and must not keep anybody from turning it off.
  const manualUrl = proxy ? proxyOrigin(proxy) : url === undefined ? current.manualUrl : '';
  if (mode === 'manual' && !manualUrl) {
    return refuse('upstream-proxy-url-required', 'manual mode needs a proxy URL');
  }
  const settings = normalizeUpstreamProxy({ mode, resolvesNames, bypass, manualUrl });
  return { settings, ...(proxy?.auth && { credentials: proxy.auth }) };
}

const isMode = (mode: unknown): mode is UpstreamProxySettings['mode'] =>
  (UPSTREAM_PROXY_MODES as readonly unknown[]).includes(mode);

async function keepCredentials(
  service: Service,
  { manualUrl: origin }: UpstreamProxySettings,
  credentials: ProxyCredentials | undefined,
  isCleared: boolean,
): Promise<'replaced' | 'cleared' | 'removed' | 'unchanged'> {
  const key = UPSTREAM_PROXY_CREDENTIALS_SECRET;
  if (credentials) {
    await service.setSecret(key, JSON.stringify({ ...credentials, origin }));
    return 'replaced';
  }
  if (isCleared) {
    await service.deleteSecret(key);
    return 'cleared';
  }
  const stored = await service.getSecret(key);
  if (!stored || parseStoredProxyCredentials(stored)?.origin === origin) return 'unchanged';
  await service.deleteSecret(key);
  return 'removed';
}
