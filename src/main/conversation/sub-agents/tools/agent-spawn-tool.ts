/*
 * Turns one agent_spawn call into a new child or the continuation of a stored one, and keeps the
 * windows informed meanwhile. The input is checked and gathered into a Start, spawn or resume
 * makes a runner call of it, and watch runs that call, emits frames under one spawnId and shapes
 * the answer. A foreground call answers when the child's turn ends; a background call answers as
 * soon as the child has a session. The parent's abort signal is passed on only in the foreground.
 */
import { randomUUID } from 'node:crypto';
import { t } from '../../../../i18n/runtime.ts';
import type { AgentSpawnFrame } from '../../../../shared/agent-spawn-frame.ts';
import { definedFields } from '../../../../shared/defined-fields.ts';
import { TOOL_TIMEOUT_POLICY } from '../../../../shared/tool-timeout-policy.ts';
import type { AgentProfile } from '../../prompt/agent-profile.ts';
import { childTitle } from '../clean-text.ts';
import type { SubAgentLifecycle, SubAgentSpawnSpec, SubAgentTurnResult, ToolScope } from '../contracts.ts';
import type { SubAgentRunner } from '../sub-agent-runner.ts';
import { runStatusOf, subAgentResultTaskState } from '../task-states.ts';
import {
  type AgentTool,
  agentTool,
  answer,
  isInSubAgent,
  refuse,
  type RunnerAccess,
  sessionIdOf,
  trimmed,
} from '../../../tools/agent-tool.ts';
import { subAgentResultText } from './result-text.ts';

export interface AgentSpawnNeeds extends RunnerAccess {
  /**
   * If this is absent, a call that names an agent is refused as not found, while calls without one
   * work as usual.
   */
  getAgentProfile?: (name: string) => Promise<AgentProfile | null>;
  /** Tells the windows. */
  emit: (frame: AgentSpawnFrame) => void;
}

/** A child stops between two rounds, so it may run over its time by the longest of them. */
const LAST_ROUND_MS = TOOL_TIMEOUT_POLICY.modelStreamIdleCeilingMs + TOOL_TIMEOUT_POLICY.globalCeilingMs;

/**
 * Applies only to a title derived from the profile's name or the instructions. One that the model
 * gave, or that a resumed child already had, is not cut to this length here.
 */
const TITLE_FROM_TASK_CHARS = 60;

export function createAgentSpawnTool({ getRunner, getAgentProfile, emit }: AgentSpawnNeeds): AgentTool {
  return agentTool({
    name: 'agent_spawn',
    description: t('be_agentSpawn.toolDescription'),
    category: 'meta',
    decisionOverride: 'always-allow-with-audit',
    parallelSafe: true,
    // Asked for through getRunner each time, and a missing runner counts as 0. If the runner
    // allows 10 minutes, the host allows 10 minutes plus the last round, which leaves the child
    // time to stop by itself.
    resolveHostCeilingMs: () => (getRunner()?.runCeilingMs() ?? 0) + LAST_ROUND_MS,
    required: ['instructions'],
    properties: {
      instructions: { type: 'string', description: t('be_agentSpawn.instructionsDescription') },
      title: { type: 'string', description: t('be_agentSpawn.titleDescription') },
      agent: { type: 'string', description: t('be_agentSpawn.agentDescription') },
      tools: { type: 'array', items: { type: 'string' }, description: t('be_agentSpawn.toolsDescription') },
      background: { type: 'boolean', description: t('be_agentSpawn.backgroundDescription') },
      resumeId: { type: 'string', description: t('be_agentSpawn.resumeIdDescription') },
    },
    async execute(input, context) {
      // Keeps the tree one level deep: a child cannot start children of its own with this tool.
      if (isInSubAgent(context)) return refuse('agent_spawn cannot be invoked from a sub-agent');
      const runner = getRunner();
      const parentSessionId = sessionIdOf(context);
      if (!runner) return refuse('agent_spawn runner not configured');
      if (!parentSessionId) return refuse('agent_spawn requires a session id');
      const instructions = trimmed(input['instructions']);
      if (!instructions) return refuse('instructions is required');
      const agent = trimmed(input['agent']);
      const profile = agent ? await getAgentProfile?.(agent) : undefined;
      // Going on without the named profile would start a child that lacks its instructions and,
      // worse, its limits on tools.
      if (agent && !profile) return refuse(`agent profile not found: ${agent}`);

      const toolUseId = trimmed(context.metadata?.['toolUseId']) || undefined;
      const resumeId = trimmed(input['resumeId']);
      // The first title that is not empty wins: the model's own, then the stored one of the
      // resumed child, then one made from the profile's name or the instructions. A resumeId that
      // does not belong to this parent yields no title, and the chain goes on.
      const title =
        childTitle(trimmed(input['title'])) ||
        (resumeId && titleOf(runner, parentSessionId, resumeId)) ||
        childTitle(profile?.name ?? instructions).slice(0, TITLE_FROM_TASK_CHARS);
      // A resume gets a new spawnId too, so its frames stand apart from those of earlier turns.
      // Only a literal true asks for the background; the string "true" runs in the foreground.
      const start: Start = {
        runner,
        spawnId: randomUUID(),
        parentSessionId,
        title,
        instructions,
        toolUseId,
        projectRoot: context.cwd,
        background: input['background'] === true,
        abortSignal: context.abortSignal,
      };
      // A resume passes on neither the tools nor the profile, so naming them then does not choose
      // a new scope for the child.
      const run = resumeId
        ? (lifecycle: SubAgentLifecycle) => resume(start, resumeId, lifecycle)
        : (lifecycle: SubAgentLifecycle) => spawn(start, scopeOf(input['tools'], profile), profile, lifecycle);
      return watch(start, run, emit);
    },
  });
}

/**
 * Searches only the stored children of this parent, so the title of another conversation's child
 * is not found.
 */
const titleOf = (runner: SubAgentRunner, parentSessionId: string, resumeId: string) =>
  runner.listPersistedSpawnsForOrigin(parentSessionId).find(({ childSessionId }) => childSessionId === resumeId)?.title;

interface Start {
  runner: SubAgentRunner;
  spawnId: string;
  parentSessionId: string;
  title: string;
  instructions: string;
  toolUseId: string | undefined;
  projectRoot: string | undefined;
  background: boolean;
  abortSignal: AbortSignal | undefined;
}

/** Without a choice a child has what its parent has; whatever it does is still asked about. */
function scopeOf(tools: unknown, profile: AgentProfile | null | undefined): ToolScope {
  // A profile with an empty tool list sets no limit and is treated like no profile at all.
  const granted = profile?.sourceTools.length ? profile.sourceTools : undefined;
  if (!Array.isArray(tools)) return granted ? { kind: 'exactly', names: granted } : { kind: 'parent-all' };
  // The model may narrow what the profile grants but cannot widen it. If the profile grants read
  // and search and the call asks for search and write, only search remains.
  const names = tools.filter(
    (name): name is string => typeof name === 'string' && (!granted || granted.includes(name)),
  );
  // An empty list, or one of which nothing remains, means no tools. Falling back to parent-all
  // here would give the child more than was asked for.
  return names.length > 0 ? { kind: 'exactly', names } : { kind: 'deny-all' };
}

function spawn(
  { runner, spawnId, parentSessionId, title, instructions, toolUseId, projectRoot, background, abortSignal }: Start,
  toolScope: ToolScope,
  profile: AgentProfile | null | undefined,
  lifecycle: SubAgentLifecycle,
): Promise<SubAgentTurnResult> {
  // The child reads the profile's text first and the task after it, with a blank line between. The
  // task is also kept by itself in parentAuthoredTask, free of the profile's text.
  const spec: SubAgentSpawnSpec = {
    title,
    instructions: [profile?.body, instructions].filter(Boolean).join('\n\n'),
    toolScope,
    originSessionId: parentSessionId,
    projectRoot,
    profileModel: profile?.model,
    profileMode: profile?.mode,
    agentType: profile?.name,
    background,
    spawnId,
    originToolUseId: toolUseId,
    parentAuthoredTask: instructions,
  };
  // A background child gets no signal, since it is meant to go on after this call has been
  // answered; aborting the parent's turn does not reach it this way.
  return runner.spawn(definedFields(spec), lifecycle, background ? {} : { abortSignal });
}

/**
 * The instructions become the next message to the child. The literal false says that the child is
 * not bound to the wire, and the signal is held back in the background as in spawn.
 */
const resume = (
  { runner, spawnId, parentSessionId, title, instructions, background, abortSignal }: Start,
  resumeId: string,
  lifecycle: SubAgentLifecycle,
): Promise<SubAgentTurnResult> =>
  runner.resumeWithPolicy(resumeId, instructions, title, lifecycle, parentSessionId, spawnId, false, {
    background,
    ...(!background && { abortSignal }),
  });

/** Windows follow the child from its first moment to its last; the parent waits for it, or only for its beginning. */
async function watch(
  { spawnId, parentSessionId, title, instructions, toolUseId, background }: Start,
  run: (lifecycle: SubAgentLifecycle) => Promise<SubAgentTurnResult>,
  emit: AgentSpawnNeeds['emit'],
) {
  const tell = (frame: Partial<AgentSpawnFrame> & Pick<AgentSpawnFrame, 'type'>) =>
    emit(definedFields({ spawnId, parentSessionId, ...frame }));
  // Sent before the run begins, when the child has no session id yet. Windows therefore match
  // frames by spawnId and learn the childSessionId from the first activity frame.
  tell({ type: 'start', title, instructions, toolUseId });
  const linked = Promise.withResolvers<string>();
  const ended = run({
    onLinked({ childSessionId }) {
      tell({ type: 'activity', childSessionId });
      linked.resolve(childSessionId);
    },
    onActivity: ({ childSessionId, entries, toolCallCount }) =>
      tell({ type: 'activity', childSessionId, entries, toolCallCount }),
  }).then((result) => {
    const { childSessionId, entries, toolCallCount, summary, error, suspension } = result;
    // The status is derived from the result in two steps. An ok result with a question that can be
    // answered gives TASK_STATE_INPUT_REQUIRED and so 'waiting'; without one it gives 'done'.
    const taskState = subAgentResultTaskState(result);
    const status = runStatusOf(taskState);
    const common = { childSessionId, entries, toolCallCount };
    // Only 'error' closes with an error frame. A waiting or interrupted child closes with a done
    // frame, and its status tells the difference.
    if (status === 'error') tell({ type: 'error', ...common, message: error });
    else tell({ type: 'done', ...common, status, summary, suspension });
    return { result, taskState, status };
  });
  // Chained after the closing frame, so the windows hear of the end before the parent gets its
  // answer. The error flag follows ok and not the frame type: an interrupted child is an error to
  // the parent.
  const outcome = ended.then(({ result, taskState, status }) => {
    const { ok, childSessionId, suspension, incomplete } = result;
    const report = { spawnId, childSessionId, title, status, taskState };
    const text = subAgentResultText(result, childSessionId);
    return answer(
      definedFields({ ...report, result: text, resumeId: suspension?.resumeId, suspension, incomplete }),
      !ok,
    );
  });
  if (!background) return outcome;
  const started = linked.promise.then((childSessionId) =>
    answer({ spawnId, childSessionId, title, status: 'running', note: t('be_agentSpawn.backgroundStarted') }),
  );
  // A start that fails before the child is linked never resolves started, so the outcome has to be
  // in the race or the call would hang. Once started has won, the outcome no longer changes this
  // answer, but the windows still get the closing frame.
  return Promise.race([started, outcome]);
}
