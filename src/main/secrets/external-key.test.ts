/*
 * Checks which key files are refused, and that encrypted text opens again only with the same key
 * and unchanged bytes. Key files get random bytes and lie in one temporary folder, which is
 * removed when the tests are over. Most refusals run from a table through
 * createNodeSecretEncryption, while the check of the owner calls assertPrivateKeyFile directly.
 * The last test covers an encryption made without a key.
 */
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { chmodSync, linkSync, lstatSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { assertPrivateKeyFile, createNodeSecretEncryption, SecretKeyFileError } from './external-key.ts';
import { SecretEncryptionUnavailableError } from './secret-encryption.ts';

const folder = mkdtempSync(join(tmpdir(), 'qor-key-'));
after(() => rmSync(folder, { recursive: true }));

let count = 0;
function keyFile(size = 32, mode = 0o600): string {
  const path = join(folder, `key-${(count += 1)}`);
  writeFileSync(path, randomBytes(size));
  // Set apart from the write, because a mode given at creation is cut by the umask of the process.
  chmodSync(path, mode);
  return path;
}

function linked(link: typeof linkSync | typeof symlinkSync): string {
  const path = keyFile();
  link(path, `${path}-link`);
  return `${path}-link`;
}

/**
 * The paths are functions, so that a file is made only when its own test runs.
 */
const refusals: readonly [name: string, path: () => string, message: RegExp][] = [
  ['one that others can read', () => keyFile(32, 0o640), /must have mode 0400 or 0600/],
  ['one with the setuid bit', () => keyFile(32, 0o4600), /must have mode 0400 or 0600/],
  ['one with a second name', () => linked(linkSync), /no symbolic or hard links/],
  ['a link', () => linked(symlinkSync), /could not be read safely/],
  ['a short one', () => keyFile(31), /exactly 32 raw bytes/],
  ['a long one', () => keyFile(33), /exactly 32 raw bytes/],
  ['a missing one', () => join(folder, 'missing'), /could not be read safely/],
  ['a relative path', () => 'secret.key', /must be absolute/],
];

for (const [name, path, message] of refusals) {
  test(`a key file is refused: ${name}`, () => {
    assert.throws(
      () => createNodeSecretEncryption(path()),
      (error) => error instanceof SecretKeyFileError && message.test(error.message),
    );
  });
}

test('a key file of somebody else is refused', () => {
  // Raising the expected owner by one gives a mismatch without the right to change the owner of a
  // file.
  const status = lstatSync(keyFile(), { bigint: true });
  assert.throws(() => assertPrivateKeyFile(status, status.uid + 1n), /owned by the current user/);
});

test('what was encrypted opens with the same key file alone, and only unchanged', async () => {
  const path = keyFile(32, 0o400);
  const encryption = createNodeSecretEncryption(path);
  // The leading byte order mark must come back too; a decoder drops it unless told otherwise.
  const text = '\uFEFFsecret, 비밀 🔑';
  const blob = await encryption.encryptStringAsync(text);
  assert.equal((await createNodeSecretEncryption(path).decryptStringAsync(blob)).result, text);
  assert.notDeepEqual(await encryption.encryptStringAsync(text), blob);

  await assert.rejects(createNodeSecretEncryption(keyFile()).decryptStringAsync(blob), /authentication failed/);
  // With a header of 31 bytes, a vector of 12 and a tag of 16, byte 31 is the first of the vector
  // and 43 the first of the tag. The last byte belongs to the encrypted text.
  for (const [at, message] of [
    [0, /unsupported encryption format/],
    [31, /authentication failed/],
    [43, /authentication failed/],
    [blob.length - 1, /authentication failed/],
  ] as const) {
    const altered = Uint8Array.from(blob);
    altered[at]! ^= 1;
    await assert.rejects(encryption.decryptStringAsync(altered), message);
  }
});

test('without a key nothing is encrypted, and that is said', async () => {
  const encryption = createNodeSecretEncryption();
  assert.equal(await encryption.isAsyncEncryptionAvailable(), false);
  await assert.rejects(encryption.encryptStringAsync('secret'), SecretEncryptionUnavailableError);
});
