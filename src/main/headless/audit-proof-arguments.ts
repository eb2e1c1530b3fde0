import { SHA256_HEX_PATTERN } from '../files/digest.ts';
import { USER_DATA_DIR } from './user-data-dir.ts';

// Two offline modes for whoever has to show that the audit of a home is whole. Each is used alone, with a challenge that
// the report repeats, so that an old report cannot pass for a new one.

const VERIFY_PERMISSION_AUDIT = '--verify-permission-audit';
const CREATE_PERMISSION_AUDIT_SELF_TEST = '--create-permission-audit-self-test';

export const isProofChallenge = (text: string): boolean => SHA256_HEX_PATTERN.test(text);

/** Nothing when the mode is not asked for; throws when it is asked for in another way than it can be. */
export const parseVerifyPermissionAuditArgs = (args: readonly string[]): { challenge: string } | undefined =>
  parse(args, VERIFY_PERMISSION_AUDIT, 'permission audit proof');

export const parseCreatePermissionAuditSelfTestArgs = (args: readonly string[]): { challenge: string } | undefined =>
  parse(args, CREATE_PERMISSION_AUDIT_SELF_TEST, 'permission audit self-test');

function parse(args: readonly string[], mode: string, label: string): { challenge: string } | undefined {
  const own = args.filter((argument) => argument.startsWith(mode));
  if (own.length === 0) return undefined;
  const folders = args.filter((argument) => argument.startsWith(USER_DATA_DIR));
  const isAlone =
    own.length === 1 &&
    own[0]!.startsWith(`${mode}=`) &&
    own.length + folders.length === args.length &&
    folders.length <= 1 &&
    !folders.includes(USER_DATA_DIR);
  if (!isAlone) throw new Error(`${mode} must be used alone except for one non-empty --user-data-dir`);
  const challenge = own[0]!.slice(mode.length + 1);
  if (!isProofChallenge(challenge)) {
    throw new Error(`${label} challenge must be 64 lowercase hexadecimal characters`);
  }
  return { challenge };
}
