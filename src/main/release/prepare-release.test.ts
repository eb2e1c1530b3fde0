/*
 * Runs prepareRelease with a temporary home, fake settings and a fake network, and looks at which
 * services come back. Two tests cover the ways in which none do: a run that may contact nobody,
 * and a missing window. The third follows plugin events from the host's event bus to the request
 * that carries them at shutdown.
 */
import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import type { AppWindow } from '../../desktop/types.ts';
import { DEFAULT_SETTINGS } from '../../shared/app-settings.ts';
import { temporaryHome } from '../home/temporary-home.fixture.ts';
import { emitHostEvent } from '../host-events/host-events.ts';
import { runShutdownCleanups } from '../lifecycle/shutdown-state.ts';
import { prepareRelease, type ReleaseOptions } from './prepare-release.ts';

function optionsFor(t: TestContext, more: Partial<ReleaseOptions> = {}) {
  const home = temporaryHome(t);
  const sent: { address: string; names: string[] }[] = [];
  // Building a Request brings the three accepted forms of address into one, from which URL and
  // body can be read alike.
  const networkFetch = async (address: string | URL | Request, init?: RequestInit) => {
    const request = new Request(address, init);
    const { events } = (await request.json()) as { events: { name: string }[] };
    sent.push({ address: request.url, names: events.map(({ name }) => name) });
    return new Response();
  };
  // The defaults are copied, not changed, with telemetry switched on and its prompt counted as
  // answered.
  const settings = {
    ...DEFAULT_SETTINGS,
    telemetry: { ...DEFAULT_SETTINGS.telemetry, enabled: true, telemetryPromptAnswered: true },
  };
  const options: ReleaseOptions = {
    host: { userDataPath: join(home, 'data'), isPackaged: true, networkFetch },
    mainWindow: {} as AppWindow,
    // With no windows listed, published update states reach nobody.
    getAppWindows: () => [],
    settingsService: { get: (section) => settings[section], patch: async () => settings },
    bootAuditLogger: { log: () => {} },
    discretionaryEgress: true,
    serviceClient: { ensureResolved: () => {}, telemetryEndpoint: () => 'https://service.example/telemetry' },
    ...more,
  };
  return { options, sent, dumps: join(home, 'data', 'crash-dumps') };
}

test('a run that may contact nobody keeps its dumps and starts nothing else', async (t) => {
  const { options, dumps } = optionsFor(t, { discretionaryEgress: false });
  // The result is empty although a main window is given, so it is the egress switch that ends the
  // work here, after the dump folder was made.
  assert.deepEqual(await prepareRelease(options), {});
  assert.ok(existsSync(dumps));
});

test('without a window the application goes on without these services', async (t) => {
  // The missing window raises an error inside prepareRelease, which is logged there and does not
  // reach the caller.
  assert.deepEqual(await prepareRelease(optionsFor(t, { mainWindow: undefined }).options), {});
});

test('what plugins came and went is told to the service, at the latest at the end', async (t) => {
  const { options, sent } = optionsFor(t);
  const { pluginTelemetry, autoUpdater } = await prepareRelease(options);
  emitHostEvent('plugin.installed', { pluginId: 'mail' });
  emitHostEvent('plugin.uninstalled', {});
  // The cleanup starts a flush without waiting for it, so the test has to wait through its own
  // call below.
  runShutdownCleanups();
  await pluginTelemetry!.flush(); // joins the last one
  assert.deepEqual(sent, [
    { address: 'https://service.example/telemetry', names: ['plugin_install', 'plugin_uninstall'] },
  ]);
  // No update source is passed on, so start() returns before any lookup.
  assert.deepEqual(autoUpdater!.state, { kind: 'idle' });
});
