import { randomUUID } from 'node:crypto';
import type { ApprovalGatePort, PermissionManagerPort } from '../conversation/service-ports.ts';
import type { PathGrants } from '../workspace/workspace-roots.ts';

// Until there are rules and cards, a host can neither decide about a tool nor ask anybody. Conversations are led all the
// same, and whatever would need an approval is refused.

export interface HostApprovalGate extends ApprovalGatePort {
  /** The host runs one prompt from a command line: nobody can answer a card. */
  readonly isHeadlessExec: boolean;
}

export interface HostPermissionManager extends PermissionManagerPort, PathGrants {
  /** For this run alone. */
  setMode(mode: string): void;
}

export const refusingApprovalGate = (isHeadlessExec: boolean): HostApprovalGate => ({
  isHeadlessExec,
  requestAndWait: async () => ({ choice: 'deny-once', requestId: randomUUID() }),
});

/** Each mode decides about calls, and there are none to decide about. */
export const idlePermissionManager: HostPermissionManager = {
  clearUserOwnedSurfaceChoices: () => undefined,
  setMode: () => undefined,
  prunePathGrantsUnderRoot: () => [],
  countPathGrantsUnderRoot: () => 0,
};
