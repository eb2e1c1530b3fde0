import type { PermissionManagerPort } from '../conversation/service-ports.ts';
import type { PathGrants } from '../workspace/workspace-roots.ts';

// Until there are rules, a host cannot decide about a tool. Conversations are led all the same.

export interface HostPermissionManager extends PermissionManagerPort, PathGrants {
  /** For this run alone. */
  setMode(mode: string): void;
}

/** Each mode decides about calls, and there are none to decide about. */
export const idlePermissionManager: HostPermissionManager = {
  clearUserOwnedSurfaceChoices: () => undefined,
  setMode: () => undefined,
  prunePathGrantsUnderRoot: () => [],
  countPathGrantsUnderRoot: () => 0,
};
