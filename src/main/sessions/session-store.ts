import { rm } from 'node:fs/promises';
import type { ChatMessage, OutputCaptureMeta } from '../../shared/chat-message.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import { projectRootKey } from '../../shared/project-names.ts';
import type {
  CompactionCheckpoint,
  MainActiveSessionState,
  SessionListEntry,
  SessionMetadata,
  SessionStoreName,
  SubAgentSessionRef,
} from '../../shared/session-rows.ts';
import { createLogger } from '../logging/logger.ts';
import type {
  SessionArtifacts,
  SessionSearch,
  ToolOutputCaptureHandle,
  ToolResultArtifact,
  WireBindingRules,
} from './contracts.ts';
import { InFlightTurns } from './in-flight-turn.ts';
import { MainActiveState } from './main-active-state.ts';
import type { SessionSearchHit, SessionSearchOptions } from './search-index.ts';
import { isSafeSessionId, SessionFolders } from './session-folders.ts';
import { SessionList, type SessionListQuery } from './session-list.ts';
import { SessionMetadataFiles } from './session-metadata.ts';
import { deriveSessionSummary } from './session-summary.ts';
import { CompactionSnapshots } from './snapshots.ts';
import { rehydrateToolResultArtifacts } from './transcript-rows.ts';
import { invalidSession, type ProgressResult, Transcripts } from './transcripts.ts';
import type { TurnPartial } from './turn-journal-record.ts';

const log = createLogger('sessions');

export interface SessionStoreOptions {
  name?: SessionStoreName;
  /** The folder of the app; absent, the user's own. */
  home?: string;
  artifacts?: SessionArtifacts;
  createSearch?: (store: SessionStore) => SessionSearch;
  wireBinding?: WireBindingRules;
  /** Lets go of what the host holds for a session before its files are removed. It must not change the session. */
  releaseSession?: (sessionId: string) => void | Promise<void>;
}

// Every conversation that the agent had, of one kind of chat: its messages, what is known about it, and what it was
// before it was shortened. The modules beside this one do the work.
export class SessionStore {
  readonly folders: SessionFolders;
  readonly #options: SessionStoreOptions;
  readonly #search: SessionSearch | undefined;
  readonly #inFlight: InFlightTurns;
  readonly #metadata: SessionMetadataFiles;
  readonly #transcripts: Transcripts;
  readonly #snapshots: CompactionSnapshots;
  readonly #list: SessionList;
  readonly #mainActive: MainActiveState;

  constructor(options: SessionStoreOptions = {}) {
    const folders = new SessionFolders(options.name ?? 'main', options.home);
    folders.ensure();
    this.folders = folders;
    this.#options = options;
    const { artifacts, wireBinding } = options;
    const search = options.createSearch?.(this);
    const inFlight = new InFlightTurns(folders);
    const metadata = new SessionMetadataFiles({ folders, wireBinding });
    const snapshots = new CompactionSnapshots({ folders, metadata, artifacts });
    const latestCompactedPrompt = (sessionId: string) => snapshots.latestPrompt(sessionId);
    this.#search = search;
    this.#inFlight = inFlight;
    this.#metadata = metadata;
    this.#snapshots = snapshots;
    this.#transcripts = new Transcripts({ folders, inFlight, artifacts, search, latestCompactedPrompt });
    this.#list = new SessionList(folders, metadata);
    this.#mainActive = new MainActiveState(folders, metadata);
  }

  get name(): SessionStoreName {
    return this.folders.name;
  }

  // Messages

  saveSession(sessionId: string, messages: readonly ChatMessage[]): Promise<void> {
    return this.#transcripts.save(sessionId, messages);
  }

  /** The messages may come from a function, which is asked when it is this write's turn. */
  appendSessionProgress(
    sessionId: string,
    messages: readonly ChatMessage[] | (() => readonly ChatMessage[]),
  ): Promise<ProgressResult> {
    return this.#transcripts.appendProgress(sessionId, messages);
  }

  loadSession(sessionId: string): ChatMessage[] | null {
    return this.#transcripts.load(sessionId);
  }

  hasSessionTranscript(sessionId: string): boolean {
    return this.#list.has(sessionId);
  }

  rehydrateToolResultArtifacts(sessionId: string, messages: ChatMessage[]): ChatMessage[] {
    if (!isSafeSessionId(sessionId)) return messages;
    return rehydrateToolResultArtifacts(sessionId, messages, this.#options.artifacts);
  }

  loadToolResultArtifact(sessionId: string, toolUseId: string): ToolResultArtifact | null {
    return this.#options.artifacts?.loadToolResultArtifact(sessionId, toolUseId) ?? null;
  }

  loadToolOutputArtifact(sessionId: string, toolUseId: string, capture: OutputCaptureMeta): string | null {
    return this.#options.artifacts?.loadToolOutputArtifact(sessionId, toolUseId, capture) ?? null;
  }

  /** For output that may be too long for a message. Absent where nothing is kept beside the transcripts. */
  startToolOutputCapture(sessionId: string, toolUseId: string): ToolOutputCaptureHandle | undefined {
    return this.#options.artifacts?.startToolOutputCapture(sessionId, toolUseId);
  }

  /** For a new session made of these messages, before it is saved. */
  async copyToolOutputArtifacts(sourceId: string, targetId: string, messages: readonly ChatMessage[]): Promise<void> {
    await this.#options.artifacts?.copyToolOutputArtifacts(sourceId, targetId, messages);
  }

  /** Whatever was saved up to now is in the file when this answers. */
  whenSaved(sessionId: string): Promise<void> {
    return this.#transcripts.whenSaved(sessionId);
  }

  // The running turn

  async beginTurnJournal(sessionId: string, startedAt: number): Promise<void> {
    if (!isSafeSessionId(sessionId)) throw invalidSession('beginTurnJournal', sessionId);
    await this.#inFlight.begin(sessionId, startedAt);
  }

  writeTurnPartial(sessionId: string, startedAt: number, partial?: TurnPartial): Promise<void> {
    return this.#inFlight.write(sessionId, startedAt, partial);
  }

  endTurnJournal(sessionId: string): void {
    this.#inFlight.end(sessionId);
  }

  clearTurnJournal(sessionId: string): Promise<void> {
    return this.#inFlight.clear(sessionId);
  }

  isTurnJournalLive(sessionId: string): boolean {
    return this.#inFlight.isLive(sessionId);
  }

  // Compaction

  saveCheckpointSnapshot(sessionId: string, compactNum: number, messages: readonly ChatMessage[]): Promise<void> {
    return this.#snapshots.save(sessionId, compactNum, messages);
  }

  loadCheckpointSnapshot(sessionId: string, compactNum: number): ChatMessage[] | null {
    return this.#snapshots.load(sessionId, compactNum);
  }

  pruneCheckpointsDiscardedByRewind(sessionId: string, removedMessages: readonly ChatMessage[]): Promise<void> {
    return this.#snapshots.pruneDiscardedByRewind(sessionId, removedMessages);
  }

  appendCheckpoint(metadata: SessionMetadata, checkpoint: CompactionCheckpoint): SessionMetadata {
    return { ...metadata, checkpoints: [...(metadata.checkpoints ?? []), checkpoint] };
  }

  // Metadata

  loadSessionMetadata(sessionId: string): SessionMetadata | null {
    return this.#metadata.load(sessionId);
  }

  hasSessionMetadataFile(sessionId: string): boolean {
    return this.#metadata.exists(sessionId);
  }

  /** Replaces the whole record. To change a part of it, use `updateSessionMetadata`. */
  async saveSessionMetadata(sessionId: string, metadata: SessionMetadata): Promise<void> {
    await this.#metadata.save(sessionId, metadata);
    await this.#transcripts.refreshSearch(sessionId);
  }

  /** Nobody else's change is lost: the change is made to the record as it is when its turn comes. */
  async updateSessionMetadata(sessionId: string, change: (current: SessionMetadata) => SessionMetadata): Promise<void> {
    await this.#metadata.update(sessionId, change);
    await this.#transcripts.refreshSearch(sessionId);
  }

  /** Null takes a mark away. */
  async updateSessionRowFields(
    sessionId: string,
    { title, ...marks }: { title?: string; archivedAt?: string | null; unreadSince?: string | null },
  ): Promise<void> {
    if (!isSafeSessionId(sessionId)) throw invalidSession('updateSessionRowFields', sessionId);
    await this.updateSessionMetadata(sessionId, (current) => {
      const next = { ...current, ...(title !== undefined && { title }) };
      for (const name of ['archivedAt', 'unreadSince'] as const) {
        const mark = marks[name];
        if (mark === null) delete next[name];
        else if (mark !== undefined) next[name] = mark;
      }
      return next;
    });
  }

  /** For tabs of layouts that did not name their conversation yet. */
  findPaneSession(paneTabId: string): string | undefined {
    return this.#metadata.panes.find(paneTabId);
  }

  // Projects

  countSessionsInProject(root: string): number {
    return this.#metadata.countInProject(root);
  }

  async detachSessionsFromProject(root: string): Promise<number> {
    if (projectRootKey(root) === undefined) return 0;
    const count = await this.#metadata.detachProject(root);
    await this.#search?.repairAllSessionSearchRowsForProjectDetach();
    return count;
  }

  /** Whoever gives a removed project back to the user calls this first, or its new chats are saved without it. */
  reattachProjectRoot(root: string): void {
    this.#metadata.reattachProject(root);
  }

  // Finding

  searchSessions(text: string, options?: SessionSearchOptions): SessionSearchHit[] {
    return this.#search?.searchSessions(text, options) ?? [];
  }

  async verifyOrRebuildSearchIndex(): Promise<void> {
    await this.#search?.verifyOrRebuildSearchIndex();
  }

  closeSearchIndex(): void {
    this.#search?.closeSearchIndex();
  }

  // Lists

  listSessionsPage(query?: SessionListQuery): SessionListEntry[] {
    return this.#list.page(query);
  }

  listSessions(query?: SessionListQuery): SessionListEntry[] {
    return this.#list.page(query);
  }

  getSessionListEntry(sessionId: string): SessionListEntry | null {
    return this.#list.entry(sessionId);
  }

  listSubAgentSessionsForOrigin(originSessionId: string): SubAgentSessionRef[] {
    return this.#list.subAgentsOf(originSessionId);
  }

  deriveSessionSummary(sessionId: string, messages: unknown) {
    return deriveSessionSummary(sessionId, messages);
  }

  loadMainActiveSessionState(): MainActiveSessionState | null {
    return this.#mainActive.load();
  }

  markMainActiveResume(sessionId: string): Promise<void> {
    return this.#mainActive.markResume(sessionId);
  }

  markMainActiveFresh(): Promise<void> {
    return this.#mainActive.markFresh();
  }

  /** A session with a running turn must be stopped first: what the turn saves would bring a part of it back. */
  async deleteSession(sessionId: string): Promise<void> {
    if (!isSafeSessionId(sessionId)) {
      log.warn({ sessionId }, 'unsafe caller-provided sessionId rejected in deleteSession');
      return;
    }
    await this.#metadata.remove(sessionId, async (metadataFile) => {
      await this.#options.releaseSession?.(sessionId);
      await this.#transcripts.remove(sessionId, async (transcript) => {
        await rm(transcript, { force: true });
        await rm(metadataFile, { force: true });
        await removeFolder('session dir', this.folders.folder(sessionId));
        await removeFolder('checkpoint snapshot dir', this.folders.snapshotFolder(sessionId));
        await removeFolder('diff cache dir', this.folders.diffCache(sessionId));
        this.#search?.deleteSessionFromSearchIndex(sessionId);
      });
    });
  }
}

async function removeFolder(what: string, path: string): Promise<void> {
  try {
    await rm(path, { recursive: true, force: true });
  } catch (error) {
    log.warn(`deleteSession: failed to remove ${what} ${path}: ${errorMessageOf(error)}`);
  }
}
