import {
  type ConversationSurfaceRuntime,
  createConversationSurfaceRuntime,
} from '../../conversation/events/surface-runtime.ts';
import type { CompositionModule } from '../module.ts';

declare module '../service-map.ts' {
  interface ServiceMap {
    /** Of the main conversation: its chat group and the remote surfaces share it, so no two of them run a turn at once. */
    conversationSurfaceRuntime: ConversationSurfaceRuntime;
  }
}

export const conversation: CompositionModule = {
  name: 'conversation',
  boot: () => ({ conversationSurfaceRuntime: createConversationSurfaceRuntime() }),
};
