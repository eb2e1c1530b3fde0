/*
 * Checks the reading of single announcements and their actions, then drives the periodic check
 * against a fake window. In that last test one emitter plays the page loads and another collects
 * the ids that were sent, while the timer is moved by hand.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { APP_ORIGIN } from '../../desktop/origins.ts';
import type { Announcement } from '../../shared/announcement.ts';
import { Emitter } from '../../shared/event.ts';
import { DEFAULT_MARKETPLACE, type MarketplaceSettings } from '../../shared/settings/marketplace.ts';
import { runShutdownCleanups } from '../lifecycle/shutdown-state.ts';
import { type AnnouncementCheckNeeds, startAnnouncementChecks } from './announcement-checks.ts';
import { parseAnnouncement, parseAnnouncementActions } from './announcements.ts';

const raw = { id: 1, title: 'T', body: 'B', level: 'info', createdAt: '2027-01-01T00:00:00Z' };

// Each row overrides fields of the valid entry; an undefined id means that the entry is left out.
// The string 9007199254740993 would become 9007199254740992 as a number, which is no safe integer.
for (const [name, fields, id] of [
  ['digits for an id', { id: '0012' }, 12],
  ['half an id', { id: 1.5 }, undefined],
  ['an id beyond what can be told apart', { id: '9007199254740993' }, undefined],
  ['an unknown level', { level: 'shout' }, undefined],
  ['no time', { createdAt: undefined }, undefined],
] as const) {
  test(`an announcement with ${name} is ${id ? 'read' : 'left out'}`, () =>
    assert.equal(parseAnnouncement({ ...raw, ...fields }, '1.0.0')?.id, id));
}

test('of the actions of an announcement remain those that this version can do safely', () => {
  const link = (url: string, more: object = {}) => ({ label: url, target: { kind: 'url', url }, ...more });
  // With version 1.5.0, the plain http link, the minimum of 2.0.0, the numeric minimum, the
  // unknown path and the blank label drop out. The https link for 1.0.0, Sources and Models fill
  // the limit of three, so the ninth entry is cut although it is valid.
  const actions = parseAnnouncementActions(
    [
      link('http://plain.example/'),
      link('https://newer.example/', { min_app_version: '2.0.0' }),
      link('https://odd.example/', { min_app_version: 2 }),
      link('https://good.example/', { min_app_version: '1.0.0' }),
      { label: 'Sources', target: { kind: 'settings', path: 'marketplace/sources' } },
      { label: 'Nowhere', target: { kind: 'settings', path: 'nowhere' } },
      { label: ' ', target: { kind: 'settings', path: 'llm' } },
      { label: 'Models', target: { kind: 'settings', path: 'llm' } },
      { label: 'One too many', target: { kind: 'settings', path: 'llm' } },
    ],
    '1.5.0',
  );
  assert.deepEqual(actions, [
    { label: 'https://good.example/', target: { kind: 'url', url: 'https://good.example/' } },
    { label: 'Sources', target: { kind: 'settings', settingsTab: 'marketplace', settingsSection: 'sources' } },
    { label: 'Models', target: { kind: 'settings', settingsTab: 'llm' } },
  ]);
});

test('the main window is told what is new to it once its interface is there', async (t) => {
  // Only setInterval is mocked: setImmediate must stay real, because the checks below wait for it.
  t.mock.timers.enable({ apis: ['setInterval'] });
  t.after(runShutdownCleanups);
  const loaded = new Emitter<void>();
  const sent = new Emitter<number[]>();
  let url = `${APP_ORIGIN}/splash/index.html`;
  const contents = {
    id: 1,
    destroyed: false,
    loading: () => false,
    url: () => url,
    // Ignores the event name, so one fire reaches both the listener that waits for the interface
    // and the one that counts page loads.
    on: (_event: string, listener: (detail: never) => void) => loaded.event(() => listener(undefined as never)),
    send: (_channel: string, list: Announcement[]) => sent.fire(list.map(({ id }) => id)),
  };
  const settings: MarketplaceSettings = { ...DEFAULT_MARKETPLACE, dismissedAnnouncementIds: ['4'] };
  const announce = (id: number, more: object = {}) => parseAnnouncement({ ...raw, id, ...more }, '1.0.0')!;
  // Id 4 is dismissed and id 5 has ended. Ids 2 and 3 share a time, so the higher id leads, and
  // the unreadable date of id 1 counts as 0: the result is 3, 2, 1.
  let list: (() => Announcement[]) | undefined = () => [
    announce(1, { createdAt: 'some day' }),
    announce(2),
    announce(3),
    announce(4),
    announce(5, { endsAt: '2020-01-01' }),
  ];
  // Each check tells that it is over by asking for the list and letting everything settle that follows from it.
  let checked = Promise.withResolvers<void>();
  const needs: AnnouncementCheckNeeds = {
    getMainWindow: () =>
      ({ destroyed: false, contents }) as unknown as ReturnType<AnnouncementCheckNeeds['getMainWindow']>,
    settingsService: { get: () => settings },
    listAnnouncements: async () => {
      // An immediate runs after the pending promise callbacks, so filtering and sending are done
      // when the promise resolves.
      setImmediate(() => checked.resolve());
      if (!list) throw new Error('offline');
      return list();
    },
    intervalMs: 1000,
  };
  const seen: number[][] = [];
  sent.event((ids) => void seen.push(ids));
  // The promise is replaced before the cause runs, otherwise an earlier check could end the wait.
  // The splice returns the lists sent since the last call and empties the record for the next.
  const nextCheck = async (cause: () => void) => {
    checked = Promise.withResolvers();
    cause();
    await checked.promise;
    return seen.splice(0);
  };
  const later = () => t.mock.timers.tick(1000);

  startAnnouncementChecks(needs);
  // The address is still that of the splash, so this load must not start a check.
  loaded.fire(); // the splash
  url = APP_ORIGIN;
  assert.deepEqual(await nextCheck(() => loaded.fire()), [[3, 2, 1]]);
  assert.deepEqual(await nextCheck(later), [], 'nothing new');
  // This load starts no check by itself; it gives the page a new number, and the next tick sends
  // the unchanged list again.
  loaded.fire();
  assert.deepEqual(await nextCheck(later), [[3, 2, 1]], 'the page was loaded again');
  list = undefined;
  assert.deepEqual(await nextCheck(later), [[]], 'the service is gone');
  // The second failure yields the same empty list for the same page, so nothing is sent.
  assert.deepEqual(await nextCheck(later), []);
});
