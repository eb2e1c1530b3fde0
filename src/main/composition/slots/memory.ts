import { errorMessageOf } from '../../../shared/error-message.ts';
import type { SessionStoreName } from '../../../shared/session-rows.ts';
import { releaseSessionCheckpoints } from '../../checkpoints/turn-scope.ts';
import { AgentsDocMergeService } from '../../conversation/prompt/agents-doc-merge.ts';
import { wireBindingRules } from '../../conversation/sub-agents/wire-binding.ts';
import { registerShutdownCleanup } from '../../lifecycle/shutdown-state.ts';
import { createLogger } from '../../logging/logger.ts';
import type { MemoryManager } from '../../memory/contracts.ts';
import { oneShotOf } from '../../memory/reviewer-model.ts';
import { MemoryReviewerService } from '../../memory/reviewer.ts';
import { SessionArtifactFiles } from '../../sessions/artifacts/session-artifacts.ts';
import { SessionSearchRows } from '../../sessions/search-index-rows.ts';
import { SessionFolders } from '../../sessions/session-folders.ts';
import { goalsInMetadata, SessionGoalStore } from '../../sessions/session-goals.ts';
import { SessionStore } from '../../sessions/session-store.ts';
import { StarredStore } from '../../sessions/starred-store.ts';
import { forgetReadFiles } from '../../tools/read-ledger.ts';
import type { CompositionModule } from '../module.ts';

declare module '../service-map.ts' {
  interface ServiceMap {
    memoryManager: MemoryManager;
    sideChatMemoryManager: MemoryManager;
    subAgentMemoryManager: MemoryManager;
    sessionGoalStore: SessionGoalStore;
    memoryReviewer: MemoryReviewerService;
    agentsDocMergeService: AgentsDocMergeService;
    starredStore: StarredStore;
  }
}

const log = createLogger('sessions');

export const memory: CompositionModule = {
  name: 'memory',
  boot(context) {
    const managerOf = (name: SessionStoreName, forget?: (sessionId: string) => void): MemoryManager => ({
      sessions: new SessionStore({
        name,
        async releaseSession(sessionId) {
          forget?.(sessionId);
          forgetReadFiles(sessionId);
          await releaseSessionCheckpoints(sessionId);
        },
        ...(name === 'subagent' && { wireBinding: wireBindingRules }),
        artifacts: new SessionArtifactFiles(new SessionFolders(name)),
        createSearch: (store) => new SessionSearchRows(store),
      }),
    });
    const memoryManager = managerOf('main', (sessionId) => sessionGoalStore.forget(sessionId));
    const sessionGoalStore = new SessionGoalStore(goalsInMetadata(memoryManager.sessions));
    const sideChatMemoryManager = managerOf('side-chat');
    const subAgentMemoryManager = managerOf('subagent');
    const stores = [memoryManager, sideChatMemoryManager, subAgentMemoryManager].map(({ sessions }) => sessions);
    registerShutdownCleanup('memory-manager', () => stores.forEach((store) => store.closeSearchIndex()));
    // Begun before anything is saved, or an index that holds one new chat would pass for a whole one. Nobody waits for it.
    for (const store of stores) void verifySearchIndex(store);
    // Conversations come later, and the reviewer is one of the things that they are built from.
    const memoryReviewer = new MemoryReviewerService({
      resolveActiveChatOneShot: () => context.conversationLoop && oneShotOf(context.conversationLoop),
    });
    return {
      memoryReviewer,
      agentsDocMergeService: new AgentsDocMergeService({
        memoryManager: { getDir: () => memoryManager.sessions.folders.home },
        memoryReviewer,
      }),
      memoryManager,
      sideChatMemoryManager,
      subAgentMemoryManager,
      sessionGoalStore,
      starredStore: new StarredStore(),
    };
  },
};

async function verifySearchIndex(store: SessionStore): Promise<void> {
  try {
    await store.verifyOrRebuildSearchIndex();
  } catch (error) {
    log.warn('boot: search index verify/rebuild failed: %s', errorMessageOf(error));
  }
}
