/*
 * Runs the idle work of the memory as one pass of three steps: capture, preferences,
 * consolidation. The scheduler's change to `IDLE_SCAN` begins a pass, and a caller of `runOnIdle`
 * either begins one or joins the one under way. A step that fails is logged and the next one still
 * runs. Stopping is final: a later `start` may listen again, but no pass begins.
 */
import { errorMessageOf } from '../../shared/error-message.ts';
import { createLogger } from '../logging/logger.ts';
import type { MemoryCaptureService } from './capture.ts';
import type { MemoryConsolidationService } from './consolidation.ts';
import type { IdleScheduler } from './idle-scheduler.ts';
import type { MemoryProject } from './overviews.ts';
import type { PreferenceRefreshService } from './preference-refresh.ts';

const log = createLogger('memory');

interface MaintenanceNeeds {
  idleScheduler?: Pick<IdleScheduler, 'addStateChangeListener'>;
  memoryCaptureService?: Pick<MemoryCaptureService, 'runOnIdle'>;
  preferenceRefreshService: Pick<PreferenceRefreshService, 'runOnIdle'>;
  memoryConsolidationService: Pick<MemoryConsolidationService, 'refresh'>;
  getCurrentProject?: () => MemoryProject | undefined;
}

/** While nobody works, the memory is put in order: first what is new, then what is made from it. */
export class MemoryMaintenanceCoordinator {
  readonly #needs: MaintenanceNeeds;
  /**
   * Set only while a pass runs, which is how callers find it and join it.
   */
  #pass: Promise<void> | undefined;
  #stopListening: (() => void) | undefined;
  #isStopped = false;

  constructor(needs: MaintenanceNeeds) {
    this.#needs = needs;
  }

  start(): void {
    // `??=` keeps a second `start` from adding a second listener.
    this.#stopListening ??= this.#needs.idleScheduler?.addStateChangeListener((state) => {
      if (state === 'IDLE_SCAN') void this.runOnIdle();
    });
  }

  stop(): void {
    this.#isStopped = true;
    this.#stopListening?.();
    this.#stopListening = undefined;
  }

  async runOnIdle(): Promise<void> {
    if (this.#isStopped) return;
    // The field is cleared when the pass ends, whether well or not; otherwise each later call
    // would get the finished promise and nothing would run again.
    this.#pass ??= this.#run().finally(() => (this.#pass = undefined));
    await this.#pass;
  }

  async #run(): Promise<void> {
    const { memoryCaptureService, preferenceRefreshService, memoryConsolidationService, getCurrentProject } =
      this.#needs;
    const steps: [failure: string, step: () => unknown][] = [
      ['idle memory capture failed: %s', () => memoryCaptureService?.runOnIdle()],
      ['idle preference refresh failed: %s', () => preferenceRefreshService.runOnIdle()],
      [
        'idle memory consolidation failed: %s',
        () => memoryConsolidationService.refresh({ reason: 'idle', project: getCurrentProject?.() }),
      ],
    ];
    for (const [failure, step] of steps) {
      // Asked before each step, so a stop lets the running step finish and skips the rest.
      if (this.#isStopped) return;
      try {
        await step();
      } catch (error) {
        log.warn(failure, errorMessageOf(error));
      }
    }
  }
}
