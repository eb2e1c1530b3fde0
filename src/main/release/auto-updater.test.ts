/*
 * Drives AutoUpdater through its public calls against a fake source, without network or timer,
 * since start() is not called. updaterWith records each published state in order, and `reached`
 * lets a test wait for a download, whose outcome arrives only as a state. The tests walk the whole
 * path from offer to install, the memory of a skipped version, and the way back after a failed
 * download.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AppUpdateState } from '../../contract/types/app.ts';
import { Emitter } from '../../shared/event.ts';
import { AutoUpdater, type AutoUpdaterNeeds, type UpdateSource } from './auto-updater.ts';

/**
 * By default version 1.1.0 is on offer to an application at 1.0.0, and the user agrees to install.
 * `source` replaces single methods of the fake, while `more` is spread last and replaces whole
 * needs.
 */
function updaterWith(source: Partial<UpdateSource>, more: Partial<AutoUpdaterNeeds> = {}) {
  const states: AppUpdateState[] = [];
  const entered = new Emitter<AppUpdateState>();
  entered.event((state) => void states.push(state));
  let skipped: string | undefined;
  const updater = new AutoUpdater({
    source: {
      latestVersion: async () => '1.1.0',
      download: async (_version, onProgress) => onProgress(50),
      install: async () => 'installing',
      ...source,
    },
    appVersion: '1.0.0',
    isEnabled: () => true,
    getSkippedVersion: () => skipped,
    setSkippedVersion: async (version) => void (skipped = version),
    confirmInstall: async () => true,
    publish: (state) => entered.fire(state),
    auditLogger: { log: () => {} },
    ...more,
  });
  // Waits for the next state of that kind and does not look at the present one. Ask for the
  // promise before the call that causes the state, or the event may already have passed.
  const reached = (kind: AppUpdateState['kind']) =>
    new Promise<void>((resolve) => {
      const off = entered.event((state) => {
        if (state.kind !== kind) return;
        off();
        resolve();
      });
    });
  return { updater, states, reached };
}

test('a version is offered, fetched and installed, each when the user asks for it', async () => {
  // One answer for each question put to the user: no, then yes. The refused install() before the
  // download takes none, because the state is checked before the question.
  const answers: boolean[] = [false, true];
  const { updater, states, reached } = updaterWith({}, { confirmInstall: async () => answers.shift()! });
  assert.deepEqual([updater.state, updater.download()], [{ kind: 'idle' }, { ok: false }]);
  await updater.check();
  assert.deepEqual(await updater.install(), { ok: false });
  const downloaded = reached('downloaded');
  assert.deepEqual(updater.download(), { ok: true });
  // download() has entered `downloading` before it returned, so the skip meets a running download.
  assert.deepEqual(await updater.skip(), { ok: false });
  await downloaded;
  await updater.check(); // changes nothing any more
  assert.deepEqual(await updater.install(), { ok: false }, 'the user thought better of it');
  assert.deepEqual(await updater.install(), { ok: true });
  const version = '1.1.0';
  // Refused calls and the late check publish nothing. The second `downloaded` comes from the
  // install that succeeded, which publishes its state again.
  assert.deepEqual(states, [
    { kind: 'available', version },
    { kind: 'downloading', version, percent: 0 },
    { kind: 'downloading', version, percent: 50 },
    { kind: 'downloaded', version },
    { kind: 'downloaded', version },
  ]);
});

test('a skipped version is not offered again, a newer one is', async () => {
  let latest = '1.1.0';
  const { updater } = updaterWith({ latestVersion: async () => latest });
  await updater.check();
  assert.deepEqual(await updater.skip(), { ok: true });
  // The source still answers 1.1.0, which now equals the remembered version, so the state stays
  // idle.
  await updater.check();
  assert.equal(updater.state.kind, 'idle');
  latest = '1.2.0';
  await updater.check();
  assert.deepEqual(updater.state, { kind: 'available', version: '1.2.0' });
});

test('a download that fails can be tried again, and who must install by hand is told so', async () => {
  let isBroken = true;
  const { updater, reached } = updaterWith({
    async download() {
      if (isBroken) throw new Error('the digest is another one');
    },
    install: async () => 'manual-install-required',
  });
  await updater.check();
  const offeredAgain = reached('available');
  updater.download();
  // The failure leads back to `available`, the only state from which download() accepts a second
  // try.
  await offeredAgain;
  isBroken = false;
  const downloaded = reached('downloaded');
  updater.download();
  await downloaded;
  assert.deepEqual(await updater.install(), { ok: false, reason: 'manual-install-required' });
});
