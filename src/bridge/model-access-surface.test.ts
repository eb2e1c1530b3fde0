/*
 * Checks what the bridge lets through in both directions for model access, using a fake host that
 * answers calls, fires events and records what was sent. The first two tests feed malformed
 * answers and events to the page's API and look at what is left of them. The last one looks at the
 * arguments that reached the host.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { installFakeHost } from '../../test/fake-host.ts';
import { CHANNELS } from '../contract/app-contract.ts';

const { settings, telemetry } = CHANNELS;

test('lists about the environment hold only what a page can use', async () => {
  // For an answer of null both lists must come back empty, so that a page can loop over them
  // without a check.
  const host = installFakeHost({
    [settings.envForcedSettings]: () => null as never,
    [telemetry.allowedHosts]: () => null,
  });
  const { envForcedSettings, telemetryAllowedHosts } = host.globals.qorApi;
  assert.deepEqual([await envForcedSettings(), await telemetryAllowedHosts()], [[], []]);
  // The two functions taken above stay in use, because they ask the host again at each call. The
  // number 7 is dropped from both lists, and system.other goes too although it is a string.
  host.answer({
    [settings.envForcedSettings]: () => ['system.localApiServer', 7, 'system.other'] as never,
    [telemetry.allowedHosts]: () => ['a.example', 7],
  });
  assert.deepEqual(
    [await envForcedSettings(), await telemetryAllowedHosts()],
    [['system.localApiServer'], ['a.example']],
  );
});

test('a status that has changed is told of a known program, with a number and nothing else', () => {
  const host = installFakeHost();
  const heard: unknown[] = [];
  host.globals.qorApi.onSubscriptionRuntimeStatusUpdated((event) => heard.push(event));
  const provider = 'codex';
  // Only the last event may pass. The first has one field too many and is refused whole: if it
  // were merely trimmed, two equal events would be heard. Revisions 0 and 1.5, a provider that is
  // not known and a bare array fail as well.
  for (const event of [
    { provider, revision: 3, status: 'ready' },
    { provider, revision: 0 },
    { provider, revision: 1.5 },
    { provider: 'other', revision: 3 },
    [provider, 3],
    { provider, revision: 3 },
  ]) {
    host.fire(settings.subscriptionRuntimeStatusUpdated, event as never);
  }
  assert.deepEqual(heard, [{ provider, revision: 3 }]);
});

test('what the caller leaves out is not sent', async () => {
  const host = installFakeHost();
  const { qorApi: api } = host.globals;
  // The host was given no answers for these channels, so a call that rejects must not end the
  // test: what counts is what was sent.
  await Promise.allSettled([
    api.subscriptionRuntimeStatus('codex'),
    api.subscriptionRuntimeStatus('codex', { refresh: true }),
    api.subscriptionUseForChat('codex'),
    api.remoteA2a.action('cancel', 't1'),
  ]);
  const proof = { inputOrigin: 'user-keyboard', userActivation: false };
  // The comparison is strict: a second argument of undefined after 'codex', or a userIntent field
  // set to undefined, would fail it.
  assert.deepEqual(
    host.sent.slice(-4).map(({ args }) => args),
    [['codex'], ['codex', { refresh: true }], ['codex'], [{ action: 'cancel', taskHandle: 't1', intentToken: proof }]],
  );
});
