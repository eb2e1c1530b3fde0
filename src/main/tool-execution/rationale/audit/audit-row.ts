/*
 * Builds the rows of the audit chain and checks them when they are read back. createRow links a
 * payload to the ChainEnd before it, and endAfter works out the next ChainEnd from the written
 * line. checkRow takes one line and the end before it, and returns the end after it, so a caller
 * proves a file by passing each result on to the next line. Whatever createRow writes has to match
 * what isEnvelope and checkPayload accept.
 */
import { randomUUID } from 'node:crypto';
import { utcDayKey } from '../../../../shared/day-key.ts';
import { isRecord } from '../../../../shared/is-record.ts';
import { computeLineHmac, MAX_ROW_BYTES, verifyLineHmac } from '../../../permissions/audit/hmac-chain.ts';
import { frozenCopy } from '../contracts/canonical-record.ts';
import { isDigest, isText, isTime } from '../contracts/fields.ts';
import { assertInvocationAuditRecord } from '../contracts/invocation-audit.ts';
import type {
  InvocationAuditRecord,
  RationaleTicketStoreAuditEvent,
  RationaleUiAuditProjection,
} from '../contracts/records.ts';
import { isValidRationaleUiAuditProjection } from '../contracts/ui-audit-projection.ts';
import { isTicketAuditEvent } from './ticket-audit-event.ts';

// Each row carries the code of the one before it and its own. Both cover the text of the row, so the order of its members
// is part of the format.

const ROW_SCHEMA_VERSION = 1;

export type RationaleAuditPayload =
  | { readonly kind: 'rationale-ticket-lifecycle'; readonly event: RationaleTicketStoreAuditEvent }
  | { readonly kind: 'rationale-invocation-lifecycle'; readonly record: InvocationAuditRecord }
  | { readonly kind: 'rationale-ui-projection'; readonly projection: RationaleUiAuditProjection };

export type RationaleAuditEntry = RationaleAuditPayload & { readonly sessionId: string; readonly at: number };

export type RationaleAuditRow = RationaleAuditEntry & {
  readonly schemaVersion: typeof ROW_SCHEMA_VERSION;
  readonly auditId: string;
  readonly prevHash: string;
  readonly sequence: number;
  readonly rowMac: string;
};

/** Where a day's rows end. */
export interface ChainEnd {
  readonly sequence: number;
  readonly byteLength: number;
  readonly lastRowMac: string;
}

/**
 * The type makes a new kind fail to compile until its member is named here.
 */
const PAYLOAD_MEMBER = {
  'rationale-ticket-lifecycle': 'event',
  'rationale-invocation-lifecycle': 'record',
  'rationale-ui-projection': 'projection',
} as const satisfies Record<RationaleAuditPayload['kind'], string>;

/**
 * Searches the entries instead of indexing, so an inherited name such as toString is not taken for
 * a kind.
 */
const memberOf = (kind: unknown): string | undefined =>
  Object.entries(PAYLOAD_MEMBER).find(([known]) => known === kind)?.[1];

/**
 * Taking kind, sessionId and at out of the entry fixes their place, however the caller ordered
 * them. The entry may bring only the member of its kind besides these, since isEnvelope turns down
 * a row with others. After a sequence of 4, the row gets 5.
 */
export function createRow(key: string, end: ChainEnd, { kind, sessionId, at, ...payload }: RationaleAuditEntry) {
  const fields = {
    schemaVersion: ROW_SCHEMA_VERSION,
    auditId: randomUUID(),
    kind,
    sessionId,
    at,
    ...payload,
    prevHash: end.lastRowMac,
    sequence: end.sequence + 1,
  };
  return frozenCopy({ ...fields, rowMac: computeLineHmac(key, JSON.stringify(fields)) }) as RationaleAuditRow;
}

/**
 * Counts bytes, not characters, and one more for the line feed: ten characters of which one is é
 * take 12 bytes, so 100 becomes 112.
 */
export const endAfter = (end: ChainEnd, line: string, rowMac: string): ChainEnd => ({
  sequence: end.sequence + 1,
  byteLength: end.byteLength + Buffer.byteLength(line) + 1,
  lastRowMac: rowMac,
});

export const fitsRow = (line: string): boolean => Buffer.byteLength(line) + 1 <= MAX_ROW_BYTES;

/** Answers where the rows end with this one. */
export function checkRow(key: string, day: string, end: ChainEnd, line: string): ChainEnd {
  if (line === '' || line.endsWith('\r') || !fitsRow(line)) throw new Error('invalid rationale audit row framing');
  const row = parsed(line);
  if (!isEnvelope(row, end, line)) throw new Error('invalid rationale audit row envelope');
  if (!isText(256)(row.sessionId) || !isTime(row.at) || utcDayKey(row.at) !== day) {
    throw new Error('rationale audit row is under the wrong UTC day');
  }
  checkPayload(row);
  // Removing rowMac leaves the other members in their order, which gives back the exact text that
  // createRow computed the code over.
  const { rowMac, ...fields } = row;
  if (!verifyLineHmac(key, JSON.stringify(fields), rowMac)) throw new Error('rationale audit row MAC mismatch');
  return endAfter(end, line, rowMac);
}

function parsed(line: string): unknown {
  try {
    return JSON.parse(line);
  } catch (error) {
    throw new Error('invalid rationale audit row encoding', { cause: error });
  }
}

function isEnvelope(row: unknown, end: ChainEnd, line: string): row is RationaleAuditRow {
  // Only the exact text that JSON.stringify gives is accepted. Extra spaces or a member written
  // twice would parse, but come out different here.
  if (!isRecord(row) || JSON.stringify(row) !== line) return false;
  const member = memberOf(row['kind']);
  // An unknown kind puts the word undefined in here; the first condition below refuses it anyway.
  const members = `schemaVersion auditId kind sessionId at ${member} prevHash sequence rowMac`;
  return (
    member !== undefined &&
    Object.keys(row).join(' ') === members &&
    row['schemaVersion'] === ROW_SCHEMA_VERSION &&
    typeof row['auditId'] === 'string' &&
    typeof row['sessionId'] === 'string' &&
    typeof row['at'] === 'number' &&
    row['sequence'] === end.sequence + 1 &&
    row['prevHash'] === end.lastRowMac &&
    isDigest(row['rowMac'])
  );
}

function checkPayload(row: RationaleAuditRow): void {
  switch (row.kind) {
    case 'rationale-ticket-lifecycle': {
      const { event } = row;
      // An event carries its own session and time, which must agree with those of the row around
      // it.
      if (isTicketAuditEvent(event) && event.sessionId === row.sessionId && event.at === row.at) return;
      throw new Error('invalid rationale ticket audit payload');
    }
    case 'rationale-invocation-lifecycle':
      // This check throws by itself, while the other two answer with a boolean that is turned into
      // an error here.
      return assertInvocationAuditRecord(row.record);
    case 'rationale-ui-projection':
      if (!isValidRationaleUiAuditProjection(row.projection)) throw new Error('invalid UI projection audit payload');
  }
}
