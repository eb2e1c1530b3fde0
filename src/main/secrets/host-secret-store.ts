import { createSecretKey, randomBytes, type KeyObject } from 'node:crypto';
import { readdirSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { CodedError } from '../../shared/coded-error.ts';
import { writeUtf8FileAtomicSync } from '../files/atomic-write.ts';
import { createLogger } from '../logging/logger.ts';
import { decryptWithKey, encryptWithKey, SECRET_KEY_BYTES } from './external-key.ts';
import { FileSecretStore, readSecretFile, secretPath, secretsFolder, type SecretStore } from './file-secret-store.ts';
import { EXTERNAL_KEY_BACKEND, type SecretEncryption } from './secret-encryption.ts';

// The audit log reads and writes its secrets in the middle of synchronous work, but the encryption of the host answers
// later. So the host's encryption guards one key, opened at the start, and that key guards the secrets.

/** What happens to secrets that the host's encryption can no longer open: keep them and refuse, or put them aside. */
export type UnreadableSecretPolicy = 'reject' | 'quarantine';

export interface OpenSecretStoreOptions {
  /** For proofs, which must leave everything as it is. */
  mode?: 'existing-read-only';
}

/** The system's keyring is locked or not there yet: a later start may find everything in order. */
export class SafeStorageTemporarilyUnavailableError extends CodedError {
  constructor() {
    super('secret-encryption-unavailable', 'The secrets of this host cannot be opened now');
    this.name = 'SafeStorageTemporarilyUnavailableError';
  }
}

const log = createLogger('host-secret-store');

const KEY_NAME = '.store-key';
const ASIDE = '.unreadable-';
const MAX_KEY_FILE_BYTES = 16 * 1024;

export function createHostSecretStore(encryption: SecretEncryption, folder?: string): Promise<SafeStorageSecretStore> {
  const isExternal = encryption.getSelectedStorageBackend() === EXTERNAL_KEY_BACKEND;
  return SafeStorageSecretStore.open(encryption, folder, isExternal ? 'reject' : 'quarantine');
}

export class SafeStorageSecretStore implements SecretStore {
  readonly #folder: string;
  readonly #key: KeyObject | undefined;
  readonly #isReadOnly: boolean;

  static async open(
    encryption: SecretEncryption,
    folder: string = secretsFolder(),
    policy: UnreadableSecretPolicy = 'reject',
    { mode }: OpenSecretStoreOptions = {},
  ): Promise<SafeStorageSecretStore> {
    if (!(await encryption.isAsyncEncryptionAvailable())) throw new SafeStorageTemporarilyUnavailableError();
    const wrapped = readSecretFile(join(folder, KEY_NAME), MAX_KEY_FILE_BYTES);
    if (mode === 'existing-read-only') {
      return new SafeStorageSecretStore(folder, wrapped === null ? undefined : await unwrap(encryption, wrapped), true);
    }
    const files = new FileSecretStore(folder);
    if (wrapped !== null) {
      try {
        return new SafeStorageSecretStore(folder, await unwrap(encryption, wrapped), false);
      } catch (error) {
        if (policy === 'reject') throw error;
        putAside(folder);
      }
    }
    const text = randomBytes(SECRET_KEY_BYTES).toString('base64');
    files.write(KEY_NAME, Buffer.from(await encryption.encryptStringAsync(text)).toString('base64'));
    return new SafeStorageSecretStore(folder, createSecretKey(text, 'base64'), false);
  }

  private constructor(folder: string, key: KeyObject | undefined, isReadOnly: boolean) {
    this.#folder = folder;
    this.#key = key;
    this.#isReadOnly = isReadOnly;
  }

  read(name: string, maxBytes: number = MAX_KEY_FILE_BYTES): string | null {
    const path = this.#pathOf(name);
    const prefix = prefixOf(name);
    const stored = this.#key && readSecretFile(path, 2 * (maxBytes + Buffer.byteLength(prefix)) + 1024);
    if (!this.#key || stored === null || stored === undefined) return null;
    const text = decryptWithKey(this.#key, Buffer.from(stored, 'base64'));
    if (!text.startsWith(prefix)) throw new Error('A secret of another name lies in this file');
    const secret = text.slice(prefix.length);
    if (Buffer.byteLength(secret) > maxBytes) throw new Error('Secret exceeds read byte limit');
    return secret;
  }

  write(name: string, text: string): void {
    const path = this.#pathOf(name);
    if (this.#isReadOnly || !this.#key) throw new Error('The secrets of this host were opened for reading');
    writeUtf8FileAtomicSync(path, encryptWithKey(this.#key, prefixOf(name) + text).toString('base64'));
  }

  #pathOf(name: string): string {
    if (name.startsWith(KEY_NAME)) throw new Error(`invalid secret name: ${name}`);
    return secretPath(this.#folder, name);
  }
}

/** Part of what is encrypted, so that two files cannot be exchanged. */
const prefixOf = (name: string): string => `${name}\0`;

async function unwrap(encryption: SecretEncryption, wrapped: string): Promise<KeyObject> {
  const { result } = await encryption.decryptStringAsync(Buffer.from(wrapped, 'base64'));
  return createSecretKey(result, 'base64');
}

/** Nothing is deleted: a restored keyring may open them again. */
function putAside(folder: string): void {
  const suffix = `${ASIDE}${Date.now()}`;
  const names = readdirSync(folder).filter((name) => !name.includes(ASIDE));
  for (const name of names) renameSync(join(folder, name), join(folder, `${name}${suffix}`));
  log.warn({ count: names.length }, 'Secrets of this host could no longer be opened and were put aside');
}

/** Forgets everything with the process. */
export class MemorySecretStore implements SecretStore {
  readonly #secrets = new Map<string, string>();

  read(name: string, maxBytes: number = Number.MAX_SAFE_INTEGER): string | null {
    const text = this.#secrets.get(name) ?? null;
    if (text !== null && Buffer.byteLength(text) > maxBytes) throw new Error('Secret exceeds read byte limit');
    return text;
  }

  write(name: string, text: string): void {
    this.#secrets.set(name, text);
  }
}
