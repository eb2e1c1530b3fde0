import type { ConversationLoopDeps } from '../conversation/contracts.ts';
import type { ConversationLoop } from '../conversation/conversation-loop.ts';

// Lets a conversation justify a risky call before somebody is asked about it. A justification holds for the policy that
// it was written under, so the policy is read anew at each call.

export interface RationalePolicySources {
  readonly permissionManager: unknown;
  readonly hookRunner: unknown;
  readonly scriptHookManager: unknown;
  readonly additionalDirectories: readonly string[];
}

export interface RationaleHostPort {
  createCoordinatorFactory(scope: {
    getRationalePolicyEpoch(): unknown;
    getRationalePolicySnapshot?(): unknown;
    isSessionCurrent(sessionId: string): boolean;
  }): NonNullable<ConversationLoopDeps['rationaleCoordinatorFactory']>;
  closeSession(sessionId: string): unknown;
  rationalePolicyEpoch(sources: RationalePolicySources): unknown;
  getRationalePolicySnapshot(sources: RationalePolicySources): unknown;
}

export interface RationaleWiringNeeds {
  service?: RationaleHostPort;
  permissionManager?: unknown;
  hookRunner?: unknown;
  scriptHookManager?: unknown;
  getLoop(): Pick<ConversationLoop, 'getSessionId' | 'getTurnAdditionalDirectories'>;
}

type RationaleWiring = Pick<ConversationLoopDeps, 'rationaleCoordinatorFactory' | 'closeRationaleSession'>;

/** Nothing in a host that cannot keep justifications: its calls are asked about the ordinary way. */
export function buildRationaleWiring(needs: RationaleWiringNeeds): RationaleWiring {
  const { service, permissionManager, hookRunner, scriptHookManager } = needs;
  if (!service) return {};
  const sources = (): RationalePolicySources => ({
    permissionManager,
    hookRunner,
    scriptHookManager,
    additionalDirectories: needs.getLoop().getTurnAdditionalDirectories(),
  });
  return {
    rationaleCoordinatorFactory: service.createCoordinatorFactory({
      getRationalePolicyEpoch: () => service.rationalePolicyEpoch(sources()),
      getRationalePolicySnapshot: () => service.getRationalePolicySnapshot(sources()),
      isSessionCurrent: (sessionId) => needs.getLoop().getSessionId() === sessionId,
    }),
    closeRationaleSession: (sessionId) => void service.closeSession(sessionId),
  };
}
