/*
 * Keeps which folders are expanded, what each listed folder holds and how its last listing went,
 * in one state object that is replaced rather than mutated. `toggle` opens or closes a folder and
 * starts `list` when it has no good listing yet; `list` notes that it loads, asks `listDir`, then
 * stores the entries and the outcome. Each step ends in `#change`, which swaps the state before it
 * fires, so a subscriber that calls `getSnapshot` reads the new one.
 */
import type { QorNamespace } from '../../../../bridge/globals.ts';
import { Emitter } from '../../../../shared/event.ts';
import { fileKey } from '../../chat/transcript/changes/turn-changes.ts';
import type { ListedEntry } from './workspace-file-tree-nodes.ts';

export interface FolderListing {
  isLoading: boolean;
  isListed: boolean;
  /** The code of what went wrong. */
  error?: string;
  /** The folder holds more than was listed. */
  truncated: boolean;
}

export interface ListingsState {
  childrenByPath: ReadonlyMap<string, readonly ListedEntry[]>;
  folders: ReadonlyMap<string, FolderListing>;
  expanded: ReadonlySet<string>;
}

/** The folders of a project that were opened. Each is listed when it opens, and anew when the agent is done. */
export class FolderListings {
  readonly #listDir: QorNamespace['workspace']['listDir'];
  readonly #changed = new Emitter<void>();
  #state: ListingsState = { childrenByPath: new Map(), folders: new Map(), expanded: new Set() };

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): ListingsState => this.#state;

  constructor(listDir: QorNamespace['workspace']['listDir']) {
    this.#listDir = listDir;
  }

  toggle = (path: string): void => {
    const expanded = new Set(this.#state.expanded);
    // `Set.delete` returns true when the path was there, so an expanded folder closes and a closed
    // one opens.
    const opens = !expanded.delete(path);
    if (opens) expanded.add(path);
    this.#change({ expanded });
    // A failed listing leaves `isListed` false, so opening the folder again asks once more.
    if (opens && !this.#state.folders.get(path)?.isListed) void this.list(path);
  };

  list = async (path: string): Promise<void> => {
    const before = this.#state.folders.get(path);
    // Only one request per path runs at a time; a second call returns without waiting for the
    // first.
    if (before?.isLoading) return;
    // The earlier `isListed` and `truncated` stay during a reload, while an earlier error is
    // dropped.
    this.#note(path, { isLoading: true, isListed: before?.isListed ?? false, truncated: before?.truncated ?? false });
    const answer = await this.#listDir(path).catch(() => ({ ok: false, error: 'read-failed' }) as const);
    if (!answer.ok)
      return this.#note(path, { isLoading: false, isListed: false, error: answer.error, truncated: false });
    const entries = answer.entries.map(({ name, path: place, type }) => ({
      name,
      path: fileKey(place, undefined),
      type,
    }));
    // Entries go in before `isListed` turns true, so no subscriber sees a first listing as
    // finished but empty.
    this.#change({ childrenByPath: new Map(this.#state.childrenByPath).set(path, entries) });
    this.#note(path, { isLoading: false, isListed: true, truncated: answer.truncated });
  };

  refresh = (): void => {
    // `list` replaces the `folders` map at once, so this loop goes on over the old map
    // undisturbed.
    for (const [path, { isListed }] of this.#state.folders) if (isListed) void this.list(path);
  };

  #note(path: string, folder: FolderListing): void {
    this.#change({ folders: new Map(this.#state.folders).set(path, folder) });
  }

  #change(change: Partial<ListingsState>): void {
    this.#state = { ...this.#state, ...change };
    this.#changed.fire();
  }
}
