/*
 * Decides when the host starts a further turn for a session goal, and runs it. Events and goal
 * changes merely note in which session to go on; `reviveIfDue` acts on that note, so it has to be
 * called again after each turn. A revival takes the turn slot, checks once more, records the round
 * and then runs the turn, whose own events decide whether another may follow.
 */
import { t } from '../../../i18n/runtime.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { neutralizeFenceClose } from '../../../shared/fence-text.ts';
import type { SessionGoal } from '../../../shared/session-rows.ts';
import type { TurnEvent } from '../../../shared/turn-event.ts';
import { createLogger } from '../../logging/logger.ts';
import type { SessionGoalStore } from '../../sessions/session-goals.ts';

const log = createLogger('chat');

interface GoalReviverNeeds {
  goals: Pick<SessionGoalStore, 'get' | 'recordRevival'>;
  currentSessionId: () => string;
  /** Somebody still has the chat open. */
  isAttached: () => boolean;
  isBusy: () => boolean;
  hasActiveTurn: () => boolean;
  tryTakeTurn: (run: (abortSignal: AbortSignal) => Promise<void>) => Promise<unknown> | null;
  runTurn: (input: string, displayText: string, abortSignal: AbortSignal) => Promise<unknown>;
}

export interface SessionGoalReviver {
  reviveIfDue(): void;
  /** The user set, resumed or changed the goal. */
  noteGoalChange(sessionId: string): void;
  noteEvent(event: TurnEvent): void;
}

/**
 * Goes on towards the goal of a session by turns that the host starts. Only a turn that ended by itself is followed by
 * another: after a stop or a failure, and in a session that was just opened, the user has the next word.
 */
export function createSessionGoalReviver(needs: GoalReviverNeeds): SessionGoalReviver {
  const { goals, currentSessionId, isAttached, isBusy, hasActiveTurn, tryTakeTurn, runTurn } = needs;
  // Bound to a session id and not a plain flag: once the chat moves to another session, the note
  // no longer matches and nothing is due.
  let goesOnIn: string | undefined;
  let endedByItself = false;

  const isDue = (sessionId: string): boolean => {
    if (sessionId === '' || goesOnIn !== sessionId || !isAttached()) return false;
    const goal = goals.get(sessionId);
    // With a ceiling of 5, a goal at round 4 is still due and one at round 5 is not.
    return goal?.status === 'running' && goal.round < goal.ceiling;
  };

  async function revive(sessionId: string, abortSignal: AbortSignal): Promise<void> {
    // Checked again, because the session, the goal or the attached window may have changed since
    // `reviveIfDue` looked.
    if (currentSessionId() !== sessionId || hasActiveTurn() || !isDue(sessionId)) return;
    // The round is recorded before the turn runs, so a turn that fails has still been counted as a
    // revival.
    const goal = await goals.recordRevival(sessionId);
    // A stop during the recording ends the going on, whereas a mere change of session skips just
    // this run.
    if (abortSignal.aborted) goesOnIn = undefined;
    if (abortSignal.aborted || currentSessionId() !== sessionId) return;
    await runTurn(revivalInput(goal), t('be_chatDomain.goalRevivalDisplay', roundsOf(goal)), abortSignal);
  }

  return {
    reviveIfDue() {
      const sessionId = currentSessionId();
      if (!isDue(sessionId) || isBusy() || hasActiveTurn()) return;
      // Null means that the turn was not granted. The note stays, and a later call can try again.
      tryTakeTurn((abortSignal) => revive(sessionId, abortSignal))?.catch((error: unknown) => {
        goesOnIn = undefined;
        log.warn('session-goal revival turn failed: %s', errorMessageOf(error));
      });
    },
    noteGoalChange(sessionId) {
      if (sessionId === currentSessionId()) goesOnIn = sessionId;
    },
    noteEvent(event) {
      if (event.kind === 'turn.error') endedByItself = false;
      if (event.kind === 'usage.reported') endedByItself = event.ownerDetail.endedByEndTurn === true;
      if (event.kind !== 'turn.completed') return;
      // Relies on `usage.reported` coming before `turn.completed`. A command leaves the note as it
      // was; another turn sets it or clears it, and the flag starts afresh for the next one.
      if (event.route !== 'command') goesOnIn = endedByItself ? currentSessionId() : undefined;
      endedByItself = false;
    },
  };
}

const roundsOf = ({ round, ceiling }: SessionGoal) => ({ round, ceiling });

const FENCE = 'session-goal';

const revivalInput = (goal: SessionGoal) =>
  t('be_chatDomain.goalRevivalInput', {
    ...roundsOf(goal),
    goal: `<${FENCE}>\n${neutralizeFenceClose(goal.text, FENCE)}\n</${FENCE}>`,
  });
