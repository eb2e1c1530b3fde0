import type { DocumentState, SecretEntry } from './secret-document.ts';
import {
  EXTERNAL_KEY_BACKEND,
  SecretDocumentDecryptionError,
  SecretDocumentValidationError,
  SecretEncryptionUnavailableError,
  type SecretEncryption,
} from './secret-encryption.ts';

/** Only "development" may leave a value in plain text, and only where nothing can encrypt. */
export type EncryptionPolicy = 'packaged' | 'development';

// Between the entries of the document and the encryption of this machine: what may be read and written now, and which
// ciphertexts are stale or lost.
export class SecretCipher {
  readonly isExternal: boolean;
  readonly #encryption: SecretEncryption;
  readonly #policy: EncryptionPolicy;
  readonly #platform: string;
  /** By key, the ciphertext concerned: a newer one has nothing to do with it. */
  readonly #stale = new Map<string, string>();
  readonly #undecryptable = new Map<string, string>();

  constructor(encryption: SecretEncryption, policy: EncryptionPolicy, platform: string = process.platform) {
    this.#encryption = encryption;
    this.#platform = platform;
    this.isExternal = this.#backend() === EXTERNAL_KEY_BACKEND;
    this.#policy = this.isExternal ? 'packaged' : policy;
  }

  async isUsable(): Promise<boolean> {
    try {
      if (!(await this.#encryption.isAsyncEncryptionAvailable())) return false;
    } catch {
      return false;
    }
    // Without a keyring, the safe storage of Linux hides its texts behind a key that everybody knows.
    const hidesNothing = this.#platform === 'linux' && ['basic_text', 'unknown'].includes(this.#backend());
    return !(this.#policy === 'packaged' && hidesNothing);
  }

  async assertWritable(): Promise<void> {
    if (this.#policy === 'packaged' && !(await this.isUsable())) throw new SecretEncryptionUnavailableError();
  }

  async assertReadable({ encoding }: SecretEntry): Promise<void> {
    const isReadable = encoding === 'plain-development' ? this.#policy === 'development' : await this.isUsable();
    if (!isReadable) throw new SecretEncryptionUnavailableError();
  }

  assertEncodings(entries: ReadonlyMap<string, SecretEntry>): void {
    const fits = ({ encoding }: SecretEntry) => (encoding === 'external-key') === this.isExternal;
    if ([...entries.values()].every(fits)) return;
    throw new SecretDocumentValidationError('Secret document requires a different encryption backend');
  }

  /** With a key of our own every entry must open, so that a wrong key file stops all use instead of mixing keys. */
  async assertCompatible({ kind, document }: DocumentState): Promise<void> {
    if (this.isExternal && kind === 'legacy') {
      throw new SecretDocumentValidationError('External-key storage cannot migrate a legacy secret document');
    }
    this.assertEncodings(document.entries);
    if (!this.isExternal || document.entries.size === 0) return;
    if (!(await this.isUsable())) throw new SecretEncryptionUnavailableError();
    for (const entry of document.entries.values()) await this.#decrypt(entry);
  }

  /** Whether an earlier successful check still counts. */
  async stillOpens(): Promise<boolean> {
    return !this.isExternal || (await this.isUsable());
  }

  isKnownUndecryptable(key: string, { encoding, value }: SecretEntry): boolean {
    return encoding !== 'plain-development' && this.#undecryptable.get(key) === value;
  }

  async reveal(key: string, entry: SecretEntry): Promise<string> {
    await this.assertReadable(entry);
    if (entry.encoding === 'plain-development') return entry.value;
    try {
      const { result, shouldReEncrypt } = await this.#decrypt(entry);
      this.#undecryptable.delete(key);
      if (shouldReEncrypt) this.#stale.set(key, entry.value);
      return result;
    } catch (error) {
      this.#undecryptable.set(key, entry.value);
      throw error;
    }
  }

  async conceal(value: string): Promise<SecretEntry> {
    if (await this.isUsable()) {
      const bytes = await this.#encryption.encryptStringAsync(value);
      return {
        encoding: this.isExternal ? 'external-key' : 'safe-storage',
        value: Buffer.from(bytes).toString('base64'),
      };
    }
    if (this.#policy === 'packaged') throw new SecretEncryptionUnavailableError();
    return { encoding: 'plain-development', value };
  }

  async encryptPlain(entries: Map<string, SecretEntry>): Promise<void> {
    const plain = [...entries].filter(([, { encoding }]) => encoding === 'plain-development');
    if (plain.length === 0 || (this.#policy === 'development' && !(await this.isUsable()))) return;
    for (const [key, { value }] of plain) entries.set(key, await this.conceal(value));
  }

  async renewAll(entries: Map<string, SecretEntry>): Promise<void> {
    for (const [key, entry] of entries) entries.set(key, await this.#renewed(entry));
  }

  /** Ciphertexts that a read found to be stale are replaced by the next change. */
  async renewStale(entries: Map<string, SecretEntry>): Promise<void> {
    if (this.#stale.size === 0 || !(await this.isUsable())) return;
    const queued = [...this.#stale];
    this.#stale.clear();
    for (const [key, ciphertext] of queued) {
      const entry = entries.get(key);
      if (entry?.value !== ciphertext || entry.encoding === 'plain-development') continue;
      try {
        entries.set(key, await this.#renewed(entry));
      } catch {
        if (!this.#stale.has(key)) this.#stale.set(key, ciphertext); // the old one still serves
      }
    }
  }

  async #renewed(entry: SecretEntry): Promise<SecretEntry> {
    return this.conceal(entry.encoding === 'plain-development' ? entry.value : (await this.#decrypt(entry)).result);
  }

  // The reason of a failure stays here: an encryption back end may quote what it was given.
  async #decrypt({ value }: SecretEntry): Promise<{ result: string; shouldReEncrypt: boolean }> {
    const answer = await this.#encryption.decryptStringAsync(Buffer.from(value, 'base64')).catch(() => undefined);
    if (typeof answer?.result !== 'string') throw new SecretDocumentDecryptionError();
    return answer;
  }

  #backend(): string {
    try {
      return this.#encryption.getSelectedStorageBackend();
    } catch {
      return 'unknown';
    }
  }
}
