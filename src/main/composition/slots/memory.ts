import type { SessionStoreName } from '../../../shared/session-rows.ts';
import type { MemoryManager } from '../../memory/contracts.ts';
import { goalsInMetadata, SessionGoalStore } from '../../sessions/session-goals.ts';
import { SessionStore } from '../../sessions/session-store.ts';
import type { CompositionModule } from '../module.ts';

declare module '../service-map.ts' {
  interface ServiceMap {
    memoryManager: MemoryManager;
    sideChatMemoryManager: MemoryManager;
    subAgentMemoryManager: MemoryManager;
    sessionGoalStore: SessionGoalStore;
  }
}

export const memory: CompositionModule = {
  name: 'memory',
  boot() {
    const managerOf = (name: SessionStoreName, releaseSession?: (sessionId: string) => void): MemoryManager => ({
      sessions: new SessionStore({ name, releaseSession }),
    });
    const memoryManager = managerOf('main', (sessionId) => sessionGoalStore.forget(sessionId));
    const sessionGoalStore = new SessionGoalStore(goalsInMetadata(memoryManager.sessions));
    return {
      memoryManager,
      sideChatMemoryManager: managerOf('side-chat'),
      subAgentMemoryManager: managerOf('subagent'),
      sessionGoalStore,
    };
  },
};
