import { isAbsolute } from 'node:path';
import { utcDayKey } from '../../../shared/day-key.ts';
import type { SealStore } from '../../permissions/audit/hmac-chain.ts';
import { RationaleAuditDays } from './audit/audit-days.ts';
import type { RationaleAuditEntry, RationaleAuditRow } from './audit/audit-row.ts';
import { isLockBusy, MAX_LOCK_RETRIES, withAuditDayLock } from './audit/day-lock.ts';
import { maskedProjection } from './audit/masked-projection.ts';
import { isTicketAuditEvent } from './audit/ticket-audit-event.ts';
import { assertText, isTime } from './contracts/fields.ts';
import { assertInvocationAuditRecord } from './contracts/invocation-audit.ts';
import type {
  InvocationAuditRecord,
  RationaleTicketStoreAuditEvent,
  RationaleUiAuditProjection,
} from './contracts/records.ts';
import { isValidRationaleUiAuditProjection } from './contracts/ui-audit-projection.ts';

// Nothing about a justified call changes before it is written here: a row is on the disk, and proven, when the call
// returns.

const MIN_SECRET_CHARS = 32;

/** Far above what a day of approvals needs: a full day closes the audit until the host starts again. */
const DEFAULT_MAX_BYTES = 64 * 1024 * 1024;
const DEFAULT_MAX_LINES = 100_000;

export interface RationaleAuditOptions {
  readonly auditDir: string;
  readonly auditSecret: string;
  readonly sealStore: SealStore;
  readonly maxBytesPerDay?: number;
  readonly maxLinesPerDay?: number;
  readonly lockRetries?: number;
  readonly now?: () => number;
}

export class RationaleAuditUnavailableError extends Error {
  constructor(message: string, cause: unknown) {
    super(message, { cause });
    this.name = 'RationaleAuditUnavailableError';
  }
}

export class DurableRationaleAuditAdapter {
  readonly #days: RationaleAuditDays;
  readonly #lockRetries: number;
  readonly #now: () => number;
  /** After a failure nobody knows what the file holds, until a new start has proven it. */
  #poison: { readonly failure: unknown } | undefined;

  constructor(options: RationaleAuditOptions) {
    const { auditDir, auditSecret, sealStore, now = Date.now } = options;
    const { maxBytesPerDay = DEFAULT_MAX_BYTES, maxLinesPerDay = DEFAULT_MAX_LINES } = options;
    const { lockRetries = MAX_LOCK_RETRIES } = options;
    if (!isAbsolute(auditDir)) throw new TypeError('rationale audit directory must be absolute');
    if (typeof auditSecret !== 'string' || auditSecret.length < MIN_SECRET_CHARS) {
      throw new TypeError('rationale audit secret is unavailable or too short');
    }
    if (typeof sealStore?.read !== 'function' || typeof sealStore.write !== 'function') {
      throw new TypeError('rationale audit seal store is unavailable');
    }
    const areLimitsValid =
      [maxBytesPerDay, maxLinesPerDay].every((limit) => Number.isSafeInteger(limit) && limit > 0) &&
      Number.isInteger(lockRetries) &&
      lockRetries >= 0 &&
      lockRetries <= MAX_LOCK_RETRIES;
    if (!areLimitsValid) throw new TypeError('invalid rationale audit durability limits');
    const limits = { maxBytesPerDay, maxLinesPerDay };
    this.#days = new RationaleAuditDays({ folder: auditDir, secret: auditSecret, seals: sealStore, limits });
    this.#lockRetries = lockRetries;
    this.#now = now;
  }

  getLogFile(at: number = this.#now()): string {
    return this.#days.pathOf(utcDayKey(at));
  }

  /** Throws when a row of that time could not be written. */
  assertWritable(at: number = this.#now()): void {
    assertTime(at);
    this.#locked('rationale audit preflight failed', at, () => this.#days.assertRoom(utcDayKey(at)));
  }

  appendTicket(event: RationaleTicketStoreAuditEvent): RationaleAuditRow {
    if (!isTicketAuditEvent(event)) throw new TypeError('invalid rationale ticket audit event kind');
    const { sessionId, at } = event;
    return this.#append({ kind: 'rationale-ticket-lifecycle', sessionId, at, event });
  }

  appendInvocation(sessionId: string, record: InvocationAuditRecord): RationaleAuditRow {
    assertText(sessionId, 'sessionId', 256);
    assertInvocationAuditRecord(record);
    return this.#append({ kind: 'rationale-invocation-lifecycle', sessionId, at: this.#now(), record });
  }

  appendProjection(sessionId: string, projection: RationaleUiAuditProjection, at: number): RationaleAuditRow {
    assertText(sessionId, 'sessionId', 256);
    assertTime(at);
    const kept = isValidRationaleUiAuditProjection(projection) ? maskedProjection(projection) : undefined;
    if (!isValidRationaleUiAuditProjection(kept)) throw new TypeError('invalid rationale UI projection');
    return this.#append({ kind: 'rationale-ui-projection', sessionId, at, projection: kept });
  }

  #append(entry: RationaleAuditEntry): RationaleAuditRow {
    return this.#locked('rationale audit durable append failed', entry.at, () => this.#days.append(entry));
  }

  #locked<T>(label: string, at: number, work: () => T): T {
    if (this.#poison) {
      throw new RationaleAuditUnavailableError(
        'rationale audit adapter is poisoned after an earlier storage failure',
        this.#poison.failure,
      );
    }
    const path = this.getLogFile(at);
    try {
      return withAuditDayLock(path, this.#lockRetries, work);
    } catch (error) {
      if (isLockBusy(error)) {
        throw new RationaleAuditUnavailableError(
          'rationale audit is temporarily unavailable while another process commits',
          error,
        );
      }
      this.#poison = { failure: error };
      throw new RationaleAuditUnavailableError(label, error);
    }
  }
}

function assertTime(at: unknown): void {
  if (!isTime(at)) throw new TypeError('invalid rationale audit time');
}
