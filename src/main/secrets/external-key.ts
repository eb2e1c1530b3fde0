/*
 * Turns a private key file into an AES-256-GCM encryption of strings. The file is opened, checked,
 * read twice and checked again before its bytes become a KeyObject; the encryption keeps that
 * object and does not go back to the file. Each ciphertext carries its own header, random vector
 * and tag, so that the key alone is enough to open it. Problems with the file surface as
 * SecretKeyFileError, at creation and not at first use.
 */
import {
  createCipheriv,
  createDecipheriv,
  createSecretKey,
  randomBytes,
  timingSafeEqual,
  type KeyObject,
} from 'node:crypto';
import { closeSync, constants, fstatSync, lstatSync, openSync, type BigIntStats } from 'node:fs';
import { isAbsolute } from 'node:path';
import { sameFileIdentity } from '../files/file-identity.ts';
import { CodedError } from '../../shared/coded-error.ts';
import { EXTERNAL_KEY_BACKEND, SecretEncryptionUnavailableError, type SecretEncryption } from './secret-encryption.ts';
import { readExactly } from './stable-read.ts';

// Secrets are encrypted with one key of 32 random bytes. Where no keyring holds it, it lies in a file that only the
// user can read.
export const SECRET_KEY_BYTES = 32;

const HEADER = Buffer.from('qor-external-key:aes-256-gcm:1\0', 'ascii');
const VECTOR_BYTES = 12;
const TAG_BYTES = 16;
/**
 * A blob is header, vector, tag, text: the tag starts at 31 + 12 = 43 and the text at 43 + 16 =
 * 59.
 */
const TAG_AT = HEADER.length + VECTOR_BYTES;
const TEXT_AT = TAG_AT + TAG_BYTES;

/**
 * Leaves out the file type but keeps setuid, setgid and sticky, so 0o4600 does not pass for 0o600.
 */
const PERMISSION_BITS = 0o7777n;
const PRIVATE_MODES = [0o400n, 0o600n];
const CHANGED = 'Secret key file changed during read';

/** Says what is wrong with the key file, and nothing of what is in it. */
export class SecretKeyFileError extends CodedError {
  constructor(message: string) {
    super('secret-key-file', message);
    this.name = 'SecretKeyFileError';
  }
}

/** Without a key file nothing can be encrypted, and whoever asks is told so. */
export function createNodeSecretEncryption(keyFile?: string): SecretEncryption {
  return createKeyEncryption(keyFile === undefined ? undefined : readPrivateKey(keyFile));
}

export function createKeyEncryption(key: KeyObject | undefined): SecretEncryption {
  const requireKey = (): KeyObject => {
    if (!key) throw new SecretEncryptionUnavailableError();
    return key;
  };
  return Object.freeze<SecretEncryption>({
    isAsyncEncryptionAvailable: async () => key !== undefined,
    getSelectedStorageBackend: () => EXTERNAL_KEY_BACKEND,
    encryptStringAsync: async (text) => encryptWithKey(requireKey(), text),
    // Being async, these turn the error of a missing key into a rejection instead of a throw at
    // the call.
    decryptStringAsync: async (bytes) => ({ shouldReEncrypt: false, result: decryptWithKey(requireKey(), bytes) }),
  });
}

export function encryptWithKey(key: KeyObject, text: string): Buffer {
  // Must be new for each text: GCM loses its protection when a vector is used twice with one key.
  const vector = randomBytes(VECTOR_BYTES);
  const cipher = createCipheriv('aes-256-gcm', key, vector, { authTagLength: TAG_BYTES }).setAAD(HEADER);
  const encrypted = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
  return Buffer.concat([HEADER, vector, cipher.getAuthTag(), encrypted]);
}

export function decryptWithKey(key: KeyObject, blob: Uint8Array): string {
  const bytes = Buffer.from(blob);
  // An empty text gives exactly 59 bytes, so that length is still accepted. The header is compared
  // first to tell a foreign format from a failed authentication.
  if (bytes.length < TEXT_AT || !bytes.subarray(0, HEADER.length).equals(HEADER)) {
    throw new Error('Secret ciphertext has an unsupported encryption format');
  }
  const vector = bytes.subarray(HEADER.length, TAG_AT);
  const decipher = createDecipheriv('aes-256-gcm', key, vector, { authTagLength: TAG_BYTES })
    .setAAD(HEADER)
    .setAuthTag(bytes.subarray(TAG_AT, TEXT_AT));
  // Assigned before the try, so that the finally block has a buffer to clear even if update
  // throws.
  let plain = Buffer.alloc(0);
  try {
    plain = decipher.update(bytes.subarray(TEXT_AT));
    decipher.final(); // throws unless every bit is what was written
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(plain);
  } catch {
    throw new Error('Secret ciphertext authentication failed');
  } finally {
    plain.fill(0);
  }
}

function readPrivateKey(path: string): KeyObject {
  if (!isAbsolute(path) || path.includes('\0')) throw new SecretKeyFileError('Secret key file path must be absolute');
  // The effective user is the one whose rights count when a file is opened. Windows has no such
  // function, hence the optional call.
  const user = process.geteuid?.();
  if (!['linux', 'darwin'].includes(process.platform) || user === undefined) {
    throw new SecretKeyFileError('Protected external key files are unavailable on this platform');
  }
  try {
    return readKeyOf(path, BigInt(user));
  } catch (error) {
    // Errors of our own already have a fit message; others, such as a missing file or a link
    // refused by O_NOFOLLOW, become one general message.
    if (error instanceof SecretKeyFileError) throw error;
    throw new SecretKeyFileError('Secret key file could not be read safely');
  }
}

function readKeyOf(path: string, user: bigint): KeyObject {
  // O_NOFOLLOW makes the open fail if the last part of the path is a symbolic link. O_NONBLOCK
  // keeps a named pipe from blocking the open until a writer comes; the check for a regular file
  // then refuses it.
  const descriptor = openSync(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
  const copies: Buffer[] = [];
  try {
    const before = fstatSync(descriptor, { bigint: true });
    assertPrivateKeyFile(before, user);
    for (let count = 0; count < 2; count += 1) {
      copies.push(readExactly(descriptor, SECRET_KEY_BYTES) ?? failChanged());
    }
    // The descriptor shows whether the opened file changed, the path whether it still names that
    // same file.
    for (const after of [fstatSync(descriptor, { bigint: true }), lstatSync(path, { bigint: true })]) {
      assertPrivateKeyFile(after, user);
      if (!sameKeyFile(before, after)) failChanged();
    }
    const [key, again] = copies as [Buffer, Buffer];
    return timingSafeEqual(key, again) ? createSecretKey(key) : failChanged();
  } finally {
    // The KeyObject holds its own copy of the bytes, so these can be cleared on success as well as
    // on failure.
    for (const copy of copies) copy.fill(0);
    closeSync(descriptor);
  }
}

function failChanged(): never {
  throw new SecretKeyFileError(CHANGED);
}

export function assertPrivateKeyFile(status: BigIntStats, user: bigint): void {
  if (!status.isFile() || status.nlink !== 1n) {
    throw new SecretKeyFileError('Secret key must be a regular file with no symbolic or hard links');
  }
  if (status.uid !== user) throw new SecretKeyFileError('Secret key file must be owned by the current user');
  if (!PRIVATE_MODES.includes(status.mode & PERMISSION_BITS)) {
    throw new SecretKeyFileError('Secret key file must have mode 0400 or 0600');
  }
  if (status.size !== BigInt(SECRET_KEY_BYTES)) {
    throw new SecretKeyFileError('Secret key file must contain exactly 32 raw bytes');
  }
}

/**
 * A mode changed and set back between the checks looks the same, but moves ctimeNs. The access
 * time is not compared, since reading may change it.
 */
const KEY_FILE_FACTS = ['size', 'uid', 'mode', 'nlink', 'mtimeNs', 'ctimeNs'] as const;

const sameKeyFile = (a: BigIntStats, b: BigIntStats): boolean =>
  sameFileIdentity(a, b) && KEY_FILE_FACTS.every((fact) => a[fact] === b[fact]);
