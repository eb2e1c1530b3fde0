/*
 * Keeps one immutable state for the search view and tells React whenever it is replaced. Following
 * a scope reads its catalogue of documents, notes and sessions. A query then either shows that
 * catalogue whole or, after a pause, asks the api for matches. Readings and searches have a
 * counter each, and an answer is taken only if its counter has not moved on since it was asked.
 * The hook at the end ties a store to the api and the scope of a component.
 */
import { useEffect, useState, useSyncExternalStore } from 'react';
import type { AnswerOf } from '../../../contract/channel-map.ts';
import { CHANNELS } from '../../../contract/channels.ts';
import type { MemoryNote, MemoryReadOptions, MemorySession } from '../../../contract/types/memory.ts';
import type { IpcResult } from '../../../contract/ipc-result.ts';
import { CodedError } from '../../../shared/coded-error.ts';
import { Emitter } from '../../../shared/event.ts';
import { loadMemoryDocuments, type MemoryDocument } from '../memory-panel/memory-documents.ts';
import type { QorApi } from '../qor-api.ts';

/** The project whose notes and conversations are searched. */
export interface SearchScope {
  projectRoot?: string;
  projectName?: string;
  isDefault: boolean;
}

/** A document that is always there, or a note that the agent has kept. */
export type NoteResult = MemoryDocument | MemoryNote;

type Summaries = AnswerOf<typeof CHANNELS.memory.summariesGet>;

export interface UnifiedSearchState {
  query: string;
  summaries: Summaries | undefined;
  /** Rises with every reading of the catalogue, also with one that failed. */
  catalogRevision: number;
  noteCatalog: readonly NoteResult[];
  noteResults: readonly NoteResult[];
  sessionResults: readonly MemorySession[];
  loading: boolean;
}

export type SearchApi = Parameters<typeof loadMemoryDocuments>[0] &
  Pick<QorApi, 'memoryGetSummaries' | 'memoryListSessions' | 'memorySearchEntries' | 'memorySearchSessions'>;

const SEARCH_DELAY_MS = 200;

/**
 * Two scopes with equal fields give the same text, whichever objects they are. With only
 * projectRoot '/a' it is '/a' followed by two separators.
 */
const searchScopeKey = ({ projectRoot = '', projectName = '', isDefault }: SearchScope): string =>
  [projectRoot, projectName, isDefault ? 'default' : ''].join('\0');

/**
 * Leaves out what is empty or false, so { projectRoot: '/a', isDefault: false } becomes {
 * projectRoot: '/a' } alone.
 */
export const memoryOptionsOf = ({ projectRoot, projectName, isDefault }: SearchScope): MemoryReadOptions => ({
  ...(projectRoot && { projectRoot }),
  ...(projectName && { projectName }),
  ...(isDefault && { includeUnscoped: true }),
});

// Looks through the notes of a project and its past conversations at once. Without words to look for it shows them all.
export class UnifiedSearch {
  readonly #api: SearchApi;
  readonly #changed = new Emitter<void>();
  #options: MemoryReadOptions = {};
  /**
   * The sessions of the last reading, kept aside so that an emptied query can show them again
   * without asking.
   */
  #sessions: readonly MemorySession[] = [];
  #timer: ReturnType<typeof setTimeout> | undefined;
  /** Of several readings or searches that are on their way, only the newest counts. */
  #reading = 0;
  /**
   * Moved on by #stopSearch, also when no search is running.
   */
  #searching = 0;
  #state: UnifiedSearchState = {
    query: '',
    summaries: undefined,
    catalogRevision: 0,
    noteCatalog: [],
    noteResults: [],
    sessionResults: [],
    loading: false,
  };

  readonly subscribe = this.#changed.event;
  /**
   * Hands out the same object until #change replaces it. useSyncExternalStore compares by identity
   * and would draw without end if each call built a new one.
   */
  readonly getSnapshot = (): UnifiedSearchState => this.#state;

  constructor(api: SearchApi) {
    this.#api = api;
  }

  /** Answers how to leave: what arrives after that is dropped. */
  follow = (scope: SearchScope): (() => void) => {
    // The options must be set before refresh, which reads them at once.
    this.#options = memoryOptionsOf(scope);
    void this.refresh();
    return () => {
      this.#reading += 1;
      this.#stopSearch();
    };
  };

  refresh = async (): Promise<void> => {
    // Taking a number makes every earlier reading outdated, whether it later succeeds or fails.
    const mine = ++this.#reading;
    this.#change({ loading: true });
    const api = this.#api;
    try {
      // One rejected call fails the whole reading, while an answer with ok false only leaves its
      // own part empty.
      const [documents, summaries, sessions] = await Promise.all([
        loadMemoryDocuments(api, this.#options),
        api.memoryGetSummaries(this.#options),
        api.memoryListSessions(this.#options),
      ]);
      if (mine !== this.#reading) return;
      this.#sessions = sessions.ok ? sessions.sessions : [];
      const noteCatalog = [...documents, ...(summaries.ok ? summaries.notes : [])];
      this.#takeCatalogue({ summaries, noteCatalog });
    } catch {
      // An outdated failure must not wipe what a newer reading has found.
      if (mine !== this.#reading) return;
      this.#sessions = [];
      this.#takeCatalogue({ summaries: { ok: false, error: 'read-failed' }, noteCatalog: [] });
    }
  };

  setQuery = (query: string): void => {
    this.#change({ query });
    this.#search();
  };

  /**
   * Stops the search first, or a late answer would fill the results again. The catalogue stays as
   * it is.
   */
  reset = (): void => {
    this.#stopSearch();
    this.#change({ query: '', noteResults: [], sessionResults: [] });
  };

  #takeCatalogue(found: Pick<UnifiedSearchState, 'summaries' | 'noteCatalog'>): void {
    const { query, catalogRevision } = this.#state;
    this.#change({ ...found, catalogRevision: catalogRevision + 1, loading: false });
    // The new catalogue is in the state by now, and #showAll takes its notes from there. With
    // words in the query the old results may be outdated, so the search is asked again.
    if (query.trim() === '') this.#showAll();
    else this.#search();
  }

  #showAll(): void {
    this.#change({ noteResults: this.#state.noteCatalog, sessionResults: this.#sessions, loading: false });
  }

  #search(): void {
    // Even a blank query has to cancel the search before it, whose answer would otherwise replace
    // the full list.
    this.#stopSearch();
    const query = this.#state.query.trim();
    if (query === '') this.#showAll();
    else this.#timer = setTimeout(() => void this.#find(query), SEARCH_DELAY_MS);
  }

  #stopSearch(): void {
    clearTimeout(this.#timer);
    this.#searching += 1;
  }

  async #find(query: string): Promise<void> {
    // Only reads the number, since #search has already moved it on for this query.
    const mine = this.#searching;
    this.#change({ loading: true });
    // A failed search ends as one without matches, and the loading mark still goes away.
    const found = await this.#ask(query).catch(() => ({ noteResults: [], sessionResults: [] }));
    if (mine === this.#searching) this.#change({ ...found, loading: false });
  }

  /**
   * Notes and sessions are searched behind the api. The documents are read anew and filtered here,
   * and they come first in the results.
   */
  async #ask(query: string): Promise<Pick<UnifiedSearchState, 'noteResults' | 'sessionResults'>> {
    const api = this.#api;
    const [documents, notes, sessions] = await Promise.all([
      loadMemoryDocuments(api, this.#options),
      api.memorySearchEntries(query, this.#options),
      api.memorySearchSessions(query, this.#options),
    ]);
    // The query is matched as one piece of text without regard to case: 'locks' finds '#
    // Index\nLocks', but 'index locks' does not, because a line break stands between the words.
    const words = query.toLowerCase();
    const matching = documents.filter(({ filename, content }) =>
      `${filename}\n${content}`.toLowerCase().includes(words),
    );
    return { noteResults: [...matching, ...value(notes).notes], sessionResults: value(sessions).sessions };
  }

  #change(change: Partial<UnifiedSearchState>): void {
    this.#state = { ...this.#state, ...change };
    this.#changed.fire();
  }
}

/**
 * Turns a refused answer into an exception, so that #find handles it like a rejected call.
 */
function value<Payload extends object>(answer: IpcResult<Payload>): Payload {
  if (!answer.ok) throw new CodedError(answer.error, answer.message ?? answer.error);
  return answer;
}

export function useUnifiedSearch(api: SearchApi, scope: SearchScope) {
  const [search, setSearch] = useState(() => ({ api, store: new UnifiedSearch(api) }));
  // Setting state while drawing makes React draw again at once with the new store, before any
  // child sees the old one.
  if (search.api !== api) setSearch({ api, store: new UnifiedSearch(api) });
  const { store } = search;
  const key = searchScopeKey(scope);
  // The key stands for the scope, whose object is another one at every drawing.
  // oxlint-disable-next-line react-hooks/exhaustive-deps
  useEffect(() => store.follow(scope), [store, key]);
  // These are arrow functions held by the store, so they work without it in front and stay the
  // same between drawings.
  const { setQuery, refresh, reset } = store;
  return { ...useSyncExternalStore(store.subscribe, store.getSnapshot), setQuery, refresh, reset };
}
