import { CHANNELS } from '../../../contract/app-contract.ts';
import type { AgentSpawnFrame } from '../../../shared/agent-spawn-frame.ts';
import type {
  AgentMessageBusPort,
  ParentDirectiveMailboxPort,
  ParentMessageBusPort,
} from '../../conversation/sub-agents/message-ports.ts';
import { SubAgentRunner } from '../../conversation/sub-agents/sub-agent-runner.ts';
import { registerAgentTools } from '../../conversation/sub-agents/tools/register-agent-tools.ts';
import { offerOpenConversations } from '../../ipc/chat/open-conversations.ts';
import { emit } from '../../ipc/handle.ts';
import type { CompositionModule } from '../module.ts';
import { need } from '../service-map.ts';

declare module '../service-map.ts' {
  interface ServiceMap {
    /** Conversations are built before it and ask for it later. */
    subAgentRunnerRef: { fn?: SubAgentRunner };
    getSubAgentRunner: () => SubAgentRunner | undefined;
    emitAgentSpawn: (frame: AgentSpawnFrame) => void;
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
    const { conversationLoop, subAgentMemoryManager, systemPromptBuilder, findLoopBySessionId, agentProfileStore } =
      need(
        context,
        'conversationLoop',
        'subAgentMemoryManager',
        'systemPromptBuilder',
        'findLoopBySessionId',
        'agentProfileStore',
      );
    const later = context as LaterServices;
    const { toolRegistry } = conversationLoop;
    const runner = new SubAgentRunner({
      parentDeps: conversationLoop.deps,
      toolRegistry,
      subAgentMemoryManager,
      systemPromptBuilder,
      getParentModel: (sessionId) => findLoopBySessionId(sessionId)?.modelOverride,
      withholdSessionAuthority: (sessionId) => later.withholdSessionAuthority?.(sessionId),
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
    const emitAgentSpawn = (frame: AgentSpawnFrame) =>
      emit(context.desktop?.getAppWindows(), CHANNELS.agentSpawn.event, frame);
    registerAgentTools(toolRegistry, { getRunner: () => runner, emit: emitAgentSpawn, agentProfileStore });
    return { subAgentRunnerRef: { fn: runner }, emitAgentSpawn };
  },
  services: (context) => ({ getSubAgentRunner: () => context.subAgentRunnerRef?.fn }),
};
