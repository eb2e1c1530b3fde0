/*
 * Tests where a protected file is looked for, which kinds and sizes are refused, when a missing
 * file is an error, and when access lists are read again. The POSIX cases work on real files and
 * links; the last test plays a Windows backend, which it has to remove afterwards because the
 * backend is shared by the whole process.
 */
import assert from 'node:assert/strict';
import { mkdirSync, renameSync, statSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { QorHomeBoundaryError } from './home-errors.ts';
import { readProtectedConfigurationFile, withOwnerMutation } from './protected-read.ts';
import { QOR_HOME_CONFIGURATION_MARKER, QOR_HOME_CONFIGURATION_MARKER_CONTENT } from './qor-home.ts';
import { temporaryHome } from './temporary-home.fixture.ts';
import { setWindowsHomeBackend } from './windows-backend.ts';
import { playWindows } from './windows-backend.fixture.ts';

/**
 * Once this folder stands with its marker, a path that names a file in the home is read from here
 * instead.
 */
function committedFolder(home: string): string {
  const directory = join(home, 'config');
  mkdirSync(directory, { mode: 0o700 });
  writeFileSync(join(directory, QOR_HOME_CONFIGURATION_MARKER), QOR_HOME_CONFIGURATION_MARKER_CONTENT);
  return directory;
}

test('a protected file is read from where the home keeps it now', (t) => {
  const home = temporaryHome(t);
  const file = join(home, 'qor-secrets.json');
  assert.equal(readProtectedConfigurationFile(file), undefined);
  const directory = committedFolder(home);
  // No home is named, so a missing file is no error even though the configuration folder exists.
  assert.equal(readProtectedConfigurationFile(file), undefined);
  writeFileSync(join(directory, 'qor-secrets.json'), 'secret');
  assert.equal(readProtectedConfigurationFile(file)?.toString(), 'secret');
});

const limit = 4 * 1024 * 1024;

// Truncating an empty file upwards gives it its size without writing megabytes. Only more than the
// limit is refused: 4194304 bytes pass, 4194305 do not.
for (const [name, prepare, message] of [
  ['a file at the size limit', (file) => (writeFileSync(file, ''), truncateSync(file, limit)), undefined],
  ['a larger file', (file) => (writeFileSync(file, ''), truncateSync(file, limit + 1)), /exceeds the size limit/],
  [
    'a link to a file',
    (file) => (writeFileSync(`${file}.real`, ''), symlinkSync(`${file}.real`, file)),
    /not a regular/,
  ],
  ['a link to nothing', (file) => symlinkSync(`${file}.gone`, file), /not a regular file/],
  ['a folder', (file) => mkdirSync(file), /not a regular file/],
] as const satisfies [string, (file: string) => void, RegExp | undefined][]) {
  test(`a protected read ${message ? 'refuses' : 'takes'} ${name}`, (t) => {
    const file = join(temporaryHome(t), 'x.json');
    prepare(file);
    const read = () => readProtectedConfigurationFile(file);
    // The link to nothing matters here: it must be refused as a link and not pass for a missing
    // file, which would give undefined.
    if (!message) assert.equal(read()?.length, limit);
    else assert.throws(read, (error) => error instanceof QorHomeBoundaryError && message.test(error.message));
  });
}

test('a file that the configuration folder always has is missed', (t) => {
  const home = temporaryHome(t);
  const file = join(home, 'settings.json');
  assert.equal(readProtectedConfigurationFile(file, home), undefined);
  committedFolder(home);
  // The configuration directory is no longer the home itself, and with the home named that alone
  // makes a missing file an error.
  assert.throws(() => readProtectedConfigurationFile(file, home), /disappeared or is missing after migration/);
});

// Change times come in steps of some milliseconds.
function changeNoticeably(directory: string): void {
  const { ctimeNs } = statSync(directory, { bigint: true });
  // Every round adds a new name, because writing to an existing file would not change the time of
  // the folder.
  for (let count = 0; statSync(directory, { bigint: true }).ctimeNs === ctimeNs; count += 1) {
    writeFileSync(join(directory, `foreign-${ctimeNs}-${count}`), '');
  }
}

test('on Windows access lists are judged again only when somebody else changed the folder', async (t) => {
  const home = temporaryHome(t);
  const directory = committedFolder(home);
  const file = join(directory, 'qor-secrets.json');
  writeFileSync(file, 'one');
  const windows = playWindows({ configurationDirectory: () => directory });
  t.after(() => setWindowsHomeBackend(undefined));
  const read = () => readProtectedConfigurationFile(join(home, 'qor-secrets.json'))?.toString();

  assert.equal(read(), 'one');
  // The first read has judged the folder. Emptying the record shows whether later reads ask for
  // access lists again.
  windows.accessReads.length = 0;
  assert.equal(read(), 'one');
  // The rename changes the folder and puts another file at the path, yet as a declared change of
  // our own it costs no new look at the access lists.
  await withOwnerMutation(file, () => {
    writeFileSync(`${file}.new`, 'two');
    renameSync(`${file}.new`, file);
  });
  assert.equal(read(), 'two');
  assert.equal(windows.accessReads.length, 0);

  // A foreign entry makes the next read judge again; the folder is still closed to others, so the
  // content is returned all the same.
  changeNoticeably(directory);
  assert.equal(read(), 'two');
  assert.ok(windows.accessReads.includes(directory));
  // The same foreign change, now with the folder open to others, has to end in a refusal.
  windows.openToOthers.add(directory);
  changeNoticeably(directory);
  assert.throws(read, /Configuration boundary protection is unverified/);
});
