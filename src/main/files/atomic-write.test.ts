/*
 * Tests the atomic writers on real files below one temporary root, which is removed at the end.
 * For the synchronous writer, one entry of nodeOperations is replaced by a function that throws,
 * or that kills the child process it runs in. The target must then hold one whole text: the old
 * one up to the rename, the new one after it. The remaining tests cover a write that is declined
 * and the modes and cleanup of the asynchronous writer.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import {
  isCommittedWriteError,
  nodeOperations,
  writeUtf8FileAtomic,
  writeUtf8FileAtomicSync,
  type AtomicWriteOperations,
} from './atomic-write.ts';

const root = mkdtempSync(join(tmpdir(), 'qor-atomic-'));
after(() => rmSync(root, { recursive: true }));

/**
 * Each call makes a folder of its own, so a listing of it shows any file that a write left behind.
 */
function fileWith(text: string) {
  const folder = mkdtempSync(join(root, 'f-'));
  const path = join(folder, 'state.json');
  writeFileSync(path, text);
  return { folder, path, read: () => readFileSync(path, 'utf8') };
}

/**
 * The parent steps act on the folder after the rename, when the new text is already in place.
 */
const steps = ['open', 'fsync', 'close', 'rename', 'parent open', 'parent fsync', 'parent close'] as const;

/** The real operations, with `fail` called in place of one step. */
function failingAt(step: (typeof steps)[number], fail: () => never): AtomicWriteOperations {
  const parent = step.startsWith('parent ');
  const name = step.replace('parent ', '') as 'open' | 'fsync' | 'close' | 'rename';
  let calls = 0;
  const real = nodeOperations[name] as (...args: unknown[]) => unknown;
  // File and folder go through the same operations, so the count tells them apart: "fsync" fails
  // on the first call of fsync, "parent fsync" lets that one pass and fails on the second.
  return { ...nodeOperations, [name]: (...args: unknown[]) => (++calls === (parent ? 2 : 1) ? fail() : real(...args)) };
}

for (const step of steps) {
  test(`a failing ${step} leaves one whole text and no other file`, () => {
    const { folder, path, read } = fileWith('old');
    const cause = new Error(step);
    const operations = failingAt(step, () => {
      throw cause;
    });
    const committed = step.startsWith('parent ');
    // Before the rename the cause itself is thrown. After it the cause is wrapped in an error
    // marked as committed, which tells a caller that the new text stands despite the failure.
    assert.throws(
      () => writeUtf8FileAtomicSync(path, 'new', 0o600, operations),
      (error: Error) => isCommittedWriteError(error) === committed && (committed ? error.cause : error) === cause,
    );
    assert.equal(read(), committed ? 'new' : 'old');
    assert.deepEqual(readdirSync(folder), ['state.json']);
  });
}

test('a process killed at any step leaves the old text or the new one', () => {
  // The child kills itself with SIGKILL, which no handler or finally block can catch, so only the
  // order of the steps protects the file. The text is 300,000 characters long and is compared in
  // full, so a partly written file would show.
  const script = `
    import { nodeOperations, writeUtf8FileAtomicSync } from ${JSON.stringify(import.meta.resolve('./atomic-write.ts'))};
    const [path, name, call] = process.argv.slice(1);
    let calls = 0;
    const real = nodeOperations[name];
    const die = (...args) => (++calls === Number(call) ? process.kill(process.pid, 'SIGKILL') : real(...args));
    writeUtf8FileAtomicSync(path, 'new'.repeat(100_000), 0o600, { ...nodeOperations, [name]: die });`;
  // The second fsync is that of the folder and follows the rename, hence the new text; the other
  // two kills come before the rename takes effect.
  for (const [name, call, survivor] of [
    ['fsync', 1, 'old'],
    ['rename', 1, 'old'],
    ['fsync', 2, 'new'.repeat(100_000)],
  ] as const) {
    const { path, read } = fileWith('old');
    const child = spawnSync(process.execPath, ['--input-type=module', '-e', script, '--', path, name, String(call)]);
    // Makes sure that the child died at the chosen step and did not fail earlier, for example on
    // its import.
    assert.equal(child.signal, 'SIGKILL', child.stderr.toString());
    assert.equal(read(), survivor);
  }
});

test('a declined write changes nothing', () => {
  const { folder, path, read } = fileWith('old');
  // The function in third place decides whether to write, and its refusal comes back as false.
  assert.equal(
    writeUtf8FileAtomicSync(path, 'new', () => false),
    false,
  );
  assert.equal(read(), 'old');
  assert.deepEqual(readdirSync(folder), ['state.json']);
  // With such a function the mode moves to fourth place.
  assert.equal(
    writeUtf8FileAtomicSync(path, 'new', () => true, 0o640),
    true,
  );
  assert.equal(statSync(path).mode & 0o777, 0o640);
});

test('the asynchronous writer makes owner-only folders and files, and cleans up after a failure', async () => {
  const folder = join(root, 'deep', 'er');
  const path = join(folder, 'state.json');
  await writeUtf8FileAtomic(path, 'text');
  assert.equal(readFileSync(path, 'utf8'), 'text');
  // Neither folder existed before, so the writer itself made them with these modes.
  assert.deepEqual([statSync(folder).mode & 0o777, statSync(path).mode & 0o777], [0o700, 0o600]);
  // A file cannot take the place of an existing folder, so this write has to fail; the listing
  // below then shows that nothing was left beside the folder.
  await assert.rejects(writeUtf8FileAtomic(folder, 'a folder stands here'));
  assert.deepEqual(readdirSync(join(root, 'deep')), ['er']);
});
