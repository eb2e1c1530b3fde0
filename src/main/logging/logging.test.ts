/*
 * Runs the log from a module's call down to the files on disk, then the removal of old pieces, the
 * retention limits and the console form. The files are real ones in temporary folders, which are
 * removed after the last test. The log target and QOR_LOG_FORMAT are shared by the whole process,
 * so the tests that change them put them back.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { clampLogRetentionDays, logDay, pruneLogDirectory, pruneLogsByAge } from './log-files.ts';
import { attachLogTarget, createLogger } from './logger.ts';
import { createRollingLogSink } from './rolling-log-sink.ts';

const folders: string[] = [];
after(() => folders.forEach((folder) => rmSync(folder, { recursive: true })));

function folderWith(files: Record<string, number>): string {
  const folder = mkdtempSync(join(tmpdir(), 'qor-logs-'));
  folders.push(folder);
  for (const [name, size] of Object.entries(files)) writeFileSync(join(folder, name), 'x'.repeat(size));
  return folder;
}

test('what modules log arrives structured, without the home folder, in pieces that only the user can read', () => {
  const dir = folderWith({});
  // The first line carries a stack and passes 150 bytes, which closes piece 1 after the write and
  // opens piece 2. The short second line leaves room there.
  const sink = createRollingLogSink({ dir, maxBytes: 150 });
  attachLogTarget(sink);
  const log = createLogger('app-zoom');
  log.warn({ err: new Error('boom'), folder: join(homedir(), 'x') }, 'main: %s took %d ms', 'it', 3);
  log.info('next');
  attachLogTarget(undefined);
  sink.destroy();

  const [first, second] = [1, 2].map((piece) => join(dir, `qor-${logDay()}.${piece}.log`)) as [string, string];
  const { time, err, ...rest } = JSON.parse(readFileSync(first, 'utf8'));
  assert.deepEqual(rest, { level: 'warn', module: 'app-zoom', folder: join('~', 'x'), msg: 'main: it took 3 ms' });
  assert.ok(Date.parse(time) && err.stack.includes('boom'));
  assert.match(readFileSync(second, 'utf8'), /"msg":"next"/);
  assert.equal(statSync(first).mode & 0o777, 0o600);
  assert.equal(createRollingLogSink({ dir, maxBytes: 150 }).currentFile, second, 'a piece with room is continued');
});

test('a day keeps its newest pieces, the total its newest files, and the piece being written always stays', () => {
  const days = { 'qor-2027-01-01.2.log': 10, 'qor-2027-01-01.10.log': 10, 'qor-2027-01-01.1.log': 10 };
  const folder = folderWith({ ...days, 'qor-2027-01-02.1.log': 10, 'notes.txt': 1000 });
  const keepFile = join(folder, 'qor-2027-01-01.1.log');
  // Pieces sort by number, so 1, 2, 10: a limit of one would drop 1 and 2, but 1 is being written.
  // Next, 30 bytes stand against 20: 1 is passed over again, and dropping 10 is enough.
  assert.deepEqual(pruneLogDirectory(folder, { maxFilesPerDay: 1, keepFile }), ['qor-2027-01-01.2.log']);
  assert.deepEqual(pruneLogDirectory(folder, { maxTotalBytes: 20, keepFile }), ['qor-2027-01-01.10.log']);
  assert.deepEqual(readdirSync(folder).sort(), ['notes.txt', 'qor-2027-01-01.1.log', 'qor-2027-01-02.1.log']);
});

test('days are removed by the number that the user keeps', () => {
  const folder = folderWith({ 'qor-2027-01-01.1.log': 1, 'qor-2027-01-02.1.log': 1, 'qor-2027-01-03.1.log': 1 });
  // Two days with today included: 3 January less one day makes 2 January the oldest that stays.
  assert.deepEqual(pruneLogsByAge(folder, 2, Date.UTC(2027, 0, 3, 23)), ['qor-2027-01-01.1.log']);
});

// Whole numbers are held between 1 and 365; anything else, such as 2.5 or the text '30', becomes
// 7.
for (const [value, days] of [
  [0, 1],
  [400, 365],
  [2.5, 7],
  ['30', 7],
  [30, 30],
] as const) {
  test(`retention ${JSON.stringify(value)} means ${days} days`, () => assert.equal(clampLogRetentionDays(value), days));
}

test('a console logger shows a record after the message that it belongs to', (t) => {
  t.mock.method(console, 'warn', () => {});
  // The variable is read at every call, so setting it after the import still works.
  process.env.QOR_LOG_FORMAT = 'console';
  createLogger('x').warn({ a: 1 }, 'took %d ms', 3);
  createLogger('x').warn({ a: 1 });
  delete process.env.QOR_LOG_FORMAT;
  assert.deepEqual(
    (console.warn as unknown as { mock: { calls: { arguments: unknown[] }[] } }).mock.calls.map((c) => c.arguments),
    [
      ['%s', '[x] took 3 ms', { a: 1 }],
      ['%s', '[x] ', { a: 1 }],
    ],
  );
});
