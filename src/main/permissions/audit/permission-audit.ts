import { accessSync, closeSync, constants, existsSync, fsyncSync, openSync, writeSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { utcDayKey } from '../../../shared/day-key.ts';
import { OWNER_ONLY_FILE } from '../../files/atomic-write.ts';
import { withFileLock } from '../../files/file-lock.ts';
import {
  computeDailySeal,
  computeLineHmac,
  GENESIS_MARKER,
  matchesDailySeal,
  MAX_ROW_BYTES,
  MAX_SEAL_BYTES,
  type PermissionAuditEntry,
  permissionAuditFileName,
  type SealStore,
  sealKeyName,
  type StoredAuditRow,
  verifyEntryHmac,
} from './hmac-chain.ts';
import { readLastLine } from './last-line.ts';
import { verifyAuditDay } from './verify-day.ts';

// Every decision about what the agent may do, in one file a day, each row bound to the one before. A row that could not
// be written whole leaves the chain to be proven anew before the next.

interface Keys {
  readonly secret: string;
  readonly seals: SealStore | null;
}

export class PermissionAudit {
  readonly #folder: string;
  readonly #now: () => number;
  #date: string;
  #keys: Keys | null = null;
  #isReady = false;
  #isClosed = false;
  #tail: Promise<unknown> = Promise.resolve();
  #pending = 0;

  constructor(folder: string, now: () => number) {
    this.#folder = folder;
    this.#now = now;
    this.#date = this.#today();
  }

  get keys(): Keys | null {
    return this.#keys;
  }

  get isReady(): boolean {
    return this.#isReady;
  }

  get path(): string {
    return this.#pathOf(this.#date);
  }

  setUp(secret: string, seals: SealStore | null = null): Promise<void> {
    return this.#inTurn(() => {
      this.#keys = { secret, seals };
      return this.#prove();
    });
  }

  /** Waits for what is being written, and proves the chain anew after midnight or a failure. */
  prepare(): Promise<void> {
    return this.#inTurn(() => this.#ensureReady());
  }

  /** Throws when a decision made now could not be written down. */
  assertWritable(): void {
    if (!this.#keys || !this.#isReady) throw new Error('permission audit chain not initialized');
    const today = this.#today();
    if (today !== this.#date) {
      if (this.#pending > 0) throw new Error('permission audit append is already in progress');
      const isFresh = readLastLine(this.#pathOf(today)) === GENESIS_MARKER && this.#sealOf(today) === null;
      if (!isFresh) throw new Error('permission audit UTC epoch requires chain re-verification');
      this.#date = today;
    }
    this.#assertTail(this.#keys, '');
    accessSync(existsSync(this.path) ? this.path : dirname(this.path), constants.W_OK);
  }

  append(entry: PermissionAuditEntry): Promise<StoredAuditRow> {
    if (this.#isClosed) return Promise.reject(new Error('permission audit logger is closed'));
    // As it is now: the caller may go on with its record. The codes are ours alone.
    const { prevHash: _previous, entryHash: _own, ...fields } = entry;
    const text = JSON.stringify(fields);
    return this.#inTurn(async () => {
      await this.#ensureReady();
      return withFileLock(this.path, () => this.#write(text));
    });
  }

  async close(): Promise<void> {
    this.#isClosed = true;
    await this.#tail;
  }

  #inTurn<T>(work: () => Promise<T>): Promise<T> {
    this.#pending += 1;
    const turn = this.#tail.then(work).finally(() => (this.#pending -= 1));
    this.#tail = turn.catch(() => undefined);
    return turn;
  }

  async #ensureReady(): Promise<void> {
    if (!this.#keys) {
      throw new Error('permission audit chain not initialized — call setupPermissionAuditChain() at boot');
    }
    if (!this.#isReady || this.#today() !== this.#date) await this.#prove();
  }

  async #prove(): Promise<void> {
    this.#isReady = false;
    const date = this.#today();
    const day = { folder: this.#folder, date, now: this.#now, ...this.#keys! };
    await withFileLock(this.#pathOf(date), () => verifyAuditDay(day));
    this.#date = date;
    this.#isReady = true;
  }

  /** Nothing in here waits: between the last row and the new seal nobody else may write. */
  #write(fields: string): StoredAuditRow {
    const { secret, seals } = this.#keys!;
    const last = this.#assertTail(this.#keys!, ' before append');
    const unsigned = `${fields.slice(0, -1)},"prevHash":"${computeLineHmac(secret, last)}"}`;
    const line = `${unsigned.slice(0, -1)},"entryHash":"${computeLineHmac(secret, unsigned)}"}`;
    const bytes = Buffer.from(`${line}\n`);
    if (bytes.length - 1 > MAX_ROW_BYTES) throw new Error('permission audit entry exceeds the maximum size');
    this.#isReady = false; // until the row and its seal are both in place
    appendDurably(this.path, bytes);
    seals?.write(sealKeyName(this.#date), computeDailySeal(secret, line));
    this.#isReady = true;
    return JSON.parse(line) as StoredAuditRow;
  }

  #assertTail({ secret, seals }: Keys, when: string): string {
    const last = readLastLine(this.path);
    if (seals) {
      const seal = this.#sealOf(this.#date);
      if (last === GENESIS_MARKER) {
        if (seal !== null) throw new Error('permission audit seal does not match the empty active file');
      } else if (!matchesDailySeal(secret, last, seal)) {
        throw new Error(`permission audit active-tail seal mismatch${when}`);
      }
    } else if (last !== GENESIS_MARKER && !verifyEntryHmac(secret, last)) {
      throw new Error('permission audit active tail is not self-authenticated');
    }
    return last;
  }

  #sealOf = (date: string): string | null => this.#keys?.seals?.read(sealKeyName(date), MAX_SEAL_BYTES) ?? null;

  #today = (): string => utcDayKey(this.#now());

  #pathOf = (date: string): string => join(this.#folder, permissionAuditFileName(date));
}

function appendDurably(path: string, bytes: Buffer): void {
  const file = openSync(path, 'a', OWNER_ONLY_FILE);
  try {
    for (let at = 0; at < bytes.length;) at += writeSync(file, bytes, at);
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}
