/*
 * Proves all audit files of one home and reports them under the challenge of the caller. The names
 * are listed once and split into files to verify and copies set aside, which are only named in the
 * report. The secret is read from the existing store, and each file then goes through
 * verifyAuditFile. Identities and names are taken again at the end, so the report holds for a home
 * that stayed the same meanwhile.
 */
import { readdirSync } from 'node:fs';
import { readExistingAuditSecret, sealDayFromFile } from '../permissions/audit/hmac-chain.ts';
import { createNodeSecretEncryption } from '../secrets/external-key.ts';
import { SafeStorageSecretStore } from '../secrets/host-secret-store.ts';
import { auditAuthority, authorityIdentities, isSameIdentity } from './audit-authority.ts';
import { isProofChallenge } from './audit-proof-arguments.ts';
import { type AuditFile, type AuditFileProof, verifyAuditFile } from './verify-audit-file.ts';

export interface VerificationReport {
  schema: 'qor-permission-audit-proof/v1';
  challenge: string;
  verifiedAt: string;
  intact: true;
  files: AuditFileProof[];
  /** Copies that the host set aside before it mended a file. They prove nothing, and hide nothing. */
  unverified?: string[];
}

/**
 * Matches the ending of a packed file: a dot and 8 or 17 digits, perhaps a part of 36 hexadecimal
 * digits and dashes, then .gz.
 */
const ARCHIVE = /\.\d{8}(?:\d{9})?(?:\.[0-9a-f-]{36})?\.gz$/i;

/** Throws at the first thing that does not hold; it never writes. */
export async function verifyPermissionAudit(
  challenge: string,
  clock: () => Date = () => new Date(),
): Promise<VerificationReport> {
  if (!isProofChallenge(challenge)) throw new Error('permission audit proof challenge is invalid');
  const authority = auditAuthority();
  const before = authorityIdentities(authority);
  const names = auditNames(authority.audit);
  const unverified = names.filter(isSetAside);
  const files = names.filter((name) => !isSetAside(name)).map(auditFile);

  const encryption = createNodeSecretEncryption(authority.keyFile);
  const store = await SafeStorageSecretStore.open(encryption, authority.secrets, 'reject', {
    mode: 'existing-read-only',
  });
  const secret = readExistingAuditSecret(store);
  const proofs: AuditFileProof[] = [];
  // One file after another in sorted order; the first that fails ends the whole verification
  // without a report.
  for (const file of files) proofs.push(await verifyAuditFile(authority.audit, file, secret, store));

  const after = authorityIdentities(authority);
  // Identities are compared by position, so authorityIdentities must give them in the same order
  // both times. The names are sorted and joined with a character that no file name can contain, so
  // equal strings mean equal lists.
  const isUnchanged =
    before.every((identity, at) => isSameIdentity(identity, after[at]!)) &&
    auditNames(authority.audit).join('\0') === names.join('\0');
  if (!isUnchanged) throw new Error('permission audit authority directories changed during verification');
  return {
    schema: 'qor-permission-audit-proof/v1',
    challenge,
    verifiedAt: clock().toISOString(),
    intact: true,
    files: proofs,
    ...(unverified.length > 0 && { unverified }),
  };
}

/** A lock beside a file is none of them. */
const auditNames = (folder: string): string[] =>
  readdirSync(folder)
    .filter((name) => name.includes('permission-audit') && !name.endsWith('.lock'))
    .toSorted();

const isSetAside = (name: string): boolean => name.includes('-unverified-');

function auditFile(name: string): AuditFile {
  const isArchive = ARCHIVE.test(name);
  // The ending is cut before the day is read, so a.jsonl.12345678.gz is looked up as a.jsonl and
  // an archive keeps the seal of the file it was made from.
  return { name, date: sealDayFromFile(isArchive ? name.replace(ARCHIVE, '') : name), isArchive };
}
