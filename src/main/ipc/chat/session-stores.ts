import type { SessionStore } from '../../sessions/session-store.ts';
import type { ChatDomainContext } from './chat-context.ts';

type Stores = Pick<ChatDomainContext, 'memoryManager' | 'sideChatMemoryManager' | 'subAgentMemoryManager'>;

/** Lists show the conversations of all stores, and their ids tell nothing of where they lie. */
export function storeOfSession(context: Stores, sessionId: string): SessionStore | undefined {
  const { memoryManager, sideChatMemoryManager, subAgentMemoryManager } = context;
  return [memoryManager, sideChatMemoryManager, subAgentMemoryManager]
    .flatMap((manager) => manager?.sessions ?? [])
    .find((store) => store.hasSessionTranscript(sessionId) || store.hasSessionMetadataFile(sessionId));
}
