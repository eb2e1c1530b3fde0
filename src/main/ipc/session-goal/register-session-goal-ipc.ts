/*
 * Connects the goal channels to a SessionGoalStore. Requests read or change the goal of one
 * session, and each needs a session id that passes isSafeSessionId. The handlers announce nothing
 * themselves: windows hear of a change through the store's listener.
 */
import { CHANNELS } from '../../../contract/channels.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { createLogger } from '../../logging/logger.ts';
import { isSafeSessionId } from '../../sessions/session-folders.ts';
import { NoSessionGoalError, type SessionGoalStore } from '../../sessions/session-goals.ts';
import { emit, type Ipc, type IpcNeeds } from '../handle.ts';

const log = createLogger('session-goal');

interface SessionGoalNeeds extends Pick<Ipc, 'handle'>, Pick<IpcNeeds, 'getAppWindows'> {
  readonly sessionGoalStore?: SessionGoalStore;
}

/** Windows show what a conversation works towards, and the user may hold it, let it go on or drop it. */
export function registerSessionGoalIpc({ handle, getAppWindows, sessionGoalStore: store }: SessionGoalNeeds): void {
  const { sessionGoal } = CHANNELS;

  handle(sessionGoal.get, {}, (_sender, sessionId) => {
    // Null stands for no goal, no store and, below, an unusable id; only the last is logged.
    if (isSafeSessionId(sessionId)) return store?.get(sessionId) ?? null;
    log.warn('session-goal get without a session id');
    return null;
  });

  // Each name is both the key of the channel and the method called on the store, so the two must
  // stay alike.
  for (const action of ['pause', 'resume', 'clear'] as const) {
    handle(sessionGoal[action], {}, async (_sender, sessionId) => {
      if (!isSafeSessionId(sessionId)) return { ok: false, error: 'session-id-required' };
      if (!store) return { ok: false, error: 'no-session-goal-store' };
      try {
        await store[action](sessionId);
        return { ok: true };
      } catch (error) {
        // A session without a goal is an ordinary answer; other errors go on to the caller.
        if (error instanceof NoSessionGoalError) return { ok: false, error: error.code };
        throw error;
      }
    });
  }

  store?.onChange((sessionId, goal) => {
    // A failed send is logged here and does not travel back into the store that called this
    // listener.
    try {
      emit(getAppWindows(), sessionGoal.changed, { sessionId, goal });
    } catch (error) {
      log.warn('session-goal emit failed: %s', errorMessageOf(error));
    }
  });
}
