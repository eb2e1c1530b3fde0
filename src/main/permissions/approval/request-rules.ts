import { EGRESS_SCOPES } from '../../../shared/approval.ts';
import type { ApprovalRequest } from '../contracts.ts';
import { NETWORKS } from '../rules/grants-file.ts';
import type { ApprovalSurfaceResolver } from './approval-surfaces.ts';

// A question that offers more than may be granted is a fault of whoever asks, and is never shown.

export const TERMINAL_TAB_ID = /^terminal:[0-9a-f]{8}-[1-9]\d*$/;

export function assertAskable(request: ApprovalRequest, surfaces: Pick<ApprovalSurfaceResolver, 'terminalSessionId'>) {
  const fault = egressFault(request, surfaces);
  if (fault) throw new Error(`approval: ${fault}`);
}

function egressFault(
  { kind, egressHost, sessionId, allowedChoices, durableApprovalRecordAllowed }: ApprovalRequest,
  surfaces: Pick<ApprovalSurfaceResolver, 'terminalSessionId'>,
): string | undefined {
  if (kind !== 'egress-host') return egressHost && 'egressHost is only valid on an egress-host request';
  const scopes = egressHost?.scopes ?? [];
  if (!egressHost || scopes.length === 0 || !scopes.every((scope) => EGRESS_SCOPES.includes(scope))) {
    return 'an egress-host request needs egressHost with at least one valid scope';
  }
  const { network, terminalTabId: tabId } = egressHost;
  if (!NETWORKS.includes(network)) return 'an egress-host request names its network (public, local or unverified)';
  if (network !== 'public' && (scopes.includes('project') || scopes.includes('always'))) {
    return 'a local, private or unverified destination is never offered a persistent scope';
  }
  if (tabId === undefined) {
    if (scopes.includes('tab')) return "only a terminal tab's egress ask offers This tab";
  } else {
    if (!TERMINAL_TAB_ID.test(tabId)) return 'terminalTabId is not a terminal tab id';
    if (sessionId !== undefined && surfaces.terminalSessionId(tabId) !== sessionId) {
      return 'terminal egress conversation binding mismatch';
    }
    if (scopes.includes('session')) return 'a terminal tab is offered This tab, not This session';
    if (scopes.includes('project')) return 'a terminal tab is never offered This project';
  }
  const choices = new Set(allowedChoices);
  const isOnce = allowedChoices?.length === 2 && choices.has('allow-once') && choices.has('deny-once');
  if (!isOnce) return 'an egress-host request offers exactly allow-once and deny-once';
  if (durableApprovalRecordAllowed !== false) {
    return 'an egress-host request is never recorded in the user-approval store';
  }
  return undefined;
}
