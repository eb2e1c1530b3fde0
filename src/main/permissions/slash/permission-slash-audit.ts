/*
 * Answers the audit command from the files in the audit folder. dispatchPermissionAuditCommand
 * chooses by verb: showing reads recent entries and a summary of the folder and needs no secret,
 * while verifying hands the secret and the seal store to verifyAllAuditFiles. Both return plain
 * data and leave the wording to the caller.
 */
import { readRecentAuditEntries, summarizeAuditDir, verifyAllAuditFiles } from '../audit/audit-reader.ts';
import type { PermissionAuditEntry, SealStore } from '../audit/hmac-chain.ts';
import type { CommandFailure } from './permission-slash-commands.ts';
import type { PermissionAuditCommand } from './permission-slash-parser.ts';

export interface AuditCommandContext {
  readonly auditDir: string;
  /** Null until the audit could be opened. */
  readonly secret: string | null;
  readonly sealStore: SealStore | null;
}

export interface ShownAudit {
  readonly ok: true;
  readonly verb: 'show';
  /** Newest first. */
  readonly entries: readonly PermissionAuditEntry[];
  /**
   * Counts the entries returned here, not those on disk: if 12 come back for a request of 50, it
   * is 12.
   */
  readonly total: number;
  readonly summary: { readonly files: number; readonly bytes: number };
}

export interface VerifiedAudit {
  readonly ok: true;
  readonly verb: 'verify';
  readonly intact: boolean;
  readonly totalFiles: number;
  readonly totalEntries: number;
  readonly firstBrokenFile?: string;
}

export const dispatchPermissionAuditCommand = (
  { verb, last }: PermissionAuditCommand,
  context: AuditCommandContext,
): ShownAudit | VerifiedAudit | CommandFailure =>
  verb === 'show' ? showPermissionAudit(last, context) : verifyPermissionAudit(context);

export function showPermissionAudit(last: number, { auditDir }: Pick<AuditCommandContext, 'auditDir'>): ShownAudit {
  const entries = readRecentAuditEntries(auditDir, last);
  return { ok: true, verb: 'show', entries, total: entries.length, summary: summarizeAuditDir(auditDir) };
}

export function verifyPermissionAudit({
  auditDir,
  secret,
  sealStore,
}: AuditCommandContext): VerifiedAudit | CommandFailure {
  // An audit that was not opened is reported as a failure and not as intact: false, which would
  // claim a broken chain although no file was checked.
  if (secret === null) return { ok: false, error: 'audit-chain-not-initialized' };
  const { intact, totalFiles, totalEntries, firstBrokenFile } = verifyAllAuditFiles(auditDir, secret, sealStore);
  // firstBrokenFile is left out when there is none, so the key does not appear with the value
  // undefined.
  return {
    ok: true,
    verb: 'verify',
    intact,
    totalFiles,
    totalEntries,
    ...(firstBrokenFile !== undefined && { firstBrokenFile }),
  };
}
