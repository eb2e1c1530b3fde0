/*
 * Covers two neighbours: ids that must survive a search for secrets, and paths that must lose the
 * home folder. The expected paths are built from the real home of the machine running the tests.
 */
import assert from 'node:assert/strict';
import { homedir } from 'node:os';
import { pathToFileURL } from 'node:url';
import { test } from 'node:test';
import { redactAuditPayload, redactFsPath, redactHomePathsInText } from './home-paths.ts';
import { createDlpSafeUuid, createNamespacedSessionId, isSafeStructuralId } from './safe-ids.ts';

const UUID = '12345678-1234-4123-8123-123456789012';

test('an id is passed on when it is one of ours or looks like nothing secret', () => {
  // The first passes by its shape, a known namespace with eight hex digits before a UUID. The run
  // of 257 is one over the limit.
  const given = [`sub-01012345-${UUID}`, 'plain', 'a@example.com', `x\n`, 'x'.repeat(257), ''];
  assert.deepEqual(given.map(isSafeStructuralId), [true, true, false, false, false, false]);
  assert.match(createNamespacedSessionId('sub', 'abc1'), /^sub-abc1-[\da-f-]{36}$/);
  assert.throws(() => createNamespacedSessionId('sub', 'A'), { code: 'session-id-tag-rejected' });
  let calls = 0;
  assert.throws(() => createDlpSafeUuid('a@example.com', () => `${calls++}`), {
    code: 'dlp-safe-uuid-prefix-rejected',
  });
  // A bad prefix is refused before any id is generated.
  assert.equal(calls, 0);
  assert.throws(() => createDlpSafeUuid('x', () => `${calls++}`), { code: 'dlp-safe-uuid-exhausted' });
  // The generator returns 0, 1, 2 and so on, never a UUID, so all eight attempts are used up.
  assert.equal(calls, 8);
});

test('paths lose the home folder and no more', { skip: homedir().length < 2 }, () => {
  const home = homedir();
  // The last path has 301 characters; the 256 kept are the slash and 255 x's.
  for (const [path, shown] of [
    [home, '<home>'],
    [`${home}/a`, '<home>/a'],
    [`${pathToFileURL(home).href}/a`, 'file://<home>/a'],
    [`${home}x/a`, `${home}x/a`],
    [`/${'x'.repeat(300)}`, `/${'x'.repeat(255)}…`],
  ] as const) {
    assert.equal(redactFsPath(path), shown);
  }
  assert.deepEqual(redactAuditPayload({ realRoot: home, other: home }), { realRoot: '<home>', other: home });
  assert.equal(redactHomePathsInText(`in ${home}/a, ${home}. /home/eve/b`), 'in [home]/a, [home]. [home]/b');
});
