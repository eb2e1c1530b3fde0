/*
 * Keeps a durable journal of justified calls, keyed by invocation digest, so that a call starts at
 * most once even across crashes and competing hosts. Each change loads the file, derives new
 * entries and writes them, all under one file lock. An entry begins as a start, gains one terminal
 * record, and lists the audit versions that are still to be delivered. Delivery happens after the
 * commit and outside the lock, and each accepted record is then acknowledged in the journal. A new
 * host calls `recoverAfterCrash` before it commits any start, because recovery ends every entry
 * without a terminal record.
 */
import { chmodSync, mkdirSync } from 'node:fs';
import { dirname, isAbsolute } from 'node:path';
import { canonicalJsonEqual } from '../../../shared/canonical-json.ts';
import { OWNER_ONLY_FOLDER, writeUtf8FileAtomicSync } from '../../files/atomic-write.ts';
import { withFileLock } from '../../files/file-lock.ts';
import type { SealStore } from '../../permissions/audit/hmac-chain.ts';
import { digestOf } from './contracts/canonical-record.ts';
import { isTime } from './contracts/fields.ts';
import {
  assertInvocationStartExpectation,
  assertTerminalInvocationLeaseBinding,
  createHostInvocationStartLease,
  createStartedInvocationAudit,
} from './contracts/invocation-audit.ts';
import type {
  HostInvocationStartCas,
  HostInvocationStartLease,
  InvocationAuditRecord,
  StartedInvocationAudit,
} from './contracts/records.ts';
import {
  type AuditVersion,
  endOf,
  type InvocationJournalEntry,
  type InvocationJournalSnapshot,
  MAX_JOURNAL_ENTRIES,
} from './journal/journal-entry.ts';
import { InvocationJournalFile } from './journal/journal-file.ts';

// A justified call that was allowed once starts once: its start is on the disk before it runs, and a start that is on the
// disk is never made again, whatever became of it.

/** More than so many entries take: the end of a call must always fit. */
const MAX_JOURNAL_BYTES = 2 * 1024 * 1024;
const MIN_SECRET_CHARS = 32;

type Entries = InvocationJournalSnapshot['entries'];
type StartRequest = Parameters<HostInvocationStartCas['commitStart']>[0];
type TerminalRequest = Parameters<HostInvocationStartCas['commitTerminal']>[0];

export interface CommittedStart {
  readonly lease: HostInvocationStartLease;
  readonly startedInvocationAudit: StartedInvocationAudit;
}

export interface InvocationJournalOptions {
  readonly filePath: string;
  readonly auditSecret: string;
  readonly sealStore: SealStore;
  readonly writeFileAtomic?: (path: string, text: string, mode: number) => unknown;
  readonly now?: () => number;
  readonly maxEntries?: number;
  readonly maxBytes?: number;
}

export type RecoverySink = (sessionId: string, record: InvocationAuditRecord) => unknown;

export class DurableHostInvocationStartCasStore implements HostInvocationStartCas {
  readonly #path: string;
  readonly #file: InvocationJournalFile;
  readonly #maxEntries: number;
  readonly #now: () => number;

  constructor(options: InvocationJournalOptions) {
    const { filePath, auditSecret, sealStore, writeFileAtomic = writeUtf8FileAtomicSync, now = Date.now } = options;
    const { maxEntries = MAX_JOURNAL_ENTRIES, maxBytes = MAX_JOURNAL_BYTES } = options;
    // Checked at run time as well as by the types. The limits can only be lowered from the
    // defaults: entries from 2 up to `MAX_JOURNAL_ENTRIES`, bytes from 1024 up to
    // `MAX_JOURNAL_BYTES`.
    const isValid =
      isAbsolute(filePath) &&
      typeof auditSecret === 'string' &&
      auditSecret.length >= MIN_SECRET_CHARS &&
      [sealStore?.read, sealStore?.write, writeFileAtomic, now].every((member) => typeof member === 'function') &&
      isWithin(maxEntries, 2, MAX_JOURNAL_ENTRIES) &&
      isWithin(maxBytes, 1024, MAX_JOURNAL_BYTES);
    if (!isValid) throw new TypeError('durable invocation journal options are invalid');
    this.#path = filePath;
    this.#file = new InvocationJournalFile({
      path: filePath,
      secret: auditSecret,
      seals: sealStore,
      maxBytes,
      write: writeFileAtomic,
    });
    this.#maxEntries = maxEntries;
    this.#now = now;
  }

  /** Null when this invocation was started before. */
  async commitStart({ now = this.#now(), ...request }: StartRequest): Promise<CommittedStart | null> {
    const { authorized, control, sessionId, persistAudit } = request;
    // Throws before the lock is taken, so a request that does not fit its authorization leaves no
    // trace in the journal.
    assertInvocationStartExpectation({ ...request, now });
    const digest = authorized.invocationDigest;
    const lease = createHostInvocationStartLease({ authorized, now });
    const started = createStartedInvocationAudit({ authorized, startLease: lease, now });
    // Versions 0 and 1, the authorized and the started record, are pending from the outset. They
    // are committed together with the start, so a crash right after it cannot lose them.
    const entry: InvocationJournalEntry = {
      authorized,
      authorizationExpiresAt: control.anchor.expiresAt,
      controlDigest: digestOf(control),
      sessionId,
      lease,
      started,
      terminal: null,
      pendingAuditVersions: [0, 1],
      updatedAt: now,
    };
    const start = { lease, startedInvocationAudit: started };
    try {
      const isCommitted = await this.#locked(() => {
        const journal = this.#file.load();
        const { entries } = journal.snapshot;
        // An entry in any state blocks the start, ended or not. Check and write share one lock, so
        // of two hosts with the same call only one gets past this line.
        if (entries[digest]) return false;
        this.#file.advance(journal, this.#withRoomFor(entries, digest, entry, now));
        return true;
      });
      if (!isCommitted) return null;
      // The caller gets its lease only after the audit has taken both records, so a refusing audit
      // also keeps the call from running.
      await this.#deliver((_session, record) => persistAudit(record), digest);
    } catch (error) {
      // If the start was committed, this ends it as failed. If the error came earlier, for
      // instance from a full journal, there is no entry, `abandonStart` gives false, and the first
      // error is thrown either way.
      await this.abandonStart(start, persistAudit);
      throw error;
    }
    return start;
  }

  /** For a committed start that nothing will follow: the next host would take it for one that it died in. */
  async abandonStart(start: CommittedStart, persistAudit: StartRequest['persistAudit']): Promise<boolean> {
    try {
      const terminal = endOf(start.startedInvocationAudit, 'fail');
      return await this.commitTerminal({ lease: start.lease, terminal, persistAudit });
    } catch {
      return false; // the caller reports the failure that led here, and the next host ends what is left
    }
  }

  /** False when the journal knows another end, or none of this start, or when the audit did not take the record. */
  async commitTerminal({ lease, terminal, persistAudit }: TerminalRequest): Promise<boolean> {
    if (typeof persistAudit !== 'function' || !isEndOf(terminal, lease)) return false;
    const digest = lease.invocationDigest;
    const isKnown = await this.#locked(() => {
      const journal = this.#file.load();
      const { entries } = journal.snapshot;
      const entry = entries[digest];
      // The digest alone is not enough: the lease must equal the stored one, or a caller could end
      // a start that is not its own.
      if (!entry || !canonicalJsonEqual(entry.lease, lease)) return false;
      // Makes a repeated end harmless. The same record gives true without a write, and the
      // delivery below then sends only what is still pending; a different record gives false and
      // the first end stands.
      if (entry.terminal) return canonicalJsonEqual(entry.terminal, terminal);
      const now = this.#now();
      if (!isTime(now)) throw new Error('invalid durable invocation terminal timestamp');
      this.#file.advance(journal, { ...entries, [digest]: ended(entry, terminal, now) });
      return true;
    });
    if (!isKnown) return false;
    try {
      await this.#deliver((_session, record) => persistAudit(record), digest);
      return true;
    } catch {
      // The end itself is committed by now, so a false from here does not reopen the call. A later
      // delivery, such as the one in `recoverAfterCrash`, sends the record.
      return false; // the record stays pending
    }
  }

  /** For a new host, before anything can start: what the last one died in is never tried again. */
  async recoverAfterCrash({
    persistAudit,
    now = this.#now(),
  }: {
    persistAudit: RecoverySink;
    now?: number;
  }): Promise<{ recovered: number; delivered: number }> {
    if (typeof persistAudit !== 'function') throw new TypeError('crash recovery requires an invocation audit sink');
    if (!isTime(now)) throw new Error('invalid crash recovery timestamp');
    const recovered = await this.#locked(() => {
      const journal = this.#file.load();
      const { entries } = journal.snapshot;
      // Without a terminal record it cannot be known whether the call ran, so each of these is
      // ended and none is started again.
      const unfinished = Object.entries(entries).filter(([, entry]) => !entry.terminal);
      if (unfinished.length === 0) return 0;
      const crashed = unfinished.map(([digest, entry]) => [
        digest,
        ended(entry, endOf(entry.started, 'crash-recovery'), now),
      ]);
      // All crashed entries end in one write, so a second crash finds either none or all of them
      // ended.
      this.#file.advance(journal, { ...entries, ...(Object.fromEntries(crashed) as Entries) });
      return unfinished.length;
    });
    // Delivers for all entries, not just the recovered ones. An entry that had ended with versions
    // 0, 1 and 2 pending adds nothing to `recovered` and three to `delivered`.
    return { recovered, delivered: await this.#deliver(persistAudit) };
  }

  /** At least once each: a crash between the audit and the note of it delivers a record again. */
  async #deliver(sink: RecoverySink, digest?: string): Promise<number> {
    let delivered = 0;
    let next = await this.#locked(() => nextPending(this.#file.load().snapshot.entries, digest));
    while (next) {
      const { sessionId, record } = next;
      // Called without the lock, so a slow audit does not hold up other hosts. If it throws, the
      // version was not acknowledged and stays pending.
      await sink(sessionId, record);
      delivered += 1;
      // Acknowledging and choosing the next record share one lock and one loaded state. The loop
      // ends when no version is pending for the digest, or for any entry if none was given.
      next = await this.#locked(() => nextPending(this.#acknowledge(record), digest));
    }
    return delivered;
  }

  #acknowledge(record: InvocationAuditRecord): Entries {
    const journal = this.#file.load();
    const { entries } = journal.snapshot;
    const entry = entries[record.invocationDigest];
    if (!entry) throw new Error('invocation journal entry disappeared during audit projection');
    // Another host may have delivered and acknowledged the same record while the sink ran. That is
    // no error, and nothing needs to be written.
    if (!entry.pendingAuditVersions.includes(record.version)) return entries;
    if (!canonicalJsonEqual(recordOf(entry, record.version), record)) {
      throw new Error('invocation audit changed during projection');
    }
    const pendingAuditVersions = entry.pendingAuditVersions.filter((version) => version !== record.version);
    const known = { ...entries, [record.invocationDigest]: { ...entry, pendingAuditVersions } };
    return this.#file.advance(journal, known).snapshot.entries;
  }

  /** Forgets the oldest calls that are over and could no longer be allowed. */
  #withRoomFor(entries: Entries, digest: string, entry: InvocationJournalEntry, now: number): Entries {
    // The new entry is added before anything is removed, so the limits are tested against what
    // will be written. With a maximum of 2 and two old entries there are 3, and one removable
    // entry has to go.
    const next: Record<string, InvocationJournalEntry> = { ...entries, [digest]: entry };
    // An entry may be forgotten only when it has ended, its audit is complete and its
    // authorization has expired. Dropping it sooner would let the same call start again. Without
    // an expiry time it counts as expired.
    const removable = Object.entries(entries)
      .filter(
        ([, { terminal, pendingAuditVersions, authorizationExpiresAt }]) =>
          terminal && pendingAuditVersions.length === 0 && (authorizationExpiresAt ?? now) <= now,
      )
      .toSorted(([a, { updatedAt: atA }], [b, { updatedAt: atB }]) => atA - atB || (a < b ? -1 : 1));
    for (;;) {
      const isTooMany = Object.keys(next).length > this.#maxEntries;
      // Both limits are tested again after each removal, so no more is forgotten than needed. When
      // nothing removable is left the start is refused, and the entries on the disk stay as they
      // were.
      if (!isTooMany && this.#file.fits(next)) return next;
      const [oldest] = removable.shift() ?? [];
      if (oldest === undefined) {
        throw new Error(
          isTooMany
            ? 'invocation journal has no safely compactable terminal entry'
            : 'invocation journal size limit exceeded',
        );
      }
      delete next[oldest];
    }
  }

  // A killed host leaves its lock behind. Waiting for it outlasts that: the next host must not go without a journal.
  #locked<T>(work: () => T): Promise<T> {
    const folder = dirname(this.#path);
    mkdirSync(folder, { recursive: true, mode: OWNER_ONLY_FOLDER });
    // The mode given to `mkdirSync` does not change a folder that already exists, so it is set
    // again here. Windows has no such modes.
    if (process.platform !== 'win32') chmodSync(folder, OWNER_ONLY_FOLDER);
    return withFileLock(`${this.#path}.lock-target`, work);
  }
}

const isWithin = (value: number, min: number, max: number): boolean =>
  Number.isSafeInteger(value) && value >= min && value <= max;

function isEndOf(terminal: InvocationAuditRecord, lease: HostInvocationStartLease): boolean {
  try {
    assertTerminalInvocationLeaseBinding(terminal, lease);
    return true;
  } catch {
    return false;
  }
}

/**
 * Called only for entries without a terminal record, so version 2 is added once and stays behind
 * the earlier ones: [0, 1] becomes [0, 1, 2], and [] becomes [2]. The maximum keeps `updatedAt`
 * from going back with the clock: an entry of 1000 ended at 900 keeps 1000.
 */
const ended = (
  entry: InvocationJournalEntry,
  terminal: InvocationJournalEntry['terminal'],
  now: number,
): InvocationJournalEntry => ({
  ...entry,
  terminal,
  pendingAuditVersions: [...entry.pendingAuditVersions, 2],
  updatedAt: Math.max(entry.updatedAt, entry.lease.startedAt, now),
});

/**
 * The version is the index into the three records. Version 2 becomes pending only together with
 * its terminal record, so the result is not null for a pending version.
 */
const recordOf = ({ authorized, started, terminal }: InvocationJournalEntry, version: AuditVersion) =>
  [authorized, started, terminal][version]!;

/**
 * Gives the first pending version of the first entry that has one, going by sorted digests. With
 * [1, 2] pending that is the started record, and the terminal one follows once 1 is acknowledged.
 */
function nextPending(entries: Entries, digest?: string) {
  const digests = digest === undefined ? Object.keys(entries).toSorted() : [digest];
  for (const key of digests) {
    const entry = entries[key];
    const version = entry?.pendingAuditVersions[0];
    // Compared with undefined because version 0 is a valid answer that a plain truth test would
    // skip.
    if (entry && version !== undefined) return { sessionId: entry.sessionId, record: recordOf(entry, version) };
  }
  return undefined;
}
