/*
 * Builds the sub-agent runner on the dependencies and tools of the main conversation and publishes
 * it in a ref. The conversations must be in the context first, because `need` asks for them.
 * Services that come after the runner are reached through getters and closures over the context,
 * so each use sees what is there by then.
 */
import type {
  AgentMessageBusPort,
  ParentDirectiveMailboxPort,
  ParentMessageBusPort,
} from '../../conversation/sub-agents/message-ports.ts';
import { SubAgentRunner } from '../../conversation/sub-agents/sub-agent-runner.ts';
import { offerOpenConversations } from '../../ipc/chat/open-conversations.ts';
import type { CompositionModule } from '../module.ts';
import { need } from '../service-map.ts';

declare module '../service-map.ts' {
  interface ServiceMap {
    /** Conversations are built before it and ask for it later. */
    subAgentRunnerRef: { fn?: SubAgentRunner };
    getSubAgentRunner: () => SubAgentRunner | undefined;
  }
}

/** What carries messages between agents is built around the runner, so it comes after it. */
interface LaterServices {
  readonly subAgentMessageBus?: ParentMessageBusPort;
  readonly agentMessageBus?: AgentMessageBusPort;
  readonly parentDirectiveMailbox?: ParentDirectiveMailboxPort;
  readonly withholdSessionAuthority?: (sessionId: string) => void;
}

export const subAgents: CompositionModule = {
  name: 'sub-agents',
  boot(context) {
    const { conversationLoop, subAgentMemoryManager, systemPromptBuilder, findLoopBySessionId } = need(
      context,
      'conversationLoop',
      'subAgentMemoryManager',
      'systemPromptBuilder',
      'findLoopBySessionId',
    );
    // The same object under another type, not a copy, so what is added to the context afterwards
    // can be seen through it.
    const later = context as LaterServices;
    const { toolRegistry } = conversationLoop;
    const runner = new SubAgentRunner({
      parentDeps: conversationLoop.deps,
      toolRegistry,
      subAgentMemoryManager,
      systemPromptBuilder,
      // Looked up at each call, so a changed override counts; undefined when no loop has the
      // session.
      getParentModel: (sessionId) => findLoopBySessionId(sessionId)?.modelOverride,
      withholdSessionAuthority: (sessionId) => later.withholdSessionAuthority?.(sessionId),
      // A plain property would be read now, before the bus is there, and would stay undefined.
      get messageBus() {
        return later.subAgentMessageBus;
      },
      get agentMessageBus() {
        return later.agentMessageBus;
      },
      get parentDirectiveMailbox() {
        return later.parentDirectiveMailbox;
      },
    });
    offerOpenConversations(() => runner.openConversations());
    return { subAgentRunnerRef: { fn: runner } };
  },
  // Answers undefined until the ref that boot returns is in the context.
  services: (context) => ({ getSubAgentRunner: () => context.subAgentRunnerRef?.fn }),
};
