import type { AppWindow } from '../../desktop/types.ts';
import { createLogger } from '../logging/logger.ts';

// A page that crashed is loaded again, but not one that crashes at once each time.
const log = createLogger('window');

const PAUSE_MS = 3000;

export class CrashReload {
  readonly #now: () => number;
  #isServing = false;
  #last = -Infinity;

  constructor(now = () => performance.now()) {
    this.#now = now;
  }

  /** The host answers now. What crashed before is loaded by whoever ends the splash. */
  beginServing(): void {
    this.#isServing = true;
  }

  follow(window: Pick<AppWindow, 'contents'>): void {
    window.contents.on('render-process-gone', (details) => {
      log.error(details, 'main window renderer process gone');
      if (!this.#isServing) {
        return log.warn('renderer reload deferred until bootstrap + IPC registration complete');
      }
      if (window.contents.destroyed) return;
      const now = this.#now();
      if (now - this.#last <= PAUSE_MS) {
        return log.warn('render-process-gone reload suppressed to avoid crash loop');
      }
      this.#last = now;
      window.contents.reload();
    });
  }
}
