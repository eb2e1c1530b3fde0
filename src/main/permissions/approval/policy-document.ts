import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { t } from '../../../i18n/runtime.ts';
import { CodedError } from '../../../shared/coded-error.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { parseStrictJsonText } from '../../../shared/strict-json.ts';
import { OWNER_ONLY_FILE, writeUtf8FileAtomicSync } from '../../files/atomic-write.ts';
import { withFileLock } from '../../files/file-lock.ts';
import { qorHomeConfigurationDirectory } from '../../home/configuration/configuration-directory.ts';
import { QorHomeConfigurationRefusedWriteError } from '../../home/home-errors.ts';
import { qorHomeRefusalReason } from '../../home/home-refusal.ts';
import { createLogger } from '../../logging/logger.ts';
import { PolicyFileError, readAdminPolicyBytes } from './admin-policy-file.ts';

// Whether a question can be answered by the way or only on purpose. The user decides it, unless whoever administers the
// machine does: then their file holds, also when it is broken.

const log = createLogger('approval-policy');

export interface PolicyDocument {
  version: 1;
  /** A key that is pressed to get rid of a card doesn't answer it. */
  requireExplicitApproval: boolean;
  /** The user may not change it. */
  managed: boolean;
  updatedAt: string;
}

type PolicyFields = Partial<PolicyDocument>;

export type PolicyRead =
  | { readonly status: 'absent' }
  | { readonly status: 'invalid'; readonly reason: string }
  | { readonly status: 'valid'; readonly fields: PolicyFields };

export interface MergedPolicy extends PolicyDocument {
  readonly source: 'defaults' | 'user' | 'admin' | 'merged';
  readonly adminPath?: string;
  readonly adminOverrides?: readonly ('requireExplicitApproval' | 'managed')[];
  readonly adminStatus?: 'invalid';
  readonly adminReason?: string;
}

export const userPolicyFilePath = (): string => join(qorHomeConfigurationDirectory(), 'policy.json');

export function adminPolicyFilePath(platform: NodeJS.Platform = process.platform): string {
  if (platform === 'darwin') return '/Library/Application Support/Qor/approval-policy.json';
  return platform === 'win32' ? 'C:\\ProgramData\\Qor\\approval-policy.json' : '/etc/qor/approval-policy.json';
}

const UNCHANGED_SINCE = new Date(0).toISOString();
const complete = (fields: PolicyFields): PolicyDocument => ({
  requireExplicitApproval: false,
  managed: false,
  updatedAt: UNCHANGED_SINCE,
  ...fields,
  version: 1,
});

/** Whoever put the file there wanted to restrict something. */
const INVALID_ADMIN_FIELDS: PolicyFields = { requireExplicitApproval: true, managed: true };

type ReadBytes = (path: string) => Promise<Buffer>;

export async function readApprovalPolicyFile(
  path: string,
  isAdmin = false,
  readAdmin: ReadBytes = readAdminPolicyBytes,
): Promise<PolicyRead> {
  const invalid = (detail: string): PolicyRead => {
    const reason = `invalid policy file at ${path}: ${detail}`;
    log.error(reason);
    return { status: 'invalid', reason };
  };
  let text: string;
  try {
    text = (await (isAdmin ? readAdmin : readFile)(path)).toString('utf8');
  } catch (error) {
    const code = (error as NodeJS.ErrnoException).code;
    if (code === 'ENOENT' || code === 'ENOTDIR') return { status: 'absent' };
    return invalid(error instanceof PolicyFileError ? error.message : `read failed (${code ?? 'unknown error'})`);
  }
  // Taking the lock of the user's file creates it.
  if (!isAdmin && text.trim() === '') return { status: 'absent' };
  try {
    return { status: 'valid', fields: parseApprovalPolicy(text) };
  } catch (error) {
    return invalid(errorMessageOf(error));
  }
}

const JSON_RULES = {
  forbiddenKeys: new Set(['__proto__', 'prototype', 'constructor']),
  fail(reason: string, offset: number): never {
    throw new Error(`${reason} at ${offset}`);
  },
};

const FIELD_TYPES = { requireExplicitApproval: 'boolean', managed: 'boolean', updatedAt: 'string' } as const;

/** Keys that nobody here knows are left out; a known one of another type is no policy. */
export function parseApprovalPolicy(text: string): PolicyFields {
  const value = parseStrictJsonText(text, JSON_RULES);
  if (!isRecord(value)) throw new Error('the policy must be a JSON object');
  const known = Object.entries(FIELD_TYPES).filter(([name]) => value[name] !== undefined);
  for (const [name, type] of known) {
    if (typeof value[name] !== type) throw new Error(`${name} must be a ${type}`);
  }
  return Object.fromEntries(known.map(([name]) => [name, value[name]]));
}

export async function loadMergedPolicy(
  userPath: string = userPolicyFilePath(),
  adminPath: string = adminPolicyFilePath(),
  readAdmin?: ReadBytes,
): Promise<MergedPolicy> {
  const [user, admin] = await Promise.all([
    readApprovalPolicyFile(userPath),
    readApprovalPolicyFile(adminPath, true, readAdmin),
  ]);
  const userFields = user.status === 'valid' ? user.fields : undefined;
  if (admin.status === 'absent') {
    return userFields ? { ...complete(userFields), source: 'user' } : { ...complete({}), source: 'defaults' };
  }
  const isInvalid = admin.status === 'invalid';
  const adminFields = isInvalid ? INVALID_ADMIN_FIELDS : admin.fields;
  const facts = { adminPath, ...(isInvalid && { adminStatus: 'invalid' as const, adminReason: admin.reason }) };
  if (!userFields) return { ...complete(adminFields), source: 'admin', ...facts };

  const own = complete(userFields);
  const { requireExplicitApproval = own.requireExplicitApproval, updatedAt = own.updatedAt } = adminFields;
  const managed = own.managed || adminFields.managed === true;
  const adminOverrides = [
    ...(requireExplicitApproval === own.requireExplicitApproval ? [] : (['requireExplicitApproval'] as const)),
    ...(managed === own.managed ? [] : (['managed'] as const)),
  ];
  return { version: 1, requireExplicitApproval, managed, updatedAt, source: 'merged', adminOverrides, ...facts };
}

export async function writeUserPolicy(
  patch: PolicyFields,
  userPath: string = userPolicyFilePath(),
  adminPath: string = adminPolicyFilePath(),
  readAdmin?: ReadBytes,
): Promise<PolicyDocument> {
  const refusal = qorHomeRefusalReason();
  if (refusal) throw new QorHomeConfigurationRefusedWriteError(userPath, 'save the approval policy', refusal);
  return withFileLock(userPath, async () => {
    const admin = await readApprovalPolicyFile(adminPath, true, readAdmin);
    if (admin.status !== 'absent') {
      throw new CodedError('policy-managed', 'Policy is managed by IT (admin-dir file exists)');
    }
    const user = await readApprovalPolicyFile(userPath);
    const current = complete(user.status === 'valid' ? user.fields : {});
    if (current.managed) throw new CodedError('policy-managed', t('be_policyStore.managedPolicyUserCannotChange'));
    const { requireExplicitApproval = current.requireExplicitApproval } = patch;
    const next: PolicyDocument = { ...current, requireExplicitApproval, updatedAt: new Date().toISOString() };
    writeUtf8FileAtomicSync(userPath, `${JSON.stringify(next, null, 2)}\n`, OWNER_ONLY_FILE);
    return next;
  });
}
