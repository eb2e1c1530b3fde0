// Channels of the goal of a session.
import type { SessionGoal } from '../../shared/session-rows.ts';
import type { CHANNELS } from '../channels.ts';
import type { IpcResult } from '../ipc-result.ts';

declare module '../channel-map.ts' {
  interface RequestMap {
    [CHANNELS.sessionGoal.get]: { args: [sessionId: string]; answer: SessionGoal | null };
    /**
     * The answer of a pause, a resume or a clear carries no goal: a caller that needs the new
     * state takes it from `changed` or asks `get`.
     */
    [CHANNELS.sessionGoal.pause]: { args: [sessionId: string]; answer: IpcResult };
    [CHANNELS.sessionGoal.resume]: { args: [sessionId: string]; answer: IpcResult };
    [CHANNELS.sessionGoal.clear]: { args: [sessionId: string]; answer: IpcResult };
  }
  interface EventMap {
    /**
     * The goal may be null here as in `get`, so a listener must handle both.
     */
    [CHANNELS.sessionGoal.changed]: { sessionId: string; goal: SessionGoal | null };
  }
}
