/*
 * Runs the configuration checks against real files in a temporary home, with access lists and
 * program answers supplied by the test. Each test sets up its own backend through play, changes
 * the files or lists, and asks again for the configuration folder or its verification. Results
 * depend on what earlier calls in the same test left remembered, so the order of steps within a
 * test matters.
 */
import assert from 'node:assert/strict';
import { mkdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { qorHomeConfigurationDirectory } from '../configuration/configuration-directory.ts';
import { verifyQorHomeConfiguration } from '../configuration/configuration-verification.ts';
import { QOR_HOME_CONFIGURATION_MARKER, QOR_HOME_CONFIGURATION_MARKER_CONTENT } from '../qor-home.ts';
import { temporaryHome } from '../temporary-home.fixture.ts';
import { setWindowsHomeBackend } from '../windows-backend.ts';
import { createWindowsHomeBackend } from './create-backend.ts';
import { EVERYONE, entry, ownerOnly, recordedWindows } from './recorded-windows.fixture.ts';

function play(t: TestContext, reply?: Parameters<typeof recordedWindows>[1]) {
  const home = temporaryHome(t);
  const directory = join(home, 'config');
  // Paths added here get the list that also grants to everyone; the lookup happens at each read,
  // so a test can change it midway.
  const open = new Set<string>();
  const access = { ...ownerOnly, aces: [...ownerOnly.aces, entry(EVERYONE, 0x1f01ff)] };
  const tools = recordedWindows((path) => (open.has(path) ? access : ownerOnly), reply);
  setWindowsHomeBackend(createWindowsHomeBackend(tools));
  process.env.SystemRoot = 'C:\\Windows';
  // The backend and the environment variable belong to the whole process and would otherwise reach
  // later tests.
  t.after(() => {
    setWindowsHomeBackend(undefined);
    delete process.env.SystemRoot;
  });
  const writeMarker = (text = QOR_HOME_CONFIGURATION_MARKER_CONTENT) =>
    writeFileSync(join(directory, QOR_HOME_CONFIGURATION_MARKER), text);
  return { home, directory, tools, open, writeMarker };
}

test('the configuration is found without starting a program, until something changes', (t) => {
  const { home, directory, tools, writeMarker } = play(t);
  assert.equal(qorHomeConfigurationDirectory(), home);
  mkdirSync(directory);
  assert.equal(qorHomeConfigurationDirectory(), home);
  writeMarker();
  assert.equal(qorHomeConfigurationDirectory(), directory);
  const { looks } = tools;
  assert.equal(qorHomeConfigurationDirectory(), directory);
  // An equal count shows that the second answer came from open handles alone.
  assert.equal(tools.looks, looks);
  // The same text is written again, yet the marker's change time moves, which is enough to have
  // the folder judged anew.
  writeMarker();
  assert.equal(qorHomeConfigurationDirectory(), directory);
  assert.ok(tools.looks > looks);

  rmSync(join(directory, QOR_HOME_CONFIGURATION_MARKER));
  // The home was seen as committed above, so a missing marker is now an error and no longer means
  // falling back to the home.
  assert.throws(() => qorHomeConfigurationDirectory(), { message: 'Configuration commit marker is missing' });
  rmSync(directory, { recursive: true });
  assert.throws(() => qorHomeConfigurationDirectory(), { message: 'Committed configuration directory is missing' });
});

test('a configuration that others can reach, or that is a link, is refused', (t) => {
  const { home, directory, open, writeMarker } = play(t);
  mkdirSync(directory);
  writeMarker();
  open.add(directory);
  assert.throws(() => qorHomeConfigurationDirectory(), { message: 'Configuration boundary protection is unverified' });
  open.clear();
  open.add(home);
  assert.throws(() => qorHomeConfigurationDirectory(), { message: 'Configuration home protection is unverified' });
  // The home is still open to others here, but links are checked before any access list is read,
  // so the link is what gets reported.
  renameSync(directory, join(home, 'aside'));
  symlinkSync(join(home, 'aside'), directory);
  assert.throws(() => qorHomeConfigurationDirectory(), {
    message: 'Configuration directory is a link or is not a directory',
  });
});

test('a folder that changes while it is judged is refused', (t) => {
  const { home, directory, tools, writeMarker } = play(t);
  mkdirSync(directory);
  writeMarker();
  const judged = recordedWindows(() => ownerOnly);
  tools.readDacls = (paths, options) => {
    const facts = judged.readDacls(paths, options);
    // Content is only asked for with the marker, the last read of the judgement. Swapping the
    // folder now leaves a valid verdict on the old one, and only the second pinning can notice.
    if (options?.content) {
      // Moved aside instead of deleted, the old folder keeps its file index, so the new one cannot
      // be given the same.
      renameSync(directory, join(home, 'aside'));
      mkdirSync(directory);
      writeMarker();
    }
    return facts;
  };
  assert.throws(() => qorHomeConfigurationDirectory(), {
    message: 'Configuration directory changed during verification',
  });
});

test('only a start may recover what an interrupted one left', (t) => {
  // Read anew by the reply function at each request, so assigning it changes the next answer.
  let answer: object = { committed: false };
  const { home, directory, tools, writeMarker } = play(t, () => answer);
  mkdirSync(directory);
  writeMarker('half');
  assert.throws(() => verifyQorHomeConfiguration(home, false), { message: 'Configuration marker content is invalid' });
  // Without permission to recover, the invalid marker is reported before any request is made.
  assert.equal(tools.requests.length, 0);
  assert.equal(verifyQorHomeConfiguration(home, true), false);
  answer = { reason: 'It is a link or junction' };
  assert.throws(() => verifyQorHomeConfiguration(home, true), { message: 'It is a link or junction' });
  answer = {};
  assert.throws(() => verifyQorHomeConfiguration(home, true), { message: 'Invalid boundary verification result' });
});
