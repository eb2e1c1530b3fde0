/*
 * Starts the privacy enforcement on temporary homes in different states and looks at what is left
 * on disk, which diagnostics come back and which reason for refusal is recorded. The cases are a
 * fresh home, old settings to move, a set-up cut off at several points, a folder that needs
 * recovery, a home open to others and a configuration folder moved aside. The boot helper does the
 * same two steps for all of them and records the facts passed to the manifest callback.
 */
import assert from 'node:assert/strict';
import { chmodSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { enforceQorHomePrivacy, type ManifestFacts } from './boot-enforcement.ts';
import { qorHomeConfigurationDirectory } from './configuration/configuration-directory.ts';
import { qorHomeRefusalReason } from './home-refusal.ts';
import { ensureQorHomePrivate } from './posix-privacy.ts';
import { QOR_HOME_CONFIGURATION_MARKER, QOR_HOME_TRUST_MANIFEST } from './qor-home.ts';
import { temporaryHome } from './temporary-home.fixture.ts';

/**
 * Shared by all tests and never emptied, so a test reads the last element directly after its own
 * boot.
 */
const facts: ManifestFacts[] = [];
/**
 * The argument is evaluated first, so ensureQorHomePrivate has looked at the home before the
 * enforcement gets its result.
 */
const boot = (home: string) =>
  enforceQorHomePrivacy(home, ensureQorHomePrivate(home), (found) => {
    facts.push(found);
    return 'manifest';
  });

const preserved = (home: string) => readdirSync(home).filter((name) => name.includes('.post-migration-'));

test('a fresh home gets a finished configuration folder and keeps nothing aside', (t) => {
  const home = temporaryHome(t);
  assert.deepEqual(boot(home), []);
  const directory = join(home, 'config');
  assert.equal(qorHomeConfigurationDirectory(), directory);
  assert.deepEqual(facts.at(-1), { hadLegacyConfiguration: false, hasCommittedSibling: false });
  // The name is passed as the message, so a failure tells which file has the wrong mode.
  for (const name of readdirSync(directory)) assert.equal(statSync(join(directory, name)).mode & 0o777, 0o600, name);
  assert.equal(readFileSync(join(directory, QOR_HOME_TRUST_MANIFEST), 'utf8'), 'manifest');
  // A second start on a finished home must change nothing and report nothing.
  assert.deepEqual(boot(home), []);
  assert.deepEqual(preserved(home), []);
});

test('only stricter settings survive the move; the rest is kept for the user to look at', (t) => {
  const home = temporaryHome(t);
  const legacy = JSON.stringify({
    permissions: { blockReadsOutsideWorkingDirectories: true, mode: 'allow-all' },
    chat: { systemPrompt: 'planted' },
  });
  writeFileSync(join(home, 'settings.json'), legacy);
  // A link in the place of an old file is to be reported, although its target is a regular file in
  // the same home.
  symlinkSync('settings.json', join(home, 'policy.json'));
  const diagnostics = boot(home);
  const settings = readFileSync(join(home, 'config', 'settings.json'), 'utf8');
  // Of the three old values only the one that restricts reading is carried over. The mode that
  // allows everything and the system prompt are dropped and survive only in the preserved copy.
  assert.equal(settings, '{"permissions":{"blockReadsOutsideWorkingDirectories":true}}\n');
  const [copy] = preserved(home);
  assert.match(copy!, /^settings\.json\.post-migration-\d{8}T\d{9}Z$/);
  assert.equal(readFileSync(join(home, copy!), 'utf8'), legacy);
  assert.ok(diagnostics.includes(`Legacy configuration preserved at ${join(home, copy!)}`));
  assert.ok(diagnostics.includes(`Legacy configuration is a link or non-regular file: ${join(home, 'policy.json')}`));

  // The same bytes again, as after a start that was cut off between the copy and the removal.
  writeFileSync(join(home, 'settings.json'), legacy);
  boot(home);
  // The copy already holds these bytes, so no second one may appear, yet the old file must still
  // be removed.
  assert.deepEqual(preserved(home), [copy]);
  assert.ok(!readdirSync(home).includes('settings.json'));
});

test('an interrupted set-up is finished by the next start, from whichever point it was left', (t) => {
  const home = temporaryHome(t);
  boot(home);
  const directory = join(home, 'config');
  const order = [QOR_HOME_CONFIGURATION_MARKER, QOR_HOME_TRUST_MANIFEST, '.qor-config-sources.json', 'policy.json'];
  // Each round removes one file more than the last: round 0 the marker, round 1 the marker and the
  // manifest, and so on up to all four. The boot inside the round restores them, so the next one
  // starts from a complete folder.
  for (const [index] of order.entries()) {
    for (const name of order.slice(0, index + 1)) rmSync(join(directory, name));
    // A half-written temporary file, as a stop in the middle of a write would leave. The exact
    // listing below shows that it is cleared away too.
    writeFileSync(join(directory, `.${order[index]}.migration-1`), 'ha');
    assert.deepEqual(boot(home), []);
    assert.deepEqual(readdirSync(directory).toSorted(), [...order, 'settings.json'].toSorted());
  }
});

test('an unfinished folder with other content is refused for recovery, and left as it is', (t) => {
  const home = temporaryHome(t);
  const directory = join(home, 'config');
  // The folder is private, so the refusal must come from its content and not from its permissions.
  mkdirSync(directory, { mode: 0o700 });
  writeFileSync(join(directory, 'settings.json'), '{"planted":true}');
  assert.deepEqual(boot(home), [`Configuration requires recovery: ${join(directory, 'settings.json')}`]);
  assert.equal(qorHomeRefusalReason(), 'recovery');
  assert.deepEqual(readdirSync(directory), ['settings.json']);
  // While recovery is pending, the home itself is given as the configuration directory and not the
  // unfinished folder.
  assert.equal(qorHomeConfigurationDirectory(), home);
});

test('a home that others can write to is refused and gets nothing', (t) => {
  const home = temporaryHome(t);
  chmodSync(home, 0o777);
  // No diagnostic is returned in this case; the refusal shows only in the recorded reason.
  assert.deepEqual(boot(home), []);
  assert.equal(qorHomeRefusalReason(), 'permissions');
  assert.deepEqual(readdirSync(home), []);
});

test('a configuration folder that was moved aside is noticed', (t) => {
  const home = temporaryHome(t);
  const aside = join(home, 'config.old');
  mkdirSync(aside, { mode: 0o700 });
  // The marker inside is what counts as a finished configuration, here under the name config.old
  // beside the place where config belongs. The fresh home in the first test has no such folder and
  // gives false.
  writeFileSync(join(aside, QOR_HOME_CONFIGURATION_MARKER), 'qor configuration 1\n');
  boot(home);
  assert.equal(facts.at(-1)?.hasCommittedSibling, true);
});
