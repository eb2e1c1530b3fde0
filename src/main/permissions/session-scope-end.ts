import { forgetSessionApprovals } from './answers/approval-memory.ts';
import { endsWith } from './session-families.ts';

/** Each gets the test that tells which conversations end. */
export interface SessionScopeHolders {
  readonly permissionManager?: { endSession(sessionId: string): unknown };
  /** Terminals, observations and network grants of the conversations. */
  readonly release: readonly ((isEnded: (sessionId: string) => boolean) => void)[];
}

/**
 * Nothing that was allowed for a conversation outlives it. What could let a call run ends first, and whatever fails keeps
 * none of the others from ending.
 */
export function endSessionScopedPermissions(
  sessionId: string,
  { permissionManager, release }: SessionScopeHolders,
): void {
  const isEnded = endsWith(sessionId);
  const failures: unknown[] = [];
  const attempt = (end: () => unknown) => {
    try {
      end();
    } catch (error) {
      failures.push(error);
    }
  };
  attempt(() => permissionManager?.endSession(sessionId));
  for (const end of release) attempt(() => end(isEnded));
  attempt(() => forgetSessionApprovals(sessionId)); // it also forgets who belonged together
  if (failures.length > 0)
    throw new AggregateError(failures, `What was allowed in ${sessionId} did not end as a whole`);
}
