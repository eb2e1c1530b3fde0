/*
 * Keeps the latest memory notices of one conversation and carries out their undo. Events from the
 * API are filtered by session, numbered and appended, and the hook hands the list to React.
 * Changes go through #replace, which swaps the array and then tells the listeners. An undo finds
 * its notice again by key after the wait, since the list may have changed meanwhile.
 */
import { useEffect, useState, useSyncExternalStore } from 'react';
import { Emitter } from '../../../../../shared/event.ts';
import type { MemorySkipReason, SavedMemory } from '../../../../../shared/memory-save-result.ts';
import type { QorApi } from '../../../qor-api.ts';

export type MemoryNoticeState =
  | { kind: 'saved'; result: SavedMemory }
  | { kind: 'skipped'; reason: MemorySkipReason }
  | { kind: 'undone'; op: SavedMemory['op']; title: string }
  | { kind: 'not-undone'; why: 'changed' | 'expired'; title: string };

export interface MemoryNotice {
  readonly key: number;
  readonly state: MemoryNoticeState;
  /** The message that it was learned from. */
  readonly anchorMessageId?: string;
  readonly busy?: boolean;
  /** Worth another try. */
  readonly undoFailed?: boolean;
  readonly detailOpen?: boolean;
}

type MemoryApi = Pick<QorApi, 'onMemorySaveResult' | 'memoryUndo'>;

const MAX_NOTICES = 3;

/** What the agent has just remembered of a conversation, and how the user takes it back. */
export class MemorySaveNotices {
  readonly #api: MemoryApi;
  readonly #changed = new Emitter<void>();
  #notices: readonly MemoryNotice[] = [];
  /**
   * Not reset by follow, so a late undo answer from an earlier conversation finds no notice with
   * its key in the new list.
   */
  #lastKey = 0;

  readonly subscribe = this.#changed.event;
  /**
   * The array is replaced and never changed in place, because useSyncExternalStore compares
   * snapshots by identity.
   */
  readonly getSnapshot = (): readonly MemoryNotice[] => this.#notices;

  constructor(api: MemoryApi) {
    this.#api = api;
  }

  /**
   * Empties the list before listening, so notices of the conversation before do not stay. The
   * caller must run the returned function to stop listening.
   */
  follow = (sessionId: string): (() => void) => {
    this.#replace([]);
    return this.#api.onMemorySaveResult((event) => {
      if (event.sessionId !== sessionId) return;
      const { result, anchorMessageId } = event;
      this.#lastKey += 1;
      const state: MemoryNoticeState =
        result.status === 'saved' ? { kind: 'saved', result } : { kind: 'skipped', reason: result.reason };
      const notice = { key: this.#lastKey, state, ...(anchorMessageId && { anchorMessageId }) };
      // With keys 1, 2 and 3 present, a fourth notice leaves 2, 3 and 4.
      this.#replace([...this.#notices, notice].slice(-MAX_NOTICES));
    });
  };

  undo = async (key: number): Promise<void> => {
    const state = this.#notices.find((notice) => notice.key === key)?.state;
    if (state?.kind !== 'saved' || !state.result.undoToken) return;
    const { undoToken, entry } = state.result;
    this.#update(key, (notice) => ({ ...notice, busy: true, undoFailed: false }));
    // A rejected call becomes undefined and is then treated like 'write-failed': the notice stays
    // saved, with its token, and can be tried again.
    const answer = await this.#api.memoryUndo(undoToken).catch(() => undefined);
    if (!answer || (!answer.ok && answer.error === 'write-failed')) {
      this.#update(key, (notice) => ({ ...notice, busy: false, undoFailed: true }));
      return;
    }
    const { title } = entry;
    // Errors other than 'write-failed' are final. 'changed' keeps its name, and the rest, such as
    // 'not-found', become 'expired'.
    const next: MemoryNoticeState = answer.ok
      ? { kind: 'undone', op: answer.undone as SavedMemory['op'], title }
      : { kind: 'not-undone', why: answer.error === 'changed' ? 'changed' : 'expired', title };
    // Built anew rather than spread, so busy, undoFailed and the token fall away and a second undo
    // returns at once.
    this.#update(key, ({ anchorMessageId }) => ({ key, state: next, ...(anchorMessageId && { anchorMessageId }) }));
  };

  dismiss = (key: number): void => this.#replace(this.#notices.filter((notice) => notice.key !== key));

  toggleDetail = (key: number): void => this.#update(key, (notice) => ({ ...notice, detailOpen: !notice.detailOpen }));

  #update(key: number, change: (notice: MemoryNotice) => MemoryNotice): void {
    this.#replace(this.#notices.map((notice) => (notice.key === key ? change(notice) : notice)));
  }

  #replace(notices: readonly MemoryNotice[]): void {
    this.#notices = notices;
    this.#changed.fire();
  }
}

export function useMemorySaveNotices(api: MemoryApi, sessionId: string) {
  const [store] = useState(() => new MemorySaveNotices(api));
  // On a change of session the cleanup ends the old subscription before the new one starts.
  useEffect(() => store.follow(sessionId), [store, sessionId]);
  const notices = useSyncExternalStore(store.subscribe, store.getSnapshot);
  // These are arrow function fields, so they keep their this when taken off the store.
  const { undo, dismiss, toggleDetail } = store;
  return { notices, undo, dismiss, toggleDetail };
}
