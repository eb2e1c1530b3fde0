import { t } from '../../i18n/runtime.ts';
import { CodedError } from '../../shared/coded-error.ts';
import { KeyedQueue } from '../../shared/keyed-queue.ts';
import type { SessionGoal } from '../../shared/session-rows.ts';
import { createLogger } from '../logging/logger.ts';
import type { SessionStore } from './session-store.ts';
import { storeOfSession } from './store-of-session.ts';

const log = createLogger('sessions');

/** Further turns that the host starts by itself before it asks the user again. */
export const GOAL_ROUND_ALLOWANCE = 10;
const GOAL_TEXT_CHARS = 4_000;

export interface SessionGoalPersistence {
  load(sessionId: string): SessionGoal | null;
  /** Null removes the goal. */
  save(sessionId: string, goal: SessionGoal | null): Promise<void>;
}

export type GoalListener = (sessionId: string, goal: SessionGoal | null) => void;

export class NoSessionGoalError extends CodedError {
  constructor() {
    super('no-session-goal', 'This conversation has no goal.');
  }
}

// What a session works towards. The user may pause it in the very moment in which the host starts the next turn: changes
// take their turns, and each starts from what the one before has left.
export class SessionGoalStore {
  readonly #persistence: SessionGoalPersistence;
  readonly #now: () => string;
  readonly #goals = new Map<string, SessionGoal | null>();
  readonly #changes = new KeyedQueue();
  readonly #listeners = new Set<{ notify: GoalListener }>();

  constructor(persistence: SessionGoalPersistence, now: () => string = () => new Date().toISOString()) {
    this.#persistence = persistence;
    this.#now = now;
  }

  get(sessionId: string): SessionGoal | null {
    if (!this.#goals.has(sessionId)) this.#goals.set(sessionId, this.#persistence.load(sessionId));
    return copyOf(this.#goals.get(sessionId));
  }

  async set(sessionId: string, text: string): Promise<SessionGoal> {
    const accepted = acceptedText(text);
    return this.#change(sessionId, (goal, now) => ({
      round: 0,
      ceiling: GOAL_ROUND_ALLOWANCE,
      createdAt: now,
      ...goal,
      text: accepted,
      status: 'running',
    }));
  }

  resume(sessionId: string): Promise<SessionGoal> {
    return this.#changeExisting(sessionId, (goal) => ({
      ...goal,
      status: 'running',
      ceiling: goal.round >= goal.ceiling ? goal.round + GOAL_ROUND_ALLOWANCE : goal.ceiling,
    }));
  }

  pause(sessionId: string): Promise<SessionGoal> {
    return this.#changeExisting(sessionId, (goal) => ({ ...goal, status: 'paused' }));
  }

  complete(sessionId: string): Promise<SessionGoal> {
    return this.#changeExisting(sessionId, (goal) => ({ ...goal, status: 'complete' }));
  }

  /** Counts a turn that the host is about to start. It throws when the goal has stopped running, and then none may start. */
  recordRevival(sessionId: string): Promise<SessionGoal> {
    return this.#changeExisting(sessionId, (goal) => {
      if (goal.status !== 'running') throw new CodedError('session-goal-not-running', `The goal is ${goal.status}.`);
      return { ...goal, round: goal.round + 1 };
    });
  }

  clear(sessionId: string): Promise<void> {
    return this.#changes.run(sessionId, () => this.#commit(sessionId, null));
  }

  /** For a session that is removed with everything that was saved of it. */
  forget(sessionId: string): void {
    this.#goals.delete(sessionId);
  }

  onChange(notify: GoalListener): () => void {
    const entry = { notify };
    this.#listeners.add(entry);
    return () => void this.#listeners.delete(entry);
  }

  #changeExisting(sessionId: string, change: (goal: SessionGoal) => SessionGoal): Promise<SessionGoal> {
    return this.#change(sessionId, (goal) => {
      if (!goal) throw new NoSessionGoalError();
      return change(goal);
    });
  }

  #change(
    sessionId: string,
    change: (goal: SessionGoal | null, now: string) => Omit<SessionGoal, 'updatedAt'>,
  ): Promise<SessionGoal> {
    return this.#changes.run(sessionId, async () => {
      const now = this.#now();
      const goal: SessionGoal = { ...change(this.get(sessionId), now), updatedAt: now };
      await this.#commit(sessionId, goal);
      return { ...goal };
    });
  }

  async #commit(sessionId: string, goal: SessionGoal | null): Promise<void> {
    await this.#persistence.save(sessionId, goal);
    this.#goals.set(sessionId, goal);
    for (const { notify } of [...this.#listeners]) {
      try {
        notify(sessionId, copyOf(goal));
      } catch (error) {
        log.warn('session-goal listener threw: %s', error);
      }
    }
  }
}

const copyOf = (goal: SessionGoal | null | undefined): SessionGoal | null => (goal ? { ...goal } : null);

function acceptedText(text: string): string {
  const accepted = text.trim();
  if (accepted === '') throw new CodedError('goal-text-empty', t('be_memoryManager.goalEmpty'));
  if (accepted.length > GOAL_TEXT_CHARS) {
    throw new CodedError('goal-text-too-long', t('be_memoryManager.goalTooLong', { max: GOAL_TEXT_CHARS }));
  }
  return accepted;
}

/** Goals lie in the metadata of their sessions; a session that was never saved will be in the first store. */
export function goalsInMetadata(...stores: readonly [SessionStore, ...SessionStore[]]): SessionGoalPersistence {
  const storeOf = (sessionId: string) => storeOfSession(stores, sessionId) ?? stores[0];
  return {
    load: (sessionId) => storeOf(sessionId).loadSessionMetadata(sessionId)?.goal ?? null,
    save: (sessionId, goal) =>
      storeOf(sessionId).updateSessionMetadata(sessionId, ({ goal: _before, ...rest }) => ({
        ...rest,
        ...(goal && { goal }),
      })),
  };
}
