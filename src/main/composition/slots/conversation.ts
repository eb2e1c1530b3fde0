import {
  type ConversationSurfaceRuntime,
  createConversationSurfaceRuntime,
} from '../../conversation/events/surface-runtime.ts';
import { abortRunningTurns } from '../../conversation/running-turns.ts';
import { buildConversations, type Conversations } from '../../conversation-factories/conversation-stage.ts';
import type { CompositionModule } from '../module.ts';

declare module '../service-map.ts' {
  interface ServiceMap extends Conversations {
    /** Of the main conversation: its chat group and the remote surfaces share it, so no two of them run a turn at once. */
    conversationSurfaceRuntime: ConversationSurfaceRuntime;
  }
}

/** What an interrupted turn still has to save takes a moment; the rest of the shutdown needs its time too. */
const INTERRUPTED_TURNS_MS = 3_000;

export const conversation: CompositionModule = {
  name: 'conversation',
  boot(context) {
    const conversations = buildConversations(context);
    const { conversationLoop: loop } = conversations;
    const conversationSurfaceRuntime = createConversationSurfaceRuntime();
    conversationSurfaceRuntime.activity.bindSessionTransitionGuard(
      () => loop.isSessionTransitioning(),
      (listener) => loop.onSessionTransitionSettled(listener),
    );
    return { ...conversations, conversationSurfaceRuntime };
  },
  stops: {
    'main-turn': ({ conversationLoop }, reason) => conversationLoop?.abortCurrentTurn(reason),
    'side-chat-turn': ({ sideChatConversationLoop }, reason) => sideChatConversationLoop?.abortCurrentTurn(reason),
    'pane-chat-turns': ({ paneChatLoops }, reason) =>
      paneChatLoops?.all().forEach((loop) => loop.abortCurrentTurn(reason)),
  },
  shutdown: { 'running-turns': ({ urgent }) => abortRunningTurns(urgent ? 0 : INTERRUPTED_TURNS_MS) },
};
