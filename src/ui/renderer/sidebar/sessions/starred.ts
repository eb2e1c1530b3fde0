/*
 * Keeps the user's stars and answers whether a transcript entry or a whole session has one. An
 * entry leads to its message id, that to a place in the session's history, and the place to a star
 * id. Places are read from the history on demand and cached by session. A toggle adds or removes
 * through the API and then reads the whole list again, so the index follows what is stored.
 */
import { useSyncExternalStore } from 'react';
import type { StarredMessage } from '../../../../shared/session-rows.ts';
import { t } from '../../../../i18n/runtime.ts';
import { Emitter } from '../../../../shared/event.ts';
import { shortSessionId } from '../../../../shared/session-ids.ts';
import type { TranscriptEntries } from '../../../../shared/transcript-entries.ts';
import type { QorApi } from '../../qor-api.ts';
import { useWindowService } from '../../shell/window-services.ts';

type StarredApi = Pick<QorApi, 'starredList' | 'starredAdd' | 'starredRemove' | 'chatSessionHistory'>;

declare module '../../shell/window-services.ts' {
  interface WindowServices {
    starred: Starred;
  }
}

/**
 * Lies outside the history's places, so one index can hold both kinds of star; the test for
 * messageIndex >= 0 tells them apart.
 */
const WHOLE_CONVERSATION = -1;

// The messages and conversations that the user starred. A star stands at the place of its message in the history, which a
// transcript does not know: it shows several messages as one entry. So places are looked up by the ids of messages.
export class Starred {
  readonly #api: StarredApi;
  readonly #changed = new Emitter<void>();
  readonly #places = new Map<string, ReadonlyMap<string, number>>();
  readonly #reading = new Set<string>();
  #starred: readonly StarredMessage[] = [];
  /**
   * Keyed by session and place, such as "s1:3" for a message or "s1:-1" for the whole
   * conversation. Rebuilt with each new list.
   */
  #idByPlace: ReadonlyMap<string, string> = new Map();

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): readonly StarredMessage[] => this.#starred;

  constructor(api: StarredApi) {
    this.#api = api;
    this.refreshStarred().catch((error: unknown) => console.warn('[qor] the stars could not be read:', error));
  }

  refreshStarred = async (): Promise<void> => {
    const starred = await this.#api.starredList();
    if (!Array.isArray(starred)) return; // refused: the list from before stays
    this.#starred = starred;
    this.#idByPlace = new Map(starred.map(({ sessionId, messageIndex, id }) => [`${sessionId}:${messageIndex}`, id]));
    this.#changed.fire();
  };

  isEntryStarred = (entryIndex: number, entries: TranscriptEntries, sessionId: string): string | null => {
    const message = messageAt(entries, entryIndex);
    // A session without starred messages never causes its history to be read from here.
    if (!message || !this.#starred.some((star) => star.sessionId === sessionId && star.messageIndex >= 0)) return null;
    const places = this.#places.get(sessionId);
    // The answer is null until the places have arrived. After a failed read nothing is cached, so
    // the next call tries again.
    if (!places) void this.#readPlaces(sessionId).catch(() => {}); // its stars stay hidden
    return this.#idAt(sessionId, places?.get(message.messageId));
  };

  handleToggleStar = async (entryIndex: number, entries: TranscriptEntries, sessionId: string): Promise<void> => {
    const message = messageAt(entries, entryIndex);
    if (!message) return;
    try {
      // Reads the history again even when places are cached, since the message may be newer than
      // they are.
      const places = await this.#readPlaces(sessionId);
      const messageIndex = places.get(message.messageId);
      // The message is not in the history, so there is no place for a star.
      if (messageIndex === undefined) return;
      await this.#toggle({ sessionId, messageIndex, role: message.kind, text: message.text });
    } catch (error) {
      console.warn('[useStarred] toggle failed', error);
    }
  };

  isSessionStarred = (sessionId: string): string | null => this.#idAt(sessionId, WHOLE_CONVERSATION);

  handleToggleSessionStar = async (sessionId: string, title?: string): Promise<void> => {
    const text = title?.trim() || t('useStarred.sessionFallbackText', { sessionId: shortSessionId(sessionId) });
    try {
      await this.#toggle({ sessionId, messageIndex: WHOLE_CONVERSATION, role: 'session', text });
    } catch (error) {
      console.warn('[useStarred] session toggle failed', error);
    }
  };

  async #toggle(star: Omit<StarredMessage, 'id' | 'starredAt'>): Promise<void> {
    // The index decides the direction: a known id means remove, none means add.
    const id = this.#idAt(star.sessionId, star.messageIndex);
    if (id) await this.#api.starredRemove({ id });
    else await this.#api.starredAdd(star);
    await this.refreshStarred();
  }

  #idAt(sessionId: string, messageIndex: number | undefined): string | null {
    // Compared with undefined because place 0, the first message, is valid.
    return (messageIndex !== undefined && this.#idByPlace.get(`${sessionId}:${messageIndex}`)) || null;
  }

  async #readPlaces(sessionId: string): Promise<ReadonlyMap<string, number>> {
    // While a read is under way, further callers get the earlier places or an empty map. This
    // keeps a transcript with many entries from sending one request for each.
    if (this.#reading.has(sessionId)) return this.#places.get(sessionId) ?? new Map();
    this.#reading.add(sessionId);
    try {
      const { messages } = await this.#api.chatSessionHistory(sessionId);
      const places = new Map(messages.flatMap(({ messageId, index }) => (messageId ? [[messageId, index]] : [])));
      this.#places.set(sessionId, places);
      this.#changed.fire();
      return places;
    } finally {
      // Also runs after a failure; otherwise the session would count as being read for good and
      // its places could not be fetched again.
      this.#reading.delete(sessionId);
    }
  }
}

function messageAt(entries: TranscriptEntries, index: number) {
  // An index out of range gives undefined, which the check below turns away together with kinds
  // other than user and assistant.
  const entry = entries[index];
  if (entry?.kind !== 'user' && entry?.kind !== 'assistant') return undefined;
  const { kind, text, messageId } = entry;
  return messageId ? { kind, text, messageId } : undefined;
}

export function useStarred() {
  const store = useWindowService('starred');
  const starred = useSyncExternalStore(store.subscribe, store.getSnapshot);
  const { refreshStarred, isEntryStarred, handleToggleStar, isSessionStarred, handleToggleSessionStar } = store;
  return { starred, refreshStarred, isEntryStarred, handleToggleStar, isSessionStarred, handleToggleSessionStar };
}
