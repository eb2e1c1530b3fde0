/*
 * Runs copies, moves and hand-made transfers against real files in a temporary project and checks
 * both the result and what is left on disk. Copies and moves go through their tools, while the
 * transfer helper hands a test the source and the sink, so that it can disturb the disk between
 * two steps. The project is emptied before each test, so names can be used again.
 */
import assert from 'node:assert/strict';
import {
  chmodSync,
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { beforeEach, test } from 'node:test';
import type { ToolExecutionContext } from '../../tool-execution/contracts.ts';
import { toolBench } from '../tools.fixture.ts';
import { CopyPathTool } from './copy-path.ts';
import { MoveFileTool } from './move-file.ts';
import { runOwnedTransfer, type TransferResult, type TransferWork } from './owned-transfer.ts';
import { TRANSFER_LIMITS } from './transfer-limits.ts';

const { base, project, at, put, text, call } = toolBench();
beforeEach(() => {
  for (const name of readdirSync(project)) rmSync(at(name), { recursive: true });
});

/**
 * A refused copy does not throw here: its code and cleanup state are in the same JSON output as
 * the figures of a successful one.
 */
const copy = async (sourcePath: string, destinationPath: string, more: Partial<ToolExecutionContext> = {}) => {
  const { output } = await call(new CopyPathTool(), { sourcePath, destinationPath }, more);
  return JSON.parse(output);
};
const modeOf = (name: string) => (statSync(at(name)).mode & 0o777).toString(8);

test('a folder is copied with all that is in it, for its owner alone', async () => {
  put('a/run.sh', 'run');
  chmodSync(at('a/run.sh'), 0o755);
  // Larger than the 1 MiB that is buffered at once, so the buffer limit is reached before the end
  // of the file.
  put('a/b/c', Buffer.alloc(3_000_000, 7));
  mkdirSync(at('a/empty'));
  const { files, directories, bytesWritten, destinationPath } = await copy('a', 'z');
  // Two files, and three folders because z itself counts beside z/b and z/empty. The bytes are 3
  // for "run" and 3,000,000 for c.
  assert.deepEqual([files, directories, bytesWritten, destinationPath], [2, 3, 3_000_003, at('z')]);
  assert.ok(readFileSync(at('z/b/c')).equals(readFileSync(at('a/b/c'))));
  // Mode 755 becomes 700: only the owner's right to execute is carried over, and group and others
  // get nothing.
  assert.deepEqual(['z', 'z/run.sh', 'z/b/c', 'z/empty'].map(modeOf), ['700', '700', '600', '700']);
  assert.equal((await copy('a/run.sh', 'run.sh')).files, 1);
  assert.deepEqual([text('run.sh'), modeOf('run.sh')], ['run', '700']);
});

// The last column tells when a case fails: "not-created" if it was refused before the destination
// existed, "removed" if the copy had begun and was undone.
test('what cannot be copied whole leaves nothing behind', async () => {
  put('a/b/c', 'c');
  put('file', 'f');
  symlinkSync(at('file'), at('link'));
  put('links/one', 'x');
  symlinkSync(at('file'), at('links/two'));
  put('hard/one', 'x');
  linkSync(at('hard/one'), at('hard/two'));
  put('repository/.git/config', 'x');
  put('keys/.env', 'SECRET=1');
  // Many rows share the destination d, so a row that left it behind would make the following ones
  // fail with "destination-exists".
  for (const [source, destination, code, cleanup] of [
    ['a', 'file', 'destination-exists', 'not-created'],
    ['a', 'link', 'destination-exists', 'not-created'],
    ['a', 'a/b/d', 'source-destination-overlap', 'not-created'],
    ['a/b', 'a', 'source-destination-overlap', 'not-created'],
    ['a', 'none/d', 'invalid-destination-parent', 'not-created'],
    ['link', 'd', 'unsupported-entry', 'not-created'],
    ['links', 'd', 'unsupported-entry', 'removed'],
    ['hard', 'd', 'unsupported-entry', 'removed'],
    ['repository', 'd', 'protected-write-target', 'removed'],
    ['keys', 'd', 'path-denied', 'removed'],
    ['a', join(base, 'out'), 'path-denied', 'not-created'],
    [base, 'd', 'path-denied', 'not-created'],
    ['none', 'd', 'ENOENT', 'not-created'],
  ] as const) {
    const result = await copy(source, destination);
    assert.deepEqual([result.code, result.cleanup], [code, cleanup], `${source} to ${destination}: ${result.error}`);
  }
  // Covers the last rows, which no later row would reveal. The existing file named as a
  // destination above must be untouched as well.
  assert.ok(!existsSync(at('d')));
  assert.equal(text('file'), 'f');
});

/**
 * Runs a transfer that is expected to fail, with the test's own producer in place of the usual
 * copying, and returns the failure. A transfer that succeeds fails the test here.
 */
async function transfer(
  produce: (work: TransferWork) => Promise<void>,
  { signal, limits }: { signal?: AbortSignal; limits?: Partial<typeof TRANSFER_LIMITS> } = {},
): Promise<Extract<TransferResult, { ok: false }>> {
  put('source/a', 'aaaa');
  const request = { sourcePath: at('source'), destinationPath: at('d'), destinationKind: 'directory' } as const;
  const context = { cwd: project, abortSignal: signal ?? new AbortController().signal, metadata: {} };
  // Limits given by a test replace single values, and the rest stay the real ones.
  const result = await runOwnedTransfer(request, context, produce, { ...TRANSFER_LIMITS, ...limits });
  assert.equal(result.ok, false);
  return result as never;
}

/**
 * A function among the chunks runs when the consumer asks for more, so its effect falls between
 * two chunks.
 */
const bytes = async function* (...chunks: (string | (() => void))[]) {
  for (const chunk of chunks) {
    if (typeof chunk === 'string') yield Buffer.from(chunk);
    else chunk();
  }
};
const options = { expectedBytes: 4, ownerExecutable: false };

test('what others put in the place of a copy stays there, and is reported', async () => {
  const result = await transfer(async ({ sink }) => {
    await sink.file('b/c', bytes('aaaa'), options);
    // The finished copy is moved aside and a foreign file takes its name. The cleanup then finds
    // at d/b/c something that it did not create and has to leave it.
    renameSync(at('d/b/c'), at('d/b/moved'));
    writeFileSync(at('d/b/c'), 'foreign');
    await sink.file('e', bytes('aaaa'), options);
    // The transfer has to fail for the cleanup to run at all; this message must come through and
    // not be replaced by a cleanup error.
    throw new Error('stop');
  });
  assert.deepEqual([result.message, result.cleanup], ['stop', 'incomplete']);
  assert.ok(result.residualPaths!.includes(at('d/b/c')));
  assert.match(result.cleanupErrors![0]!, /^Cleanup preserved .*d\/b\/c: Owned destination entry changed/);
  assert.equal(text('d/b/c'), 'foreign');
  // One entry that cannot be removed must not keep the cleanup from removing the others.
  assert.ok(!existsSync(at('d/e')));
});

test('a folder that is swapped for a link takes nothing in', async () => {
  mkdirSync(at('elsewhere'));
  const result = await transfer(async ({ sink }) => {
    await sink.directory('b');
    rmSync(at('d/b'), { recursive: true });
    symlinkSync(at('elsewhere'), at('d/b'));
    // The registry still knows b as a folder, so the sink does not create it again; the swap has
    // to be noticed when the file below it is created.
    await sink.file('b/c', bytes('aaaa'), options);
  });
  assert.match(result.message, /^Owned destination entry changed/);
  assert.deepEqual(readdirSync(at('elsewhere')), []);
});

test('a source that changes while it is read ends the copy', async () => {
  // The replacement has the same four bytes in length, so size alone would not reveal it as it
  // does in the other two rows.
  for (const [name, change] of [
    ['grows', () => writeFileSync(at('source/a'), 'aaaaaaaa')],
    ['shrinks', () => writeFileSync(at('source/a'), 'a')],
    ['is replaced', () => renameSync(put('source/b', 'bbbb'), at('source/a'))],
  ] as const) {
    const result = await transfer(
      async ({ source, sink }) => {
        const chunks = source.read(join(source.path, 'a'));
        await sink.file(
          'a',
          (async function* () {
            // The first chunk is pulled by hand, which leaves the source open and partly read when
            // the change happens. The same generator then goes on and has to notice it.
            yield (await chunks.next()).value as Buffer;
            change();
            yield* chunks;
          })(),
          options,
        );
      },
      { limits: { bufferBytes: 2 } },
    );
    assert.deepEqual([result.code, result.cleanup], ['entry-changed', 'removed'], name);
  }
});

test('members keep to the rules', async () => {
  // Shared by all rows and aborted by the last one. A row added after that would start with an
  // aborted signal.
  const stop = new AbortController();
  // The sizes are set against the declared 4 bytes: five are too many, three too few, and a
  // payload limit of 3 refuses the file before it is read. The path "a/b/c" exceeds a depth of 2
  // by its three names and an entry limit of 2 by its three folders.
  for (const [code, produce, limits] of [
    ['path-denied', ({ sink }) => sink.directory('../x')],
    ['path-denied', ({ sink }) => sink.directory('/x')],
    ['path-denied', ({ sink }) => sink.directory('a\\b')],
    ['limit-exceeded', ({ sink }) => sink.directory('a/b/c'), { maxDepth: 2 }],
    ['limit-exceeded', ({ sink }) => sink.directory('a/b/c'), { maxEntries: 2 }],
    ['limit-exceeded', ({ sink }) => sink.file('a', bytes('aaaa'), options), { maxPayloadBytes: 3 }],
    ['entry-changed', ({ sink }) => sink.file('a', bytes('aaaaa'), options)],
    ['entry-changed', ({ sink }) => sink.file('a', bytes('aaa'), options)],
    ['destination-exists', async ({ sink }) => (await sink.directory('a'), await sink.directory('a'))],
    [
      'destination-exists',
      async ({ sink }) => (await sink.file('a', bytes('aaaa'), options), await sink.directory('a/b')),
    ],
    [
      'cancelled',
      ({ sink }) =>
        sink.file(
          'a',
          bytes('aa', () => stop.abort(), 'aa'),
          options,
        ),
    ],
  ] satisfies [string, (work: TransferWork) => Promise<void>, Partial<typeof TRANSFER_LIMITS>?][]) {
    const result = await transfer(produce, { signal: stop.signal, ...(limits && { limits }) });
    // The cleanup state is "removed" even where the first member is refused, because the
    // destination folder exists before the producer runs.
    assert.deepEqual([result.code, result.cleanup], [code, 'removed'], result.message);
  }
});

test('a file moves, and replaces another one only when that was asked for', async () => {
  // Gives the error text, or undefined for a move that worked. The overwrite field is left out
  // unless a test sets it, so the tool's default is tested too.
  const move = async (sourcePath: string, destinationPath: string, overwrite?: boolean) => {
    const input = { sourcePath, destinationPath, ...(overwrite !== undefined && { overwrite }) };
    return (await call(new MoveFileTool(), input)).error;
  };
  put('a', 'a');
  put('b', 'b');
  mkdirSync(at('folder'));
  symlinkSync(at('b'), at('link'));
  assert.match((await move('a', 'b'))!, /already exists/);
  assert.match((await move('a', 'folder', true))!, /destination is not a regular file/);
  assert.match((await move('link', 'c'))!, /requires a regular source file/);
  assert.match((await move('a', '.git/hooks/x'))!, /^Sensitive path/);
  // Four refused moves must have changed neither file.
  assert.deepEqual([text('a'), text('b')], ['a', 'b']);
  // The folders new and new/deep do not exist yet, so the move has to create them.
  assert.equal(await move('a', 'new/deep/a'), undefined);
  assert.equal(await move('new/deep/a', 'b', true), undefined);
  assert.equal(text('b'), 'a');
  // The file is gone from its old folder and no temporary file stayed there.
  assert.deepEqual(readdirSync(at('new/deep')), []);
});
