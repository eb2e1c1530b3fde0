import { join } from 'node:path';
import { CodedError } from '../../../shared/coded-error.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { withFileLock } from '../../files/file-lock.ts';
import { readTrustedConfigFile } from '../../home/trust/config-trust.ts';
import { CONFIG_TRUST_FILES } from '../../home/trust/config-trust-items.ts';
import { writeTrustedConfigFile } from '../../home/trust/config-trust-write.ts';
import { qorHome } from '../../home/qor-home.ts';
import type { ApprovalAuthority } from '../contracts.ts';
import type { UserApprovalRecord } from './user-approval-record.ts';

/** The file is there and cannot be understood. Nothing in it counts, and it is not written over. */
export class ApprovalsFileError extends CodedError {
  constructor(reason: string) {
    super('approvals-file-invalid', reason);
    this.name = 'ApprovalsFileError';
  }
}

export interface ApprovalsFile {
  approvals: Record<string, UserApprovalRecord>;
  /** Kept as it is. */
  [member: string]: unknown;
}

export const approvalsFilePath = (): string => join(qorHome(), CONFIG_TRUST_FILES.userApprovals);

/** As long as the user has not looked at what is in it, it holds nothing. */
export function readApprovalsFile(path: string = approvalsFilePath()): ApprovalsFile {
  const file = readTrustedConfigFile(path);
  const text = file.status === 'trusted' ? file.bytes.toString('utf8') : '';
  if (text.trim() === '') return { approvals: {} };
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    throw new ApprovalsFileError('invalid JSON');
  }
  if (!isRecord(value) || !isRecord(value.approvals)) throw new ApprovalsFileError('missing approvals object');
  return value as ApprovalsFile;
}

export function updateApprovalsFile(
  change: (approvals: ApprovalsFile['approvals']) => void,
  authority?: ApprovalAuthority,
): Promise<void> {
  const path = approvalsFilePath();
  return withFileLock(path, () => {
    const file = readApprovalsFile(path);
    change(file.approvals);
    const shouldCommit = () => authority?.isCurrent() ?? true;
    const text = `${JSON.stringify(file, null, 2)}\n`;
    if (!writeTrustedConfigFile(path, 'save an approval', text, { shouldCommit })) throw new StaleApprovalError();
  });
}

/** The question was settled otherwise while its answer was being stored. */
export class StaleApprovalError extends CodedError {
  constructor() {
    super('approval-stale', 'Approval authority is unavailable');
    this.name = 'StaleApprovalError';
  }
}
