import { use, useMemo, useSyncExternalStore } from 'react';
import type { Neighbours } from '../../shell/neighbours.ts';
import { WindowServicesContext } from '../../shell/window-services.ts';

interface PendingApproval {
  sessionId?: string;
  toolName?: string;
}

const nothing: readonly PendingApproval[] = [];
const silent = () => () => {};

/** The calls of a conversation that wait for the user's decision. */
export function usePendingApprovals(sessionId: string): readonly { toolName: string }[] {
  const { approvals } = use(WindowServicesContext) as Partial<Neighbours>;
  const pending = useSyncExternalStore(
    approvals?.subscribe ?? silent,
    () => (approvals?.getSnapshot() as readonly PendingApproval[] | undefined) ?? nothing,
  );
  return useMemo(
    () =>
      pending.flatMap((approval) =>
        approval.sessionId === sessionId && approval.toolName ? { toolName: approval.toolName } : [],
      ),
    [pending, sessionId],
  );
}
