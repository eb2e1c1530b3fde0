/*
 * Checks that one process at a time owns a temporary home, by starting rival hosts as child
 * processes and comparing the line that each prints. The test process competes too, through the
 * state of the lock module, so a test that gets the lock here has to release it again.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, mkdirSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { acquireHostInstanceLock, hasSingleInstanceLock, releaseHostInstanceLock } from './host-instance-lock.ts';
import { temporaryHome } from './temporary-home.fixture.ts';

async function startHost(t: TestContext): Promise<{ answer: string; kill: () => Promise<unknown> }> {
  const host = spawn(process.execPath, [join(import.meta.dirname, 'host-instance-lock.fixture.ts')], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  // Listened for before anything is awaited, so an early exit is not missed. A test and the
  // clean-up may both call kill: they wait for the same exit.
  const ended = once(host, 'exit');
  const kill = () => (host.kill('SIGKILL'), ended);
  t.after(kill);
  const [answer] = await once(host.stdout.setEncoding('utf8'), 'data');
  return { answer: String(answer).trim(), kill };
}

test('a home has one host, also after that host’s own file tools have read all of it', async (t) => {
  temporaryHome(t);
  const first = await startHost(t);
  assert.equal(first.answer, 'owner');
  assert.equal((await startHost(t)).answer, 'host-already-running');
  await assert.rejects(acquireHostInstanceLock(), { code: 'host-already-running' });
  // A killed host cannot tidy up, so on POSIX its socket file stays behind. The next start finds
  // nobody answering there, removes it and listens itself.
  await first.kill();
  assert.equal((await startHost(t)).answer, 'owner');
});

test('a process takes its home once, and can hand it on', async (t) => {
  temporaryHome(t);
  // The first call marks the home as being taken before its first await, so the second is refused
  // without touching the disk.
  const [one, two] = await Promise.allSettled([acquireHostInstanceLock(), acquireHostInstanceLock()]);
  t.after(releaseHostInstanceLock);
  assert.equal(one.status, 'fulfilled');
  assert.equal(two.status === 'rejected' && two.reason.code, 'host-already-running');
  assert.equal(hasSingleInstanceLock(), true);
  releaseHostInstanceLock();
  assert.equal(hasSingleInstanceLock(), false);
  assert.equal((await startHost(t)).answer, 'owner');
});

test('a folder that others can open holds no lock, and is not changed', async (t) => {
  const folder = join(temporaryHome(t), 'host-runtime');
  mkdirSync(folder);
  chmodSync(folder, 0o750);
  await assert.rejects(acquireHostInstanceLock(), { code: 'host-ownership-directory-not-private' });
  assert.equal(statSync(folder).mode & 0o777, 0o750);
});

test('a damaged lock file keeps nobody out, and lets nobody in beside the owner', async (t) => {
  const folder = join(temporaryHome(t), 'host-runtime');
  mkdirSync(folder, { mode: 0o700 });
  const damage = () => writeFileSync(join(folder, 'instance.sqlite'), 'no database at all'.repeat(99));
  damage();
  assert.equal((await startHost(t)).answer, 'owner');
  // The owner has read its own database file by now, which on POSIX ends its lock. The newcomer
  // can therefore empty and lock the file, and only the answer on the socket turns it away.
  damage();
  assert.equal((await startHost(t)).answer, 'host-already-running');
});
