/*
 * Exercises `withFileLock` on real lock folders below a temporary root, including one held by a
 * child process. Each test has its own path, so no lock of one test delays another.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { FileLockReleaseError, withFileLock } from './file-lock.ts';

const root = mkdtempSync(join(tmpdir(), 'qor-lock-'));
after(() => rmSync(root, { recursive: true }));

test('a failing callback keeps its error and gives the lock back', async () => {
  const path = join(root, 'new', 'a');
  const failure = new Error('mine');
  await assert.rejects(
    withFileLock(path, () => Promise.reject(failure)),
    (error) => error === failure,
  );
  // With no retries, a lock left over from the failed call would reject at once. The file can be
  // read although no callback wrote it, since it is opened for appending before the callback runs.
  assert.equal(await withFileLock(path, () => readFileSync(path, 'utf8'), { retries: 0 }), '');
});

test('a lock that cannot be released reports the finished work', async () => {
  const path = join(root, 'b');
  const removeLock = () => {
    // The lock is a folder; a plain file in its place makes the removal fail after the callback
    // has succeeded.
    rmSync(`${path}.lock`, { recursive: true });
    writeFileSync(`${path}.lock`, '');
    return 'done';
  };
  await assert.rejects(
    withFileLock(path, removeLock),
    (error) => error instanceof FileLockReleaseError && error.result === 'done' && error.releaseError instanceof Error,
  );
});

test('another process is kept out', async () => {
  const path = join(root, 'c');
  const script = `
    import { withFileLock } from ${JSON.stringify(import.meta.resolve('./file-lock.ts'))};
    await withFileLock(${JSON.stringify(path)}, async () => {
      process.stdout.write('held');
      for await (const _ of process.stdin);
    });`;
  const child = spawn(process.execPath, ['--input-type=module', '-e', script], { stdio: ['pipe', 'pipe', 'inherit'] });
  // The child prints from inside its callback, so the first output proves that it holds the lock.
  // It keeps it until its input ends.
  await once(child.stdout, 'data');
  await assert.rejects(
    withFileLock(path, () => 'entered', { retries: 0 }),
    { code: 'ELOCKED' },
  );
  child.stdin.end();
  await once(child, 'exit');
  assert.equal(await withFileLock(path, () => 'entered', { retries: 0 }), 'entered');
});

test('the lock of a killed process is waited for until it no longer counts', async () => {
  const path = join(root, 'd');
  mkdirSync(`${path}.lock`);
  const silentSince = Date.now() / 1000 - 8;
  // The lock looks 8 seconds old and counts for 10. The first tries fail, and the waits of 50,
  // 100, 200, 400 and then 500 ms carry on past the remaining 2 seconds.
  utimesSync(`${path}.lock`, silentSince, silentSince);
  assert.equal(await withFileLock(path, () => 'entered'), 'entered');
});

// Thirty retries would wait almost 14 seconds, so the timeout of 8 fails the test if this error
// were retried like a held lock.
test('a place that takes no lock is refused at once', { timeout: 8_000 }, async () => {
  const path = join(root, 'e'.repeat(252)); // there is no room for the ending of the lock's name
  await assert.rejects(
    withFileLock(path, () => 'entered'),
    { code: 'ENAMETOOLONG' },
  );
});
