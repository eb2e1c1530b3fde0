/*
 * Describes the journal's snapshot and proves that an unknown value is one. `assertSnapshot` tests
 * the outer object, the revision and the number of entries, then hands each entry that is not
 * already proven to `assertEntry`. That one derives the started and terminal records again from
 * the authorization and the lease, and leaves the pending versions to `assertPendingVersions`. A
 * failed test throws, so a snapshot is accepted whole or not at all. Proven entries are recognised
 * by object identity, so an entry must be replaced by a new object and never changed in place.
 */
import { canonicalJsonEqual } from '../../../../shared/canonical-json.ts';
import { hasExactKeys, isRecord } from '../../../../shared/is-record.ts';
import { isDigest, isText } from '../contracts/fields.ts';
import {
  applyInvocationAuditEvent,
  assertInvocationAuditRecord,
  assertInvocationStartLeaseBinding,
  assertTerminalInvocationLeaseBinding,
  createInvocationAuditEvent,
  createStartedInvocationAudit,
} from '../contracts/invocation-audit.ts';
import type {
  AuthorizedInvocationAudit,
  HostInvocationStartLease,
  InvocationAuditEventName,
  InvocationAuditRecord,
  StartedInvocationAudit,
  TerminalInvocationAudit,
} from '../contracts/records.ts';

// What is known of one justified call from its start on. An entry is derived from few facts, so what was read is derived
// again and compared: a record that could not have come about is refused.

export const SNAPSHOT_SCHEMA_VERSION = 1;

/** Every entry is proven at each change, and one lives for minutes only: nobody approves as many in that time. */
export const MAX_JOURNAL_ENTRIES = 128;

export type AuditVersion = InvocationAuditRecord['version'];

export interface InvocationJournalEntry {
  readonly authorized: AuthorizedInvocationAudit;
  /**
   * With null, both tests of the expiry in `assertEntry` are passed over.
   */
  readonly authorizationExpiresAt: number | null;
  readonly controlDigest: string;
  readonly sessionId: string;
  readonly lease: HostInvocationStartLease;
  readonly started: StartedInvocationAudit;
  readonly terminal: TerminalInvocationAudit | null;
  /** Not yet known to the audit. */
  readonly pendingAuditVersions: readonly AuditVersion[];
  readonly updatedAt: number;
}

export interface InvocationJournalSnapshot {
  readonly schemaVersion: typeof SNAPSHOT_SCHEMA_VERSION;
  readonly revision: number;
  /** By invocation digest. */
  readonly entries: Readonly<Record<string, InvocationJournalEntry>>;
}

const ENTRY_MEMBERS = [
  'authorized',
  'authorizationExpiresAt',
  'controlDigest',
  'sessionId',
  'lease',
  'started',
  'terminal',
  'pendingAuditVersions',
  'updatedAt',
];

/**
 * Leads from a final state back to the event that brings it about, so that a stored `failed` can
 * be compared with what `fail` yields.
 */
const EVENT_OF_STATE: Record<TerminalInvocationAudit['state'], InvocationAuditEventName> = {
  completed: 'complete',
  failed: 'fail',
  'unknown-after-crash': 'crash-recovery',
};

/**
 * The result must depend on these two arguments alone, because `assertEntry` repeats the step on a
 * stored record and compares.
 */
export const endOf = (started: StartedInvocationAudit, event: InvocationAuditEventName): TerminalInvocationAudit =>
  applyInvocationAuditEvent(started, createInvocationAuditEvent(started, event));

/** Entries that are among the proven ones, as the same objects, are taken as they are. */
export function assertSnapshot(
  snapshot: unknown,
  proven: InvocationJournalSnapshot['entries'] = {},
): asserts snapshot is InvocationJournalSnapshot {
  if (!isRecord(snapshot)) throw new Error('invocation journal must be an object');
  const { schemaVersion, revision, entries } = snapshot;
  if (!hasExactKeys(snapshot, ['schemaVersion', 'revision', 'entries']) || schemaVersion !== SNAPSHOT_SCHEMA_VERSION) {
    throw new Error('unsupported invocation journal schema');
  }
  // Above the largest safe integer, adding one is no longer exact, and the revisions could not be
  // counted on.
  if (!Number.isSafeInteger(revision) || (revision as number) < 0) {
    throw new Error('invocation journal revision is invalid');
  }
  if (!isRecord(entries)) throw new Error('invocation journal entries must be an object');
  // Counted before the loop, so that an oversized snapshot costs no proofs.
  if (Object.keys(entries).length > MAX_JOURNAL_ENTRIES) throw new Error('invocation journal entry limit exceeded');
  for (const [digest, entry] of Object.entries(entries)) {
    if (!isDigest(digest)) throw new Error('invocation journal contains an invalid digest key');
    // By default nothing is proven and each entry is tested. An equal copy of a proven entry is
    // tested again too, since objects are compared and not their contents.
    if (entry !== proven[digest]) assertEntry(digest, entry);
  }
}

function assertEntry(digest: string, value: unknown): void {
  if (!isRecord(value) || !hasExactKeys(value, ENTRY_MEMBERS)) {
    throw new Error('invocation journal entry must be an object');
  }
  const entry = value as unknown as InvocationJournalEntry;
  const { authorized, authorizationExpiresAt, lease, started, terminal, updatedAt } = entry;
  assertInvocationAuditRecord(authorized);
  // The digest in the record must equal the key it is filed under, so an entry moved to another
  // key is refused.
  const isBound =
    authorized.state === 'authorized' &&
    authorized.invocationDigest === digest &&
    isText(256)(entry.sessionId) &&
    isDigest(entry.controlDigest) &&
    (authorizationExpiresAt === null || Number.isFinite(authorizationExpiresAt));
  if (!isBound) throw new Error('journal authorization or session binding mismatch');
  assertInvocationStartLeaseBinding(lease, authorized, Number.MAX_SAFE_INTEGER);
  // The largest safe integer stands in for the clock, so a stored entry gets the same verdict
  // whenever it is read.
  const now = Number.MAX_SAFE_INTEGER;
  if (!canonicalJsonEqual(started, createStartedInvocationAudit({ authorized, startLease: lease, now }))) {
    throw new Error('journal started record binding mismatch');
  }
  if (terminal !== null) {
    // The lease binding is tested before the state is used to choose the event for the second
    // derivation.
    assertTerminalInvocationLeaseBinding(terminal, lease);
    if (!canonicalJsonEqual(terminal, endOf(started, EVENT_OF_STATE[terminal.state]))) {
      throw new Error('journal terminal record is not a monotonic transition');
    }
  }
  assertPendingVersions(entry);
  // With a lease started at 1000, an `updatedAt` of 1000 passes and 999 does not. An expiry of
  // 1000 is refused, as it has to lie after the start.
  const isInOrder =
    Number.isFinite(updatedAt) &&
    updatedAt >= lease.startedAt &&
    (authorizationExpiresAt === null || authorizationExpiresAt > lease.startedAt);
  if (!isInOrder) throw new Error('journal entry has an invalid update timestamp');
}

function assertPendingVersions({ pendingAuditVersions: versions, terminal }: InvocationJournalEntry): void {
  if (!Array.isArray(versions)) throw new Error('journal pending audit versions must be an array');
  if (!versions.every((version) => [0, 1, 2].includes(version))) {
    throw new Error('journal contains an invalid pending audit version');
  }
  // Each version must be greater than the one before: [0, 2] passes, while [1, 1] and [2, 0] are
  // refused. An empty list passes.
  if (versions.some((version, at) => at > 0 && version <= versions[at - 1]!)) {
    throw new Error('journal pending audit versions must be unique and ordered');
  }
  // Version 2 is the terminal record's, so it can be pending only where that record exists. [0, 1]
  // needs none.
  if (versions.includes(2) && !terminal) throw new Error('journal cannot project a missing terminal record');
}
