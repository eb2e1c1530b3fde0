import {
  createConversationCommandPort,
  type ConversationCommandPort,
} from '../../conversation/chat-service/command-port.ts';
import type { ChatServiceContext } from '../../conversation/chat-service/contracts.ts';
import {
  type ConversationSurfaceRuntime,
  createConversationSurfaceRuntime,
} from '../../conversation/events/surface-runtime.ts';
import { abortRunningTurns } from '../../conversation/turn/running-turns.ts';
import { buildConversations, type Conversations } from '../../conversation-factories/conversation-stage.ts';
import { initDlpAudit } from '../../permissions/dlp/redact-for-llm.ts';
import type { CompositionModule } from '../module.ts';
import { type BootstrapContext, need } from '../service-map.ts';

declare module '../service-map.ts' {
  interface ServiceMap extends Conversations {
    /** Of the main conversation: its chat group and the remote surfaces share it, so no two of them run a turn at once. */
    conversationSurfaceRuntime: ConversationSurfaceRuntime;
    conversationCommandPort: ConversationCommandPort;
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
    const mainChat = chatServiceContextOf(context, conversations);
    if (mainChat.auditLogger) initDlpAudit(mainChat.auditLogger, () => loop.getSessionId());
    return {
      ...conversations,
      conversationSurfaceRuntime,
      conversationCommandPort: createConversationCommandPort(mainChat, conversationSurfaceRuntime),
    };
  },
  stops: {
    'main-turn': ({ conversationLoop }, reason) => conversationLoop?.abortCurrentTurn(reason),
    'side-chat-turn': ({ sideChatConversationLoop }, reason) => sideChatConversationLoop?.abortCurrentTurn(reason),
    'pane-chat-turns': ({ paneChatLoops }, reason) =>
      paneChatLoops?.all().forEach((loop) => loop.abortCurrentTurn(reason)),
  },
  shutdown: { 'running-turns': ({ urgent }) => abortRunningTurns(urgent ? 0 : INTERRUPTED_TURNS_MS) },
};

/** Services that their subsystems have not brought yet are absent, which a message can do without. */
function chatServiceContextOf(context: BootstrapContext, { conversationLoop }: Conversations): ChatServiceContext {
  const all = context as BootstrapContext &
    Partial<ChatServiceContext> & {
      bootAuditLogger?: ChatServiceContext['auditLogger'];
      subAgentRunnerRef?: { fn?: ReturnType<NonNullable<ChatServiceContext['getSubAgentRunner']>> };
    };
  return {
    ...need(context, 'settingsService', 'memoryManager'),
    conversationLoop,
    auditLogger: all.bootAuditLogger,
    personaPromptStore: all.personaPromptStore,
    getSubAgentRunner: () => all.subAgentRunnerRef?.fn, // it is made after the conversations that it works for
  };
}
