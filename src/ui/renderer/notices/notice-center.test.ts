/*
 * Exercises the notice store through its public methods: what it keeps, what it drops and what it
 * hands on to be spoken. Each test builds its own center, so ids and counters start afresh.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { NoticeInput } from './notice.ts';
import { NoticeCenter } from './notice-center.ts';

/**
 * `more` is spread last, so a test can add a time or a notification, or replace the defaults.
 */
const info = (message: string, more: Partial<NoticeInput> = {}): NoticeInput => ({
  severity: 'info',
  message,
  ...more,
});
const messages = (center: NoticeCenter) => center.getSnapshot().map(({ message }) => message);

test('the newest fifty notices are kept, and a banner beside them until it is hidden', () => {
  const center = new NoticeCenter();
  center.upsertBanner('banner:old', info('old banner', { createdAt: 0 }));
  for (let time = 1; time <= 60; time += 1) center.push(info(`${time}`, { createdAt: time }));
  // Times 60 down to 11 fill the fifty places. The banner of time 0 is not counted among them,
  // which makes 51 rows with the banner last.
  assert.deepEqual([messages(center).length, messages(center)[0], messages(center).at(-1)], [51, '60', 'old banner']);
  center.hideBanner('banner:old');
  // Once hidden, the banner counts like the rest. By time it is the 51st, so it drops out and '11'
  // becomes the last.
  assert.deepEqual([messages(center).length, messages(center).at(-1)], [50, '11']);
});

test('notices of one moment are announced together, errors by themselves', () => {
  const center = new NoticeCenter();
  center.push(info('a'));
  center.push({ severity: 'error', message: 'broken' });
  const id = center.push(info('b'));
  assert.deepEqual([center.getLatestPolite()?.message, center.getLatestError()?.message], ['a\nb', 'broken']);
  // Plays the part of the effect that runs after drawing. Without it the next text would join a, b
  // and b.
  center.acknowledgeAnnouncements(center.getLatest()!.announcementId);
  const before = center.getLatest()!.announcementId;
  center.upsert(id, info('b'));
  assert.equal(center.getLatestPolite()?.message, 'b');
  assert.ok(center.getLatestPolite()!.announcementId > before, 'the same text is announced again');
  assert.equal(center.getSnapshot().filter((notice) => notice.id === id).length, 1);
});

test('what is delivered twice is stored once, until fifty others have come', () => {
  const center = new NoticeCenter();
  center.receive('n0', info('first'));
  // Takes the row away, but the center still remembers that `n0` was received.
  center.clear('n0');
  center.receive('n0', info('first'));
  assert.deepEqual(messages(center), []);
  // The fiftieth other id makes 51 remembered ones, which pushes out `n0` as the oldest.
  for (let index = 1; index <= 50; index += 1) center.receive(`n${index}`, info('other'));
  center.receive('n0', info('again'));
  assert.equal(messages(center).filter((message) => message === 'again').length, 1);
});

test('approvals and questions have cards of their own; what comes while the list is open is read', () => {
  const center = new NoticeCenter();
  for (const kind of ['approval', 'ask-user']) center.push(info('?', { notification: { kind } }));
  assert.deepEqual(center.getSnapshot(), []);
  center.push(info('before'));
  center.setOpen(true);
  // Stored as read from the start, whereas 'before' was marked by `setOpen(true)`.
  center.push(info('during'));
  center.setOpen(false);
  center.push(info('after', { createdAt: Date.now() + 1 }));
  const unread = center.getSnapshot().filter(({ read }) => !read);
  assert.deepEqual(
    unread.map(({ message }) => message),
    ['after'],
  );
});
