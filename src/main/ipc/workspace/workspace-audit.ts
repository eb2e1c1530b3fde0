import type { IpcFailure } from '../../../contract/ipc-result.ts';
import { redactHomePathsInText } from '../../permissions/dlp/home-paths.ts';

export interface WorkspaceAudit {
  log(row: { timestamp: string; sessionId: string; type: string; input: string }): unknown;
}

export const UNAUTHORIZED: IpcFailure = Object.freeze({ ok: false, error: 'unauthorized' });

/** What was done is done, also when it cannot be written down. */
export function auditWorkspace(
  audit: WorkspaceAudit | undefined,
  sessionId: string,
  input: Record<string, unknown>,
  type: 'info' | 'warn' = 'info',
): void {
  const withoutHome = (_key: string, value: unknown) =>
    typeof value === 'string' ? redactHomePathsInText(value) : value;
  try {
    audit?.log({ timestamp: new Date().toISOString(), sessionId, type, input: JSON.stringify(input, withoutHome) });
  } catch {
    // the log reports its own failures
  }
}
