/*
 * Checks that the writer keeps what a failing save did not take, retries it by timer and reports
 * the trouble once. A fake disk refuses or takes saves while the test moves the clock by hand.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AppSettingsPatch } from '../../../shared/app-settings.ts';
import { ArrangementWriter } from './arrangement-writer.ts';

/**
 * `setImmediate` is not mocked, so this waits until the promises of a save have run.
 */
const settle = () => new Promise((resolve) => setImmediate(resolve));

test('what the settings do not take is saved later with its latest value, and the user hears of it once', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const disk = { system: {} as AppSettingsPatch['system'], writable: false };
  let notices = 0;
  const writer = new ArrangementWriter({
    save: async ({ system }) => {
      if (!disk.writable) throw new Error('disk');
      disk.system = { ...disk.system, ...system };
    },
    onWaiting: () => (notices += 1),
  });
  writer.write({ sidebarWidth: 300, sidebarState: 'collapsed' });
  await settle();
  writer.write({ sidebarWidth: 320 });
  await settle();
  // Two failures have set the wait to 4000 ms, so the retry falls into this tick; it fails too,
  // without a second notice.
  t.mock.timers.tick(60_000);
  await settle();
  assert.deepEqual([disk.system, notices], [{}, 1]);

  disk.writable = true;
  t.mock.timers.tick(60_000);
  await settle();
  assert.deepEqual(disk.system, { sidebarWidth: 320, sidebarState: 'collapsed' });

  disk.system = {};
  writer.write({ activeView: 'home' });
  await settle();
  assert.deepEqual(disk.system, { activeView: 'home' }, 'what was saved is not written again');
});
