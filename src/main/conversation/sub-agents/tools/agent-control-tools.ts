/*
 * Lets a parent's model check, interrupt, direct and list the sub-agents that it started. Each
 * tool asks for the runner when it is called, not when it is created, and passes its own session
 * id as the origin by which the runner picks out that conversation's children. A missing runner or
 * session id leads to a refusal, except in agent_list, which still answers with the agent
 * profiles.
 */
import { t } from '../../../../i18n/runtime.ts';
import type { AgentProfileStore } from '../../prompt/agent-profile-store.ts';
import { isResumableTaskState } from '../task-states.ts';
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

// How an agent looks after the children that it started.

export const createAgentStatusTool = ({ getRunner }: RunnerAccess): AgentTool =>
  agentTool({
    name: 'agent_status',
    description: t('be_agentSpawn.statusToolDescription'),
    category: 'read',
    properties: {
      id: { type: 'string', description: 'spawnId or childSessionId to inspect. Omit to list tracked runs.' },
    },
    execute(input, context) {
      const runner = getRunner();
      const sessionId = sessionIdOf(context);
      if (!runner) return refuse('agent_status runner not configured');
      if (!sessionId) return refuse('agent_status requires a session id');
      const id = trimmed(input['id']);
      if (id) {
        // The answer goes to the parent's model, so a finished run is marked as reported by this
        // very read.
        const run = runner.getRunStatus(id, sessionId, { deliversReportToParent: true });
        return run ? answer({ run }) : refuse(`sub-agent run not found: ${id}`);
      }
      const runs = runner.listRunStatuses(sessionId, { deliversReportToParent: true });
      // Stored children are counted only when no run is tracked. With no tracked runs and 3 stored
      // children the hint says 3; with one tracked run the count is 0 and the hint is left out.
      const count = runs.length === 0 ? runner.listPersistedSpawnsForOrigin(sessionId).length : 0;
      const restoredSubAgentsHint = t('be_agentSpawn.statusRestoredHint', { count: String(count) });
      return answer({ runs, ...(count > 0 && { restoredSubAgentsHint }) });
    },
  });

export const createAgentInterruptTool = ({ getRunner }: RunnerAccess): AgentTool =>
  agentTool({
    name: 'agent_interrupt',
    description: 'Request interruption of a running sub-agent by spawnId or childSessionId.',
    category: 'meta',
    decisionOverride: 'ask',
    required: ['id'],
    properties: {
      id: { type: 'string', description: 'spawnId or childSessionId for the running sub-agent.' },
      reason: { type: 'string', description: 'Short reason for interrupting the sub-agent.' },
    },
    execute(input, context) {
      const runner = getRunner();
      const sessionId = sessionIdOf(context);
      if (!runner) return refuse('agent_interrupt runner not configured');
      if (!sessionId) return refuse('agent_interrupt requires a session id');
      const id = trimmed(input['id']);
      if (!id) return refuse('id is required');
      const result = runner.interruptRun(id, sessionId);
      // The runner's result is passed on whole and flagged as an error when it is not ok. For a
      // run that has already stopped, the model thus still gets its snapshot.
      return answer(result, !result.ok);
    },
  });

/**
 * The keys that agent_guide accepts. A property added to the schema below must be added here as
 * well, or calls that use it are refused as invalid-message.
 */
const GUIDE_FIELDS = new Set(['childSessionId', 'message']);

export const createAgentGuideTool = ({ getRunner }: RunnerAccess): AgentTool =>
  agentTool({
    name: 'agent_guide',
    description:
      'Send a directive to a sub-agent YOU started — change its direction or tell it to stop. A running sub-agent receives it at its next round boundary; a suspended one receives it when you resume it with agent_spawn(resumeId).',
    category: 'meta',
    decisionOverride: 'always-allow-with-audit',
    required: ['childSessionId', 'message'],
    properties: {
      childSessionId: {
        type: 'string',
        description:
          'childSessionId of a sub-agent this conversation started (see agent_status or agent_list). Agent names are not addresses.',
      },
      message: {
        type: 'string',
        maxLength: 4_000,
        description: 'The directive, in your own words. It reaches the sub-agent labelled as coming from you.',
      },
    },
    async execute(input, context) {
      if (isInSubAgent(context)) return refuse('agent_guide cannot be invoked from a sub-agent');
      const runner = getRunner();
      const sessionId = sessionIdOf(context);
      if (!runner) return refuse('agent_guide runner not configured');
      if (!sessionId) return refuse('agent_guide requires a session id');
      // Extra keys are refused instead of ignored. A call with childSessionId, message and agent
      // fails, so the model does not go on believing that the third one had an effect.
      if (Object.keys(input).some((key) => !GUIDE_FIELDS.has(key))) return refuse('invalid-message');
      const childId = trimmed(input['childSessionId']);
      if (!childId) return refuse('unknown-recipient');
      // Trimming serves only to find an empty message. What is sent on is the input as it was
      // written, with its outer white space.
      if (!trimmed(input['message'])) return refuse('invalid-message');
      const sent = await runner.queueParentMessageToChild(sessionId, childId, input['message']);
      if (!sent.ok) {
        // Only a child that cannot be resumed gets advice along with the reason; other refusals
        // carry the bare reason.
        const guidance = t('be_parentDirective.notResumableGuidance');
        return refuse(sent.reason, sent.reason === 'child-not-resumable' ? { guidance } : {});
      }
      const { childSessionId, messageId, disposition } = sent;
      const guidance = t('be_parentDirective.queuedForResumeGuidance');
      // A message in the mailbox waits until the parent resumes the child, so the model is told
      // about that step. Other dispositions need no such advice.
      return answer({ childSessionId, messageId, disposition, ...(disposition === 'mailbox' && { guidance }) });
    },
  });

export interface AgentListNeeds extends RunnerAccess {
  store: Pick<AgentProfileStore, 'list'>;
}

export const createAgentListTool = ({ store, getRunner }: AgentListNeeds): AgentTool =>
  agentTool({
    name: 'agent_list',
    description: t('be_agentList.toolDescription'),
    category: 'read',
    async execute(_input, context) {
      // The fields are picked by name, so whatever else a profile holds stays out of the answer.
      const agents = (await store.list()).map(({ name, description, sourceTools, triggers, model, mode }) => ({
        name,
        description,
        sourceTools,
        triggers,
        model,
        mode,
      }));
      const sessionId = sessionIdOf(context);
      // Without a session id there is no parent whose children could be listed. The list then
      // stays empty and its two keys are left out.
      const runner = sessionId ? getRunner() : undefined;
      // The resumeId given here is the child's session id, which is what agent_spawn expects. A
      // child is resumable only if it waits for input and its resumes are not used up; a completed
      // one is listed with false. The assertion on runner holds because the callback runs only for
      // entries that came from it.
      const existingSubAgents = (runner?.listPersistedSpawnsForOrigin(sessionId) ?? []).map((child) => ({
        title: child.title,
        resumeId: child.childSessionId,
        taskState: child.taskState ?? 'unrecorded',
        resumable: isResumableTaskState(child.taskState) && !runner!.isResumeExhausted(child.childSessionId),
      }));
      const existingSubAgentsGuidance = t('be_agentList.existingGuidance');
      return answer({ agents, ...(existingSubAgents.length > 0 && { existingSubAgents, existingSubAgentsGuidance }) });
    },
  });
