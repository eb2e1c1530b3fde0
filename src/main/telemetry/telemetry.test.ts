/*
 * Exercises the sending of usage and plugin events, the check of their address and the record of
 * mail polls. A fake receiver notes the names in each request and can hold its answer back, so
 * that events can be added while a request is under way. No network is used, but the identifier
 * and poll files are really written, below the folder that temporaryHome gives. Steps within a
 * test build on each other, since queue, settings and receiver state carry over.
 */
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import type { TelemetrySettings } from '../../shared/settings/telemetry.ts';
import { temporaryHome } from '../home/temporary-home.fixture.ts';
import { emitHostEvent, onHostEvent } from '../host-events/host-events.ts';
import { PluginTelemetryClient } from './plugin-telemetry.ts';
import { validateTelemetryEndpoint } from './telemetry-endpoint.ts';
import { TelemetryService } from './telemetry-service.ts';
import { startWatcherTelemetry } from './watcher-telemetry.ts';

/**
 * The capital letter is deliberate input: the list must match a host whatever its case.
 */
const allowlistEnv = 'Usage.example, localhost';

// A row without a reason expects the address to pass. The long host shows that a listed name at
// the start of another does not count, and the two localhost rows differ only in isPackaged.
for (const [endpoint, isPackaged, reason] of [
  [undefined, false, 'endpoint missing'],
  ['usage.example', false, 'endpoint not a valid URL'],
  ['http://usage.example/', false, "protocol 'http:' not allowed (https: required)"],
  ['https://usage.example.evil.example/', false, "host 'usage.example.evil.example' not in telemetry allowlist"],
  ['https://localhost/', true, 'localhost endpoint rejected in packaged build'],
  ['https://localhost/', false, undefined],
  ['https://USAGE.example/events', true, undefined],
] as const) {
  test(`usage data ${reason ? `never goes to ${endpoint}: ${reason}` : `may go to ${endpoint}`}`, () => {
    const expected = reason ? { valid: false, reason } : { valid: true };
    assert.deepEqual(validateTelemetryEndpoint(endpoint, { isPackaged, allowlistEnv }), expected);
  });
}

/** A receiver that answers what it is told to, and holds an answer back while `hold` says so. */
function receiver() {
  const received: { address: string; names: string[] }[] = [];
  const state = { status: 204, hold: Promise.resolve() };
  // A Request brings address and init into one form, so the body can be read as a server would
  // read it. Plugin events are told apart by slug, since many share one name.
  const fetchImpl = async (address: string | URL | Request, init?: RequestInit) => {
    const request = new Request(address, init);
    const { events } = (await request.json()) as { events: { name: string; slug?: string }[] };
    received.push({ address: request.url, names: events.map(({ name, slug }) => slug ?? name) });
    // The request is already noted here, and the promise is looked up anew for each one. A test
    // swaps in an unresolved promise before a flush and resolves it when it has added its events.
    await state.hold;
    return new Response(null, { status: state.status });
  };
  return { received, state, fetchImpl };
}

test('usage events wait for a receiver that takes them, and leave with the consent they were made under', async () => {
  const { received, state, fetchImpl } = receiver();
  const rows: object[] = [];
  // telemetryPromptAnswered is left out, so the first track is dropped at once and does not turn
  // up in a later request.
  const settings: TelemetrySettings = {
    enabled: true,
    crashReportingEnabled: false,
    endpoint: 'https://usage.example/events',
  };
  const auditLogger = { log: (row: object) => void rows.push(row) };
  const service = new TelemetryService({
    settings: () => settings,
    appVersion: '1.0.0',
    auditLogger,
    fetchImpl,
    allowlistEnv,
  });
  service.track('before the question was answered');
  settings.telemetryPromptAnswered = true;
  service.track('app_start');
  // The 500 leaves app_start in the queue, and the next request carries it again, ahead of chat.
  state.status = 500;
  await service.flush();
  state.status = 204;
  service.track('chat');
  const { promise, resolve } = Promise.withResolvers<void>();
  state.hold = promise;
  const flushed = service.flush();
  // The batch was copied when flush was called, so this event is not in the held request and waits
  // for the next one.
  service.track('during');
  // A flush during another returns the very same promise and starts no second request.
  assert.equal(service.flush(), flushed);
  resolve();
  await flushed;
  await service.flush();
  assert.deepEqual(
    received.map(({ names }) => names),
    [['app_start'], ['app_start', 'chat'], ['during']],
  );

  // The address is judged inside track, so the event is not queued, and the refusal sets a flag
  // that outlasts the return to the allowed address below.
  settings.endpoint = 'https://evil.example/?key=secret';
  service.track('lost');
  settings.endpoint = 'https://usage.example/events';
  assert.equal(service.isActive(), false, 'a forbidden address ends it for this run');
  // Once the flag is set, endpointAllowed returns before it writes a row, so the isActive call
  // above adds none.
  assert.equal(rows.length, 1);
  assert.doesNotMatch(JSON.stringify(rows), /secret/);
});

/**
 * The settings object is handed out as it is, so a test withdraws consent by writing to it.
 * Consent is given at the start, which leaves the address as the one open question.
 */
function pluginClient(t: TestContext, endpoint: () => string | null | undefined) {
  const home = temporaryHome(t);
  const settings: TelemetrySettings = { enabled: true, crashReportingEnabled: false, telemetryPromptAnswered: true };
  const server = receiver();
  const deviceUuidPath = join(home, 'telemetry', 'device-uuid');
  const needs = { settings: () => settings, endpoint, deviceUuidPath, fetchImpl: server.fetchImpl };
  return { client: new PluginTelemetryClient(needs), settings, deviceUuidPath, ...server };
}

test('plugin events wait until their address is known, and are gone once the user has said no', async (t) => {
  let endpoint: string | undefined;
  const { client, settings, received, deviceUuidPath } = pluginClient(t, () => endpoint);
  client.track('plugin_install', { slug: 'mail', version: '1.0.0' });
  await client.flush();
  assert.deepEqual([received.length, client.queueLength], [0, 1]);
  endpoint = 'https://service.example/telemetry';
  await client.flush();
  assert.deepEqual(received, [{ address: endpoint, names: ['mail'] }]);
  // Reading the file also proves that the identifier was stored: a failed write would be swallowed
  // and the event sent all the same.
  assert.match(readFileSync(deviceUuidPath, 'utf8'), /^[\da-f-]{36}\n$/);

  client.track('plugin_uninstall', { slug: 'mail', version: '1.0.0' });
  settings.enabled = false;
  // This event is turned away by track, while the uninstall queued before it is dropped by the
  // flush. Hence the queue is empty and the count of requests stays at 1.
  client.track('plugin_install', { slug: 'other', version: '1.0.0' });
  await client.flush();
  assert.deepEqual([received.length, client.queueLength], [1, 0]);
});

test('events that come while a full queue is being sent are not taken for sent ones', async (t) => {
  const { client, received, state } = pluginClient(t, () => 'https://service.example/telemetry');
  const track = (slug: string) => client.track('plugin_install', { slug, version: '1.0.0' });
  for (let count = 0; count < 500; count += 1) track(`old-${count}`);
  const { promise, resolve } = Promise.withResolvers<void>();
  state.hold = promise;
  const flushed = client.flush();
  // The 500 old events are in the held request. These 300 push old-0 to old-299 out of the queue,
  // leaving 200 old and 300 new. The answer removes the old ones by identity and 300 remain;
  // removing 500 from the front by count would lose all the new ones.
  for (let count = 0; count < 300; count += 1) track(`new-${count}`);
  resolve();
  await flushed;
  assert.equal(client.queueLength, 300);
  await client.flush();
  assert.equal(received[1]!.names[0], 'new-0');
});

test('polls of mail plugins are written down, and a file that cannot be written disturbs nobody', async (t) => {
  const home = temporaryHome(t);
  const filePath = join(home, 'telemetry', 'polls.jsonl');
  const { stop, awaitFlush } = startWatcherTelemetry({ filePath, subscribe: onHostEvent });
  // Without ms the event is not recorded, which is why only two records are expected.
  emitHostEvent('email.watcher.poll.completed', { state: 'idle' });
  emitHostEvent('email.watcher.poll.completed', { state: 'idle', ms: 12 });
  emitHostEvent('email.watcher.poll.completed', {
    pluginId: 'mail',
    state: 'failed',
    ms: 5,
    msgCount: 2,
    aborted: true,
  });
  stop();
  // Comes after stop and must leave no trace, while the records already queued are still written.
  emitHostEvent('email.watcher.poll.completed', { state: 'late', ms: 1 });
  await awaitFlush();
  const records = readFileSync(filePath, 'utf8')
    .trimEnd()
    .split('\n')
    .map((line) => JSON.parse(line));
  assert.deepEqual(
    records.map(({ plugin, state, ms, msgCount, aborted }) => [plugin, state, ms, msgCount, aborted]),
    [
      ['?', 'idle', 12, 0, false],
      ['mail', 'failed', 5, 2, true],
    ],
  );

  // A plain file in the place of the folder makes mkdir fail without relying on permissions.
  writeFileSync(join(home, 'file'), '');
  const failures: string[] = [];
  const blocked = startWatcherTelemetry({
    filePath: join(home, 'file', 'polls.jsonl'),
    subscribe: onHostEvent,
    log: (message) => void failures.push(message),
  });
  emitHostEvent('email.watcher.poll.completed', { state: 'idle', ms: 1 });
  // Must resolve although the write failed; a rejection would end the test here.
  await blocked.awaitFlush();
  blocked.stop();
  assert.deepEqual(failures, ['[watcher-telemetry] write failed']);
});
