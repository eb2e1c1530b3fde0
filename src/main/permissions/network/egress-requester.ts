/*
 * Turns one connection attempt into an allow or refuse answer. A terminal request goes straight to
 * the approval gate, while a shell request is first evaluated against the policy, may then pass a
 * reviewer, and reaches the gate only if neither has settled it. The evaluation carries the policy
 * epoch through to the end, where it is compared with the current one before a user's yes counts.
 * One random id ties the reviewer's record to the question shown to the user.
 */
import { randomUUID } from 'node:crypto';
import { isIP } from 'node:net';
import type { EgressScope } from '../../../shared/approval.ts';
import type { RiskVerdict } from '../../../shared/risk-verdict.ts';
import type { PermissionsOfCalls } from '../../tool-execution/ports.ts';
import { isExpiredApprovalDecision, isHostRejectedApprovalDecision } from '../approval/decision-marks.ts';
import type { ApprovalGate } from '../approval/approval-gate.ts';
import { type ApprovalDecision, type ApprovalRequest, NO_APPROVER_REASON } from '../contracts.ts';
import { canonicalRuleSpecifier } from '../rules/rule-specifier.ts';
import type { EgressDestination, NetworkClass } from './egress-decision.ts';
import type { ShellEgressContext } from './egress-invocations.ts';
import {
  createShellNetworkPermissionEvaluator,
  type NetworkPermissions,
  type ShellNetworkEvaluation,
} from './shell-network-permission.ts';

// Puts one connection to whoever may answer: a reviewer first, where the mode has one, then the user.

export interface EgressAskRequest extends Partial<ShellEgressContext> {
  readonly origin: 'shell' | 'terminal';
  readonly destination: EgressDestination;
  readonly network: NetworkClass;
  /**
   * The upper bound of any answer: a grant is given only for a scope in this list.
   */
  readonly scopes: readonly EgressScope[];
  readonly toolName?: string;
  readonly tabId?: string;
  /**
   * When the caller has already evaluated the policy, its result is used instead of a second
   * evaluation. It must be about the same destination, or the request throws.
   */
  readonly evaluation?: ShellNetworkEvaluation;
  readonly abortSignal?: AbortSignal;
}

/**
 * `oneConnection` marks a grant that came from the policy, from the reviewer or from a forced
 * question, and so covers this connection alone. An ordinary answer of the user carries only its
 * scope.
 */
export type EgressAnswer =
  | { readonly allow: true; readonly scope: EgressScope; readonly oneConnection?: true }
  | { readonly allow: false; readonly reason: string };

export type EgressRequester = (request: EgressAskRequest) => Promise<EgressAnswer>;

/**
 * `allowsPolicyTransition` is optional. A gate without it has every policy change during the
 * question treated as a refusal.
 */
type Gate = Pick<ApprovalGate, 'requestAndWait'> & Partial<Pick<ApprovalGate, 'allowsPolicyTransition'>>;
type Manager = NetworkPermissions & Pick<PermissionsOfCalls, 'dispatchReviewer' | 'resolveReviewedPermission'>;

const refused = (reason: string): EgressAnswer => ({ allow: false, reason });

/** Nothing for an address: rules name hosts. */
export const exactNetworkRule = (host: string, port: number): string | undefined =>
  isIP(host) ? undefined : canonicalRuleSpecifier(`Network(${host}:${port})`);

/**
 * The manager may be undefined as long as only terminal requests arrive, since these return before
 * it is needed. A shell request without one throws rather than being let through.
 */
export function createApprovalGateEgressRequester(gate: Gate, manager: Manager | undefined): EgressRequester {
  const evaluate = createShellNetworkPermissionEvaluator(manager);
  return async (request) => {
    const id = randomUUID();
    if (request.origin === 'terminal') return readAnswer(await gate.requestAndWait(questionOf(id, request)), request);
    if (!manager) throw new Error('Shell egress requires a permission manager');
    // Either sign is enough: a request marked headless counts as having nobody to ask, even if its
    // surface says interactive.
    const isHeadless = request.headless === true || request.approvalSurface === 'unavailable';
    const approvalSurface = request.approvalSurface ?? (isHeadless ? 'unavailable' : 'interactive');
    const evaluation = request.evaluation ?? (await evaluate({ ...request, context: { ...request, approvalSurface } }));
    const { destination } = request;
    // A ready-made evaluation could belong to another connection. Its verdict must not be applied
    // here, so a different host or port throws.
    if (evaluation.destination.host !== destination.host || evaluation.destination.port !== destination.port) {
      throw new Error('Network permission destination changed');
    }
    // Read from the evaluation before the review, because it also decides which scopes are offered
    // and how the answer is limited below.
    const isForced = evaluation.permission.forceModal === true;
    const { permission, verdict } = await review(manager, id, request, evaluation);
    // An allow from the policy or the reviewer is spent on this connection only. If `once` is not
    // among the requested scopes, the allow does not suffice and the request goes on to the user.
    if (permission.decision === 'allow' && request.scopes.includes('once')) {
      return { allow: true, scope: 'once', oneConnection: true };
    }
    if (permission.decision === 'deny') {
      if (permission.reasonCode === 'no-approver') request.onNoApprover?.();
      return refused(permission.reason);
    }
    // This stands after the review on purpose: a headless command can still be allowed by a rule
    // or by the reviewer, and fails only where a person would have to answer.
    if (isHeadless) {
      request.onNoApprover?.();
      return refused(NO_APPROVER_REASON);
    }
    const decision = await gate.requestAndWait(questionOf(id, request, isForced, verdict));
    // The gate can also report that nobody was there to answer, by putting this constant in
    // `rememberPattern`. That has to be caught before `readAnswer`, which would turn it into an
    // ordinary denial and leave `onNoApprover` uncalled.
    if (decision.rememberPattern === NO_APPROVER_REASON) {
      request.onNoApprover?.();
      return refused(NO_APPROVER_REASON);
    }
    const answer = readAnswer(decision, request);
    if (!answer.allow) return answer;
    // The question may have been open for a long time. The epoch of the evaluation is compared
    // only for an allow, since a refusal stands whatever the policy has become.
    const { policyEpoch: before } = evaluation;
    const after = manager.getPolicyEpoch();
    // The answer itself may have saved a rule; any other change makes the question a different one.
    if (before !== after && !gate.allowsPolicyTransition?.(decision, before, after)) {
      return refused('Permission policy changed during network approval.');
    }
    if (!isForced) return answer;
    // `readAnswer` checks against the scopes of the request, not against the narrowed list that a
    // forced question showed. With `once` and `always` requested, an answer of `always` would pass
    // there, so it is stopped here.
    if (answer.scope !== 'once') return refused('A forced network approval is valid for one connection only.');
    return { ...answer, oneConnection: true };
  };
}

/**
 * Returns the permission unchanged when there is no reviewer, when the decision is already allow
 * or deny, or when a modal is forced. Otherwise the reviewer's result is merged into a new
 * permission, and its verdict travels along to be shown if the user is still asked.
 */
async function review(
  manager: Manager,
  invocationId: string,
  { destination: { host, port }, network, workspaceRoot, sessionId, abortSignal }: EgressAskRequest,
  { permission }: ShellNetworkEvaluation,
): Promise<{ permission: ShellNetworkEvaluation['permission']; verdict?: RiskVerdict }> {
  const { reviewer, decision, forceModal } = permission;
  if (!reviewer || decision !== 'ask' || forceModal || !manager.dispatchReviewer) return { permission };
  const folder = workspaceRoot ?? process.cwd();
  const finalInput = { url: `https://${host.includes(':') ? `[${host}]` : host}:${port}/`, network };
  const result = await manager.dispatchReviewer(
    'sandbox_network',
    {
      permissionDecision: permission,
      invocationId,
      source: 'builtin',
      category: 'network',
      pathFields: [],
      finalInput,
      auditInput: finalInput,
      executionCwd: folder,
      allowedDirectories: [folder],
      sensitivePathsAdjacent: [],
      trustOrigin: 'llm-tool-arg',
      ...(sessionId !== undefined && { sessionId }),
    },
    { additionalDirectories: [] },
    { lane: reviewer.route, ...(abortSignal && { abortSignal }) },
  );
  return { permission: manager.resolveReviewedPermission(permission, result), verdict: result.verdict };
}

function questionOf(
  id: string,
  request: EgressAskRequest,
  isForced = false,
  reviewerVerdict?: RiskVerdict,
): ApprovalRequest {
  const { origin, destination, network, scopes, tabId, sessionId, abortSignal, workspaceRoot } = request;
  const { host, port } = destination;
  const isTerminal = origin === 'terminal';
  const toolName = isTerminal ? 'terminal' : (request.toolName ?? 'bash');
  const who = isTerminal ? 'A command in an isolated conversation terminal' : `The sandboxed ${toolName} command`;
  // Terminal questions carry no rule, and neither do those about a bare address.
  const rule = isTerminal ? undefined : exactNetworkRule(host, port);
  // The project folder is named only if the project scope can really be chosen, which a forced
  // question rules out.
  const namesProject = !isTerminal && !isForced && scopes.includes('project') && workspaceRoot !== undefined;
  return {
    id,
    category: 'tool',
    kind: 'egress-host',
    toolName,
    toolCategory: 'network',
    args: { host, port, ...(tabId !== undefined && { tabId }) },
    reason: `${who} wants to connect to ${host}:${port}.`,
    createdAt: Date.now(),
    allowedChoices: ['allow-once', 'deny-once'],
    durableApprovalRecordAllowed: false,
    forceExplicit: true,
    egressHost: {
      host,
      port,
      network,
      scopes: isForced ? ['once'] : scopes,
      ...(rule !== undefined && { rule }),
      ...(isTerminal && tabId !== undefined && { terminalTabId: tabId }),
      ...(namesProject && { projectCwd: workspaceRoot }),
    },
    ...(reviewerVerdict && { reviewerVerdict }),
    ...(sessionId !== undefined && { sessionId }),
    ...(abortSignal && { abortSignal }),
    ...(!isTerminal && request.ownerUnattended !== undefined && { ownerUnattended: request.ownerUnattended }),
    ...(!isTerminal && request.toolApprovalWait && { toolApprovalWait: request.toolApprovalWait }),
  };
}

/**
 * The choice is `allow-once` even for a lasting grant; how far it reaches stands in `egressScope`.
 * A missing scope, or one that was not requested, is never an allow and falls through to the
 * refusals.
 */
function readAnswer(decision: ApprovalDecision, { scopes }: EgressAskRequest): EgressAnswer {
  const { choice, egressScope: scope } = decision;
  if (choice === 'allow-once' && scope !== undefined && scopes.includes(scope)) return { allow: true, scope };
  if (isExpiredApprovalDecision(decision)) return refused('network approval timed out');
  if (isHostRejectedApprovalDecision(decision)) return refused('network approval answer was rejected');
  return refused('denied by the user');
}
