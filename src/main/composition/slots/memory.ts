/*
 * Builds the memory managers for the main, side and sub-agent chats, the stores for goals and
 * tasks that rest on their sessions, and the services that maintain and capture memory. Several
 * parts need something that is built later, here or in a later stage, so they get functions that
 * look it up when called. The memory is loaded before the services are made, while the search
 * indexes are checked in the background. At shutdown the running services stop by name, and a
 * registered cleanup ends the watcher and closes the indexes.
 */
import { CHANNELS } from '../../../contract/app-contract.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import type { SessionStoreName } from '../../../shared/session-rows.ts';
import { releaseSessionCheckpoints } from '../../checkpoints/turn-scope.ts';
import { AgentsDocMergeService } from '../../conversation/prompt/agents-doc-merge.ts';
import { wireBindingRules } from '../../conversation/sub-agents/wire-binding.ts';
import { emit } from '../../ipc/handle.ts';
import { displayPath } from '../../home/display-path.ts';
import { qorHome } from '../../home/qor-home.ts';
import { registerShutdownCleanup } from '../../lifecycle/shutdown-state.ts';
import { createLogger } from '../../logging/logger.ts';
import { LongTermMemory, MemoryManager } from '../../memory/memory-manager.ts';
import { createMemoryServices, type MemoryServices } from '../../memory/memory-services.ts';
import { oneShotOf } from '../../memory/reviewer-model.ts';
import { MemoryReviewerService } from '../../memory/reviewer.ts';
import { SessionArtifactFiles } from '../../sessions/artifacts/session-artifacts.ts';
import { SessionSearchRows } from '../../sessions/search-index-rows.ts';
import { SessionFolders } from '../../sessions/session-folders.ts';
import { goalsInMetadata, SessionGoalStore } from '../../sessions/session-goals.ts';
import { SessionStore } from '../../sessions/session-store.ts';
import { StarredStore } from '../../sessions/starred-store.ts';
import { SessionTasksStore, tasksInMetadata } from '../../tools/agent/session-tasks.ts';
import { forgetReadFiles } from '../../tools/read-ledger.ts';
import type { CompositionModule } from '../module.ts';
import { need } from '../service-map.ts';

declare module '../service-map.ts' {
  interface ServiceMap extends MemoryServices {
    memoryManager: MemoryManager;
    sideChatMemoryManager: MemoryManager;
    subAgentMemoryManager: MemoryManager;
    sessionGoalStore: SessionGoalStore;
    sessionTasksStore: SessionTasksStore;
    memoryReviewer: MemoryReviewerService;
    agentsDocMergeService: AgentsDocMergeService;
    starredStore: StarredStore;
  }
}

const log = createLogger('sessions');

export const memory: CompositionModule = {
  name: 'memory',
  boot(context) {
    const { settingsService } = need(context, 'settingsService');
    // One long-term memory serves all three managers; only their session stores are separate.
    const longTermMemory = new LongTermMemory(qorHome());
    // `sessionsOf` is declared after this function, which works because the first call comes after
    // both exist.
    const managerOf = (name: SessionStoreName) => new MemoryManager(longTermMemory, sessionsOf(name));
    const sessionsOf = (name: SessionStoreName) =>
      new SessionStore({
        name,
        // The goal and task stores are themselves built from the session stores, so they can only
        // be reached from inside this callback. No session may be released before both exist, or
        // the access throws.
        async releaseSession(sessionId) {
          sessionGoalStore.forget(sessionId);
          sessionTasksStore.forget(sessionId);
          forgetReadFiles(sessionId);
          await releaseSessionCheckpoints(sessionId);
        },
        ...(name === 'subagent' && { wireBinding: wireBindingRules }),
        artifacts: new SessionArtifactFiles(new SessionFolders(name)),
        createSearch: (store) => new SessionSearchRows(store),
      });
    const memoryManager = managerOf('main');
    const sideChatMemoryManager = managerOf('side-chat');
    const subAgentMemoryManager = managerOf('subagent');
    const stores = [memoryManager.sessions, sideChatMemoryManager.sessions, subAgentMemoryManager.sessions] as const;
    const sessionGoalStore = new SessionGoalStore(goalsInMetadata(...stores));
    const sessionTasksStore = new SessionTasksStore(tasksInMetadata(...stores));
    // Registered before the watcher starts and the indexes are checked, so a shutdown in between
    // finds it. Only the main manager has its watcher stopped, because only that one is started
    // here.
    registerShutdownCleanup('memory-manager', () => {
      memoryManager.stopPersistentContextWatcher();
      stores.forEach((store) => store.closeSearchIndex());
    });
    loadMemory(memoryManager);
    // Begun before anything is saved, or an index that holds one new chat would pass for a whole one. Nobody waits for it.
    for (const store of stores) void verifySearchIndex(store);
    // Conversations come later, and the reviewer is one of the things that they are built from.
    const memoryReviewer = new MemoryReviewerService({
      // Looked up at each call: until the conversations are built, the answer is undefined.
      resolveActiveChatOneShot: () => context.conversationLoop && oneShotOf(context.conversationLoop),
    });
    const services = createMemoryServices({
      ...{ memoryManager, memoryReviewer, settingsService },
      // Before the runtime exists the comparison gives false, so the chat counts as idle.
      isBusy: () => context.conversationSurfaceRuntime?.activity.isBusy() === true,
      getCurrentProject: () => context.conversationLoop?.getSessionProjectContext(),
    });
    // The windows are asked for at each event, as they may open and close after the boot; without
    // a desktop the list is undefined.
    services.memorySaveNotices.setSink((event) =>
      emit(context.desktop?.getAppWindows(), CHANNELS.memory.saveResult, event),
    );
    return {
      ...services,
      memoryReviewer,
      agentsDocMergeService: new AgentsDocMergeService({ memoryManager, memoryReviewer }),
      memoryManager,
      sideChatMemoryManager,
      subAgentMemoryManager,
      sessionGoalStore,
      sessionTasksStore,
      starredStore: new StarredStore(),
    };
  },
  stops: {
    'memory-maintenance': ({ memoryMaintenanceCoordinator }) => memoryMaintenanceCoordinator?.stop(),
    'memory-capture': ({ memoryCaptureService }) => memoryCaptureService?.stop(),
    'preference-refresh': ({ preferenceRefreshService }) => preferenceRefreshService?.stop(),
    'idle-scheduler': ({ idleScheduler }) => idleScheduler?.stop(),
  },
};

/** A document that cannot be read costs the conversations that document, not the start. */
function loadMemory(memoryManager: MemoryManager): void {
  try {
    memoryManager.load();
    log.info('boot: memory loaded from %s', displayPath(memoryManager.getDir()));
  } catch (error) {
    log.warn('boot: memory could not be loaded: %s', errorMessageOf(error));
  }
  // Outside the try, so the watcher starts after a failed load as well.
  memoryManager.startPersistentContextWatcher();
}

/**
 * Handles its own failure, since the caller drops the promise and a rejection would go unhandled.
 * A store whose check fails doesn't hold up the other two.
 */
async function verifySearchIndex(store: SessionStore): Promise<void> {
  try {
    await store.verifyOrRebuildSearchIndex();
  } catch (error) {
    log.warn('boot: search index verify/rebuild failed: %s', errorMessageOf(error));
  }
}
