/*
 * Drives the page's API through a fake host in both directions: events fired by the host must
 * reach handlers in a cleaned-up form, and calls from the page must leave with the right channel
 * and arguments. Each test installs its own host.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { installFakeHost, setUserActivation } from '../../test/fake-host.ts';
import { CHANNELS } from '../contract/app-contract.ts';
import { ALERTS } from '../shared/ipc-channels.ts';

test('a view is asked for by name and page, and by home when nothing is said', async () => {
  const host = installFakeHost();
  const asked: unknown[] = [];
  host.fire(CHANNELS.view.activate, { viewKey: 'memory' }); // before the page listens
  host.globals.qorApi.onViewActivate((...view) => asked.push(view));
  // Gives the queued delivery of the missed view its turn, so 'memory' is recorded before the
  // views fired below.
  await Promise.resolve();
  // No payload and a null key both mean home; a tab that is not a string, such as 3, is dropped
  // while its view still opens.
  for (const activation of [undefined, { viewKey: null }, { viewKey: 'settings', settingsTab: 3 }]) {
    host.fire(CHANNELS.view.activate, activation);
  }
  host.fire(CHANNELS.view.activate, { viewKey: 'settings', settingsTab: 'llm' });
  assert.deepEqual(asked, [
    ['memory', undefined],
    ['home', undefined],
    ['home', undefined],
    ['settings', undefined],
    ['settings', 'llm'],
  ]);
});

test('a tour starts by a name and nothing else', () => {
  const host = installFakeHost();
  const started: unknown[] = [];
  host.globals.qorApi.tour.onStart((start) => started.push(start));
  // Only the last one holds a non-empty string, and its extra field must not reach the handler.
  // The cast lets the wrong shapes past the type checker.
  for (const start of [undefined, {}, { scenarioId: '' }, { scenarioId: 4 }, { scenarioId: 'first-boot', more: 1 }]) {
    host.fire(CHANNELS.tour.start, start as never);
  }
  assert.deepEqual(started, [{ scenarioId: 'first-boot' }]);
});

test('requests carry what their handlers expect', async () => {
  const host = installFakeHost();
  const { qorApi: api } = host.globals;
  // Set before the calls, because relaunchApp reads the activation at the moment it is called and
  // sends it along as false.
  setUserActivation(false);
  const requests = [
    api.relaunchApp(),
    api.tour.dismiss('first-boot'),
    api.onboarding.answer('mail:inbox', 'later', 'ko'),
    api.alerts.removePredecessor('mail:late'),
    api.alerts.cardClosed('a1', 'accepted'),
  ];
  // What the host answers does not matter here, so a rejected request must not end the test; only
  // the sent messages are compared.
  await Promise.allSettled(requests);
  assert.deepEqual(host.sent.slice(-requests.length), [
    { channel: CHANNELS.app.relaunch, args: [{ intent: { inputOrigin: 'user-keyboard', userActivation: false } }] },
    { channel: CHANNELS.tour.dismiss, args: [{ scenarioId: 'first-boot' }] },
    { channel: CHANNELS.onboarding.answer, args: [{ key: 'mail:inbox', disposition: 'later', locale: 'ko' }] },
    { channel: ALERTS.removePredecessor, args: ['mail:late'] },
    { channel: ALERTS.cardClosed, args: ['a1', 'accepted'] },
  ]);
});
