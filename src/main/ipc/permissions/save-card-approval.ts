import type { IpcResult } from '../../../contract/ipc-result.ts';
import type { UserApprovalRecordEntry } from '../../../contract/types/permissions.ts';
import { isSessionOnlyApprovalMemoryScope } from '../../../shared/permission-vocabulary.ts';
import type { ApprovalGate } from '../../permissions/approval/approval-gate.ts';
import type { ApprovalSnapshot } from '../../permissions/approval/request-snapshot.ts';
import { approvalsGeneration, recordUserApproval } from '../../permissions/answers/approval-memory.ts';
import { approvalMemoryIdentity } from '../../permissions/answers/approval-memory-identity.ts';
import type { ApprovalAuthority } from '../../permissions/contracts.ts';

// Remembers the answer to exactly the call that a card shows. What the call is, the host knows itself.

const SCOPES = { session: 'session', persistent: 'project', global: 'global' } as const;

export async function saveCardApproval(
  gate: Pick<ApprovalGate, 'beginExactApprovalSave' | 'completeExactApprovalSave'>,
  snapshot: ApprovalSnapshot,
  entry: UserApprovalRecordEntry,
  authority: ApprovalAuthority,
): Promise<IpcResult> {
  const { decision, scope, requestId } = entry;
  const refusal = refusalOf(snapshot, entry);
  if (refusal) return { ok: false, ...refusal };
  const { sessionId, projectCwd, workingDirectoryIdentity, verdictAtApproval, riskCeilingAtApproval } = snapshot;
  const token = gate.beginExactApprovalSave(requestId, approvalsGeneration());
  await recordUserApproval(
    {
      toolName: snapshot.toolName,
      args: snapshot.args,
      source: snapshot.source,
      trustOrigin: snapshot.trustOrigin,
      identity: approvalMemoryIdentity(snapshot.approvalCacheKey, snapshot.approvalMemory),
    },
    {
      scope: SCOPES[scope],
      decision,
      verdictAtApproval,
      riskCeilingAtApproval,
      nlJustification: entry.nlJustification,
      ...(workingDirectoryIdentity && { workingDirectoryIdentity }),
      ...(scope !== 'global' && projectCwd !== undefined && { projectCwd }),
      ...(scope === 'session' && sessionId !== undefined && { sessionId }),
    },
    authority,
  );
  gate.completeExactApprovalSave(token, approvalsGeneration(), scope);
  return { ok: true };
}

function refusalOf(
  snapshot: ApprovalSnapshot,
  { decision, scope, verdictAtApproval }: UserApprovalRecordEntry,
): { error: string; message?: string } | undefined {
  const { approvalMemory, durableApprovalRecordAllowed, persistentAllowAllowed, sessionId, projectCwd } = snapshot;
  const isSessionOnly = approvalMemory?.kind === 'key' && isSessionOnlyApprovalMemoryScope(approvalMemory.scope);
  if (durableApprovalRecordAllowed === false || (scope !== 'session' && isSessionOnly)) {
    return { error: 'one-shot-not-recordable' };
  }
  if (decision === 'allow' && scope !== 'session' && !persistentAllowAllowed) return { error: 'scope-not-offered' };
  if (verdictAtApproval !== snapshot.verdictAtApproval) return { error: 'verdict-mismatch' };
  if (scope === 'session' && sessionId === undefined) {
    return { error: 'missing-session', message: 'This request has no conversation session' };
  }
  if (scope === 'persistent' && projectCwd === undefined) {
    return { error: 'scope-not-offered', message: 'This request has no project' };
  }
  return undefined;
}
