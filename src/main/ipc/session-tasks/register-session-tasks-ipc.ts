/*
 * Lets windows list or clear the planned steps of one session, and passes on to the app windows
 * what the store reports as changed. A session id is checked before the store gets it. Without a
 * store a list is empty, while a clear is refused with a code. The clear handler sends no event
 * itself: windows hear of changes through the subscription made at the end.
 */
import { CHANNELS } from '../../../contract/channels.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { createLogger } from '../../logging/logger.ts';
import { isSafeSessionId } from '../../sessions/session-folders.ts';
import type { SessionTasksStore } from '../../tools/agent/session-tasks.ts';
import { emit, type Ipc, type IpcNeeds } from '../handle.ts';

const log = createLogger('session-tasks');

interface SessionTasksNeeds extends Pick<Ipc, 'handle'>, Pick<IpcNeeds, 'getAppWindows'> {
  readonly sessionTasksStore?: SessionTasksStore;
}

/** Windows show the steps that an agent has planned, and the user may clear them. */
export function registerSessionTasksIpc({ handle, getAppWindows, sessionTasksStore: store }: SessionTasksNeeds): void {
  const { sessionTasks } = CHANNELS;

  handle(sessionTasks.list, {}, (_sender, sessionId) => {
    if (isSafeSessionId(sessionId)) return store?.list(sessionId) ?? [];
    log.warn('session-tasks list without a session id');
    return [];
  });

  handle(sessionTasks.clear, {}, async (_sender, sessionId) => {
    if (!isSafeSessionId(sessionId)) {
      log.warn('session-tasks clear without a session id');
      return { ok: false, error: 'session-id-required' };
    }
    if (!store) return { ok: false, error: 'no-session-tasks-store' };
    await store.clear(sessionId);
    return { ok: true };
  });

  store?.onChange((sessionId, items) => {
    // A throw from here would land in the store that is reporting its change, so it ends in the
    // log.
    try {
      emit(getAppWindows(), sessionTasks.changed, { sessionId, items });
    } catch (error) {
      log.warn('session-tasks emit failed: %s', errorMessageOf(error));
    }
  });
}
