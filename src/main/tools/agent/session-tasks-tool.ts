/*
 * Offers the task list of a conversation to its agent as one tool with several actions. `execute`
 * checks the session, the action and the numbers, then `act` calls the store or says why it does
 * not. Tasks go out numbered from 1, and the agent uses those numbers in its next call, so every
 * successful change answers with the whole renumbered list.
 */
import { t } from '../../../i18n/runtime.ts';
import { SESSION_TASK_STATUSES, type SessionTask } from '../../../shared/session-rows.ts';
import { type AgentTool, agentTool, answer, refuse, sessionIdOf, trimmed } from '../agent-tool.ts';
import { type SessionTasksStore, TaskPositionError } from './session-tasks.ts';

const ACTIONS = ['create', 'add', 'edit', 'complete', 'delete', 'list'] as const;
type Action = (typeof ACTIONS)[number];

/**
 * `completed` is left out because finishing a task has its own action; `edit` points there when it
 * meets that status.
 */
const EDITABLE_STATUSES = SESSION_TASK_STATUSES.filter((status) => status !== 'completed');

const memberOf = <T extends string>(list: readonly T[], value: unknown): T | undefined =>
  list.find((member) => member === value);

export function createSessionTasksTool(store: SessionTasksStore): AgentTool {
  const describe = (name: string) => t(`be_sessionTasks.${name}`);
  return agentTool({
    name: 'session_tasks',
    description: describe('toolDescription'),
    category: 'read', // the list is the agent's own, so nobody is asked about it
    required: ['action'],
    properties: {
      action: { type: 'string', enum: ACTIONS, description: describe('actionDesc') },
      steps: { type: 'string', description: describe('stepsDesc') },
      after: { type: 'integer', minimum: 0, description: describe('afterDesc') },
      index: { type: 'integer', minimum: 1, description: describe('indexDesc') },
      text: { type: 'string', description: describe('textDesc') },
      status: { type: 'string', enum: EDITABLE_STATUSES, description: describe('statusDesc') },
    },
    async execute(input, context) {
      const sessionId = sessionIdOf(context);
      if (!sessionId) return refuse('missing sessionId metadata');
      const action = memberOf(ACTIONS, input['action']);
      if (!action) return refuse(`action must be one of ${ACTIONS.join(', ')}`);
      const { index, after } = input;
      // Tested for every action, even those that use no number, so `list` with index 2.5 is
      // refused too. Whether the number lies within the list is left to the store.
      if (!isAbsentOrInteger(index)) return refuse('index must be an integer task number (1-based)');
      if (!isAbsentOrInteger(after)) return refuse('after must be an integer task number (0 = front)');
      try {
        const outcome = await act(store, sessionId, action, { ...input, index, after });
        // A string from `act` is the reason for a refusal. Of the other two outcomes only the
        // notice object has a `notice` key; a task list is an array and goes through `shown`.
        if (typeof outcome === 'string') return refuse(outcome);
        return answer('notice' in outcome ? outcome : { tasks: shown(outcome) });
      } catch (error) {
        if (!(error instanceof TaskPositionError)) throw error;
        // The current list goes along with the refusal, so that the agent can pick a number that
        // exists. Other errors, such as a failed save, are thrown on.
        return refuse(error.message, { tasks: shown(store.list(sessionId)) });
      }
    },
  });
}

const isAbsentOrInteger = (value: unknown): value is number | undefined =>
  value === undefined || Number.isInteger(value);

/** With the numbers by which the model names them. */
const shown = (tasks: readonly SessionTask[]) =>
  tasks.map(({ content, status }, at) => ({ index: at + 1, text: content, status }));

type Input = Record<string, unknown> & { index: number | undefined; after: number | undefined };

/** The new list, a notice that nothing was to be done, or what is missing. */
async function act(
  store: SessionTasksStore,
  sessionId: string,
  action: Action,
  { index, after, ...input }: Input,
): Promise<SessionTask[] | { notice: string } | string> {
  switch (action) {
    case 'list':
      return store.list(sessionId);
    case 'create':
    case 'add': {
      // "Read, , Write " becomes Read and Write. A comma splits in every case, so a task text that
      // contains one can only come about through `edit`.
      const texts = trimmed(input['steps'])
        .split(',')
        .map((step) => step.trim())
        .filter(Boolean);
      if (texts.length === 0) return `${action} needs steps: a comma-separated list of tasks`;
      // `create` replaces the whole list, finished tasks included, while `add` keeps it and puts
      // the new ones at the end when `after` is absent.
      return action === 'create' ? store.create(sessionId, texts) : store.add(sessionId, texts, after);
    }
    case 'delete':
      if (index === undefined) return 'delete needs index: the task number to remove';
      return store.delete(sessionId, index);
    case 'complete':
      if (index === undefined) return 'complete needs index: the task number that is done';
      // A number outside the list finds no task here, so it passes on to the store, which throws
      // the `TaskPositionError` that `execute` turns into a refusal.
      if (store.list(sessionId)[index - 1]?.status === 'completed') {
        return { notice: `task ${index} is already completed` };
      }
      return store.complete(sessionId, index);
    case 'edit': {
      if (index === undefined) return 'edit needs index: the task number to change';
      // Blank text counts as no text, so an edit cannot empty a task.
      const text = trimmed(input['text']) || undefined;
      const status = memberOf(EDITABLE_STATUSES, input['status']);
      if (input['status'] !== undefined && !status) {
        return `status must be one of ${EDITABLE_STATUSES.join(', ')}; use action=complete to finish a task`;
      }
      if (!text && !status) return 'edit needs text and/or status';
      const task = store.list(sessionId)[index - 1];
      // A field that was not given counts as unchanged. For a pending task "Test", an edit to
      // "Test" without a status changes nothing, and neither a save nor a message to listeners
      // follows.
      if (task && (text ?? task.content) === task.content && (status ?? task.status) === task.status) {
        return { notice: `task ${index} is already "${task.content}" (${task.status})` };
      }
      return store.edit(sessionId, index, { text, status });
    }
  }
}
