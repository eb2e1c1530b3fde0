import {
  type ConversationSurfaceRuntime,
  createConversationSurfaceRuntime,
} from '../../conversation/events/surface-runtime.ts';
import { abortRunningTurns } from '../../conversation/running-turns.ts';
import type { CompositionModule } from '../module.ts';

declare module '../service-map.ts' {
  interface ServiceMap {
    /** Of the main conversation: its chat group and the remote surfaces share it, so no two of them run a turn at once. */
    conversationSurfaceRuntime: ConversationSurfaceRuntime;
  }
}

/** What an interrupted turn still has to save takes a moment; the rest of the shutdown needs its time too. */
const INTERRUPTED_TURNS_MS = 3_000;

export const conversation: CompositionModule = {
  name: 'conversation',
  boot: () => ({ conversationSurfaceRuntime: createConversationSurfaceRuntime() }),
  shutdown: { 'running-turns': ({ urgent }) => abortRunningTurns(urgent ? 0 : INTERRUPTED_TURNS_MS) },
};
