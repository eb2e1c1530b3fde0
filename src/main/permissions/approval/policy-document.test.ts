/*
 * Tests how the policies of the user and the administrator are merged, when the user may write
 * their own, and which administrator's files are accepted. The first two groups work on real files
 * in a temporary folder and pass plain `readFile` along, while the last test calls the strict
 * readers directly.
 */
import assert from 'node:assert/strict';
import { chmod, mkdtemp, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { readPolicySnapshot, readRootOwnedFile } from './admin-policy-file.ts';
import { loadMergedPolicy, writeUserPolicy } from './policy-document.ts';

/**
 * An undefined text means that the file doesn't exist, which differs from an empty file. The
 * folder is removed when the test ends.
 */
async function files(t: TestContext, user?: string, admin?: string) {
  const folder = await mkdtemp(join(tmpdir(), 'qor-policy-'));
  t.after(() => rm(folder, { recursive: true, force: true }));
  const [userPath, adminPath] = [join(folder, 'policy.json'), join(folder, 'admin.json')];
  if (user !== undefined) await writeFile(userPath, user);
  if (admin !== undefined) await writeFile(adminPath, admin);
  return { folder, paths: [userPath, adminPath, readFile] as const, adminPath };
}

// An administrator's file that can't be understood must not loosen anything: both broken JSON and
// "yes" in place of a boolean are expected to give a managed policy with the status 'invalid'.
for (const [name, user, admin, expected] of [
  ['no file', undefined, undefined, { requireExplicitApproval: false, managed: false, source: 'defaults' }],
  ['an empty file of the user', '', undefined, { source: 'defaults' }],
  ['the user', '{"requireExplicitApproval":true}', undefined, { requireExplicitApproval: true, source: 'user' }],
  [
    'both',
    '{"requireExplicitApproval":true}',
    '{"requireExplicitApproval":false}',
    { requireExplicitApproval: false, managed: false, source: 'merged', adminOverrides: ['requireExplicitApproval'] },
  ],
  [
    'a broken file of the administrator',
    '{}',
    '{',
    { requireExplicitApproval: true, managed: true, adminStatus: 'invalid' },
  ],
  ['an administrator who writes yes', undefined, '{"managed":"yes"}', { managed: true, adminStatus: 'invalid' }],
] as [string, string | undefined, string | undefined, Record<string, unknown>][]) {
  test(`the policy of ${name}`, async (t) => {
    const { paths } = await files(t, user, admin);
    const policy: Record<string, unknown> = { ...(await loadMergedPolicy(...paths)) };
    // Compares only the keys that the row names; other fields of the policy may have any value.
    assert.deepEqual(Object.fromEntries(Object.keys(expected).map((key) => [key, policy[key]])), expected);
  });
}

test('the user changes their own policy, unless it is managed', async (t) => {
  const { paths } = await files(t);
  const written = await writeUserPolicy({ requireExplicitApproval: true, managed: true }, ...paths);
  // The user asked for `managed: true` as well, but can't declare their own policy managed this
  // way.
  assert.deepEqual([written.requireExplicitApproval, written.managed], [true, false]);
  assert.deepEqual(JSON.parse(await readFile(paths[0], 'utf8')), written);
  // Two ways to be locked out: the user's file already says managed, or the administrator's file
  // is broken and therefore counts as managed.
  for (const [user, admin, message] of [
    ['{"managed":true}', undefined, /managed/],
    ['{}', '{', /Policy is managed by IT/],
  ] as const) {
    const other = await files(t, user, admin);
    await assert.rejects(writeUserPolicy({ requireExplicitApproval: false }, ...other.paths), message);
  }
});

test("an administrator's file counts only when nobody else can have written it", async (t) => {
  const { folder, adminPath } = await files(t, undefined, '{}');
  await assert.rejects(readRootOwnedFile(adminPath), { code: 'untrusted-policy' }, 'its folder is open to all');
  // Set with `chmod` because the mode of a newly written file is narrowed by the umask. Now group
  // and others may write to it.
  await chmod(adminPath, 0o666);
  await assert.rejects(readRootOwnedFile(adminPath), { code: 'untrusted-policy' });
  const link = join(folder, 'link.json');
  await symlink(adminPath, link);
  await assert.rejects(readRootOwnedFile(link), { code: 'untrusted-policy' });

  const evidence = { exists: true, dacl: {}, parent: {}, contentHex: '7b7d' };
  // Returns a function, so that `assert.throws` can make the call itself. `more` overrides single
  // fields of the good evidence, and `refusal` is the reason the access check gives, with
  // undefined for none.
  const inspect = (more: object, refusal?: string) => () =>
    readPolicySnapshot('C:\\p.json', {
      // Evidence and access check are passed in, so this runs without a real file at that path.
      collectPolicyFileEvidence: () => ({ ...evidence, ...more }),
      checkPolicyAccessLists: () => refusal,
    }).toString();
  // The good case comes first: it shows that the refusals below come from the one field that each
  // of them changes.
  assert.equal(inspect({})(), '{}');
  assert.throws(inspect({ reparsePoint: true }), /Reparse point refused/);
  // A missing file has the code that the file system itself uses, so it can be told from a refused
  // one.
  assert.throws(inspect({ exists: false }), { code: 'ENOENT' });
  assert.throws(inspect({ parent: undefined }), /Incomplete policy snapshot/);
  assert.throws(inspect({}, 'owner S-1-1'), /owner S-1-1/);
});
