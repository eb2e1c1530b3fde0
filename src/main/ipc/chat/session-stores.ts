import type { SessionStore } from '../../sessions/session-store.ts';
import { storeOfSession as findStore } from '../../sessions/store-of-session.ts';
import type { ChatDomainContext } from './chat-context.ts';

type Stores = Pick<ChatDomainContext, 'memoryManager' | 'sideChatMemoryManager' | 'subAgentMemoryManager'>;

/** Lists show the conversations of all stores, and their ids tell nothing of where they lie. */
export function storeOfSession(context: Stores, sessionId: string): SessionStore | undefined {
  const { memoryManager, sideChatMemoryManager, subAgentMemoryManager } = context;
  const managers = [memoryManager, sideChatMemoryManager, subAgentMemoryManager];
  return findStore(
    managers.flatMap((manager) => manager?.sessions ?? []),
    sessionId,
  );
}
