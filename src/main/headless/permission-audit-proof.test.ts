/*
 * Checks that an audit trail can be proven intact, and that tampering or loose permissions prevent
 * the proof. Most tests make a fresh home, let the self-test write one row with its seal, change
 * something, and ask for the proof. The home and key are found through process.env, which the
 * tests share, so they must run one after another, as they do by default within a file.
 */
import assert from 'node:assert/strict';
import {
  appendFileSync,
  chmodSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { gzipSync } from 'node:zlib';
import { readExistingAuditSecret, sealKeyName } from '../permissions/audit/hmac-chain.ts';
import { createNodeSecretEncryption } from '../secrets/external-key.ts';
import { createHostSecretStore } from '../secrets/host-secret-store.ts';
import { parseCreatePermissionAuditSelfTestArgs, parseVerifyPermissionAuditArgs } from './audit-proof-arguments.ts';
import { createPermissionAuditSelfTest } from './permission-audit-self-test.ts';
import { verifyAuditFile } from './verify-audit-file.ts';
import { verifyPermissionAudit } from './verify-permission-audit.ts';

const root = mkdtempSync(join(tmpdir(), 'qor-proof-'));
after(() => rmSync(root, { recursive: true }));

/**
 * It has to be 64 lowercase characters; c is also a letter whose uppercase form the parser can be
 * seen to refuse.
 */
const challenge = 'c'.repeat(64);
const day = '2026-05-03';
/**
 * The audit file is named after the day, so a fixed clock keeps the paths below predictable.
 */
const clock = () => new Date(`${day}T10:00:00.000Z`);

/**
 * The key lies beside the home, because the self-test demands a home that is still fresh. The
 * audit folder and file are only named here; the self-test creates them.
 */
function freshHome() {
  const home = mkdtempSync(join(root, 'home-'));
  const keyFile = `${home}.key`;
  writeFileSync(keyFile, Buffer.alloc(32, 7), { mode: 0o600 });
  process.env.QOR_HOME = home;
  process.env.QOR_SECRET_KEY_FILE = keyFile;
  return { home, keyFile, audit: join(home, 'audit'), file: join(home, 'audit', `${day}.permission-audit.jsonl`) };
}

// An undefined result means that the arguments ask for another mode, an object is the parsed
// request, and a pattern is the error to be thrown. The user data folder is accepted once but does
// not show in the result.
for (const [name, args, expected] of [
  ['another mode', ['--serve'], undefined],
  ['a challenge', [`--verify-permission-audit=${challenge}`, '--user-data-dir=/x'], { challenge }],
  ['two folders', [`--verify-permission-audit=${challenge}`, '--user-data-dir=/x', '--user-data-dir=/y'], /used alone/],
  ['an empty folder', [`--verify-permission-audit=${challenge}`, '--user-data-dir='], /used alone/],
  ['no challenge', ['--verify-permission-audit'], /used alone/],
  [
    'an uppercase challenge',
    [`--verify-permission-audit=${challenge.toUpperCase()}`],
    /proof challenge must be 64 lower/,
  ],
] as const) {
  test(`the proof's command line with ${name}`, () => {
    if (expected instanceof RegExp) assert.throws(() => parseVerifyPermissionAuditArgs(args), expected);
    else assert.deepEqual(parseVerifyPermissionAuditArgs(args), expected);
  });
}

test('the self-test has its own words', () => {
  const mode = '--create-permission-audit-self-test';
  assert.throws(() => parseCreatePermissionAuditSelfTestArgs([`${mode}=1`]), /self-test challenge must be 64 lower/);
});

test('a fresh home gets one row that the proof accepts, and is not fresh any more', async () => {
  const { file } = freshHome();
  const report = await createPermissionAuditSelfTest(challenge, clock);
  assert.deepEqual([report.createdAt, report.file.entries, report.file.date], ['2026-05-03T10:00:00.000Z', 1, day]);
  const proof = await verifyPermissionAudit(challenge, clock);
  // The proof must describe the file exactly as the self-test reported it, size and entry count
  // included.
  assert.deepEqual([proof.intact, proof.files], [true, [report.file]]);
  assert.equal(report.file.bytes, readFileSync(file).length);
  // The first self-test has left its row behind, so the same home is refused the second time.
  await assert.rejects(createPermissionAuditSelfTest(challenge), /requires a fresh QOR_HOME/);
});

type Home = ReturnType<typeof freshHome>;

// Each change breaks one rule: a key of 31 bytes instead of 32, a hard link that gives the key a
// second name, a row without its newline, a word that no longer matches the row's HMAC. Rewriting
// an existing file keeps its mode, so those cases differ in content alone.
for (const [name, change, message] of [
  [
    'an audit folder that others can read',
    ({ audit }) => chmodSync(audit, 0o750),
    /^permission audit directory must be an owner-only directory$/,
  ],
  [
    'a key that is too short',
    ({ keyFile }) => writeFileSync(keyFile, Buffer.alloc(31)),
    /must remain a protected owner key/,
  ],
  ['a key with a second name', ({ keyFile }) => linkSync(keyFile, `${keyFile}.2`), /must remain a protected owner key/],
  ['a key that a group can read', ({ keyFile }) => chmodSync(keyFile, 0o640), /must remain a protected owner key/],
  ['a row without its end', ({ file }) => writeFileSync(file, readFileSync(file, 'utf8').trim()), /unterminated row/],
  [
    'a changed row',
    ({ file }) => writeFileSync(file, readFileSync(file, 'utf8').replace('allow', 'deny')),
    /verification failed: entry-hmac-mismatch/,
  ],
  ['rows taken away', ({ file }) => writeFileSync(file, ''), /seal exists for an empty file/],
  [
    'a file of another name',
    ({ audit }) => writeFileSync(join(audit, 'permission-audit.txt'), ''),
    /is not a permission audit file/,
  ],
] as const satisfies readonly (readonly [string, (home: Home) => void, RegExp])[]) {
  test(`there is no proof with ${name}`, async () => {
    const home = freshHome();
    await createPermissionAuditSelfTest(challenge, clock);
    // The change has to follow the self-test, which needs an untouched home and creates the files
    // that most cases alter.
    change(home);
    await assert.rejects(verifyPermissionAudit(challenge, clock), { message });
  });
}

test('a file that grows meanwhile proves nothing', async () => {
  const { home, keyFile, audit, file } = freshHome();
  await createPermissionAuditSelfTest(challenge, clock);
  const store = await createHostSecretStore(createNodeSecretEncryption(keyFile), join(home, 'secrets'));
  const seals = {
    // Reading the seal serves as the hook: the file grows by three bytes at that moment, and the
    // verification has to notice it.
    read(name: string) {
      appendFileSync(file, '{}\n'); // after its rows were read
      return store.read(name);
    },
  };
  const auditFile = { name: `${day}.permission-audit.jsonl`, date: day, isArchive: false };
  // The secret is read through the plain store, so that only the seal lookup sets off the change.
  await assert.rejects(verifyAuditFile(audit, auditFile, readExistingAuditSecret(store), seals), {
    message: 'permission audit file changed during verification',
  });
});

test('a home of some weeks can be proven: archives count, copies are named, locks are left out', async () => {
  const { audit, file } = freshHome();
  await createPermissionAuditSelfTest(challenge, clock);
  const archive = `${day}.permission-audit.jsonl.20260511100000000.0b6f1f7e-3f3c-4d6a-9a52-0c7b6c1d2e3f.gz`;
  // The archive holds the same rows as the day's file, so the seal of that day still fits them.
  writeFileSync(join(audit, archive), gzipSync(readFileSync(file)), { mode: 0o600 });
  rmSync(file);
  const aside = `${day}.permission-audit.torn-unverified-12-3.jsonl`;
  writeFileSync(join(audit, aside), 'x');
  mkdirSync(`${file}.lock`);
  // An empty file without a seal passes with 0 entries, whereas the emptied file in the table
  // above fails because its seal exists.
  writeFileSync(join(audit, '2026-05-12.permission-audit.jsonl'), '', { mode: 0o600 });
  const { files, unverified } = await verifyPermissionAudit(challenge, clock);
  // The archive with its one row comes before the empty file of the later day. The torn copy is
  // reported by name only, and the lock folder appears nowhere.
  assert.deepEqual([files.map(({ entries }) => entries), files[0]?.name, unverified], [[1, 0], archive, [aside]]);
});

test('a seal of another home does not fit', async () => {
  const { home, keyFile } = freshHome();
  await createPermissionAuditSelfTest(challenge, clock);
  const store = await createHostSecretStore(createNodeSecretEncryption(keyFile), join(home, 'secrets'));
  // Written through the same store and key, so the seal can be read back and has the right length;
  // only its value does not belong to these rows.
  store.write(sealKeyName(day), 'a'.repeat(64));
  await assert.rejects(verifyPermissionAudit(challenge), /daily seal is missing or invalid/);
});
