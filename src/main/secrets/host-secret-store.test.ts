/*
 * Runs the secret stores against real files: encrypted storage across restarts, the treatment of
 * secrets that no longer open, read-only proofs, and the limits of a careful read. Each encryption
 * from newEncryption has a random key of its own, so two of them cannot open each other's secrets.
 * Overriding the name of its backend is enough to switch createHostSecretStore from refusing to
 * putting aside.
 */
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import {
  chmodSync,
  copyFileSync,
  existsSync,
  linkSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { createNodeSecretEncryption } from './external-key.ts';
import { FileSecretStore } from './file-secret-store.ts';
import {
  createHostSecretStore,
  SafeStorageSecretStore,
  SafeStorageTemporarilyUnavailableError,
} from './host-secret-store.ts';
import type { SecretEncryption } from './secret-encryption.ts';
import { readStableRegularFileUtf8 } from './stable-read.ts';

const root = mkdtempSync(join(tmpdir(), 'qor-host-secrets-'));
after(() => rmSync(root, { recursive: true }));
const newFolder = () => mkdtempSync(join(root, 'home-'));

function newEncryption(backend?: string): SecretEncryption {
  const path = join(newFolder(), 'secret.key');
  writeFileSync(path, randomBytes(32), { mode: 0o600 });
  const encryption = createNodeSecretEncryption(path);
  // The methods are closures over the key, so they still work when spread into a new object.
  return backend ? { ...encryption, getSelectedStorageBackend: () => backend } : encryption;
}

test('a secret of the host survives a restart, encrypted and bound to its name', async () => {
  const folder = join(newFolder(), 'secrets');
  const encryption = newEncryption();
  const store = await createHostSecretStore(encryption, folder);
  assert.equal(store.read('audit'), null);
  store.write('audit', 'the chain secret');
  assert.equal(readFileSync(join(folder, 'audit'), 'utf8').includes('chain'), false);

  const restarted = await createHostSecretStore(encryption, folder);
  // The secret is 16 bytes long, so a limit of 16 just fits and 15 is one too few. The limit
  // counts the secret alone, without the name encrypted in front of it.
  assert.equal(restarted.read('audit', 16), 'the chain secret');
  assert.throws(() => restarted.read('audit', 15), /exceeds read byte limit/);
  // The copy decrypts correctly under the same store key, but its text begins with "audit" and a
  // zero byte where "seal" is expected.
  copyFileSync(join(folder, 'audit'), join(folder, 'seal'));
  assert.throws(() => restarted.read('seal'), /of another name/);
  // The last name is refused because it would overwrite the wrapped store key; the others fail the
  // general check of names.
  for (const name of ['../audit', 'a/b', 'a\\b', 'a..b', '', '.', 'a\0', '.store-key']) {
    assert.throws(() => restarted.write(name, 'x'), /invalid secret name/);
  }
});

test('secrets that no longer open are kept: refused with a key of our own, put aside otherwise', async () => {
  const folder = newFolder();
  (await createHostSecretStore(newEncryption(), folder)).write('audit', 'old');
  await assert.rejects(createHostSecretStore(newEncryption(), folder), /authentication failed/);

  // Availability is asked before the policy matters, so a locked keyring must not cause anything
  // to be put aside.
  const locked = { ...newEncryption('a_keyring'), isAsyncEncryptionAvailable: async () => false };
  await assert.rejects(createHostSecretStore(locked, folder), SafeStorageTemporarilyUnavailableError);
  assert.ok(existsSync(join(folder, 'audit')));

  // This one is available but has another key: the old files are renamed, a new store key is
  // written, and the store starts empty.
  const renewed = await createHostSecretStore(newEncryption('a_keyring'), folder);
  assert.equal(renewed.read('audit'), null);
  assert.ok(readdirSync(folder).some((name) => name.startsWith('audit.unreadable-')));
});

test('a proof reads what is there and changes nothing', async () => {
  const encryption = newEncryption();
  const readOnly = (folder: string) =>
    SafeStorageSecretStore.open(encryption, folder, 'reject', { mode: 'existing-read-only' });
  // The parent exists but this folder does not, which shows that opening for reading does not
  // create it.
  const missing = join(newFolder(), 'secrets');
  assert.equal((await readOnly(missing)).read('audit'), null);
  assert.equal(existsSync(missing), false);

  const folder = newFolder();
  (await createHostSecretStore(encryption, folder)).write('audit', 'secret');
  const proof = await readOnly(folder);
  assert.equal(proof.read('audit'), 'secret');
  assert.throws(() => proof.write('audit', 'other'), /opened for reading/);
});

/**
 * The file starts with 4 bytes and owner-only mode, acceptable under the limit of 4 used below, so
 * a refusal comes from the one change made by prepare.
 */
const prepared = (prepare: (path: string) => void) => {
  const path = join(newFolder(), 'file');
  writeFileSync(path, 'text', { mode: 0o600 });
  prepare(path);
  return path;
};

// The table is built while the module loads, before its tests run. Torn text is 0xc3 alone, the
// first byte of a two-byte UTF-8 character.
for (const [name, path, message] of [
  ['one that others can read', prepared((file) => chmodSync(file, 0o644)), /must be an owner-only single-link file/],
  ['one with a second name', prepared((file) => linkSync(file, `${file}-2`)), /must be an owner-only single-link file/],
  ['a link', `${prepared((file) => symlinkSync(file, `${file}-link`))}-link`, /path is not a stable regular file/],
  ['a folder', newFolder(), /path is not a stable regular file/],
  ['one byte too many', prepared((file) => writeFileSync(file, 'text!')), /exceeds read byte limit/],
  ['torn text', prepared((file) => writeFileSync(file, Buffer.from([0xc3]))), /is not valid UTF-8/],
] as const) {
  test(`a careful read refuses ${name}`, () => {
    assert.throws(() => readStableRegularFileUtf8(path, 4, 'Seal', true), message);
  });
}

test('a secret in a plain file is for the user alone', () => {
  const store = new FileSecretStore(newFolder());
  store.write('name', 'text');
  // A limit equal to the length of the text is still enough.
  assert.equal(store.read('name', 4), 'text');
  assert.equal(store.read('missing'), null);
  assert.throws(() => store.read('name', 3), /exceeds read byte limit/);
});
