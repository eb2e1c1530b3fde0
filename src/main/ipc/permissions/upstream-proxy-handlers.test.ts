import assert from 'node:assert/strict';
import { test } from 'node:test';
import { PERMISSIONS } from '../../../shared/ipc-channels.ts';
import {
  DEFAULT_UPSTREAM_PROXY_SETTINGS,
  type UpstreamProxySettings,
} from '../../../shared/settings/upstream-proxy.ts';
import { followProxySettings } from '../../permissions/network/upstream-proxy/host-proxy.ts';
import { openTestWindows } from '../window-requests.fixture.ts';
import { registerUpstreamProxyHandlers } from './upstream-proxy-handlers.ts';

test('the proxy is set by the user, its password is kept apart and goes with its address', async (t) => {
  let stored: UpstreamProxySettings = { ...DEFAULT_UPSTREAM_PROXY_SETTINGS };
  const secrets = new Map<string, string>();
  const settingsService = {
    get: () => stored,
    set: async (_section: string, next: UpstreamProxySettings) => void (stored = next),
    getSecret: async (key: string) => secrets.get(key) ?? null,
    setSecret: async (key: string, value: string) => void secrets.set(key, value),
    deleteSecret: async (key: string) => void secrets.delete(key),
    onChanged: () => () => {},
  };
  t.after(followProxySettings(settingsService as never));
  const { context, ask, askRaw } = openTestWindows();
  const rows: string[] = [];
  const auditLogger = { log: ({ output }: { output: string }) => rows.push(output) };
  registerUpstreamProxyHandlers({ ...context, auditLogger, settingsService } as never);
  const intent = { inputOrigin: 'user-keyboard', userActivation: true } as const;
  const set = async (request: object) =>
    (await askRaw(PERMISSIONS.upstreamProxySet, [{ ...request, intent }])) as {
      error?: string;
      view?: { hasCredentials: boolean; effective: { routes: object[] } };
      credentialsRemoved?: true;
    };

  for (const [request, error] of [
    [{ mode: 'auto' }, 'invalid-upstream-proxy-mode'],
    [{ resolvesNames: 1 }, 'invalid-upstream-proxy-resolves-names'],
    [{ bypass: 'x'.repeat(8193) }, 'invalid-upstream-proxy-bypass'],
    [{ manualUrl: 'x'.repeat(2049) }, 'invalid-upstream-proxy-url'],
    [{ manualUrl: 'http://p.corp/x' }, 'invalid-upstream-proxy-url'],
    [{ manualUrl: 'socks5://p.corp' }, 'upstream-proxy-socks-unsupported'],
    [{ mode: 'manual', manualUrl: ' ' }, 'upstream-proxy-url-required'],
  ] as const) {
    assert.equal((await set(request)).error, error);
  }
  assert.deepEqual([stored, rows], [DEFAULT_UPSTREAM_PROXY_SETTINGS, []]);
  const unproven = await askRaw(PERMISSIONS.upstreamProxySet, [{ mode: 'off' }]);
  assert.equal((unproven as { error: string }).error, 'user-keyboard-required');

  const first = await set({ mode: 'manual', manualUrl: 'http://me:pw%40@p.corp:81', bypass: 'a.test, b.test' });
  assert.equal(stored.manualUrl, 'http://p.corp:81');
  assert.deepEqual(first.view?.effective.routes, [{ kind: 'http', endpoint: 'p.corp:81', credentials: true }]);
  assert.deepEqual(
    [...secrets.values()].map((text) => JSON.parse(text) as object),
    [{ username: 'me', password: 'pw@', origin: 'http://p.corp:81' }],
  );
  assert.deepEqual(rows, [
    '[upstream-proxy:set] mode=manual manual=http://p.corp:81 credentials=replaced bypassEntries=2 resolvesNames=false',
  ]);

  const moved = await set({ manualUrl: 'http://q.corp:81' });
  assert.deepEqual([moved.credentialsRemoved, moved.view?.hasCredentials, secrets.size], [true, false, 0]);

  stored = { ...stored, manualUrl: 'socks5://old' };
  await set({ mode: 'off' });
  const read = await ask(PERMISSIONS.upstreamProxyGet);
  assert.ok(read.ok);
  assert.deepEqual([read.view.mode, read.view.effective.routes], ['off', [{ kind: 'direct' }]]);
});
