/*
 * Repeats the checks on a call just before its tool acts, because policy, grants or the remote
 * controller may have changed since the decision. `assertStillAllowed` goes through the audit, the
 * approval or a fresh decision, the plugin operation and the controller in turn, and returns only
 * if none of them objects. Objections are thrown: `LateApprovalNeeded` asks for a person, the
 * others end the call.
 */
import { t } from '../../i18n/runtime.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import { isRemoteControllerBoundToSession } from '../../shared/remote-controller.ts';
import { refuseForPolicy } from './decision/ask-person.ts';
import type { OperationPrincipal } from './decision/operation-grants.ts';
import { CallRefusal, denial, type ToolCall } from './tool-call.ts';

/** A person must answer before the call can go on, and the clock of the call must not run while they do. */
export class LateApprovalNeeded extends Error {
  constructor() {
    super('a person has to answer first');
    this.name = 'LateApprovalNeeded';
  }
}

export const CONTROLLER_REVOKED = 'remote-controller-revoked';

/** Right before the tool acts: whatever let the call pass must still hold. */
export async function assertStillAllowed(call: ToolCall, signal: AbortSignal): Promise<void> {
  signal.throwIfAborted();
  await assertAuditable(call);
  if (call.humanApproved) {
    // What a person approved is not decided anew, but it holds only for the policy they saw:
    // approved at epoch 4, the call is refused once the epoch is 5.
    if (call.services.permissionManager?.getPolicyEpoch() !== call.approvedEpoch) refuseForPolicy(call);
  } else {
    recheck(call);
  }
  await assertOperationAuthorized(call);
  const { permissionContext, sessionId } = call;
  if (!isRemoteControllerBoundToSession(permissionContext.remoteControllerAuthority, sessionId)) {
    call.deny(CONTROLLER_REVOKED, CONTROLLER_REVOKED);
  }
  // The checks above wait for other work, so an abort may have come since the first look at the
  // signal.
  signal.throwIfAborted();
}

async function assertOperationAuthorized({ operation, tool, services, request }: ToolCall): Promise<void> {
  const { pluginAuthLifecycle: lifecycle } = request.options;
  const identity = operation && services.pluginOperationIdentity?.(tool);
  if (!operation || !identity) {
    // A call with neither operation nor lifecycle is an ordinary one and passes. An operation
    // without an identity, or a lifecycle without an operation, is half of a governed call and is
    // refused.
    if (!operation && !lifecycle) return;
    throw new CallRefusal('host plugin auth lifecycle is missing governed operation admission');
  }
  const { pluginOperationGrants: grants, operationDomainKey, toolRegistry } = services;
  if (!grants || !operationDomainKey) throw new CallRefusal('plugin operation grants are not wired');
  const principal = { ...identity, ownerPluginId: tool.pluginId ?? '' } as OperationPrincipal;
  // Worked out from the tools visible now, not from those at the time of the decision.
  const domain = operationDomainKey(principal, tool.name, operation.operation, toolRegistry.getVisibleTools());
  grants.assertExecutionAuthorized(principal, domain);
  // Comes after the grant check, so the lifecycle hears only of operations that passed it.
  await lifecycle?.beforeHandler(principal, operation);
}

/** Where the audit of permissions is kept, nothing runs that it could not record. */
async function assertAuditable(call: ToolCall): Promise<void> {
  const { auditLogger } = call.services;
  try {
    await auditLogger?.preparePermissionAudit();
    auditLogger?.assertPermissionAuditWritable();
  } catch (error) {
    const content = t('be_executor.auditChainBlock', { name: call.tool.name, error: errorMessageOf(error) });
    call.refuse(
      content,
      denial('permission audit chain unavailable before execution', 'audit-unavailable', call.decision),
    );
  }
}

function recheck(call: ToolCall): void {
  const { services, issued, resumePassed, shell } = call;
  const manager = services.permissionManager;
  if (!manager || !issued) throw new CallRefusal('The call was never decided about.');
  const { decision, reason, reasonCode, forceModal } = call.decide(manager.recheckPermission(issued));
  if (decision === 'deny') {
    if (reasonCode === 'policy-changed') refuseForPolicy(call);
    call.deny(reason, reasonCode);
  }
  const { automationPause, floor, userOwnedSurface, manualRerun } = call.issued!.pipelineRequest;
  // Must stand before the next line, which would turn some of these into a plain denial although a
  // person could still answer.
  if (decision === 'ask' && (automationPause || floor || userOwnedSurface)) throw new LateApprovalNeeded();
  // Any other `ask` goes on only if the resume gates were passed and neither a forced dialog nor a
  // manual rerun is involved.
  if (decision === 'ask' && (forceModal || manualRerun || !resumePassed)) call.deny(reason, reasonCode);
  // A permit already on the call is kept, so a repeated check does not issue a second one.
  if (!shell?.requiresExplicitApproval || call.permit !== undefined) return;
  call.permit = shell.issuePermit(undefined, call.issued!);
  if (call.permit === undefined) throw new CallRefusal('Host shell approval receipt is unavailable');
}
