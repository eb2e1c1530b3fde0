/*
 * Keeps a set of notice kinds in memory and mirrors it to storage as a JSON array. Storage is read
 * once, on construction; afterwards each change replaces the set, writes storage and then tells
 * subscribers.
 */
import { Emitter } from '../../../shared/event.ts';

declare module '../shell/window-services.ts' {
  interface WindowServices {
    suppressedNoticeKinds: SuppressedNoticeKinds;
  }
}

const KEY = 'qor.suppressed-notice-kinds';

// The sorts of notices that the user does not want to see again, also after a restart.
export class SuppressedNoticeKinds {
  readonly #storage: Storage;
  readonly #changed = new Emitter<void>();
  #kinds: ReadonlySet<string>;

  readonly subscribe = this.#changed.event;

  constructor(storage: Storage) {
    this.#storage = storage;
    this.#kinds = new Set(readKinds(storage));
  }

  readonly getSnapshot = (): ReadonlySet<string> => this.#kinds;
  readonly has = (kind: string): boolean => this.#kinds.has(kind);
  readonly isEmpty = (): boolean => this.#kinds.size === 0;

  add = (kind: string): void => {
    // A known kind causes neither a write nor an event.
    if (this.has(kind)) return;
    // A new set is built instead of changing the old one, because readers of getSnapshot notice a
    // change by its identity.
    this.#kinds = new Set([...this.#kinds, kind]);
    this.#storage.setItem(KEY, JSON.stringify([...this.#kinds]));
    this.#changed.fire();
  };

  forgetAll = (): void => {
    this.#kinds = new Set();
    this.#storage.removeItem(KEY);
    this.#changed.fire();
  };
}

/**
 * Parsed JSON is accepted only as an array of strings; an empty array passes.
 */
function readKinds(storage: Storage): string[] {
  const stored = storage.getItem(KEY);
  if (stored === null) return [];
  try {
    const kinds: unknown = JSON.parse(stored);
    if (Array.isArray(kinds) && kinds.every((kind) => typeof kind === 'string')) return kinds;
  } catch {
    // not even JSON
  }
  storage.removeItem(KEY);
  console.warn(`[notices] ${KEY} held an unreadable value; it was removed and no notice is silenced`);
  return [];
}
