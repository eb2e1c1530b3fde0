/*
 * Asks the permission manager about one connection of a shell command and returns its decision
 * together with the evidence it rests on. The project's rules are loaded before the check, and an
 * earlier grant is applied to the result afterwards. The policy epoch and the identity string let
 * a caller notice later that the policy or the question is no longer the same.
 */
import type { EgressScope } from '../../../shared/approval.ts';
import { canonicalStringify } from '../../../shared/canonical-json.ts';
import type { PermissionContext, PermissionDecision } from '../contracts.ts';
import type { PermissionManager } from '../permission-manager.ts';
import type { NetworkPermission, NetworkRuleDecision } from '../rules/network-rules.ts';
import type { EgressDestination, NetworkClass } from './egress-decision.ts';
import type { ShellEgressContext } from './egress-invocations.ts';

// What the policy says about one connection of a command.

export type NetworkPermissions = Pick<
  PermissionManager,
  'checkNetworkPermission' | 'ensureProjectRulesLoaded' | 'getPolicyEpoch' | 'resolveRememberedPermission'
>;

export interface ShellNetworkEvaluation extends NetworkPermission {
  readonly policyEpoch: string;
  /**
   * A canonical string of the normalized request: equal evidence gives an equal string, whatever
   * the order of its keys.
   */
  readonly approvalIdentity: string;
}

export interface ShellNetworkQuestion {
  readonly destination: EgressDestination;
  readonly network: NetworkClass;
  readonly scopes: readonly EgressScope[];
  readonly context: ShellEgressContext;
  /** An earlier answer covers the connection. */
  readonly rememberedGrant?: boolean;
}

export type EvaluateShellPermission = (question: ShellNetworkQuestion) => Promise<ShellNetworkEvaluation>;

/** An allow rule counts as far as the same answer could be given now. */
const RULE_SCOPES: readonly (readonly [EgressScope, NetworkRuleDecision['scope']])[] = [
  ['always', 'user'],
  ['project', 'project'],
  ['session', 'session'],
];

/**
 * A missing manager is reported when a question is asked, not when the evaluator is made, so one
 * can be created where no shell request ever comes.
 */
export const createShellNetworkPermissionEvaluator =
  (manager: NetworkPermissions | undefined): EvaluateShellPermission =>
  async ({ destination, network, scopes, context, rememberedGrant }) => {
    if (!manager) throw new Error('Shell egress requires a permission manager');
    const folder = context.workspaceRoot ?? process.cwd();
    await manager.ensureProjectRulesLoaded(folder);
    // Only rules whose scope is on offer count: `once` and `session` give `['session']`, and
    // `once` alone gives an empty list.
    const ruleScopes = RULE_SCOPES.flatMap(([scope, rules]) => (scopes.includes(scope) ? [rules] : []));
    const checked = await manager.checkNetworkPermission(
      { ...destination, source: 'builtin', network, ruleScopes },
      contextOf(context, folder),
    );
    // The grant does not skip the check; the manager combines it with the decision that the rules
    // have just given.
    const permission: PermissionDecision = rememberedGrant
      ? manager.resolveRememberedPermission(
          checked.permission,
          'An existing destination grant covers this exact connection.',
        )
      : checked.permission;
    if (!permission.pipelineRequest) throw new Error('Network permission request has no normalized evidence');
    // The reviewer is left out of the identity, so that a different reviewer does not make it a
    // different question.
    const { reviewer: _reviewer, ...evidence } = permission.pipelineRequest;
    // The order matters: `permission` and `reasonKey` must come after the spread, or a remembered
    // grant would be replaced by the plain result of the check.
    return {
      ...checked,
      permission,
      reasonKey: permission.reasonCode ?? checked.reasonKey,
      policyEpoch: manager.getPolicyEpoch(),
      approvalIdentity: canonicalStringify(evidence),
    };
  };

function contextOf(context: ShellEgressContext, folder: string): PermissionContext {
  const { permissionContext, approvalSurface, headless, sessionId } = context;
  // The call's own value wins even when it is false; the permission context fills in only where
  // the call says nothing.
  const ownerUnattended = context.ownerUnattended ?? permissionContext?.ownerUnattended;
  // The fields after the spread override the permission context. The two optional ones are added
  // only when defined, as an explicit undefined would erase the value inherited from it.
  return {
    ...permissionContext,
    headless: headless === true || approvalSurface === 'unavailable',
    approvalSurface,
    projectRulesCwd: folder,
    ...(ownerUnattended !== undefined && { ownerUnattended }),
    ...(sessionId !== undefined && { sessionId }),
  };
}
