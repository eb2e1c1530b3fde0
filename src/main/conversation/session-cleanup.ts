import { CodedError } from '../../shared/coded-error.ts';
import { createLogger } from '../logging/logger.ts';
import type { SessionTransitionLease } from './contracts.ts';
import type { ConversationLoop } from './conversation-loop.ts';

const log = createLogger('conversation');

/** Ends what the host holds for the session: nothing that it started may go on running. */
export async function cleanupSession(loop: ConversationLoop, lease: SessionTransitionLease): Promise<void> {
  loop.assertSessionTransitionLease(lease);
  const { sessionId } = lease;
  const { deps } = loop;
  deps.endSessionScopedPermissions?.(sessionId);
  const cleanup = await deps.workloadBroker?.cleanupSession(sessionId);
  loop.assertSessionTransitionLease(lease);
  if (cleanup?.state === 'cleanup-unproven') throw new CodedError('workload-broker:session-cleanup-unproven');

  closeRationaleSession(loop, sessionId);
  deps.permissionManager?.clearUserOwnedSurfaceChoices(sessionId);
  deps.pluginRuntime?.clearSessionActivated(sessionId);
  deps.updateApprovalSurface?.({ kind: 'release', sessionId });
}

/** Its failure must not hold a user in a session: from here on nothing of it can start anyway. */
export function closeRationaleSession({ deps }: ConversationLoop, sessionId: string): void {
  try {
    deps.closeRationaleSession?.(sessionId);
  } catch (error) {
    log.warn('rationale session close failed: %s', error);
  }
}
