/*
 * Provides the tool with which a model loads a skill into its conversation. A call confirms its
 * authority, finds the skill in the store or through a plugin generation, and asks for approval
 * unless this very text was approved before. It then registers the skill in the overlay, tells the
 * windows and returns the rendered text. Authority is confirmed again after the waits for
 * approval, since it may have been lost meanwhile. Expected refusals travel as SkillLoadRefusal
 * and become the tool's answer, while other errors pass through.
 */
import { randomUUID } from 'node:crypto';
import { t } from '../../i18n/runtime.ts';
import type { SkillLoadedNotice } from '../../shared/agent-spawn-frame.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import {
  isRemoteControllerBoundToSession,
  refreshRemoteControllerBoundToSession,
  RemoteControllerContractError,
} from '../../shared/remote-controller.ts';
import { type AgentTool, agentTool, type AgentToolContext, refuse, sessionIdOf, trimmed } from '../tools/agent-tool.ts';
import { createLogger } from '../logging/logger.ts';
import { isNonConsentingDecision } from '../permissions/approval/decision-marks.ts';
import type { ApprovalDecision, ApprovalRequest } from '../permissions/contracts.ts';
import { currentToolInvocation } from '../tool-execution/invocation-context.ts';
import { type AcquireSkillGeneration, PLUGIN_SELECTOR, SKILL_NAME } from './packaged-skills.ts';
import { renderSkillForModel } from './render-skill.ts';
import type { SkillApprovalsStore } from './skill-approvals.ts';
import type { SkillDocument } from './skill-document.ts';
import type { SkillOverlay } from './skill-overlay.ts';
import type { SkillStore } from './skill-store.ts';

const log = createLogger('skills');

export interface SkillLoadNeeds {
  readonly store: SkillStore;
  readonly overlay: SkillOverlay;
  readonly approvals: SkillApprovalsStore;
  /** Asked at each call: it is built after the tools. */
  readonly getApprovalGate: () =>
    | { requestAndWait(request: ApprovalRequest): Promise<ApprovalDecision> }
    | null
    | undefined;
  /** Tells the windows. */
  readonly emit: (notice: SkillLoadedNotice) => void;
  /**
   * Without it, names that match the plugin selector are refused; other names still load from the
   * store.
   */
  readonly acquirePluginGeneration?: AcquireSkillGeneration | undefined;
}

const CATEGORY = 'read';

/** The message is the answer for the model. */
class SkillLoadRefusal extends Error {}

export const createSkillLoadTool = (needs: SkillLoadNeeds): AgentTool =>
  agentTool({
    name: 'skill_load',
    description: t('be_skillLoad.toolDescription'),
    category: CATEGORY,
    required: ['skillName'],
    properties: { skillName: { type: 'string', description: t('be_skillLoad.skillNameDescription') } },
    async execute(input, context) {
      try {
        return { output: await loadSkill(needs, trimmed(input['skillName']), context), isError: false };
      } catch (error) {
        if (error instanceof SkillLoadRefusal) return refuse(error.message);
        throw error;
      }
    },
  });

async function loadSkill(needs: SkillLoadNeeds, name: string, context: AgentToolContext): Promise<string> {
  const call = callOf(context);
  // Comes before the name is looked at, so a caller without authority does not learn which skills
  // exist.
  await call.assertAuthority();
  if (!name) throw new SkillLoadRefusal('skillName is required');
  if (!SKILL_NAME.test(name)) throw new SkillLoadRefusal(`invalid skillName: must match ${SKILL_NAME.source}`);

  // A name that does not match leaves both parts undefined and goes to the store as it is.
  const [, pluginId, localId] = PLUGIN_SELECTOR.exec(name) ?? [];
  if (pluginId === undefined || localId === undefined)
    return approveAndRegister(needs, await needs.store.load(name), name, call);
  if (!needs.acquirePluginGeneration) throw new SkillLoadRefusal('skill_load: plugin generation access unavailable');
  const { generation, release } = await needs.acquirePluginGeneration({ pluginId, localId });
  try {
    // The await is needed: without it, finally would release the generation while the user is
    // still being asked. This way it is held until the skill is registered or refused.
    return await approveAndRegister(needs, needs.store.loadPluginGeneration(generation, name), name, call);
  } finally {
    release();
  }
}

/** Whoever drives the conversation from elsewhere may lose the right to it at any moment that the call waits. */
function callOf(context: AgentToolContext) {
  const sessionId = sessionIdOf(context);
  const authority = currentToolInvocation()?.permissionContext.remoteControllerAuthority;
  // Answers at once from the present state, whereas assertAuthority refreshes that state first.
  // The approvals store takes the returned object as its authority and calls this just before it
  // commits.
  const isCurrent = () => isRemoteControllerBoundToSession(authority, sessionId);
  return {
    sessionId,
    authority,
    abortSignal: context.abortSignal,
    isCurrent,
    async assertAuthority() {
      const isBound = await refreshRemoteControllerBoundToSession(authority, sessionId).catch((error: unknown) => {
        // A broken contract counts as not bound and ends in a refusal. Any other failure of the
        // refresh is thrown on as an error.
        if (error instanceof RemoteControllerContractError) return false;
        throw error;
      });
      if (isBound && isCurrent()) return;
      throw new SkillLoadRefusal('Remote controller authority was revoked or is not bound to this session');
    },
  };
}

async function approveAndRegister(
  { approvals, getApprovalGate, overlay, emit }: SkillLoadNeeds,
  skill: SkillDocument | null,
  asked: string,
  call: ReturnType<typeof callOf>,
): Promise<string> {
  if (!skill) throw new SkillLoadRefusal(`skill not found: ${asked}`);
  const { name, description, body } = skill;
  const { sessionId, abortSignal } = call;
  // A skill with an approvalKey is approved under that key, so a new version is asked about even
  // if its text is the same. Others are approved under their name.
  const identity = skill.approvalKey ?? name;
  const isApproved = await approvals.isApproved(identity, body);
  if (!isApproved) {
    // If there is no gate, the decision is undefined, and that counts as a denial below.
    const decision = await getApprovalGate()?.requestAndWait(approvalRequest(name, call));
    // Looked at before the decision, so that a cancelled call ends as an abort and is not reported
    // as a denial by the user.
    abortSignal?.throwIfAborted();
    await call.assertAuthority();
    if (!decision || isNonConsentingDecision(decision) || decision.choice.startsWith('deny')) {
      throw new SkillLoadRefusal(`user denied skill load: ${name}`);
    }
  }
  await call.assertAuthority();
  if (!sessionId) {
    throw new SkillLoadRefusal(
      'skill_load: missing sessionId in tool execution context (cannot attribute skill overlay)',
    );
  }
  // An approval that could not be saved still holds for this call; the next call finds no record
  // and asks again.
  if (!isApproved) {
    try {
      await approvals.approve(identity, body, call);
    } catch (error) {
      log.warn('skill_load: approval persistence failed (non-fatal): %s', errorMessageOf(error));
    }
    // Saving also fails when the authority is gone by then, and that error was merely logged. This
    // check is what stops the call in that case.
    await call.assertAuthority();
  }
  // From here to the return nothing is awaited, so neither an abort nor a loss of authority can
  // come between the checks and the registration.
  abortSignal?.throwIfAborted();
  overlay.register(sessionId, skill);
  emit({ name, description, sessionId });
  return renderSkillForModel(skill);
}

/**
 * Values that are missing are left out as keys instead of being set to undefined. The abort signal
 * goes along, so the gate can notice that the call was cancelled.
 */
const approvalRequest = (
  skillName: string,
  { sessionId, authority, abortSignal }: ReturnType<typeof callOf>,
): ApprovalRequest => ({
  id: randomUUID(),
  category: 'tool',
  toolName: 'skill_load',
  toolCategory: CATEGORY,
  ...(sessionId && { sessionId }),
  ...(authority && { remoteControllerAuthority: authority, remoteControllerOrigin: authority.kind }),
  ...(abortSignal && { abortSignal }),
  args: { skillName },
  reason: t('be_skillLoad.approvalReason', { name: skillName }),
  source: 'builtin',
  createdAt: Date.now(),
});
