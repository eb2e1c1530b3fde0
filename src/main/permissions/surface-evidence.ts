import type { BrowserOriginScope } from '../../shared/approval.ts';
import { isUntaintedToolTrustOrigin } from '../../shared/chat-origin.ts';
import type { UserOwnedSurface } from '../../shared/permission-vocabulary.ts';
import { isRemoteControllerBoundToSession } from '../../shared/remote-controller.ts';
import { currentHostTerminalTurn } from '../conversation/turn/host-terminal-turn.ts';
import { type CodedReason, NO_APPROVER_REASON, type PermissionHostContext } from './contracts.ts';

// What must be looked at anew each time a decision is made: who drives the conversation, and whether the user's own
// terminal or browser tab is still the one that the call is about.

export interface SurfaceEvidence {
  readonly admissionDenial?: CodedReason;
  readonly floor?: CodedReason;
}

const TYPING_REFUSED: CodedReason = {
  code: 'host-terminal-turn',
  reason: "Host terminal typing is available only to the user's own turn in its pane chat",
};

/** The record that is kept with a decision, or nothing for a call that concerns no surface and no remote controller. */
export function hostContextOf(context: PermissionHostContext): PermissionHostContext | undefined {
  const { agentBrowser, hostTerminalTurn, userOwnedBrowser, remoteControllerAuthority } = context;
  if (!agentBrowser && !hostTerminalTurn && !userOwnedBrowser && !remoteControllerAuthority) return undefined;
  const { trustOrigin, sessionId, headless, approvalSurface } = context;
  return Object.freeze({
    agentBrowser,
    hostTerminalTurn: hostTerminalTurn && Object.freeze({ ...hostTerminalTurn }),
    userOwnedBrowser,
    trustOrigin,
    sessionId,
    remoteControllerAuthority, // the very object: a copy is bound to nothing
    headless,
    approvalSurface,
  });
}

/** The first reason found stands. */
export function hostTerminalEvidence(
  context: PermissionHostContext,
  admissionDenial: CodedReason | undefined,
  floor: CodedReason | undefined,
): SurfaceEvidence {
  const { remoteControllerAuthority, sessionId, hostTerminalTurn: claimed, trustOrigin } = context;
  let denial = admissionDenial;
  if (!isRemoteControllerBoundToSession(remoteControllerAuthority, sessionId)) {
    denial ??= {
      code: 'remote-controller-unbound',
      reason: 'Remote controller authentication or session binding is unavailable.',
    };
  }
  if (!claimed) return { admissionDenial: denial, floor };
  if (context.headless || context.approvalSurface === 'unavailable') {
    return { admissionDenial: denial ?? { code: 'host-terminal-turn', reason: NO_APPROVER_REASON }, floor };
  }
  const turn = currentHostTerminalTurn(claimed.sessionId);
  const hasSeenContent = turn?.externalContentSeen() ?? false;
  const isTrusted = isUntaintedToolTrustOrigin(trustOrigin) || (trustOrigin === 'file-content' && hasSeenContent);
  const isUsersOwnTurn =
    turn?.turnId === claimed.turnId && sessionId === claimed.sessionId && !turn.otherPrincipalGuidance();
  if (!isTrusted || !isUsersOwnTurn) denial ??= TYPING_REFUSED;
  return {
    admissionDenial: denial,
    floor: hasSeenContent
      ? (floor ?? {
          code: 'other-principal',
          reason: 'Host terminal command after external content in this turn; saved rules do not apply',
        })
      : floor,
  };
}

export type BrowserScopeTest = (scope: BrowserOriginScope) => boolean;

const isUsersTab = (scope: BrowserOriginScope, isIssued: BrowserScopeTest): boolean =>
  isIssued(scope) &&
  scope.tabOpener === 'user' &&
  typeof scope.tabId === 'string' &&
  Number.isInteger(scope.documentId) &&
  Number.isInteger(scope.controlGeneration);

/** Which of the user's own surfaces the call acts on, or why that isn't to be said. */
export function userOwnedSurfaceOf(
  context: PermissionHostContext | undefined,
  isIssuedBrowserScope: BrowserScopeTest,
): { kind?: UserOwnedSurface; admissionDenial?: CodedReason } {
  if (!context) return {};
  const { hostTerminalTurn, userOwnedBrowser, sessionId } = context;
  const isValidTab = userOwnedBrowser && isUsersTab(userOwnedBrowser, isIssuedBrowserScope);
  const kind = hostTerminalTurn ? 'host-terminal' : isValidTab ? 'browser' : undefined;
  if (userOwnedBrowser && !isValidTab) {
    return {
      kind,
      admissionDenial: {
        code: 'invalid-browser-scope',
        reason: 'The browser target is invalid or changed; nothing was done.',
      },
    };
  }
  if (kind && !sessionId?.trim()) {
    return { kind, admissionDenial: { code: 'user-owned-session', reason: NO_APPROVER_REASON } };
  }
  return { kind };
}
