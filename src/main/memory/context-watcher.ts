/*
 * Calls `reload` shortly after one of the given paths changes. Folder watchers and a regular
 * comparison of file signatures both end in `#schedule`, whose single timer turns a burst of signs
 * into one reload. `stop` clears timers, watchers and signatures, after which `start` may be
 * called again.
 */
import { type FSWatcher, statSync, watch } from 'node:fs';
import { basename, dirname } from 'node:path';
import { errorMessageOf } from '../../shared/error-message.ts';
import { createLogger } from '../logging/logger.ts';

const log = createLogger('memory');

const POLL_MS = 500;
const SETTLE_MS = 75;

// People edit these files in other programs. The system tells of most changes, and looking now and then finds the rest:
// network folders and some editors tell of none.
export class ContextWatcher {
  readonly #paths: readonly string[];
  readonly #reload: () => void;
  #watchers: FSWatcher[] = [];
  #poller: NodeJS.Timeout | undefined;
  #pending: NodeJS.Timeout | undefined;
  #signatures = new Map<string, string>();

  constructor(paths: readonly string[], reload: () => void) {
    this.#paths = paths;
    this.#reload = reload;
  }

  start(): void {
    // The poller doubles as the sign of running, so a second start adds no watchers.
    if (this.#poller) return;
    // Sets the baseline. Without it the first poll would compare with an empty map and report
    // every path as changed.
    this.#look();
    // Folders are watched instead of files, so a file that is created later or replaced by another
    // is noticed too.
    for (const [folder, paths] of Map.groupBy(this.#paths, dirname))
      this.#watch(
        folder,
        paths.map((path) => basename(path)),
      );
    this.#poller = setInterval(() => this.#look() && this.#schedule('persistent-context-poll'), POLL_MS).unref();
  }

  stop(): void {
    clearTimeout(this.#pending);
    clearInterval(this.#poller);
    this.#poller = undefined;
    for (const watcher of this.#watchers) watcher.close();
    this.#watchers = [];
    this.#signatures.clear();
  }

  #watch(folder: string, names: readonly string[]): void {
    try {
      const watcher = watch(folder, { persistent: false }, (_event, name) => {
        // The system may leave out the name; then it could be any file of the folder, ours
        // included.
        if (name === null || names.includes(name)) this.#schedule(name ?? folder);
      });
      watcher.on('error', (error) => {
        log.warn({ folder, err: error }, 'persistent context watcher failed');
        this.#schedule(`${folder}:watcher-error`);
      });
      this.#watchers.push(watcher);
    } catch (error) {
      // Not fatal, for instance when the folder does not exist: the poller still looks at these
      // paths.
      log.warn({ folder, err: error }, 'persistent context watcher unavailable');
    }
  }

  #look(): boolean {
    const now = new Map(this.#paths.map((path) => [path, signatureOf(path)]));
    const hasChanged = this.#paths.some((path) => now.get(path) !== this.#signatures.get(path));
    this.#signatures = now;
    return hasChanged;
  }

  #schedule(reason: string): void {
    // Each sign starts the wait anew: signs at 0, 50 and 100 ms give one reload at about 175 ms.
    clearTimeout(this.#pending);
    this.#pending = setTimeout(() => {
      this.#look(); // or the poller would find the same change once more
      try {
        this.#reload();
        log.info('persistent context reloaded (%s)', reason);
      } catch (error) {
        log.warn('persistent context reload failed (%s): %s', reason, errorMessageOf(error));
      }
    }, SETTLE_MS).unref();
  }
}

/**
 * The inode tells of a file swapped for another of equal size. A failed look gives a fixed word,
 * so appearing and vanishing count as changes.
 */
function signatureOf(path: string): string {
  try {
    const { size, mtimeMs, ino } = statSync(path);
    return `${ino}:${size}:${mtimeMs}`;
  } catch {
    return 'missing';
  }
}
