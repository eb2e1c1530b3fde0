// Channels of the tasks of a session.
import type { SessionTask } from '../../shared/session-rows.ts';
import type { CHANNELS } from '../channels.ts';
import type { IpcResult } from '../ipc-result.ts';

declare module '../channel-map.ts' {
  interface RequestMap {
    /**
     * A bare array: unlike `clear`, its type has no form for a failure.
     */
    [CHANNELS.sessionTasks.list]: { args: [sessionId: string]; answer: SessionTask[] };
    [CHANNELS.sessionTasks.clear]: { args: [sessionId: string]; answer: IpcResult };
  }
  interface EventMap {
    /**
     * The id tells a listener whose tasks these are; `items` has the row type that `list` answers.
     */
    [CHANNELS.sessionTasks.changed]: { sessionId: string; items: SessionTask[] };
  }
}
