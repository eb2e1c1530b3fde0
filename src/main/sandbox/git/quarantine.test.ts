/*
 * Exercises the quarantine slot on the real file system: the fallback for a project on another
 * disk, the refusal to go through a link, and the silent path for an entry that is already gone.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, realpathSync, rmSync, statSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { GitQuarantineSlot } from './quarantine.ts';

const base = realpathSync(mkdtempSync(join(tmpdir(), 'qor-slot-')));
// Imports are evaluated before this line, so the variable is set after the slot's module has
// loaded but before the first move makes a folder.
process.env.QOR_HOME = join(base, 'app');
after(() => rmSync(base, { recursive: true }));

const OTHER_DISK = '/dev/shm';
/**
 * A rename between different device numbers fails with EXDEV, which is what sends the slot into
 * its fallback.
 */
const hasOtherDisk = existsSync(OTHER_DISK) && statSync(OTHER_DISK).dev !== statSync(base).dev;

test('on another disk an entry stays beside its place, without its name', { skip: !hasOtherDisk }, async () => {
  const project = mkdtempSync(join(OTHER_DISK, 'qor-slot-'));
  try {
    mkdirSync(join(project, '.git/hooks'), { recursive: true });
    const slot = new GitQuarantineSlot('key');
    await slot.move(join(project, '.git'));
    const [name] = readdirSync(project);
    assert.match(name!, /^\.qor-quarantined-.+-1$/);
    assert.deepEqual(slot.moved, [{ original: join(project, '.git'), quarantined: join(project, name!) }]);
  } finally {
    rmSync(project, { recursive: true });
  }
});

test('nothing is moved through a link, and what is gone already is no failure', async () => {
  mkdirSync(join(base, 'real/.git'), { recursive: true });
  symlinkSync('real', join(base, 'link'));
  const slot = new GitQuarantineSlot('key');
  // The real path of the parent is `real`, not `link`, so the move is refused before the rename.
  await assert.rejects(slot.move(join(base, 'link/.git')), /link\/\.git/);
  await slot.move(join(base, 'real/gone'));
  assert.ok(existsSync(join(base, 'real/.git')));
  assert.equal(slot.notice(), undefined);
});
