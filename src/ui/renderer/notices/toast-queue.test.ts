/*
 * Exercises the toast queue together with real silenced kinds, the notice history and the
 * notification feed, with only storage, events and time replaced. Mocked timers let the tests
 * check display times to the millisecond. The cases go from reading time through queue order,
 * holding and silencing to what ends up in the history and what is also shown as a toast.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, mock, test } from 'node:test';
import type { NotificationRecord } from '../../../contract/types/app.ts';
import { Emitter } from '../../../shared/event.ts';
import { followNotifications, type PluginOutcome } from './follow-notifications.ts';
import { NoticeCenter } from './notice-center.ts';
import { createNotify } from './notify.ts';
import { SuppressedNoticeKinds } from './suppressed-notice-kinds.ts';
import { normalizeToast, type ToastInput } from './toast.ts';
import { ToastQueue } from './toast-queue.ts';

const KEY = 'qor.suppressed-notice-kinds';

/**
 * Covers just the three Storage methods that the silenced kinds use. Passing the same object to
 * two instances plays a restart.
 */
function makeStorage(stored?: string): Storage {
  const items = new Map(stored === undefined ? [] : [[KEY, stored]]);
  return {
    getItem: (key: string) => items.get(key) ?? null,
    setItem: (key: string, value: string) => void items.set(key, value),
    removeItem: (key: string) => void items.delete(key),
  } as Storage;
}

function makeEvent<T>() {
  const emitter = new Emitter<T>();
  return { event: emitter.event, tell: (payload: T) => emitter.fire(payload) };
}

const makeQueue = () => new ToastQueue({ silenced: new SuppressedNoticeKinds(makeStorage()) });
const info = (message: string, more: Partial<ToastInput> = {}): ToastInput => ({ severity: 'info', message, ...more });
const shown = (queue: ToastQueue) => queue.getSnapshot().visibleToast?.message;

// Date is mocked along with setTimeout because the queue computes its deadlines from Date.now;
// both clocks have to advance together.
beforeEach(() => mock.timers.enable({ apis: ['setTimeout', 'Date'], now: 1_000_000 }));
afterEach(() => mock.timers.reset());

// Up to 48 characters the asked or default time holds. At 49 the reading time takes over: 4000 +
// 280 * 49 = 17,720. For 500 it would be 144,000 but is capped at 45,000, and a longer asked time
// of 60,000 still wins. The emoji row has 96 UTF-16 units but counts as 48 characters, so its 3000
// stands.
for (const [characters, given, ttlMs] of [
  ['a'.repeat(48), undefined, 5000],
  ['a'.repeat(49), undefined, 17_720],
  ['😀'.repeat(48), 3000, 3000],
  ['a'.repeat(100), undefined, 32_000],
  ['a'.repeat(500), undefined, 45_000],
  ['a'.repeat(500), 60_000, 60_000],
] as const) {
  test(`a message of ${Array.from(characters).length} characters stays ${ttlMs} ms`, () => {
    const input = info(characters, given === undefined ? {} : { ttlMs: given });
    assert.equal(normalizeToast('t', input, 5000).ttlMs, ttlMs);
  });
}

test('each toast has its full time from the moment it is seen, and an error waits to be closed', () => {
  const queue = makeQueue();
  const first = queue.pushToast(info('first'));
  queue.pushToast(info('second'));
  queue.pushToast({ severity: 'error', message: 'broken' });
  queue.pushToast(info('last'));
  mock.timers.tick(4000);
  queue.removeToast(first);
  // The second toast was pushed 4000 ms ago, yet its 5000 ms start when the first is removed. One
  // millisecond before the end it is still there, with two behind it.
  mock.timers.tick(4999);
  assert.deepEqual([shown(queue), queue.getSnapshot().pendingCount], ['second', 2]);
  mock.timers.tick(1);
  // However long the wait, the error has no timer, so it keeps blocking the last toast until it is
  // removed by hand.
  mock.timers.tick(1_000_000);
  assert.deepEqual([shown(queue), queue.getSnapshot().pendingCount], ['broken', 1]);
  queue.removeToast(queue.getSnapshot().visibleToast!.id);
  assert.equal(shown(queue), 'last');
  mock.timers.tick(5000);
  assert.equal(shown(queue), undefined);
});

test('while toasts are held none is shown, and then the first has its full time', () => {
  const queue = makeQueue();
  queue.pushToast(info('waits'));
  queue.pushToast(info('behind'));
  const release = queue.hold();
  mock.timers.tick(60_000);
  assert.deepEqual([shown(queue), queue.getSnapshot().pendingCount], [undefined, 0]);
  release();
  // Calling release twice must count once; otherwise the number of holds would fall below zero and
  // no toast would be shown again.
  release();
  // The minute under hold is far beyond the original deadline, so only counting from the release
  // explains that the toast is still shown.
  mock.timers.tick(4999);
  assert.equal(shown(queue), 'waits');
  mock.timers.tick(1);
  assert.equal(shown(queue), 'behind');
});

test('a silenced kind goes at once and stays away after a restart', () => {
  const storage = makeStorage();
  const queue = new ToastQueue({ silenced: new SuppressedNoticeKinds(storage) });
  const tip = info('a tip', { kind: 'tip', suppressible: true });
  queue.pushToast(info('other'));
  queue.pushToast(tip);
  queue.suppressToastKind('tip');
  assert.equal(queue.getSnapshot().toasts.length, 1);
  // A new queue and a new set of kinds share nothing with the old ones but the storage.
  const later = new ToastQueue({ silenced: new SuppressedNoticeKinds(storage) });
  later.pushToast(tip);
  assert.equal(shown(later), undefined);
  // Invalid input throws even though its kind is silenced, because the input is checked before the
  // silenced kinds are consulted.
  assert.throws(() => later.pushToast({ severity: 'error', message: 'x', kind: 'tip', suppressible: true }), {
    message: '[notices] a suppressible notice needs a kind and cannot be an error: x',
  });
});

// One value that is not JSON, one that is JSON but no array, and one array whose entry is not a
// string.
for (const stored of ['{', '{"a":1}', '[1]']) {
  test(`silenced kinds that hold ${stored} are dropped with a warning`, (t) => {
    const warn = t.mock.method(console, 'warn', () => {});
    const storage = makeStorage(stored);
    assert.equal(new SuppressedNoticeKinds(storage).isEmpty(), true);
    assert.equal(storage.getItem(KEY), null);
    assert.match(String(warn.mock.calls[0]!.arguments[0]), /held an unreadable value; it was removed/);
  });
}

test('a notice is kept and shown; one from before the window opened is only kept, unless it wants to be seen', () => {
  const history = new NoticeCenter();
  const toasts = makeQueue();
  const { event: onNotificationToast, tell } = makeEvent<NotificationRecord>();
  const { event: onPluginInstallResult, tell: tellInstall } = makeEvent<PluginOutcome>();
  followNotifications({ onNotificationToast, onPluginInstallResult }, { history, toasts });
  const told = { id: 'a', createdAt: 10, kind: 'routine', title: 'Morning', body: 'done' };
  // One millisecond after the mocked present, so these records count as newer than the window.
  const later = Date.now() + 1;
  // The repeated id must give one entry and one toast. The records with an empty id, an invalid
  // time or the kind ask-user must appear in neither list.
  for (const record of [
    told,
    { ...told, id: 'sticky', sticky: true },
    { ...told, id: 'new', createdAt: later },
    { ...told, id: 'new', createdAt: later },
    { ...told, id: '', createdAt: later },
    { ...told, id: 'timeless', createdAt: Number.NaN },
    { ...told, id: 'asked', createdAt: later, kind: 'ask-user' },
  ]) {
    tell(record);
  }
  assert.deepEqual(
    history
      .getSnapshot()
      .map(({ id }) => id)
      .toSorted(),
    ['notification:a', 'notification:new', 'notification:sticky'],
  );
  assert.deepEqual(
    toasts.getSnapshot().toasts.map(({ id }) => id),
    ['notification:sticky', 'notification:new'],
  );

  // A failure followed by a success for the same plugin leaves a single entry, which carries the
  // later outcome.
  for (const success of [false, true]) tellInstall({ slug: 'mail', success, error: 'no-network' });
  const installs = history.getSnapshot().filter(({ id }) => id === 'install:plugin:mail');
  assert.deepEqual(
    installs.map(({ severity }) => severity),
    ['success'],
  );

  createNotify({ history, toasts })(info('Removed', { action: { label: 'Undo', run: () => {} } }));
  assert.equal(history.getLatest()?.actions, undefined, 'what passes with the toast cannot be done later');
  assert.equal(toasts.getSnapshot().toasts.at(-1)?.action?.label, 'Undo');
});
