/*
 * Exercises the store end to end against real files in temporary folders, with either a key file
 * or a fake safe storage as its encryption. Most checks go through two stores on one path, or look
 * at the raw JSON, because a single store could hide a fault behind its cached state. Failures are
 * staged by replacing steps of the runtime, by writing documents by hand and by killing a second
 * process in the middle of a save. The fake storage is predictable, so expected ciphertexts can be
 * spelled out.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import {
  chmodSync,
  existsSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { after, suite, test } from 'node:test';
import { UnsyncedCommitError, writeUtf8FileAtomicSync } from '../files/atomic-write.ts';
import { FileLockReleaseError, withFileLock } from '../files/file-lock.ts';
import { createNodeSecretEncryption } from './external-key.ts';
import { MAX_DOCUMENT_BYTES } from './secret-document-file.ts';
import { SecretDocumentStore, type SecretDocumentStoreOptions } from './secret-document-store.ts';
import {
  SecretDocumentDecryptionError,
  SecretDocumentValidationError,
  SecretEncryptionUnavailableError,
  type SecretEncryption,
} from './secret-encryption.ts';

const folder = mkdtempSync(join(tmpdir(), 'qor-secrets-'));
after(() => rmSync(folder, { recursive: true }));

/**
 * Each call makes a folder of its own, because the store also keeps a lock anchor beside the
 * document. The document itself does not exist yet.
 */
const newPath = () => join(mkdtempSync(join(folder, 'home-')), 'qor-secrets.json');

/**
 * The key lies in a different folder from the document under test, since `newPath` makes a new one
 * here too. Two calls give two different keys, which is how a stranger to the document is made.
 */
function newKeyFile(): string {
  const path = join(dirname(newPath()), 'secret.key');
  writeFileSync(path, randomBytes(32), { mode: 0o600 });
  return path;
}

/** A system's safe storage: texts reversed, so that a test can write ciphertexts by hand. */
class SafeStorage implements SecretEncryption {
  available = true;
  backend = 'a_keyring';
  stale = false;
  /**
   * Reads the field at the time of the call, so a test can switch `available` or `backend` after a
   * store has been opened with this object.
   */
  isAsyncEncryptionAvailable = async () => this.available;
  getSelectedStorageBackend = () => this.backend;
  encryptStringAsync = async (text: string) => Buffer.from(`fresh:${text}`).reverse();
  /**
   * Cuts at the first colon, so a secret may itself contain colons. The ciphertext of `old:two`
   * gives the result `two` and asks for renewal, that of `fresh:two` gives the same result without
   * asking, and any other prefix fails.
   */
  async decryptStringAsync(bytes: Uint8Array) {
    const text = Buffer.from(bytes).reverse().toString();
    if (!/^(fresh|old):/.test(text)) throw new Error(`cannot open ${text}`);
    return { result: text.slice(text.indexOf(':') + 1), shouldReEncrypt: text.startsWith('old:') };
  }
}

/**
 * Builds the Base64 that the document would hold: `cipher('fresh:one')` is exactly what the fake
 * storage yields for the secret `one`.
 */
const cipher = (text: string) => Buffer.from(text).reverse().toString('base64');

/**
 * The options are spread last, so a test can put its own encryption in place of the fake one.
 */
function open(path: string, options: Partial<SecretDocumentStoreOptions> = {}) {
  return new SecretDocumentStore({ path, encryption: new SafeStorage(), ...options });
}

const documentAt = (path: string) => JSON.parse(readFileSync(path, 'utf8'));

test('secrets survive a restart, encrypted, in a file of the user alone', async () => {
  const path = newPath();
  const keyFile = newKeyFile();
  const store = open(path, { encryption: createNodeSecretEncryption(keyFile) });
  // Deleting from a document that does not exist must not create an empty one.
  assert.equal(await store.delete('llm.apiKey.a'), false);
  assert.equal(existsSync(path), false);
  // Awkward names for a JSON object: `__proto__` could be lost in a plain assignment, while `10`
  // and `9` would be reordered as integer keys.
  const keys = ['llm.apiKey.a', '__proto__', '10', '9'];
  await Promise.all(keys.map((key) => store.set(key, `value of ${key}`)));

  const text = readFileSync(path, 'utf8');
  assert.equal(text.includes('value of'), false);
  assert.equal(statSync(path).mode & 0o777, 0o600);
  // Four sets started together give four commits. A lower number would mean that two of them had
  // read the same document and one had overwritten the other.
  assert.equal(documentAt(path).mutation, 4);

  const next = open(path, { encryption: createNodeSecretEncryption(keyFile) });
  for (const key of keys) assert.equal(await next.get(key), `value of ${key}`);
  assert.equal(await next.deleteMany(['10', '9', 'missing']), 2);
  assert.equal(await store.get('10'), null); // notices what the other store did

  const stranger = open(path, { encryption: createNodeSecretEncryption(newKeyFile()) });
  // Even a name that is not in the document is refused, because the key is checked against the
  // document before the entry is looked up.
  await assert.rejects(stranger.get('missing'), SecretDocumentDecryptionError);
  await assert.rejects(stranger.set('other', 'value'), SecretDocumentDecryptionError);
});

suite('a host that is killed while it saves', { concurrency: true }, () => {
  for (const step of [1, 2, 3, 4, 5, 6, 7]) {
    test(`at step ${step} of the write loses nothing`, async () => {
      const [path, keyFile] = [newPath(), newKeyFile()];
      const encryption = createNodeSecretEncryption(keyFile);
      await open(path, { encryption }).set('kept', 'old secret');
      // The save runs in a process of its own, since SIGKILL ends the whole process and leaves no
      // chance to clean up.
      const fixture = join(import.meta.dirname, 'save-and-die.fixture.ts');
      const host = spawn(process.execPath, [fixture, path, keyFile, String(step)], { stdio: 'inherit' });
      const [, signal] = await once(host, 'exit');
      assert.equal(signal, 'SIGKILL');

      // The reads below take no lock; the later `set` does, and it may find the one the killed
      // host left behind. The shorter stale time and the many retries let it take that lock over
      // within the test.
      const restarted = open(path, {
        encryption,
        runtime: { lock: (anchor, action) => withFileLock(anchor, action, { stale: 2000, retries: 60 }) },
      });
      assert.equal(await restarted.get('kept'), 'old secret');
      // The new secret is expected from step 5 on. Up to step 4 the old document must still be in
      // place, and in neither case may a half-written one be seen.
      assert.equal(await restarted.get('added'), step > 4 ? 'new secret' : null);
      await restarted.set('later', 'one more');
      assert.equal(await restarted.get('kept'), 'old secret');
    });
  }
});

/**
 * The texts carry the marker `hunter2` where they hold a secret, so a leak into an error can be
 * searched for. As Base64 that marker is loose: its 7 characters decode to 5 bytes, which encode
 * again to 8 characters with padding. The last row is well-formed Base64, so it passes the parser
 * and is refused by the cipher's check.
 */
const malformed: readonly [name: string, text: string, message: RegExp][] = [
  ['no JSON', '{"version":1,"entries":{"k":"hunter2"', /contains invalid JSON/],
  ['another version', '{"version":2,"entries":{}}', /Invalid versioned secret document/],
  ['the old flat form', '{"k":"plain:hunter2"}', /Invalid versioned secret document/],
  ['a counter of 0', '{"version":1,"mutation":0,"entries":{}}', /Invalid secret document mutation counter/],
  ['an empty key', '{"version":1,"entries":{"":{}}}', /contains an invalid key/],
  ['an entry without encoding', '{"version":1,"entries":{"k":{"value":"hunter2"}}}', /contains an invalid entry/],
  [
    'loose Base64',
    '{"version":1,"entries":{"k":{"encoding":"safe-storage","value":"hunter2"}}}',
    /invalid ciphertext encoding/,
  ],
  [
    'a ciphertext of another back end',
    '{"version":1,"entries":{"k":{"encoding":"external-key","value":"aHVudGVyMg=="}}}',
    /requires a different encryption backend/,
  ],
];

for (const [name, text, message] of malformed) {
  test(`a document with ${name} is refused, kept, and not quoted`, async () => {
    const path = newPath();
    writeFileSync(path, text);
    const store = open(path);
    // Both ways in are tried, because a change reads the document by another route than a lookup
    // and must not overwrite what it cannot understand.
    for (const attempt of [() => store.get('k'), () => store.set('k', 'new')]) {
      await assert.rejects(attempt, (error: Error) => {
        assert.ok(error instanceof SecretDocumentValidationError);
        assert.match(error.message, message);
        // The stack includes the message, and the cause is checked apart from it, as a wrapped
        // parser error could quote the document there.
        assert.equal(`${error.stack} ${String(error.cause)}`.includes('hunter2'), false);
        return true;
      });
    }
    assert.equal(readFileSync(path, 'utf8'), text);
  });
}

test('a flat document becomes one of today, and stale ciphertexts are renewed by the next change', async () => {
  const path = newPath();
  writeFileSync(path, JSON.stringify({ plain: 'plain:one', old: cipher('old:two') }));
  chmodSync(path, 0o644);
  assert.equal(await open(path).migrate(), true);
  assert.equal(statSync(path).mode & 0o777, 0o600);
  // `old:two` was opened and encrypted again, and `plain:one` lost its prefix before it was
  // encrypted. The counter starts at 1 because a flat document has none.
  assert.deepEqual(documentAt(path), {
    version: 1,
    mutation: 1,
    entries: {
      old: { encoding: 'safe-storage', value: cipher('fresh:two') },
      plain: { encoding: 'safe-storage', value: cipher('fresh:one') },
    },
  });
  // Nothing is left to do: the document has a version, no plain entry and the right mode.
  assert.equal(await open(path).migrate(), false);

  const entry = { encoding: 'safe-storage', value: cipher('old:three') };
  writeFileSync(path, JSON.stringify({ version: 1, entries: { stale: entry, unread: entry } }));
  const store = open(path);
  // The read notes that the ciphertext is stale but writes nothing. The renewal rides along with
  // the next change, and `unread` keeps its old ciphertext because nobody has opened it.
  assert.equal(await store.get('stale'), 'three');
  await store.set('other', 'value');
  assert.equal(documentAt(path).entries.stale.value, cipher('fresh:three'));
  assert.equal(documentAt(path).entries.unread.value, entry.value);
});

test('plain text is kept in development alone, and only while nothing can encrypt', async () => {
  const path = newPath();
  const encryption = new SafeStorage();
  encryption.available = false;
  const development = open(path, { encryption, policy: 'development' });
  await development.set('key', 'value');
  assert.equal(documentAt(path).entries.key.encoding, 'plain-development');
  assert.equal(await development.get('key'), 'value');
  assert.equal(await development.getEncrypted('key'), null);

  const packaged = open(path, { encryption });
  await assert.rejects(packaged.get('key'), SecretEncryptionUnavailableError);
  await assert.rejects(packaged.set('key', 'value'), SecretEncryptionUnavailableError);
  encryption.available = true;
  encryption.backend = 'basic_text';
  // A new path, so that the refusal comes from the back end and not from the plain entry in the
  // first document.
  const onLinux = open(newPath(), { encryption, platform: 'linux' });
  await assert.rejects(onLinux.set('key', 'value'), SecretEncryptionUnavailableError);

  // Setting one key also encrypts the plain entries that were already there.
  await development.set('other', 'value');
  assert.equal(documentAt(path).entries.key.encoding, 'safe-storage');
});

test('a secret that no longer opens counts as missing until it is set again', async () => {
  const path = newPath();
  // Without a `fresh:` or `old:` prefix the fake storage refuses to open this and quotes the text
  // in its error.
  const entries = { lost: { encoding: 'safe-storage', value: cipher('of another machine') } };
  writeFileSync(path, JSON.stringify({ version: 1, entries }));
  const store = open(path);
  await assert.rejects(store.get('lost'), (error: Error) => {
    assert.equal(error.cause, undefined); // the back end quotes what it was given
    return error instanceof SecretDocumentDecryptionError;
  });
  assert.equal(await store.has('lost'), false);
  await store.set('lost', 'found');
  assert.equal(await store.has('lost'), true);
});

test('a moved secret does not replace the one at its destination', async () => {
  const store = open(newPath());
  await store.set('from', 'moved');
  await store.set('to', 'stays');
  // The source is removed and the answer is true although the destination kept its own value.
  assert.equal(await store.move('from', 'to'), true);
  assert.equal(await store.move('from', 'elsewhere'), false);
  assert.deepEqual([await store.get('from'), await store.get('to')], [null, 'stays']);
});

test('a write that landed counts, whatever went wrong after it', async () => {
  const path = newPath();
  const warnings: string[] = [];
  const seen: unknown[] = [];
  const store = open(path, {
    runtime: {
      // Writes the file for real and then reports failure, which is the case where the store has
      // to read the bytes back before it may count them.
      writeAtomic(target, text) {
        writeUtf8FileAtomicSync(target, text);
        throw new UnsyncedCommitError(new Error('the folder could not be flushed'));
      },
      async lock(_anchor, action) {
        throw new FileLockReleaseError(await action(), new Error('the lock was taken over'));
      },
      warn: ({ reason }) => void warnings.push(reason),
    },
    onCommittedSecretsChanged(keys, previous, current) {
      seen.push([keys, previous?.mutation, current.mutation]);
      throw new Error('a listener failed');
    },
  });
  await store.set('key', 'value');
  // The same value again gives the same ciphertext, so no entry differs. The set is committed all
  // the same: the counter goes from 1 to 2 and the key is still reported.
  await store.set('key', 'value');
  assert.equal(await open(path).get('key'), 'value');
  assert.deepEqual(warnings.slice(0, 2), ['atomic-directory-sync-unconfirmed', 'lock-release-failed-after-commit']);
  assert.deepEqual(seen, [
    [['key'], undefined, 1],
    [['key'], 1, 2],
  ]);
});

test('what could not be read again is not written', async () => {
  const path = newPath();
  const store = open(path);
  await store.set('key', 'value');
  const before = store.identity();
  // The value alone fills the limit, and Base64 makes it a third larger. The size is checked
  // before the write, so the file's identity stays as it was.
  await assert.rejects(store.set('large', 'x'.repeat(MAX_DOCUMENT_BYTES)), SecretDocumentValidationError);
  assert.deepEqual(store.identity(), before);
  // The parser accepts this counter, as it is still a safe integer, but it cannot be raised by one
  // without leaving that range.
  writeFileSync(path, JSON.stringify({ version: 1, mutation: Number.MAX_SAFE_INTEGER, entries: {} }));
  await assert.rejects(store.set('key', 'value'), /mutation counter exhausted/);

  symlinkSync(path, `${path}-link`);
  // `identity` passes on the error of the stamp, which looks at the link itself. `get` drops that
  // error and reports the one from reading, hence the two messages.
  assert.throws(() => open(`${path}-link`).identity(), /must be a bounded regular file/);
  await assert.rejects(open(`${path}-link`).get('key'), /not a regular file/);
});
