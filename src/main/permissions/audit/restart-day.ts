import { randomUUID } from 'node:crypto';
import { closeSync, fstatSync, fsyncSync, ftruncateSync, openSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { definedFields } from '../../../shared/defined-fields.ts';
import { sha256Hex } from '../../files/digest.ts';
import { appendSealedRow, type AuditDay, auditDayPath, boundRow } from './chain-row.ts';
import type { DamagedAuditError } from './damaged-audit-error.ts';
import { GENESIS_MARKER, MAX_SEAL_BYTES, type PermissionAuditEntry, sealKeyName } from './hmac-chain.ts';
import { publishCopy } from './publish-copy.ts';

// A day that does not prove itself must neither be forgotten nor keep the host from working. It is put aside as it is, and
// the new chain begins with a row that says so.

export const AUDIT_RESTARTED = 'audit-restarted';

export interface AuditRestart {
  readonly date: string;
  readonly reason: string;
  /** What was put aside. Absent when there was nothing left. */
  readonly file?: string;
}

/** Under the lock of the day's file. */
export function restartAuditDay(day: AuditDay, { message: reason }: DamagedAuditError, now: number): AuditRestart {
  const { secret, seals, date } = day;
  const aside = putAside(day, now);
  const entry: PermissionAuditEntry = definedFields({
    decision: AUDIT_RESTARTED,
    auditId: randomUUID(),
    ts: new Date(now).toISOString(),
    reason,
    previousSeal: seals?.read(sealKeyName(date), MAX_SEAL_BYTES) ?? null,
    previousFile: aside?.name,
    previousDigest: aside?.digest,
  });
  appendSealedRow(day, boundRow(secret, GENESIS_MARKER, JSON.stringify(entry)));
  return definedFields({ date, reason, file: aside?.name });
}

function putAside(day: AuditDay, now: number): { name: string; digest: string } | undefined {
  const path = auditDayPath(day);
  const file = openSync(path, 'r+');
  try {
    const { size } = fstatSync(file);
    if (size === 0) return undefined;
    const digest = sha256Hex(readFileSync(path));
    const name = `${day.date}.permission-audit.damaged-unverified-${digest.slice(0, 12)}-${now}.jsonl`;
    publishCopy(file, size, join(day.folder, name));
    ftruncateSync(file, 0);
    fsyncSync(file);
    return { name, digest };
  } finally {
    closeSync(file);
  }
}
