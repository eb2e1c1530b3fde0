import { t } from '../../../i18n/runtime.ts';
import { definedFields } from '../../../shared/defined-fields.ts';
import type {
  HostTerminalTurnEvidence,
  PathRecord,
  PermissionContext as DecisionContext,
  PermissionDecision,
} from '../../permissions/contracts.ts';
import { askPerson } from './ask-person.ts';
import { isForAgentTabs, userOwnedBrowserScopeOf } from './browser-calls.ts';
import { canonicalPathOf } from './canonical-path.ts';
import { explainDenial } from './denial-explanation.ts';
import { pathOutsideFolders } from './folder-access.ts';
import { fileToolPermissionIntent } from './permission-intent.ts';
import { reviewPermission } from './permission-review.ts';
import type { CommandObjection, PermissionsOfCalls } from '../ports.ts';
import { materializeRationale, reportReviewerChoice } from '../rationale/rationale-control.ts';
import { rememberedApproval } from './remembered-approval.ts';
import { denial, type ToolCall } from '../tool-call.ts';
import { untilAborted } from '../until-aborted.ts';

/** Settles whether the call may run: by the rules, by a reviewer, by an earlier answer, and last by asking. */
export async function decideCall(call: ToolCall): Promise<void> {
  const { services, tool, signal, cwd } = call;
  const { permissionManager: manager } = services;
  if (!manager) {
    const reason = t('be_executor.noPermissionManager', { name: tool.name });
    return call.deny(reason, 'no-permission-manager');
  }
  await untilAborted(signal, manager.ensureProjectRulesLoaded?.(cwd));
  const first = await firstDecision(call, manager);
  const { decision } = call.decide(first);
  if (call.request.resume) {
    if (decision === 'deny') refuseDenied(call);
    return; // the reviewer has been heard; what the call was allowed by is tested right before it runs
  }
  if (decision === 'ask' && !tool.decisionOverride) call.decide(await reviewPermission(call, first));
  const reviewed = call.issued;
  call.outsidePath = pathOutsideFolders(call);
  if (call.outsidePath !== undefined && isOpenedByRule(call)) {
    call.outsidePath = undefined;
    call.openedPaths = call.targets;
  }
  if (call.decision?.decision === 'ask' && mayBeRemembered(call)) {
    const reason = await rememberedApproval(call);
    if (reason !== undefined) call.decide(manager.resolveRememberedPermission(call.issued!, reason));
  }
  switch (call.decision?.decision) {
    case 'allow':
      // Where nobody can be asked, the tool itself says that it works in its folders only.
      if (call.outsidePath !== undefined && call.canAskPerson) await askPerson(call);
      return;
    case 'ask':
      call.control = await materializeRationale(call);
      if (call.control) return;
      if (reviewed) reportReviewerChoice(call, reviewed, 'ask');
      await askPerson(call);
      return;
    default:
      refuseDenied(call);
  }
}

/** A rule about paths names the place itself; one about a tool says nothing of where it may work. */
const isOpenedByRule = ({ issued }: ToolCall): boolean =>
  issued?.reasonCode === 'rule-allow' && issued.pipelineRequest.rules?.allow?.startsWith('Edit(') === true;

/** A floor, a rerun and a folder that is not open yet want an answer for themselves. */
const mayBeRemembered = ({ decision, permissionContext, outsidePath, tool }: ToolCall): boolean =>
  !decision?.forceModal && !permissionContext.manualRerun && outsidePath === undefined && !tool.decisionOverride;

async function firstDecision(call: ToolCall, manager: PermissionsOfCalls): Promise<PermissionDecision> {
  const { tool, category, input, cwd, sessionId, permissionContext, targets, shell, services } = call;
  const paths: Required<PathRecord>[] = targets.map((filePath) => ({
    filePath,
    canonicalPath: canonicalPathOf(filePath),
  }));
  const intent = fileToolPermissionIntent(tool, input, cwd);
  const isEdit = intent?.kind === 'edit';
  const canCheckpointWrite = isEdit
    ? await services.canCheckpointWrite?.(paths.map(({ canonicalPath }) => canonicalPath))
    : undefined;
  const { trustOrigin } = permissionContext;
  const context = definedFields<DecisionContext>({
    ...(permissionContext as DecisionContext),
    trustOrigin: trustOrigin as DecisionContext['trustOrigin'],
    sessionId,
    projectRulesCwd: cwd,
    approvalCacheKey: call.approvalCacheKey,
    approvalMemory: call.approvalMemory,
    paths,
    intent: isEdit ? { ...intent, targets: paths } : intent,
    readOnlyHint: tool.mcpReadOnlyHint,
    canCheckpointWrite,
    hostShellExecutionPlan: shell?.plan,
    hostTerminalTurn: hostTerminalTurnOf(call),
    userOwnedBrowser: userOwnedBrowserScopeOf(tool, call.approvalMemory),
    agentBrowser: isForAgentTabs(tool, call.approvalMemory) || undefined,
  });
  return manager.checkDetailed(tool.name, tool.source, category, input, context);
}

/** A command for the user's own terminal is theirs alone to allow, in the turn that they are in. */
function hostTerminalTurnOf({ approvalMemory }: ToolCall): HostTerminalTurnEvidence | undefined {
  const scope = approvalMemory.kind === 'key' ? approvalMemory.scope : undefined;
  if (scope?.kind !== 'terminal-command' || scope.lane !== 'manual') return undefined;
  const { sessionId = '', turnId = '', shell, physicalCwd, tabId } = scope;
  return definedFields<HostTerminalTurnEvidence>({ sessionId, turnId, shell, physicalCwd, tabId });
}

function refuseDenied(call: ToolCall): never {
  const { reason = '' } = call.decision ?? {};
  return call.refuse(reason, { ...call.decision, ...denial(reason, call.decision?.reasonCode ?? 'denied') });
}

/** A command that is refused for its words. The model is told which, and what it can do about it. */
export function refuseCommand(call: ToolCall, objection: CommandObjection): never {
  const { code, reason, operand, isPermanent, alternative, filesystemRootReference } = objection;
  const explanation = explainDenial({
    rule: reason,
    ...(operand !== undefined && { operand }),
    retry: isPermanent ? 'never' : 'needs-grant',
    ...(alternative && { alternative }),
    ...(filesystemRootReference && { filesystemRootReference }),
    allowedDirectories: [call.cwd, ...call.allowedDirectories],
    readsUnfenced: call.services.readsAreConfined?.() !== true,
  });
  return call.refuse(reason + explanation, denial(reason, code));
}
