/*
 * Fetches the review of the turn that is being followed and joins it with the file operations of
 * the chat. `follow` sets the turn, clears the state and calls `refresh`, which starts a fetch or,
 * while one runs, asks for one more round. An answer counts only while its turn object is still
 * the current one. The hook creates the store, follows the turn given by its props and hides what
 * no longer fits them.
 */
import { useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import type { ChatGroupSurface } from '../../../../../bridge/globals.ts';
import type { TurnReview } from '../../../../../contract/types/chat.ts';
import { Emitter } from '../../../../../shared/event.ts';
import { buildTurnChanges, type TurnChanges, type TurnChangeSources } from '../../transcript/changes/turn-changes.ts';

export interface ReviewedTurn {
  sessionId: string;
  streaming: boolean;
  /** Another value for each turn that has finished. */
  turnKey: number;
}

interface ReviewState {
  readonly review: TurnReview | undefined;
  readonly loading: boolean;
}

/**
 * Shared by all stores as their starting state, hence frozen.
 */
const NOTHING: ReviewState = Object.freeze({ review: undefined, loading: false });

/** What the latest finished turn changed in files, as the main process compares them. Never that of an earlier turn. */
export class LatestTurnReview {
  readonly #surface: Pick<ChatGroupSurface, 'chatGetTurnReview'>;
  readonly #changed = new Emitter<void>();
  #state = NOTHING;
  /** A new object for each turn: what an older one still brings is not wanted. */
  #turn: ReviewedTurn | undefined;
  /**
   * Speaks of the current turn only. A fetch for an older turn may still be running, but it
   * returns without touching the flags.
   */
  #isFetching = false;
  #fetchesAgain = false;

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): ReviewState => this.#state;

  constructor(surface: Pick<ChatGroupSurface, 'chatGetTurnReview'>) {
    this.#surface = surface;
  }

  readonly follow = (turn: ReviewedTurn): (() => void) => {
    // Without a conversation or during a running turn there is nothing to fetch, and `refresh`
    // returns at once.
    const hasReview = turn.sessionId !== '' && !turn.streaming;
    this.#turn = hasReview ? turn : undefined;
    // Reset even if an older fetch is under way. Otherwise `refresh` would only set the flag for
    // another round, and the older fetch returns before it reads that.
    this.#isFetching = false;
    this.#fetchesAgain = false;
    this.#update(NOTHING);
    this.refresh();
    return () => {
      // Clears only its own turn, so a late cleanup cannot end a newer one.
      if (this.#turn === turn) this.#turn = undefined;
    };
  };

  readonly refresh = (): void => {
    const turn = this.#turn;
    if (!turn) return;
    if (this.#isFetching) this.#fetchesAgain = true;
    else void this.#fetch(turn);
  };

  async #fetch(turn: ReviewedTurn): Promise<void> {
    // Compares the objects, not their values: following an equal turn again still makes the
    // earlier fetch unwanted.
    const isWanted = () => this.#turn === turn;
    this.#isFetching = true;
    // A refresh keeps the review it has on show while the new one is fetched.
    this.#update({ ...this.#state, loading: true });
    do {
      // Cleared before the request, so a refresh that comes during the wait leads to another
      // round.
      this.#fetchesAgain = false;
      // A failed call counts as no review, so the loop still ends and `loading` goes back to
      // false.
      const answer = await this.#surface.chatGetTurnReview(turn.sessionId).catch(() => undefined);
      if (!isWanted()) return;
      const review = answer?.ok && answer.review.sessionId === turn.sessionId ? answer.review : undefined;
      // Still loading, since another round may follow; the state is settled only after the loop.
      this.#update({ review, loading: true });
    } while (this.#fetchesAgain);
    this.#isFetching = false;
    this.#update({ ...this.#state, loading: false });
  }

  #update(state: ReviewState): void {
    this.#state = state;
    this.#changed.fire();
  }
}

export function useLatestTurnReview(
  surface: Pick<ChatGroupSurface, 'chatGetTurnReview'>,
  { sessionId, streaming, turnKey }: ReviewedTurn,
  { files, targets, workspaceRoot }: Omit<TurnChangeSources, 'review'>,
): TurnChanges & { onRefresh: () => void } {
  // Made once for each mounting, with the surface of the first render.
  const [store] = useState(() => new LatestTurnReview(surface));
  // The dependencies are plain values, so a render with the same turn does not fetch again. What
  // `follow` returns serves as the cleanup.
  useEffect(() => store.follow({ sessionId, streaming, turnKey }), [store, sessionId, streaming, turnKey]);
  const { review, loading } = useSyncExternalStore(store.subscribe, store.getSnapshot);
  return useMemo(() => {
    // Effects run after the render, so the store may still hold the review of the previous
    // conversation when the props already name the next.
    const current = !streaming && review?.sessionId === sessionId ? review : undefined;
    const shown = current && loading ? withoutReferences(current) : current;
    return { ...buildTurnChanges({ files, targets, workspaceRoot, review: shown }), onRefresh: store.refresh };
  }, [store, review, loading, streaming, sessionId, files, targets, workspaceRoot]);
}

/** Lines that are being compared anew may have moved: nothing can point at them now. */
const withoutReferences = (review: TurnReview): TurnReview => ({
  ...review,
  files: review.files.map((file) => ({ ...file, referenceable: false })),
});
