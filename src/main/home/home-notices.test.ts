/*
 * One invented outcome is sent through `notifyHomeOutcome` with a Windows backend that only
 * records acknowledgements. The test compares what was delivered with what was acknowledged,
 * because a repair may be marked as seen only after its notice was accepted.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { notifyHomeOutcome, type SystemNotice } from './home-notices.ts';
import type { HomeOutcome } from './home-preconditions.ts';
import { setWindowsHomeBackend } from './windows-backend.ts';
import { playWindows } from './windows-backend.fixture.ts';

const outcome: HomeOutcome = {
  privacy: { enforcement: 'win32-dacl', home: '/h', sid: 'S-1-5-21', repairs: ['/h', '/h/runtime', '/h/config'] },
  diagnostics: ['Legacy configuration preserved at /h/settings.json.post-migration-1', 'something for the log alone'],
  trust: { pending: true, unavailable: 'recovery' },
  upgradeMarkers: [],
};

test('each thing that happened to the home is told once, and a repair again until somebody saw it', async (t) => {
  const acknowledged: string[] = [];
  playWindows({ acknowledgeRepair: (_home, folder) => void acknowledged.push(folder) });
  t.after(() => setWindowsHomeBackend(undefined));
  const shown: SystemNotice[] = [];
  const deliver = (notice: SystemNotice) => {
    shown.push(notice);
    // The notice on the runtime folder is turned down, so its repair has to stay unacknowledged.
    return { accepted: !notice.body.includes('programs that Qor runs') };
  };
  // Without a desktop, `tell` answers false before it reaches `deliver`.
  await notifyHomeOutcome(outcome, { isDesktop: false, deliver });
  assert.equal(shown.length, 0);
  await notifyHomeOutcome(outcome, { isDesktop: true, deliver });
  // Five texts: one preserved file, the root, the runtime folder, the configuration folder and the
  // pending review. The second diagnostic lacks the prefix and adds none.
  assert.equal(new Set(shown.map(({ body }) => body)).size, 5);
  assert.match(shown[0]!.body, /settings\.json\.post-migration-1 at \/h\/settings\.json\.post-migration-1/);
  assert.match(shown.at(-1)!.body, /could not finish a change to its folder/);
  assert.deepEqual(acknowledged, ['/h/config'], 'neither the root nor what nobody saw');
});
