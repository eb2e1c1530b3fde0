/*
 * Exercises the configuration lookup and its verification on temporary homes with real files,
 * links and modes. Most cases build a finished folder with commit, change one thing about it and
 * look at the answer or the error. Since committedHomes and the record of refusals live as long as
 * the process, each test takes a home of its own.
 */
import assert from 'node:assert/strict';
import { chmodSync, mkdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { configurationFilePath, qorHomeConfigurationDirectory } from './configuration-directory.ts';
import { verifyQorHomeConfiguration } from './configuration-verification.ts';
import { QorHomeBoundaryError } from '../home-errors.ts';
import { setQorHomeConfigurationRefusedAtBoot } from '../home-refusal.ts';
import { QOR_HOME_CONFIGURATION_MARKER, QOR_HOME_CONFIGURATION_MARKER_CONTENT } from '../qor-home.ts';
import { temporaryHome } from '../temporary-home.fixture.ts';

/**
 * Builds the folder by hand, without the real commit. Mode 0o700 passes the owner-only check, and
 * another text gives a folder whose marker is invalid.
 */
function commit(home: string, text = QOR_HOME_CONFIGURATION_MARKER_CONTENT): string {
  const directory = join(home, 'config');
  mkdirSync(directory, { mode: 0o700 });
  writeFileSync(join(directory, QOR_HOME_CONFIGURATION_MARKER), text);
  return directory;
}

// The steps build on each other: the lookup after commit records the home as committed, and only
// because of that do the later lookups throw instead of answering the home.
test('configuration moves into its folder once, and never back', (t) => {
  const home = temporaryHome(t);
  assert.equal(qorHomeConfigurationDirectory(), home);
  const directory = commit(home);
  assert.equal(qorHomeConfigurationDirectory(), directory);
  assert.equal(configurationFilePath(join(home, 'qor-secrets.json')), join(directory, 'qor-secrets.json'));
  // Only files lying directly in the home are redirected; one in a subfolder keeps its path.
  assert.equal(configurationFilePath(join(home, 'logs', 'a.log')), join(home, 'logs', 'a.log'));

  rmSync(join(directory, QOR_HOME_CONFIGURATION_MARKER));
  assert.throws(() => qorHomeConfigurationDirectory(), { message: 'Configuration commit marker is missing' });
  renameSync(directory, join(home, 'aside'));
  assert.throws(() => qorHomeConfigurationDirectory(), { message: 'Committed configuration directory is missing' });
});

// Each row damages a finished folder in one way and names a part of the message expected for it.
// The last two turn on mode bits: 0o750 leaves group bits on the folder, and 0o775 leaves group
// write on the home.
for (const [name, spoil, message] of [
  [
    'a marker with one more byte',
    (_, marker) => writeFileSync(marker, 'x', { flag: 'a' }),
    /marker content is invalid/,
  ],
  [
    'a marker that is a link',
    (home, marker) => {
      renameSync(marker, join(home, 'elsewhere'));
      symlinkSync(join(home, 'elsewhere'), marker);
    },
    /marker is not a regular file/,
  ],
  [
    'a folder that is a link',
    (home) => {
      renameSync(join(home, 'config'), join(home, 'elsewhere'));
      symlinkSync(join(home, 'elsewhere'), join(home, 'config'));
    },
    /directory is a link or is not a directory/,
  ],
  ['a folder that others can read', (home) => chmodSync(join(home, 'config'), 0o750), /directory protection is unver/],
  ['a home that others can write to', (home) => chmodSync(home, 0o775), /Fix it with: chmod go-w '/],
] as const satisfies [string, (home: string, marker: string) => void, RegExp][]) {
  test(`configuration is not read from ${name}`, (t) => {
    const home = temporaryHome(t);
    // The folder is committed before spoil runs, because arguments are evaluated first. No lookup
    // has happened yet, so the damage is met by a full verification.
    spoil(home, join(commit(home), QOR_HOME_CONFIGURATION_MARKER));
    assert.throws(
      () => qorHomeConfigurationDirectory(),
      (error) =>
        error instanceof QorHomeBoundaryError && error.path === join(home, 'config') && message.test(error.message),
    );
  });
}

test('recovery removes an invalid marker, so that the folder counts as unfinished', (t) => {
  const home = temporaryHome(t);
  commit(home, 'half');
  // With `false` the invalid marker is reported and stays; with `true` it is removed and the
  // folder counts as unfinished. This home was never seen finished, so the lookup may still answer
  // its root.
  assert.throws(() => verifyQorHomeConfiguration(home, false), QorHomeBoundaryError);
  assert.equal(verifyQorHomeConfiguration(home, true), false);
  assert.equal(qorHomeConfigurationDirectory(), home);
});

test('the settings of a refused home are still found', (t) => {
  const home = temporaryHome(t);
  const directory = commit(home);
  // This mode would fail the check of the home. The lookup for a refused home leaves protection
  // aside and only asks whether the folder carries a valid marker.
  chmodSync(home, 0o777);
  setQorHomeConfigurationRefusedAtBoot(home);
  assert.equal(qorHomeConfigurationDirectory(), directory);
});
