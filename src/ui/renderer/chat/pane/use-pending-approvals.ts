/*
 * Narrows the window's approvals to those of one conversation and renders anew when their store
 * changes; where the window has no such store, the list stays empty.
 */
import { use, useMemo, useSyncExternalStore } from 'react';
import type { ApprovalCard } from '../../../../shared/approval.ts';
import { WindowServicesContext } from '../../shell/window-services.ts';

/**
 * Shared by all renders: a fresh array for each snapshot would look like a change to React and
 * render without end.
 */
const nothing: readonly ApprovalCard[] = [];
const silent = () => () => {};

/** The calls of a conversation that wait for the user's decision. */
export function usePendingApprovals(sessionId: string): readonly { toolName: string }[] {
  const { approvals } = use(WindowServicesContext);
  const pending = useSyncExternalStore(approvals?.subscribe ?? silent, () => approvals?.getSnapshot() ?? nothing);
  return useMemo(() => pending.filter((approval) => approval.sessionId === sessionId), [pending, sessionId]);
}
