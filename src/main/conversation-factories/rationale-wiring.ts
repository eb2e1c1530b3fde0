import type { ConversationLoopDeps } from '../conversation/contracts.ts';
import type { ConversationLoop } from '../conversation/conversation-loop.ts';
import {
  createRationaleOnlyRoundContract,
  evaluateRationaleOnlyBatch,
  projectRationaleControlForModel,
} from '../tool-execution/rationale/contracts/rationale-round.ts';
import { createRequestAnchor } from '../tool-execution/rationale/contracts/request-anchor.ts';
import { createCancelledSiblingProposalGuard } from '../tool-execution/rationale/contracts/triggering-batch.ts';
import {
  getRationalePolicySnapshot,
  type RationalePolicySnapshot,
  type RationalePolicySources,
} from '../tool-execution/rationale/policy-snapshot.ts';

// Lets a conversation justify a risky call before somebody is asked about it. A justification holds for the policy that
// it was written under, so the policy is read anew at each call.

export interface RationaleHostPort {
  createCoordinatorFactory(scope: {
    getPolicySnapshot: () => RationalePolicySnapshot;
    isSessionCurrent: (sessionId: string) => boolean;
  }): NonNullable<ConversationLoopDeps['rationaleCoordinatorFactory']>;
  closeSession(sessionId: string): unknown;
}

export type PolicyServices = Partial<Omit<RationalePolicySources, 'additionalDirectories'>>;

interface RationaleWiringNeeds extends PolicyServices {
  service?: RationaleHostPort;
  getLoop(): Pick<ConversationLoop, 'getSessionId' | 'getTurnAdditionalDirectories'>;
}

type RationaleWiring = Pick<
  ConversationLoopDeps,
  'rationaleContracts' | 'rationaleCoordinatorFactory' | 'closeRationaleSession'
>;

const rationaleContracts: NonNullable<ConversationLoopDeps['rationaleContracts']> = {
  createRequestAnchor,
  projectRationaleControlForModel,
  createRationaleOnlyRoundContract,
  evaluateRationaleOnlyBatch,
  createCancelledSiblingProposalGuard,
};

/** Nothing in a host that cannot keep justifications: its calls are asked about the ordinary way. */
export function buildRationaleWiring(needs: RationaleWiringNeeds): RationaleWiring {
  const { service, permissionManager, hookRunner, scriptHookManager } = needs;
  if (!service || !hookRunner) return {};
  const getPolicySnapshot = () => {
    const additionalDirectories = needs.getLoop().getTurnAdditionalDirectories();
    return getRationalePolicySnapshot({ permissionManager, hookRunner, scriptHookManager, additionalDirectories });
  };
  return {
    rationaleContracts,
    rationaleCoordinatorFactory: service.createCoordinatorFactory({
      getPolicySnapshot,
      isSessionCurrent: (sessionId) => needs.getLoop().getSessionId() === sessionId,
    }),
    closeRationaleSession: (sessionId) => void service.closeSession(sessionId),
  };
}
