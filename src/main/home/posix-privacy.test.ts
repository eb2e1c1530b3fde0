/*
 * Runs the POSIX checks of the home against real folders, modes, owners and links. The tests look
 * at the modes on the disk as well as at the results, because a refusal must leave what it refuses
 * unchanged.
 */
import assert from 'node:assert/strict';
import { chmodSync, chownSync, lstatSync, mkdirSync, statSync, symlinkSync, unlinkSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { ensureQorHomePrivate, posixHomeProtectionFailure, resolvePosixAncestorChain } from './posix-privacy.ts';
import { temporaryHome } from './temporary-home.fixture.ts';

const modeOf = (path: string): number => statSync(path).mode & 0o777;

test('the home and its protected folders are closed to others', (t) => {
  const home = join(temporaryHome(t), 'deep', 'home');
  mkdirSync(join(home, 'config'), { recursive: true });
  // Set with chmod, since the umask could take bits from a mode given to mkdir. 0o755 has no write
  // bit for others (0o755 & 0o022 is 0), so the home is accepted and then closed.
  chmodSync(home, 0o755);
  chmodSync(join(home, 'config'), 0o777);
  assert.deepEqual(ensureQorHomePrivate(home), { enforcement: 'posix-mode', home });
  assert.deepEqual([home, join(home, 'config'), join(home, 'runtime')].map(modeOf), [0o700, 0o700, 0o700]);
});

test('what others can write to is reported with its remedy, and left as it is', (t) => {
  const home = join(temporaryHome(t), "it's home");
  mkdirSync(home);
  chmodSync(home, 0o775);
  const result = ensureQorHomePrivate(home);
  assert.equal(result.enforcement, 'none');
  assert.partialDeepStrictEqual(result, { failedPath: home, category: 'posix-root-unsafe' });
  // A quote inside the name has to leave the quoted text and come back, or the shell would cut the
  // command there.
  assert.ok('reason' in result && result.reason.endsWith(`chmod go-w '${dirname(home)}/it'\\''s home'`));
  assert.equal(modeOf(home), 0o775);

  chmodSync(home, 0o700);
  // The home itself passes now, so the check goes on to the folders above. 0o777 lacks the sticky
  // bit that would excuse a shared folder of root.
  chmodSync(dirname(home), 0o777);
  assert.match(posixHomeProtectionFailure(home)?.reason ?? '', /^Group or others can write to a folder above/);
});

// Only root can give a folder away. The home keeps its owner, so it is the folder above that
// fails.
test('a folder above that belongs to somebody else is unsafe', { skip: process.geteuid?.() !== 0 }, (t) => {
  const home = join(temporaryHome(t), 'home');
  mkdirSync(home);
  chownSync(dirname(home), 12345, 12345);
  assert.deepEqual(posixHomeProtectionFailure(home), {
    failedPath: dirname(home),
    reason: 'A folder above the Qor folder is owned by another account',
  });
});

test('a link in place of a protected folder is refused and left alone', (t) => {
  const home = temporaryHome(t);
  mkdirSync(join(home, 'private'), { mode: 0o755 });
  // These fail at different steps: over a link to a folder mkdir succeeds and the open that
  // follows no links refuses, while over a dangling link mkdir itself fails.
  for (const target of ['private', 'nowhere']) {
    const link = join(home, 'runtime');
    symlinkSync(join(home, target), link);
    assert.throws(() => ensureQorHomePrivate(home), {
      message: new RegExp(`^Qor cannot protect ${link}: it is a link`),
    });
    assert.ok(lstatSync(link).isSymbolicLink());
    assert.equal(modeOf(join(home, 'private')), 0o755);
    unlinkSync(link);
  }
});

test('the folders above are those that the system passes', (t) => {
  const home = temporaryHome(t);
  mkdirSync(join(home, 'real', 'inner'), { recursive: true });
  symlinkSync(join(home, 'real'), join(home, 'linked'));
  // The rest of the chain up to the root depends on the machine. The link itself is not in the
  // list, because its target takes its place.
  assert.deepEqual(resolvePosixAncestorChain(join(home, 'linked', 'inner')).slice(0, 3), [
    join(home, 'real', 'inner'),
    join(home, 'real'),
    home,
  ]);
  // The link names itself, so its name returns to the queue each time; the 41st link is over the
  // limit of 40.
  symlinkSync('loop', join(home, 'loop'));
  assert.throws(() => resolvePosixAncestorChain(join(home, 'loop')), /^Error: Too many links while resolving/);
});
