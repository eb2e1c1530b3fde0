/*
 * Drives three toolbar stores against small fake apis, with no window open. Each fake keeps the
 * handler that a store registers, so a test can push news at the moment it chooses, and some
 * answers are promises that the test settles itself. The outcome is read from getSnapshot. Much
 * depends on order: a late answer or a refusal must not undo what happened after the request was
 * made.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import type { AppUpdateState } from '../../../contract/types/app.ts';
import { type AppSettings, DEFAULT_SETTINGS } from '../../../shared/app-settings.ts';
import { AppUpdate } from './app-update.ts';
import { PluginUpdates, type UpdateEvents } from './plugin-updates.ts';
import { Zoom } from './zoom.ts';

/**
 * setImmediate fires after the promise callbacks that are already queued, so by then a store has
 * taken in the answers that were ready.
 */
const settled = () => new Promise<void>((resolve) => setImmediate(resolve));
const available: AppUpdateState = { kind: 'available', version: '2.0.0' };
const downloaded: AppUpdateState = { kind: 'downloaded', version: '2.0.0' };

/**
 * The returned push looks the handler up at each call, because the store replaces the empty one
 * when it subscribes.
 */
function makeUpdater(answers: { first?: Promise<AppUpdateState>; install?: { ok: boolean; reason?: string } } = {}) {
  const asked: string[] = [];
  let push: (state: AppUpdateState) => void = () => {};
  const told: string[] = [];
  const request = (name: string, answer: { ok: boolean; reason?: string }) => async () => {
    asked.push(name);
    return answer;
  };
  const store = new AppUpdate(
    {
      onAppUpdateState: (handler) => {
        push = handler;
        return () => {};
      },
      getAppUpdateState: () => answers.first ?? Promise.resolve({ kind: 'idle' }),
      downloadAppUpdate: request('download', { ok: true }),
      installAppUpdate: request('install', answers.install ?? { ok: true }),
      skipAppUpdate: request('skip', { ok: false }),
    },
    () => told.push('by hand'),
  );
  return { store, asked, told, push: (state: AppUpdateState) => push(state) };
}

test('a pushed state of the update wins over an older answer', async () => {
  const first = Promise.withResolvers<AppUpdateState>();
  const { store, push } = makeUpdater({ first: first.promise });
  // The push arrives while the first question is still open, and the answer that follows tells of
  // an earlier stage.
  push(downloaded);
  first.resolve(available);
  await settled();
  assert.deepEqual(store.getSnapshot().state, downloaded);
});

test('one request about the update at a time, and none that makes no sense', async () => {
  const { store, asked, push } = makeUpdater();
  await settled();
  await store.skip(); // nothing to skip
  push(available);
  await store.download();
  await store.download();
  // A granted download keeps the store busy until a new state is pushed, so the second download()
  // was dropped.
  assert.equal(store.getSnapshot().inFlight, true);
  push({ kind: 'downloading', version: '2.0.0', percent: 1 });
  assert.equal(store.getSnapshot().inFlight, false);
  await store.skip();
  push(downloaded);
  await store.skip(); // refused: the user may try again
  // Of two downloads and three skips one each reached the api: the skips while idle and while
  // downloading were dropped, and the refused one left the store free.
  assert.deepEqual([asked, store.getSnapshot().inFlight], [['download', 'skip'], false]);
});

test('an install that leads nowhere can be asked for again after ten seconds', async () => {
  // The clock has to be mocked before install() sets its timer. 9999 ms leave the store busy, and
  // one more makes the 10000 that free it.
  mock.timers.enable({ apis: ['setTimeout'] });
  try {
    const { store } = makeUpdater();
    await store.install();
    mock.timers.tick(9999);
    assert.equal(store.getSnapshot().inFlight, true);
    mock.timers.tick(1);
    assert.equal(store.getSnapshot().inFlight, false);
  } finally {
    mock.timers.reset();
  }
  // A refusal frees the store without the wait, and this reason also runs the callback given as
  // second argument.
  const { store, told } = makeUpdater({ install: { ok: false, reason: 'manual-install-required' } });
  await store.install();
  assert.deepEqual([told, store.getSnapshot().inFlight], [['by hand'], false]);
});

test('a zoom that could not be saved is taken back, unless the user has gone on', async (t) => {
  t.mock.method(console, 'warn', () => {});
  // Holds the open answer of each save in the order of the calls, so the test decides when each
  // one fails.
  const waiting: PromiseWithResolvers<AppSettings | { ok: false; error: string }>[] = [];
  let announce: (settings: AppSettings) => void = () => {};
  const zoom = new Zoom(
    {
      updateSettings: () => {
        const answer = Promise.withResolvers<AppSettings | { ok: false; error: string }>();
        waiting.push(answer);
        return answer.promise;
      },
      onSettingsUpdated: (handler) => {
        announce = handler;
        return () => {};
      },
    },
    2.5,
  );
  // 2.5 is not accepted as a stored level, so the store starts at 0.
  assert.equal(zoom.getSnapshot().level, 0);
  const refused = { ok: false as const, error: 'write-failed' };
  const steps = [zoom.set(1), zoom.set(2)];
  // The first save fails after the second was asked for, so its refusal changes nothing. The
  // second is the latest, and its refusal goes back to the stored 0, not to 1.
  waiting[0]!.resolve(refused);
  await steps[0];
  assert.deepEqual(zoom.getSnapshot(), { level: 2, error: null });
  waiting[1]!.resolve(refused);
  await steps[1];
  assert.deepEqual(zoom.getSnapshot(), { level: 0, error: 'The change could not be saved.' });

  const late = zoom.set(3);
  // The announced 4 becomes the stored level and outdates the open save of 3, whose refusal is
  // then ignored.
  announce({ ...DEFAULT_SETTINGS, appearance: { ...DEFAULT_SETTINGS.appearance, zoomLevel: 4 } });
  waiting[2]!.resolve(refused);
  await late;
  assert.deepEqual(zoom.getSnapshot(), { level: 4, error: null });
});

test('updates that were put off come back with their next version, required ones never go', async () => {
  let push: Parameters<UpdateEvents['onUpdateStatus']>[0] = () => {};
  const update = (name: string, to: string, required?: boolean) => ({
    key: { sourceId: 'official', kind: 'plugin', name },
    displayName: name,
    to,
    state: 'manual' as const,
    ...(required && { required }),
  });
  const packages = [update('mail', '2'), update('policy', '5', true)];
  const store = new PluginUpdates({
    updateStatus: async () => ({ ok: true, value: { packages } }),
    onUpdateStatus: (listener) => {
      push = listener;
      return () => {};
    },
  });
  await settled();
  store.skip();
  const names = () => store.getSnapshot().map(({ displayName, to }) => `${displayName} ${to}`);
  // The same list again: mail 2 stays hidden because that version was skipped, while policy is
  // required and stays.
  push({ packages });
  assert.deepEqual(names(), ['policy 5']);
  push({ packages: [update('mail', '3')] });
  assert.deepEqual(names(), ['mail 3']);
});
