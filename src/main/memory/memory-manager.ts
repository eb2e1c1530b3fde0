/*
 * Joins the parts of the memory behind one interface for a kind of chat. `LongTermMemory` builds
 * the parts once around a single folder, and each `MemoryManager` adds its own session store to
 * the memory that it is given. Reads go straight to the part that knows the answer. Changes of
 * notes, index and overviews go through `#changing`, which loads the index into the documents
 * again afterwards.
 */
import type { SessionStore } from '../sessions/session-store.ts';
import { ContextDocuments } from './context-documents.ts';
import { ContextWatcher } from './context-watcher.ts';
import type {
  HistoryContext,
  MemoryActor,
  MemoryEntry,
  MemoryReadScope,
  MemorySaveOptions,
  MemorySaveResult,
  MemoryUpdateOptions,
} from './contracts.ts';
import { MemoryHistory } from './history.ts';
import { matchesMemoryRead, MemoryFolder } from './memory-folder.ts';
import { withSectionText } from './memory-index.ts';
import { NoteChanges } from './note-changes.ts';
import { NoteUndo } from './note-undo.ts';
import { type ConsolidationSnapshot, MemoryOverviews, type MemoryProject, scopeOf } from './overviews.ts';
import { type MemoryPanelCatalog, panelCatalog } from './panel-catalog.ts';
import { isPromptVisible, rankMemories, type RankedMemory, selectMemories, type SelectionLimits } from './selection.ts';

/** The notes and documents of one home. All kinds of chats share them. */
export class LongTermMemory {
  readonly home: string;
  readonly changes: NoteChanges;
  readonly undo: NoteUndo;
  readonly overviews: MemoryOverviews;
  readonly documents: ContextDocuments;
  readonly watcher: ContextWatcher;

  constructor(home: string) {
    const folder = new MemoryFolder(home);
    this.home = home;
    // Undo and overviews are built on this one object, so they change notes in the same folder and
    // through the same code as ordinary saves.
    this.changes = new NoteChanges(folder, new MemoryHistory(folder.path));
    this.undo = new NoteUndo(this.changes);
    this.overviews = new MemoryOverviews(this.changes);
    const readIndex = () => this.changes.readIndex();
    this.documents = new ContextDocuments({ home, indexPath: folder.indexPath, readIndex });
    // The watcher knows only the paths and what to call; any change it reports loads all the
    // documents.
    this.watcher = new ContextWatcher(this.documents.paths, () => this.documents.load());
  }
}

// What one kind of chat remembers: its own conversations, and what is known everywhere. The modules beside this one do
// the work.
export class MemoryManager {
  /**
   * Belongs to this kind of chat, while the memory beside it may be shared with other managers.
   */
  readonly sessions: SessionStore;
  readonly #memory: LongTermMemory;

  constructor(memory: LongTermMemory, sessions: SessionStore) {
    this.#memory = memory;
    this.sessions = sessions;
  }

  getDir(): string {
    return this.#memory.home;
  }

  // Documents

  load(): void {
    this.#memory.documents.load();
  }

  startPersistentContextWatcher(): void {
    // The index lies in this folder, so the folder is made before the watcher starts, even for a
    // home without notes.
    this.#memory.changes.folder.ensure();
    this.#memory.watcher.start();
  }

  stopPersistentContextWatcher(): void {
    this.#memory.watcher.stop();
  }

  /**
   * These are arrow functions in fields, so they keep their `this` when one is handed on by
   * itself.
   */
  getAgentsMd = (): string => this.#memory.documents.get('agentsMd');
  getAgentsCustomMd = (): string => this.#memory.documents.get('agentsCustomMd');
  getUserPreferences = (): string => this.#memory.documents.get('userPreferences');

  updateAgentsMd = (text: string): Promise<void> => this.#memory.documents.write('agentsMd', text);
  updateAgentsCustomMd = (text: string): Promise<void> => this.#memory.documents.write('agentsCustomMd', text);
  updateUserPreferences = (text: string): Promise<void> => this.#memory.documents.write('userPreferences', text);

  /**
   * The caller passes the text that its own change was based on, so that an edit made in between
   * is not overwritten unseen. The answer must be checked, since a refusal comes as `false`.
   */
  updateAgentsMdIfUnchanged = (expected: string, text: string): Promise<boolean> =>
    this.#memory.documents.replace('agentsMd', expected, text);
  updateAgentsCustomMdIfUnchanged = (expected: string, text: string): Promise<boolean> =>
    this.#memory.documents.replace('agentsCustomMd', expected, text);
  updateUserPreferencesIfUnchanged = (expected: string, text: string): Promise<boolean> =>
    this.#memory.documents.replace('userPreferences', expected, text);

  // The index

  get memoryIndex(): string {
    return this.#memory.documents.memoryIndex;
  }

  /** Answers false when the index no longer says what the caller has seen. */
  updateMemoryIndexIfUnchanged(expected: string, next: string): Promise<boolean> {
    const { changes } = this.#memory;
    return this.#changing(
      changes.folder.lock(() => {
        // The index is read again inside the lock, not taken from the loaded documents, and no
        // other holder of the lock can write between this comparison and the change.
        const isExpected = changes.readIndex() === expected;
        if (isExpected) changes.changeIndex(() => next);
        return isExpected;
      }),
    );
  }

  /** What stands in the two sections of the user stays; an empty text adds nothing. */
  addToMemoryIndexSections({ urgentMemory, references }: { urgentMemory: string; references: string }): Promise<void> {
    const { changes } = this.#memory;
    // Both sections are worked into one text and written as one change, so nobody who takes the
    // lock sees only the first of them.
    const add = (index: string) =>
      withSectionText(withSectionText(index, 'Urgent Memory', urgentMemory), 'References', references);
    return this.#changing(changes.folder.lock(() => changes.changeIndex(add)));
  }

  // Notes

  listMemoryEntries(scope?: MemoryReadScope): MemoryEntry[] {
    // Without a scope the default of `matchesMemoryRead` applies: notes with an id and no project
    // are listed, and files without an id are not.
    return this.#memory.changes.folder.list((entry) => matchesMemoryRead(entry, scope));
  }

  listGlobalMemoryEntries(): MemoryEntry[] {
    return this.listMemoryEntries();
  }

  saveMemory(
    title: string,
    content: string,
    options: MemorySaveOptions,
    actor: MemoryActor,
    context?: HistoryContext,
  ): Promise<MemorySaveResult> {
    return this.#changing(this.#memory.changes.save(title, content, options, actor, context));
  }

  updateMemoryById(
    id: string,
    title: string,
    content: string,
    options: MemoryUpdateOptions,
    actor: MemoryActor,
    context?: HistoryContext,
  ): Promise<MemorySaveResult> {
    return this.#changing(this.#memory.changes.updateById(id, title, content, options, actor, context));
  }

  deleteMemory(filename: string, scope: MemoryReadScope, actor: MemoryActor) {
    return this.#changing(this.#memory.changes.delete(filename, scope, actor));
  }

  deleteMemoryById(id: string, scope: MemoryReadScope, actor: MemoryActor) {
    return this.#changing(this.#memory.changes.deleteById(id, scope, actor));
  }

  getMemoryHistory(id: string, scope: MemoryReadScope) {
    // Only reads, so the index is not loaded again as it is after a change.
    return this.#memory.changes.readHistory(id, scope);
  }

  deleteMemoryIfUnchanged(filename: string, fileDigest: string, actor: MemoryActor) {
    // This and the two restoring methods go through the undo part. They still count as changes, so
    // the index is loaded again after them too.
    return this.#changing(this.#memory.undo.deleteIfUnchanged(filename, fileDigest, actor));
  }

  restoreMemoryIfUnchanged(filename: string, fileDigest: string, priorContent: string, actor: MemoryActor) {
    return this.#changing(this.#memory.undo.restoreIfUnchanged(filename, fileDigest, priorContent, actor));
  }

  restoreDeletedMemory(filename: string, priorContent: string, actor: MemoryActor) {
    return this.#changing(this.#memory.undo.restoreDeleted(filename, priorContent, actor));
  }

  // Finding

  rankPromptVisibleMemories(
    query: string,
    scope?: MemoryReadScope,
    options?: { includeUnmatchedPinned?: boolean },
  ): RankedMemory[] {
    // What a prompt may not show is taken out before ranking, so it cannot take a place from a
    // visible note.
    return rankMemories(this.listMemoryEntries(scope).filter(isPromptVisible), query, options);
  }

  selectRelevantMemories(query: string, options: MemoryReadScope & SelectionLimits = {}) {
    // The same options serve twice, as the scope for reading and as the limits for selecting.
    // Pinned notes stay in the ranking even when the query does not match them.
    return selectMemories(this.rankPromptVisibleMemories(query, options, { includeUnmatchedPinned: true }), options);
  }

  readMemoryPanelCatalog(scope: MemoryReadScope, defaultProjectRoot: string): MemoryPanelCatalog {
    // The list is passed on unfiltered, unlike in the other reads, and the catalog gets the scope
    // to sort it by.
    return panelCatalog(this.#memory.changes.folder.list(), scope, defaultProjectRoot);
  }

  // Overviews

  getPromptLongTermMemoryOverview(project?: MemoryProject): string {
    return this.#memory.overviews.forPrompt(project);
  }

  /**
   * Take this before an overview is written and pass the same snapshot to the upsert. It stands
   * for the notes that the text was made from, and a newer one would hide that they changed
   * meanwhile.
   */
  getConsolidationSnapshot(project: MemoryProject = {}): ConsolidationSnapshot {
    return this.#memory.overviews.snapshot(scopeOf(project));
  }

  getConsolidatedMemoryOverview(snapshot: ConsolidationSnapshot): MemoryEntry | undefined {
    return this.#memory.overviews.current(snapshot);
  }

  upsertConsolidatedMemoryIfUnchanged(snapshot: ConsolidationSnapshot, text: string) {
    return this.#changing(this.#memory.overviews.upsertIfUnchanged(snapshot, text));
  }

  /** A change of a note may have changed its line in the index. */
  async #changing<T>(change: Promise<T>): Promise<T> {
    try {
      // The `await` matters: without it the `finally` part would run while the change is still
      // under way and load the old index.
      return await change;
    } finally {
      // Runs after a failure as well, because a change may have reached the disk before it failed.
      // The caller still gets the error of the change.
      this.#memory.documents.loadIndex();
    }
  }
}
