/*
 * Shows the goal of a session with its round count and a single button that fits its state. The
 * goal comes from a session value source that joins a first fetch with change events and checks
 * both with the same parser. A pure function maps status and rounds to the label, icon and action,
 * and the action picks the API call. The click does not alter the goal shown here; the chip
 * changes when the source delivers a new one.
 */
import { useMemo } from 'react';
import { errorMessageOf } from '../../../../../shared/error-message.ts';
import { isRecord } from '../../../../../shared/is-record.ts';
import type { SessionGoal } from '../../../../../shared/session-rows.ts';
import { useI18n } from '../../../i18n-provider.tsx';
import { Icon, type IconName } from '../../../kit/icon.tsx';
import type { QorApi } from '../../../qor-api.ts';
import { type SessionValueSource, useSessionValue } from './use-session-value.ts';

/**
 * Just the fields that isGoal checks, so the chip cannot come to rely on an unchecked one.
 */
type ShownGoal = Pick<SessionGoal, 'text' | 'status' | 'round' | 'ceiling'>;

/**
 * Since a status outside these three is rejected, stateOf may treat what is neither complete nor
 * paused as running. Finite numbers keep its comparison of round and ceiling meaningful.
 */
const isGoal = (value: unknown): value is ShownGoal =>
  isRecord(value) &&
  typeof value.text === 'string' &&
  ['running', 'paused', 'complete'].some((status) => status === value.status) &&
  Number.isFinite(value.round) &&
  Number.isFinite(value.ceiling);

interface SessionGoalChipProps {
  api: Pick<
    QorApi,
    'getSessionGoal' | 'onSessionGoalChanged' | 'pauseSessionGoal' | 'resumeSessionGoal' | 'clearSessionGoal'
  >;
  sessionId: string;
}

/** What the agent works towards over several turns, and the one thing to do about it now. */
export function SessionGoalChip({ api, sessionId }: SessionGoalChipProps) {
  const { t } = useI18n();
  const source = useMemo<SessionValueSource<ShownGoal | null>>(
    () => ({
      fetch: api.getSessionGoal,
      // Renames goal to value, the field under which the source expects the new content, and
      // passes the rest of the change on.
      onChanged: (handler) => api.onSessionGoalChanged((change) => handler({ ...change, value: change.goal })),
      // Null is a valid answer and means that there is no goal. Undefined marks a value that has
      // the wrong shape.
      parse: (value) => (value === null || isGoal(value) ? value : undefined),
    }),
    [api],
  );
  const goal = useSessionValue(sessionId, source);
  if (!goal) return null;
  const { isAtCeiling, state, action, actionKey, icon } = stateOf(goal);
  const act = { pause: api.pauseSessionGoal, resume: api.resumeSessionGoal, dismiss: api.clearSessionGoal }[action];
  const run = async () => {
    try {
      const answer = await act(sessionId);
      // A refusal comes back as an answer and a broken call as an exception; both are logged and
      // neither is shown to the user.
      if (!answer.ok) console.warn('session-goal action failed:', answer.error);
    } catch (error) {
      console.warn('session-goal action failed:', errorMessageOf(error));
    }
  };
  const actionLabel = t(`sessionGoalPanel.${actionKey}`);
  return (
    <span
      data-testid="session-goal-panel"
      data-session-id={sessionId}
      data-status={goal.status}
      data-at-ceiling={isAtCeiling}
      title={t('sessionGoalPanel.panelTitle', { goal: goal.text, state: t(`sessionGoalPanel.${state}`) })}
      className="flex min-w-0 items-center gap-1.5 px-1"
    >
      <Icon name="star" className="size-3.5! text-muted-foreground" />
      <span data-testid="session-goal-text" className="truncate">
        {goal.text}
      </span>
      <span data-testid="session-goal-round" className="shrink-0 text-muted-foreground tabular-nums">
        {`${goal.round}/${goal.ceiling}`}
      </span>
      <button
        type="button"
        data-testid="session-goal-action"
        data-action={action}
        aria-label={actionLabel}
        title={actionLabel}
        onClick={() => void run()}
        className="flex size-6 shrink-0 items-center justify-center rounded-control hover:bg-accent/60"
      >
        <Icon name={icon} className="size-3.5!" />
      </button>
    </span>
  );
}

interface GoalState {
  isAtCeiling: boolean;
  state: string;
  action: 'pause' | 'resume' | 'dismiss';
  actionKey: string;
  icon: IconName;
}

/**
 * The order of the tests matters. A complete goal can be dismissed even at its ceiling, and a
 * paused one at 5/5 stays paused but offers to continue. A running goal at 5/5 counts as stopped
 * by the ceiling and offers the same, while one at 2/5 can be paused.
 */
function stateOf({ status, round, ceiling }: ShownGoal): GoalState {
  const isAtCeiling = round >= ceiling;
  if (status === 'complete')
    return { isAtCeiling, state: 'stateComplete', action: 'dismiss', actionKey: 'actionDismiss', icon: 'close' };
  const resume = {
    action: 'resume',
    actionKey: isAtCeiling ? 'actionContinue' : 'actionResume',
    icon: 'play',
  } as const;
  if (status === 'paused') return { isAtCeiling, state: 'statePaused', ...resume };
  if (isAtCeiling) return { isAtCeiling, state: 'stateCeiling', ...resume };
  return { isAtCeiling, state: 'stateRunning', action: 'pause', actionKey: 'actionStop', icon: 'pause' };
}
