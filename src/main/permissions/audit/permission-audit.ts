import { accessSync, constants, existsSync } from 'node:fs';
import { dirname } from 'node:path';
import { utcDayKey } from '../../../shared/day-key.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { withFileLock } from '../../files/file-lock.ts';
import { appendSealedRow, type AuditDay, auditDayPath, boundRow } from './chain-row.ts';
import { DamagedAuditError } from './damaged-audit-error.ts';
import {
  GENESIS_MARKER,
  matchesDailySeal,
  MAX_SEAL_BYTES,
  type PermissionAuditEntry,
  type SealStore,
  sealKeyName,
  type StoredAuditRow,
  verifyEntryHmac,
} from './hmac-chain.ts';
import { readLastLine } from './last-line.ts';
import { type AuditRestart, restartAuditDay } from './restart-day.ts';
import { verifyAuditDay } from './verify-day.ts';

// Every decision about what the agent may do, in one file a day, each row bound to the one before. A row that could not
// be written whole leaves the chain to be proven anew before the next.

export interface AuditKeys {
  readonly secret: string;
  readonly seals: SealStore | null;
}

export interface PermissionAuditNeeds {
  readonly folder: string;
  readonly now: () => number;
  readonly onRestarted: (restart: AuditRestart) => void;
}

export class PermissionAudit {
  readonly #needs: PermissionAuditNeeds;
  #date: string;
  #openKeys: (() => Promise<AuditKeys>) | undefined;
  #keys: AuditKeys | null = null;
  #isReady = false;
  #failure: string | undefined;
  #isClosed = false;
  #tail: Promise<unknown> = Promise.resolve();
  #pending = 0;

  constructor(needs: PermissionAuditNeeds) {
    this.#needs = needs;
    this.#date = this.#today();
  }

  get keys(): AuditKeys | null {
    return this.#keys;
  }

  get isReady(): boolean {
    return this.#isReady;
  }

  get path(): string {
    return auditDayPath({ ...this.#needs, date: this.#date });
  }

  setUp(secret: string, seals: SealStore | null = null): Promise<void> {
    return this.openWith(() => Promise.resolve({ secret, seals }));
  }

  /** Keys that can't be had now are asked for again before the next row. */
  openWith(openKeys: () => Promise<AuditKeys>): Promise<void> {
    return this.#inTurn(() => {
      this.#openKeys = openKeys;
      this.#keys = null;
      this.#isReady = false;
      return this.#ensureReady();
    });
  }

  /** Before a call runs. Waits for what is being written, and heals what can be healed. */
  prepare(): Promise<void> {
    return this.#inTurn(async () => {
      await this.#atTheTail((day) => void assertTail(day, ''));
    });
  }

  /** Throws when a decision made now could not be written down. */
  assertWritable(): void {
    if (!this.#keys || !this.#isReady) {
      throw new Error(`permission audit chain not initialized${this.#failure ? ` (${this.#failure})` : ''}`);
    }
    const today = this.#dayOf(this.#today());
    if (today.date !== this.#date) {
      if (this.#pending > 0) throw new Error('permission audit append is already in progress');
      const isFresh = readLastLine(auditDayPath(today)) === GENESIS_MARKER && sealOf(today) === null;
      if (!isFresh) throw new Error('permission audit UTC epoch requires chain re-verification');
      this.#date = today.date;
    }
    assertTail(today, '');
    accessSync(existsSync(this.path) ? this.path : dirname(this.path), constants.W_OK);
  }

  append(entry: PermissionAuditEntry): Promise<StoredAuditRow> {
    if (this.#isClosed) return Promise.reject(new Error('permission audit logger is closed'));
    // As it is now: the caller may go on with its record. The codes are ours alone.
    const { prevHash: _previous, entryHash: _own, ...fields } = entry;
    const text = JSON.stringify(fields);
    return this.#inTurn(() =>
      this.#atTheTail((day) => {
        const line = boundRow(day.secret, assertTail(day, ' before append'), text);
        this.#isReady = false; // until the row and its seal are both in place
        appendSealedRow(day, line);
        this.#isReady = true;
        return JSON.parse(line) as StoredAuditRow;
      }),
    );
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

  /** Under the lock of the day's file. Damage that came while the host ran is put aside like any other. */
  async #atTheTail<T>(work: (day: AuditDay) => T): Promise<T> {
    await this.#ensureReady();
    const locked = () => withFileLock(this.path, () => work(this.#dayOf(this.#date)));
    try {
      return await locked();
    } catch (error) {
      if (!(error instanceof DamagedAuditError)) throw error;
    }
    await this.#prove();
    return locked();
  }

  async #ensureReady(): Promise<void> {
    if (!this.#openKeys) {
      throw new Error('permission audit chain not initialized — call setupPermissionAuditChain() at boot');
    }
    if (this.#isReady && this.#today() === this.#date) return;
    try {
      this.#keys ??= await this.#openKeys();
      await this.#prove();
      this.#failure = undefined;
    } catch (error) {
      this.#failure = errorMessageOf(error);
      throw error;
    }
  }

  async #prove(): Promise<void> {
    this.#isReady = false;
    const { now, onRestarted } = this.#needs;
    const day = this.#dayOf(this.#today());
    const restart = await withFileLock(auditDayPath(day), async () => {
      try {
        await verifyAuditDay(day, now);
        return undefined;
      } catch (error) {
        if (!(error instanceof DamagedAuditError)) throw error;
        return restartAuditDay(day, error, now());
      }
    });
    this.#date = day.date;
    this.#isReady = true;
    if (restart) onRestarted(restart);
  }

  #today = (): string => utcDayKey(this.#needs.now());

  #dayOf = (date: string): AuditDay => ({ folder: this.#needs.folder, date, ...this.#keys! });
}

const sealOf = ({ seals, date }: AuditDay): string | null => seals?.read(sealKeyName(date), MAX_SEAL_BYTES) ?? null;

function assertTail(day: AuditDay, when: string): string {
  const last = readLastLine(auditDayPath(day));
  if (day.seals) {
    const seal = sealOf(day);
    if (last === GENESIS_MARKER) {
      if (seal !== null) throw new DamagedAuditError('permission audit seal does not match the empty active file');
    } else if (!matchesDailySeal(day.secret, last, seal)) {
      throw new DamagedAuditError(`permission audit active-tail seal mismatch${when}`);
    }
  } else if (last !== GENESIS_MARKER && !verifyEntryHmac(day.secret, last)) {
    throw new DamagedAuditError('permission audit active tail is not self-authenticated');
  }
  return last;
}
