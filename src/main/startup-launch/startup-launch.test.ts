/*
 * Checks how the two launch settings become a login item and how a status is read back from it. An
 * in-memory item plays the system: what applyLaunchAtStartup writes is what the read after it
 * returns, so one table row covers both the item sent and the status answered. Later tests replace
 * single dependencies to reach starts by the session, unpackaged runs and refused writes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { LoginItemState } from '../../desktop/login-item.ts';
import { applyLaunchAtStartup, HIDDEN_START, readLaunchAtStartup, type StartupLaunchDeps } from './startup-launch.ts';

// A login item as each system keeps it.
function system(platform: NodeJS.Platform, changed: Partial<StartupLaunchDeps> = {}) {
  const written: object[] = [];
  let state: LoginItemState = { openAtLogin: false };
  const deps: StartupLaunchDeps = {
    isPackaged: true,
    platform,
    // Only win32 gives launchItems back, with an empty list while the item is off. Elsewhere the
    // field is absent, so the reader cannot learn the argument from the stored state.
    setLoginItemSettings: async (item) => {
      written.push(item);
      const { openAtLogin, args = [] } = item;
      state = { openAtLogin, ...(platform === 'win32' && { launchItems: openAtLogin ? [{ args: [...args] }] : [] }) };
    },
    getLoginItemSettings: async () => state,
    argv: ['qor'],
    launchMinimized: false,
    ...changed,
  };
  return { deps, written };
}

const off = { openAtLogin: false, openAsHidden: false, wasOpenedAsHidden: false };

// The fourth column is what the item holds besides openAtLogin, the fifth what differs in the
// status. On win32 args is expected even when empty; elsewhere the key must be missing, which the
// strict deepEqual notices.
for (const [platform, launchAtStartup, launchMinimized, item, status] of [
  ['win32', true, true, { args: [HIDDEN_START] }, { openAsHidden: true }],
  ['win32', true, false, { args: [] }, {}],
  ['win32', false, true, { args: [] }, {}],
  ['darwin', true, true, {}, { openAsHidden: true }],
  ['linux', true, true, {}, {}],
  ['freebsd', true, false, {}, { applied: false, reason: 'platform-unsupported' }],
] as const) {
  test(`${platform} starts Qor: ${launchAtStartup}, out of sight: ${launchMinimized}`, async () => {
    const { deps, written } = system(platform);
    const answer = await applyLaunchAtStartup({ launchAtStartup, launchMinimized }, deps);
    assert.deepEqual(answer, { ...off, openAtLogin: launchAtStartup, applied: true, ...status });
    // The item is written on freebsd too, since the platform is judged only when the status is
    // read back.
    assert.deepEqual(written, [{ openAtLogin: launchAtStartup, ...item }]);
  });
}

test('a start goes unseen when the session began it and the user wishes so, or when its argument says it', async () => {
  const session = { getLoginItemSettings: async () => ({ openAtLogin: true, wasOpenedAtLogin: true }) };
  for (const [changed, hidden] of [
    [{ ...session, launchMinimized: true }, true],
    [{ ...session }, false],
    [{ launchMinimized: true }, false],
    [{ argv: ['qor', HIDDEN_START] }, true],
  ] as const)
    assert.equal((await readLaunchAtStartup(system('darwin', changed).deps)).wasOpenedAsHidden, hidden);
});

test('a run from source never touches the login item, and a refusal is told', async () => {
  const untouchable = async (): Promise<never> => {
    throw new Error('touched');
  };
  const settings = { launchAtStartup: true, launchMinimized: true };
  // The same throwing functions serve both halves: an unpackaged run must answer before it calls
  // them, while a packaged one calls the setter and must turn its failure into a status, not a
  // rejection.
  const { deps } = system('linux', { setLoginItemSettings: untouchable, getLoginItemSettings: untouchable });
  const refused = { ...off, applied: false };
  const unpackaged = { ...refused, reason: 'dev-unpackaged' };
  assert.deepEqual(await applyLaunchAtStartup(settings, { ...deps, isPackaged: false }), unpackaged);
  assert.deepEqual(await readLaunchAtStartup({ ...deps, isPackaged: false }), unpackaged);
  assert.deepEqual(await applyLaunchAtStartup(settings, deps), { ...refused, reason: 'platform-unsupported' });
});
