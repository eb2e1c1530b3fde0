/*
 * Keeps named secrets in one document on disk, for lookups and for changes. A lookup stamps the
 * file, reuses the parsed state while the stamp is the same, checks that the cipher fits the
 * document and then reveals one entry; it takes no lock. A change waits for its turn in this
 * process, then passes the folder guard and the file lock, reads the document afresh, edits a
 * draft and commits it if there is something to write. A commit raises the counter, drops the
 * cached state and tells the listener before the lock is released.
 */
import { basename, dirname, join, resolve } from 'node:path';
import { FileLockReleaseError } from '../files/file-lock.ts';
import { QorHomeConfigurationRefusedWriteError } from '../home/home-errors.ts';
import { qorHomeRefusalReason } from '../home/home-refusal.ts';
import { createLogger } from '../logging/logger.ts';
import { CodedError } from '../../shared/coded-error.ts';
import { KeyedQueue } from '../../shared/keyed-queue.ts';
import {
  assertSecretKey,
  copyDocument,
  identityOf,
  parseDocument,
  serializeDocument,
  type DocumentState,
  type SecretDocument,
  type SecretDocumentIdentity,
  type SecretEntry,
} from './secret-document.ts';
import {
  commitText,
  defaultRuntime,
  fileStamp,
  MAX_DOCUMENT_BYTES,
  type SecretDocumentRuntime,
} from './secret-document-file.ts';
import {
  SecretDocumentValidationError,
  SecretEncryptionUnavailableError,
  type SecretEncryption,
} from './secret-encryption.ts';
import { SecretCipher, type EncryptionPolicy } from './secret-cipher.ts';

// All secrets that Qor keeps for its user, encrypted in one document. A change is written whole or not at all, and
// several processes may share the document.
export interface SecretDocumentStoreOptions {
  path: string;
  encryption: SecretEncryption;
  /** Secrets in plain text are a choice for development alone. */
  policy?: EncryptionPolicy;
  platform?: string;
  /**
   * The steps given here replace the default ones. Replacing `read` also turns the cache off.
   */
  runtime?: Partial<SecretDocumentRuntime>;
  /** Called inside the change, under its lock: it must not wait for another change of the same store. */
  onCommittedSecretsChanged?: (
    keys: readonly string[],
    previous: SecretDocumentIdentity | null,
    current: SecretDocumentIdentity,
  ) => void;
}

interface MutationOptions {
  allowLegacy?: boolean;
  /**
   * The mode is put right before the document is read for the change, and the change learns of it
   * through `modeRepaired`.
   */
  repairModeBeforeRead?: boolean;
  rewriteLegacy?: boolean;
  /**
   * Commits even when the draft equals what was read, so that setting a secret to the same content
   * still raises the counter and is announced.
   */
  forceWrite?: boolean;
  /**
   * Reported to the listener when comparing the entries finds no difference.
   */
  forceChangedKeys?: readonly string[];
}

interface MutationContext {
  readonly kind: DocumentState['kind'];
  readonly modeRepaired: boolean;
}

/**
 * Edits the draft in place. If it throws, nothing is committed and the text on disk stays as it
 * was.
 */
type Change<T> = (draft: SecretDocument, context: MutationContext) => T | Promise<T>;

interface CachedState {
  readonly stamp: string;
  readonly state: DocumentState;
}

const log = createLogger('secret-document-store');
/**
 * Shared by the stores of this process and keyed by the resolved path, so two stores on one
 * document also take turns.
 */
const turns = new KeyedQueue();

export class SecretDocumentStore {
  readonly #path: string;
  readonly #cipher: SecretCipher;
  readonly #runtime: SecretDocumentRuntime;
  /**
   * A stamp describes the file on disk and says nothing about what a replaced `read` returns, so
   * states are not cached then.
   */
  readonly #readsAfresh: boolean;
  readonly #onCommitted: SecretDocumentStoreOptions['onCommittedSecretsChanged'];
  #cached: CachedState | undefined;
  /**
   * The last state that passed the cipher's check. It is compared as an object, which works
   * because the cache hands out the same object while the stamp holds.
   */
  #compatible: DocumentState | undefined;

  constructor({
    path,
    encryption,
    policy = 'packaged',
    platform,
    runtime,
    onCommittedSecretsChanged,
  }: SecretDocumentStoreOptions) {
    this.#path = resolve(path);
    this.#cipher = new SecretCipher(encryption, policy, platform);
    this.#runtime = { ...defaultRuntime, ...runtime };
    this.#readsAfresh = runtime?.read !== undefined;
    this.#onCommitted = onCommittedSecretsChanged;
  }

  /** Whether a usable secret is stored; one that no longer decrypts counts as missing until it is set again. */
  async has(key: string): Promise<boolean> {
    assertSecretKey(key);
    const { document } = this.#committed();
    // Checks the encodings but not whether the whole document fits the key, which is more than
    // `#entry` needs to skip for a value it will reveal.
    this.#cipher.assertEncodings(document.entries);
    const entry = document.entries.get(key);
    if (!entry) return false;
    await this.#cipher.assertReadable(entry);
    return !this.#cipher.isKnownUndecryptable(key, entry);
  }

  /**
   * The names come without any check of the cipher. They are not sorted: parsing JSON puts names
   * like `9` and `10` first, in numeric order.
   */
  keys(): string[] {
    return [...this.#committed().document.entries.keys()];
  }

  async get(key: string): Promise<string | null> {
    const entry = await this.#entry(key);
    return entry ? this.#cipher.reveal(key, entry) : null;
  }

  /** Like `get`, but a value that lies there in plain text does not count. */
  async getEncrypted(key: string): Promise<string | null> {
    const entry = await this.#entry(key);
    if (!entry) return null;
    // Revealed before the encoding is looked at, so an error from the cipher reaches the caller
    // for a plain entry too, instead of turning into null.
    const value = await this.#cipher.reveal(key, entry);
    return entry.encoding === 'plain-development' ? null : value;
  }

  async set(key: string, value: string): Promise<void> {
    assertSecretKey(key);
    return this.#mutate(
      async ({ entries }) => {
        // Comes before the new value is added, so a cipher that may not write stops the change
        // first. Plain entries of other keys are encrypted in the same commit.
        await this.#prepareWrite(entries);
        entries.set(key, await this.#cipher.conceal(value));
      },
      { forceWrite: true, forceChangedKeys: [key] },
    );
  }

  async delete(key: string): Promise<boolean> {
    assertSecretKey(key);
    return this.#mutate(async ({ entries }) => {
      // Answers before the cipher is asked, so deleting a missing key does not need one that can
      // write.
      if (!entries.has(key)) return false;
      await this.#prepareWrite(entries);
      return entries.delete(key);
    });
  }

  async deleteMany(keys: readonly string[]): Promise<number> {
    keys.forEach(assertSecretKey);
    return this.#mutate(async ({ entries }) => {
      await this.#prepareWrite(entries);
      // Counts what was really removed: with `a` given twice it counts once, because the second
      // delete finds nothing.
      return keys.filter((key) => entries.delete(key)).length;
    });
  }

  /** A value that is already at the destination stays. */
  async move(from: string, to: string): Promise<boolean> {
    assertSecretKey(from);
    assertSecretKey(to);
    return this.#mutate(async ({ entries }) => {
      if (!entries.has(from)) return false;
      await this.#prepareWrite(entries);
      // The entry is carried over as it is, without being decrypted.
      if (!entries.has(to)) entries.set(to, entries.get(from)!);
      // Moving a key onto itself must not delete it; the answer is still true.
      if (from !== to) entries.delete(from);
      return true;
    });
  }

  /** Brings an old or partly plain document into today's form; answers whether there was anything to do. */
  async migrate(): Promise<boolean> {
    // Answers without taking the lock when there is no file. The document is read again under the
    // lock, so this is not the state that gets changed.
    if (this.#runtime.read(this.#location()) === undefined) return false;
    return this.#mutate(
      async ({ entries }, { kind, modeRepaired }) => {
        const usable = await this.#cipher.isUsable();
        // Has to be taken before `encryptPlain` below, which replaces the plain entries in the
        // same map.
        const hasPlain = [...entries.values()].some(({ encoding }) => encoding === 'plain-development');
        if (entries.size > 0) await this.#cipher.assertWritable();
        if (kind === 'legacy' && usable) await this.#cipher.renewAll(entries);
        await this.#cipher.encryptPlain(entries);
        const cannotCarryOver = [...entries.values()].some(({ encoding }) => encoding === 'safe-storage');
        // Old ciphertexts cannot be opened and renewed while the back end is not usable. Throwing
        // here discards the draft and leaves the flat document in place. A flat document with
        // nothing but plain entries can still pass under the development policy.
        if (kind === 'legacy' && !usable && cannotCarryOver) throw new SecretEncryptionUnavailableError();
        // This is only the answer for the caller. Whether the file is written is decided in
        // `#readChangeWrite`, and a repaired mode alone causes no write.
        return kind === 'legacy' || (hasPlain && usable) || modeRepaired;
      },
      { allowLegacy: true, repairModeBeforeRead: true, rewriteLegacy: true },
    );
  }

  /** Tells observers cheaply whether another process has committed since. */
  identity(): SecretDocumentIdentity | null {
    // Unlike `#committed`, this lets an error from the stamp through. Without a file the stamp is
    // undefined, the read gives an absent state and the answer is null.
    return identityOf(this.#readsAfresh ? this.#read() : this.#readStamped(fileStamp(this.#location())));
  }

  readIdentity(): SecretDocumentIdentity | null {
    return identityOf(this.#read());
  }

  canStoreEncrypted(): Promise<boolean> {
    return this.#cipher.isUsable();
  }

  async #entry(key: string): Promise<SecretEntry | undefined> {
    assertSecretKey(key);
    const state = this.#committed();
    // Comes before the lookup, so a wrong key is reported even when the name is missing, instead
    // of looking like an empty answer.
    await this.#assertCompatible(state);
    return state.document.entries.get(key);
  }

  async #prepareWrite(entries: Map<string, SecretEntry>): Promise<void> {
    await this.#cipher.assertWritable();
    await this.#cipher.encryptPlain(entries);
  }

  // Once for each content: with a key of our own it decrypts every entry.
  async #assertCompatible(state: DocumentState): Promise<void> {
    if (state === this.#compatible && (await this.#cipher.stillOpens())) return;
    await this.#cipher.assertCompatible(state);
    // Noted after the check has passed, so a failed one is repeated at the next call.
    this.#compatible = state;
  }

  #location(): string {
    return this.#runtime.locate(this.#path);
  }

  #read(options?: { allowLegacy?: boolean }): DocumentState {
    let raw: string | undefined;
    try {
      raw = this.#runtime.read(this.#location());
    } catch (error) {
      if (error instanceof CodedError) throw error; // it says what to repair
      throw new SecretDocumentValidationError('Secret document could not be read safely', { cause: error });
    }
    // Stands outside the `try`, so the parser's errors keep their own messages and are not wrapped
    // as a failed read.
    return parseDocument(raw, options);
  }

  #committed(): DocumentState {
    if (this.#readsAfresh) return this.#read();
    let stamp: string | undefined;
    try {
      stamp = fileStamp(this.#location());
    } catch {
      return this.#read(); // says better what is wrong
    }
    return this.#readStamped(stamp);
  }

  #readStamped(stamp: string | undefined): DocumentState {
    if (stamp !== undefined && this.#cached?.stamp === stamp) return this.#cached.state;
    const state = this.#read();
    // Kept only when the stamp is the same before and after the read. If another process replaced
    // the file in between, the state is returned once and the next call reads again.
    if (stamp !== undefined && fileStamp(this.#location()) === stamp) this.#cached = { stamp, state };
    return state;
  }

  /**
   * The order is turn, refusal, guard, lock. The refusal is asked for when the turn comes, so it
   * reflects the home at that moment and not when the change was queued.
   */
  #mutate<T>(change: Change<T>, options: MutationOptions = {}): Promise<T> {
    return turns.run(this.#path, () => {
      const refusal = qorHomeRefusalReason(dirname(this.#path));
      if (refusal) throw new QorHomeConfigurationRefusedWriteError(this.#path, 'store a secret', refusal);
      return this.#runtime.guard(this.#location(), () => this.#mutateLocked(change, options));
    });
  }

  async #mutateLocked<T>(change: Change<T>, options: MutationOptions): Promise<T> {
    const path = this.#location();
    let expected: string | undefined;
    try {
      // Locks a neighbour such as `qor-secrets.json.lock-anchor`, because a commit replaces the
      // document itself by a rename.
      return await this.#runtime.lock(join(dirname(path), `${basename(path)}.lock-anchor`), async () => {
        const { result, raw } = await this.#readChangeWrite(path, change, options);
        // Remembers the text the file should hold now, for the comparison after a failed release.
        // It is undefined when there was no file and none was written.
        expected = raw;
        return result;
      });
    } catch (error) {
      // The work was done. It counts when nobody who took over the lock has changed the file since.
      if (!(error instanceof FileLockReleaseError) || this.#runtime.read(path) !== expected) throw error;
      this.#runtime.warn({ error, path, reason: 'lock-release-failed-after-commit' });
      return error.result as T;
    }
  }

  async #readChangeWrite<T>(path: string, change: Change<T>, options: MutationOptions) {
    const modeRepaired = options.repairModeBeforeRead === true && (await this.#repairMode(path, options));
    // Read under the lock and not from the cache, as another process may have committed while this
    // one was waiting.
    const state = this.#read(options);
    await this.#assertCompatible(state);

    // The change works on a copy, so `state` stays what it was before and can be compared with the
    // draft.
    const draft = copyDocument(state.document);
    const result = await change(draft, { kind: state.kind, modeRepaired });
    // Entries found stale by earlier reads are renewed along with the change. A flat document is
    // left out, because `migrate` renews its entries itself.
    if (state.kind === 'canonical') await this.#cipher.renewStale(draft.entries);

    // The draft still carries the old counter here, so the counter never makes a difference on its
    // own.
    const isChanged = serializeDocument(draft) !== serializeDocument(state.document);
    const mustRewrite = options.rewriteLegacy === true && state.kind === 'legacy';
    const hasContent = state.kind !== 'absent' || draft.entries.size > 0;
    // An absent document with an empty draft stays absent. Without a commit the old text is
    // returned, which is what a read after a failed lock release should find.
    if (!hasContent || !(isChanged || mustRewrite || options.forceWrite)) return { result, raw: state.raw };
    return { result, raw: this.#commit(path, state, draft, options.forceChangedKeys) };
  }

  async #repairMode(path: string, options: MutationOptions): Promise<boolean> {
    // Reading first means that a document which cannot be parsed is refused before its mode is
    // touched.
    const state = this.#read(options);
    if (state.kind === 'absent') return false;
    // A document of another key is not ours to touch.
    if (this.#cipher.isExternal) await this.#assertCompatible(state);
    return this.#runtime.repairMode(path);
  }

  #commit(path: string, state: DocumentState, draft: SecretDocument, forcedKeys?: readonly string[]): string {
    // A document without a counter gets 1, and one at 4 gets 5.
    const previous = state.document.mutation ?? 0;
    if (previous >= Number.MAX_SAFE_INTEGER) {
      throw new SecretDocumentValidationError('Secret document mutation counter exhausted');
    }
    const document = { ...draft, mutation: previous + 1 };
    const raw = serializeDocument(document);
    // A larger one could be written, but never be read again.
    if (Buffer.byteLength(raw) > MAX_DOCUMENT_BYTES) {
      throw new SecretDocumentValidationError('Secret document would exceed its size limit');
    }
    commitText(this.#runtime, path, raw);
    // Both are dropped, so the next lookup parses and checks what is really on disk.
    this.#cached = undefined;
    this.#compatible = undefined;
    // Runs once the bytes are in place and the lock is still held.
    this.#announce(changedKeys(state.document, document, forcedKeys), state, { kind: 'canonical', document, raw });
    return raw;
  }

  #announce(keys: readonly string[], previous: DocumentState, current: DocumentState): void {
    try {
      this.#onCommitted?.(keys, identityOf(previous), identityOf(current)!);
    } catch (error) {
      log.error({ error }, 'A listener failed after a secret was stored'); // the secret is stored all the same
    }
  }
}

function changedKeys(before: SecretDocument, after: SecretDocument, forced?: readonly string[]): readonly string[] {
  // Names from both sides, so added and removed keys are found. For a missing side both fields are
  // undefined, which differs from the encoding of a present entry.
  const all = new Set([...before.entries.keys(), ...after.entries.keys()]);
  const changed = [...all].filter((key) => {
    const [old, now] = [before.entries.get(key), after.entries.get(key)];
    return old?.encoding !== now?.encoding || old?.value !== now?.value;
  });
  // When no entry differs, the forced keys are reported, or else the keys that are there now. That
  // second case arises when a flat document with only plain entries is rewritten without being
  // encrypted.
  return changed.length > 0 ? changed : (forced ?? [...after.entries.keys()]);
}
