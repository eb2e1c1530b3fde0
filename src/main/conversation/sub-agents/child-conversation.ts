/*
 * Builds the conversation in which a child works, up to but not including its first turn.
 * `buildChild` settles mode, rounds and clock, gets the dependencies, opens a new loop or loads
 * the stored one, and marks it as a sub-agent's. What goes wrong on the way comes back as `ok:
 * false` with a message. The callback it installs runs after a tool round and calls `endTurn` when
 * a question waits or the time is up.
 */
import { errorMessageOf } from '../../../shared/error-message.ts';
import { projectRootEquals } from '../../../shared/project-names.ts';
import { resolveSubAgentCeilingMs, SUBAGENT_MAX_ROUNDS_DEFAULT } from '../../../shared/tool-timeout-policy.ts';
import type { ConversationLoopDeps, ProjectContext } from '../contracts.ts';
import { ConversationLoop } from '../conversation-loop.ts';
import { buildChildDeps } from './build-child-deps.ts';
import { buildSubAgentApprovalProvenance } from './child-approvals.ts';
import type { ActiveChild, ToolScope, WireBinding } from './contracts.ts';
import { type AgentMode, resolveMode } from './modes.ts';
import { RunClock } from './run-clock.ts';
import type { SubAgentState } from './sub-agent-state.ts';

/** More than any task needs: beyond it a child runs in circles. */
const ROUND_CEILING = 1_000;

export interface ChildPlan {
  childSessionId: string;
  originSessionId: string;
  title: string;
  toolScope: ToolScope;
  /**
   * A new child without one takes the default project. For a stored child it serves only to check
   * a wire binding.
   */
  project?: ProjectContext;
  /** Its conversation is on disk and goes on. */
  isStored: boolean;
  background: boolean;
  /**
   * When set, the child's project root must match the plan, and its approval requests carry no
   * provenance.
   */
  wireBinding?: WireBinding;
  maxRounds?: number;
  profileModel?: string;
  profileMode?: string;
  /**
   * Shown in summary to whoever answers the child's approval requests; without it they carry no
   * provenance.
   */
  parentAuthoredTask?: string;
}

export type BuiltChild =
  | { ok: true; mode: AgentMode; maxRounds: number; grantedScope: ToolScope; child: ActiveChild }
  | { ok: false; error: string };

export function roundBudget(
  { settingsService }: Pick<ConversationLoopDeps, 'settingsService'>,
  asked?: number,
): number {
  // What was asked goes before the setting, and the setting before the default. 2.9 rounds become
  // 2, 0 becomes 1 and 5,000 become 1,000.
  const rounds = asked ?? settingsService.get('chat').subAgentMaxRounds ?? SUBAGENT_MAX_ROUNDS_DEFAULT;
  return Math.min(Math.max(1, Math.floor(rounds)), ROUND_CEILING);
}

/** `endTurn` is called between two rounds, when the child has to stop there. */
export async function buildChild(
  state: SubAgentState,
  plan: ChildPlan,
  endTurn: (why: 'question' | 'time') => void,
): Promise<BuiltChild> {
  const { childSessionId, originSessionId, title, background, wireBinding, isStored } = plan;
  const { parentDeps, getParentModel } = state.deps;
  try {
    const mode = resolveMode(plan.profileMode);
    const maxRounds = roundBudget(parentDeps, plan.maxRounds);
    // The time limit follows from the round budget. The approval adapter gets this same clock and
    // pauses it while a person is asked, so that wait does not bring `isUp` closer.
    const clock = new RunClock(resolveSubAgentCeilingMs(maxRounds));
    const afterToolRound = () => {
      // Looked up anew after a round, because the child enters `activeChildren` only once it is
      // built. A waiting question goes before the time: when both hold, the turn ends for
      // 'question'.
      if (state.activeChildren.get(childSessionId)?.questionWait?.stage) endTurn('question');
      else if (clock.isUp()) endTurn('time');
    };
    const { deps, grantedScope } = buildChildDeps(state.deps, {
      toolScope: plan.toolScope,
      title,
      profileModel: plan.profileModel,
      parentModel: getParentModel?.(originSessionId),
      includeAgentSend: true,
      provenance: buildSubAgentApprovalProvenance({
        childSessionId,
        originSessionId,
        task: plan.parentAuthoredTask,
        wireBound: wireBinding !== undefined,
        background,
      }),
      clock,
      afterToolRound,
    });
    const loop = new ConversationLoop(deps);
    if (isStored) await reopen(loop, childSessionId);
    else open(loop, childSessionId, plan.project ?? deps.getDefaultProject?.());
    // Asked of the loop once it is open, so that the project the conversation really has is what
    // counts, not the planned one.
    if (wireBinding && !projectRootEquals(loop.getSessionProjectRoot(), plan.project?.projectRoot)) {
      throw new Error('sub-agent A2A project binding rejected (a2a-project-binding-rejected)');
    }
    // Comes after the project check, so a rejected child is not attached to its parent's approval
    // surface.
    deps.updateApprovalSurface?.({ kind: 'inherit', sessionId: childSessionId, parentSessionId: originSessionId });
    loop.sessionKind = 'subagent';
    loop.rebindTracer();
    const child: ActiveChild = {
      childSessionId,
      originSessionId,
      loop,
      background,
      ...(wireBinding && { wireBinding }),
    };
    return { ok: true, mode, maxRounds, grantedScope, child };
  } catch (error) {
    return { ok: false, error: errorMessageOf(error) };
  }
}

function open(loop: ConversationLoop, childSessionId: string, project: ProjectContext | undefined): void {
  // Read before the identity is replaced; afterwards the loop no longer knows the id whose
  // approval surface has to be released.
  const unused = loop.getSessionId();
  loop.initializeConversation('subagent', project);
  loop.replaceSessionIdentity(childSessionId);
  loop.deps.updateApprovalSurface?.({ kind: 'release', sessionId: unused });
}

async function reopen(loop: ConversationLoop, childSessionId: string): Promise<void> {
  // Thrown so that `buildChild` answers with `ok: false` and does not go on with a loop that holds
  // no stored conversation.
  if (!(await loop.loadSession(childSessionId))) throw new Error('sub-agent session could not be loaded');
}
