import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto';
import { isRecord } from '../../../shared/is-record.ts';
import type { SecretStore } from '../../secrets/file-secret-store.ts';

// Each row of the permission audit carries two codes that only the holder of a secret can make: one over the row before
// it, one over itself. A row that was changed, moved or taken out is noticed; a seal over the last row of a day, kept
// elsewhere, tells when the end is missing.

/** Stands for the row before the first. */
export const GENESIS_MARKER = 'qor-permission-audit:genesis:1';

export const MAX_ROW_BYTES = 1024 * 1024;
export const MAX_SEAL_BYTES = 4096;

const SECRET_NAME = 'permission-audit-secret';
const MIN_SECRET_CHARS = 32;
const DAY_FILE = /^(\d{4}-\d{2}-\d{2})\.permission-audit\.jsonl$/;
const CODE = /^[0-9a-f]{64}$/;

export interface PermissionAuditEntry {
  decision: string;
  auditId: string;
  [field: string]: unknown;
}

export type StoredAuditRow = PermissionAuditEntry & { prevHash: string; entryHash: string };

export type SealStore = Pick<SecretStore, 'read' | 'write'>;

export type LineVerdict =
  | { ok: true; selfAuthenticated: boolean }
  | {
      ok: false;
      reason:
        | 'json-parse-error'
        | 'missing-prevHash'
        | 'hmac-mismatch'
        | 'missing-entryHash-after-migration'
        | 'invalid-entryHash'
        | 'entry-hmac-mismatch';
    };

export const isPermissionAuditEntry = (value: unknown): value is PermissionAuditEntry =>
  isRecord(value) && typeof value.decision === 'string' && typeof value.auditId === 'string';

export const computeLineHmac = (secret: string, text: string): string =>
  createHmac('sha256', secret).update(text, 'utf8').digest('hex');

export const verifyLineHmac = (secret: string, text: string, code: string): boolean =>
  isSameCode(computeLineHmac(secret, text), code);

/** Another kind of text than a row's, so that no code of a row can pass as a seal. */
export const computeDailySeal = (secret: string, lastLine: string): string =>
  computeLineHmac(secret, `daily-seal\0${lastLine}`);

export const matchesDailySeal = (secret: string, lastLine: string, seal: string | null): boolean =>
  seal !== null && isSameCode(computeDailySeal(secret, lastLine), seal);

export const sealKeyName = (date: string): string => `permission-audit-seal-${date}`;

export const permissionAuditFileName = (date: string): string => `${date}.permission-audit.jsonl`;

/** Undefined for a file of another name. */
export const permissionAuditDayOf = (name: string): string | undefined => DAY_FILE.exec(name)?.[1];

export function sealDayFromFile(name: string): string {
  const day = permissionAuditDayOf(name);
  if (day === undefined) throw new Error(`${name} is not a permission audit file`);
  return day;
}

export function verifyEntryHmac(secret: string, line: string): boolean {
  const row = parsed(line);
  if (!isRecord(row) || typeof row.entryHash !== 'string') return false;
  const { entryHash, ...fields } = row;
  return verifyLineHmac(secret, JSON.stringify(fields), entryHash);
}

/** `migrated` is true once an earlier row of the file vouched for itself: from there on all of them must. */
export function verifyChainLine(secret: string, line: string, previous: string, migrated: boolean): LineVerdict {
  const row = parsed(line);
  if (row === undefined) return { ok: false, reason: 'json-parse-error' };
  if (!isRecord(row) || typeof row.prevHash !== 'string') return { ok: false, reason: 'missing-prevHash' };
  if (!verifyLineHmac(secret, previous, row.prevHash)) return { ok: false, reason: 'hmac-mismatch' };
  if (row.entryHash === undefined) {
    return migrated
      ? { ok: false, reason: 'missing-entryHash-after-migration' }
      : { ok: true, selfAuthenticated: false };
  }
  if (typeof row.entryHash !== 'string') return { ok: false, reason: 'invalid-entryHash' };
  return verifyEntryHmac(secret, line)
    ? { ok: true, selfAuthenticated: true }
    : { ok: false, reason: 'entry-hmac-mismatch' };
}

export type ChainVerdict = { readonly ok: true } | { readonly ok: false; readonly firstBrokenLineIndex: number };

/** Of all rows of one file. */
export function verifyChain(secret: string, lines: readonly string[]): ChainVerdict {
  let migrated = false;
  const firstBrokenLineIndex = lines.findIndex((line, at) => {
    const verdict = verifyChainLine(secret, line, lines[at - 1] ?? GENESIS_MARKER, migrated);
    migrated ||= verdict.ok && verdict.selfAuthenticated;
    return !verdict.ok;
  });
  return firstBrokenLineIndex === -1 ? { ok: true } : { ok: false, firstBrokenLineIndex };
}

/** Only a store that says that there is none gets a new one: one that cannot be read may still hold the old. */
export function ensureAuditSecret(store: SealStore): string {
  const existing = store.read(SECRET_NAME);
  if (existing !== null) return existing;
  const secret = randomBytes(32).toString('hex');
  store.write(SECRET_NAME, secret);
  return secret;
}

export function readExistingAuditSecret(store: Pick<SealStore, 'read'>): string {
  const secret = store.read(SECRET_NAME);
  if (secret === null || secret.length < MIN_SECRET_CHARS) throw new Error('permission audit secret is missing');
  return secret;
}

function parsed(line: string): unknown {
  try {
    return JSON.parse(line);
  } catch {
    return undefined;
  }
}

const isSameCode = (expected: string, given: string): boolean =>
  CODE.test(given) && timingSafeEqual(Buffer.from(expected, 'hex'), Buffer.from(given, 'hex'));
