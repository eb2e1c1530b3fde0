import { CodedError } from '../../shared/coded-error.ts';
import { isRecord } from '../../shared/is-record.ts';
import { isNonNegativeSafeInteger } from '../../shared/safe-integer.ts';
import { createLogger } from '../logging/logger.ts';
import type { RemovalContext } from './root-removal.ts';

// Conversations, sub-agents and schedules keep in memory which folders they may use. A folder that is taken away has to go
// there too, and the work in it ends.
const log = createLogger('workspace');

export interface LiveScopeOwner {
  /** Answers how much it revoked: `liveScopesRevoked`, or the folders of its conversation and of its turn. */
  revokeWorkspaceRoot(root: string, context: RemovalContext): unknown;
  countTurnsAbortedByWorkspaceRootRemoval(root: string, context: RemovalContext): number | Promise<number>;
}

/** Asks every owner, whatever becomes of the others, and fails at the end when one of them did. */
export async function revokeLiveScopes(
  owners: readonly LiveScopeOwner[],
  root: string,
  context: RemovalContext,
  earlierFailures: readonly unknown[] = [],
): Promise<number> {
  const failures = [...earlierFailures];
  let revoked = 0;
  for (const owner of owners) {
    try {
      revoked += revokedIn(await owner.revokeWorkspaceRoot(root, context));
    } catch (error) {
      failures.push(error);
    }
  }
  if (failures.length === 0) return revoked;
  for (const err of failures) log.warn({ err, stage: 'revoke-live-scopes' }, 'work in a removed folder was not ended');
  const error = new AggregateError(failures, 'workspace-root-live-scope-revoke-failed');
  throw Object.assign(error, { code: 'WORKSPACE_ROOT_LIVE_SCOPE_REVOKE_FAILED' });
}

function revokedIn(answer: unknown): number {
  const { liveScopesRevoked, sessionDirectoriesRemoved, turnDirectoriesRemoved } = isRecord(answer) ? answer : {};
  const counts =
    liveScopesRevoked === undefined ? [sessionDirectoriesRemoved, turnDirectoriesRemoved] : [liveScopesRevoked];
  let sum = 0;
  for (const count of counts) {
    if (!isNonNegativeSafeInteger(count)) {
      const code = 'WORKSPACE_ROOT_LIVE_SCOPE_REVOKE_INVALID_RESULT';
      throw new CodedError(code, 'workspace-root-live-scope-revoke-invalid-result');
    }
    sum += count;
  }
  return sum;
}

export async function countAbortedTurns(
  owners: readonly LiveScopeOwner[],
  root: string,
  context: RemovalContext,
): Promise<number> {
  let sum = 0;
  for (const owner of owners) {
    const count = await owner.countTurnsAbortedByWorkspaceRootRemoval(root, context);
    if (!isNonNegativeSafeInteger(count)) {
      throw new Error('a live-scope owner answered the removal preview with no count');
    }
    sum += count;
  }
  return sum;
}
