/*
 * Builds the services that work on the memory and connects them with each other. The notices and
 * the scheduler come first, because other services take them; the coordinator comes last, since it
 * needs the three services whose work it runs. It is started here, so idle work can begin as soon
 * as this function has returned. All of them share the one manager, and those that need a reviewer
 * share that too.
 */
import type { FeatureFlags } from '../../shared/settings/features.ts';
import { MemoryCaptureService } from './capture.ts';
import { MemoryConsolidationService } from './consolidation.ts';
import { IdleScheduler } from './idle-scheduler.ts';
import { MemoryMaintenanceCoordinator } from './maintenance.ts';
import type { MemoryManager } from './memory-manager.ts';
import type { MemoryProject } from './overviews.ts';
import { PreferenceRefreshService } from './preference-refresh.ts';
import type { MemoryReviewerService } from './reviewer.ts';
import { MemorySaveNotices } from './save-notices.ts';
import { MemoryUsageLog } from './usage-log.ts';

/** What works on the notes and documents of the user. There is one of each, whatever the number of chats. */
export interface MemoryServices {
  memoryUsageLog: MemoryUsageLog;
  memorySaveNotices: MemorySaveNotices;
  memoryCaptureService: MemoryCaptureService;
  idleScheduler: IdleScheduler;
  preferenceRefreshService: PreferenceRefreshService;
  memoryConsolidationService: MemoryConsolidationService;
  memoryMaintenanceCoordinator: MemoryMaintenanceCoordinator;
}

interface ServiceNeeds {
  /** Of the main chat: only there the user speaks of themselves. */
  memoryManager: MemoryManager;
  /**
   * One reviewer serves capture, preferences and consolidation alike.
   */
  memoryReviewer: MemoryReviewerService;
  settingsService: { get(section: 'features'): FeatureFlags };
  /**
   * A function rather than a value, so the scheduler can ask for the state of the moment.
   */
  isBusy: () => boolean;
  getCurrentProject: () => MemoryProject | undefined;
}

export function createMemoryServices(needs: ServiceNeeds): MemoryServices {
  const { memoryManager, memoryReviewer, settingsService, isBusy, getCurrentProject } = needs;
  // Reads the settings at each call, so a switch that the user turns takes effect at the next idle
  // check without building the services again.
  const features = () => settingsService.get('features');
  const memorySaveNotices = new MemorySaveNotices({ memoryManager });
  // Gets the same notices object that is returned below, so what capture reports there is open to
  // the caller.
  const memoryCaptureService = new MemoryCaptureService({
    memoryManager,
    memoryReviewer,
    notices: memorySaveNotices,
    sessionStore: 'main',
  });
  // The coordinator below takes this same scheduler, and the caller gets it as well to signal
  // conversations to it.
  const idleScheduler = new IdleScheduler({ isBusy });
  const preferenceRefreshService = new PreferenceRefreshService({
    memoryManager,
    memoryReviewer,
    idleScheduler,
    isIdleRefreshEnabled: () => features().idlePreferenceRefresh,
  });
  const memoryConsolidationService = new MemoryConsolidationService({
    memoryManager,
    memoryReviewer,
    // Holds back idle requests only; a refresh that the user asks for runs whatever this says.
    isIdleConsolidationEnabled: () => features().idleMemoryConsolidation,
  });
  // The current project is handed over as a function and asked for in each pass, so consolidation
  // follows the user to another project.
  const memoryMaintenanceCoordinator = new MemoryMaintenanceCoordinator({
    idleScheduler,
    memoryCaptureService,
    preferenceRefreshService,
    memoryConsolidationService,
    getCurrentProject,
  });
  // It runs the others in their turn, so it alone listens.
  memoryMaintenanceCoordinator.start();
  // The coordinator is returned with the rest so that the host can stop it when it ends.
  return {
    memoryUsageLog: new MemoryUsageLog({ qorDir: memoryManager.getDir() }),
    memorySaveNotices,
    memoryCaptureService,
    idleScheduler,
    preferenceRefreshService,
    memoryConsolidationService,
    memoryMaintenanceCoordinator,
  };
}
