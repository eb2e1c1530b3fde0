/*
 * Lets an agent set the goal of its own conversation, change its status, or do both in one call.
 * `execute` checks the input, answers with a notice when the goal already is as wished, and
 * otherwise writes through the store.
 */
import { t } from '../../../i18n/runtime.ts';
import { CodedError } from '../../../shared/coded-error.ts';
import type { SessionGoal } from '../../../shared/session-rows.ts';
import { type AgentTool, agentTool, answer, refuse, sessionIdOf, trimmed } from '../agent-tool.ts';
import type { SessionGoalStore } from '../../sessions/session-goals.ts';

/**
 * Each name is also the store method that `execute` calls through `store[status]`, so a new status
 * needs a method of the same name.
 */
const STATUSES = ['complete', 'pause', 'resume'] as const;
type Status = (typeof STATUSES)[number];

/** What the store answers to a wish that it cannot meet; anything else is a fault. */
const REFUSALS = new Set(['no-session-goal', 'goal-text-empty', 'goal-text-too-long']);

export function createSessionGoalTool(
  store: Pick<SessionGoalStore, 'get' | 'set' | 'complete' | 'pause' | 'resume'>,
): AgentTool {
  return agentTool({
    name: 'session_goal',
    description: t('be_sessionGoal.toolDescription'),
    category: 'read', // the goal is shown to the user, who can pause or clear it
    properties: {
      goal: { type: 'string', description: t('be_sessionGoal.goalDesc') },
      status: { type: 'string', enum: STATUSES, description: t('be_sessionGoal.statusDesc') },
    },
    async execute(input, context) {
      const sessionId = sessionIdOf(context);
      if (!sessionId) return refuse('missing sessionId metadata');
      const text = trimmed(input['goal']);
      const status = STATUSES.find((name) => name === input['status']);
      // Refused even beside a valid goal, before anything is written, so that a bad call does not
      // take effect by half.
      if (input['status'] !== undefined && !status) return refuse(`status must be one of ${STATUSES.join(', ')}`);
      if (!text && !status) return refuse('session_goal needs goal (the objective) and/or status');

      const current = store.get(sessionId);
      // Only without a status: a call with both goes on to the store even if the text is the same.
      if (current && !status && text === current.text) return answer({ notice: `the goal is already "${text}"` });
      if (current && !text && status && holds(status, current)) {
        return answer({ notice: `the goal is already ${current.status}` });
      }
      try {
        // The text goes first, because a conversation without a goal has nothing for a status to
        // act on: goal "Ship" with status "pause" ends as a paused goal. If the status is then
        // refused, the new text stays set.
        let goal = text ? await store.set(sessionId, text) : undefined;
        if (status) goal = await store[status](sessionId);
        // One of the two steps has run, since a call with neither text nor status was refused
        // above.
        return answer({ goal: shown(goal!) });
      } catch (error) {
        if (error instanceof CodedError && REFUSALS.has(error.code)) return refuse(error.message);
        throw error;
      }
    },
  });
}

const shown = ({ text, status, round, ceiling }: SessionGoal) => ({ text, status, round, ceiling });

/** A goal at its ceiling waits, though it counts as running: to resume it changes something. */
function holds(status: Status, goal: SessionGoal): boolean {
  switch (status) {
    case 'complete':
      return goal.status === 'complete';
    case 'pause':
      return goal.status === 'paused';
    case 'resume':
      // At round 5 of ceiling 5 this is false, so the wish to resume reaches the store and is not
      // answered with a notice.
      return goal.status === 'running' && goal.round < goal.ceiling;
  }
}
