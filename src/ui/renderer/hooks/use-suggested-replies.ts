import { useEffect, useSyncExternalStore } from 'react';
import type { ChatStreamFrame } from '../../../shared/chat-stream-frame.ts';
import { type QorApi, requireQorApi } from '../qor-api.ts';

// The next message that the model proposes to the user. It answers the main chat, so no other pane may offer it.
export interface SuggestedReply {
  readonly text: string | null;
  readonly isDismissed: boolean;
}

const NONE: SuggestedReply = Object.freeze({ text: null, isDismissed: false });
/** One press of Tab must never prepare a command, a shell escape or an assignment. */
const RUNS_SOMETHING = /^(?:\/\S*|!\S*|\$[A-Za-z_][A-Za-z0-9_]*=)/;

export class SuggestedReplies {
  readonly #listeners = new Set<() => void>();
  #state = NONE;
  /** The user waved one away: the next ones stay out of sight too, until the user sends something. */
  #staysDismissed = false;
  #isFollowing = false;

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  readonly getSnapshot = (): SuggestedReply => this.#state;

  /** Follows the main chat from the first call on. */
  follow(api: Pick<QorApi, 'onChatStream'>): void {
    if (this.#isFollowing) return;
    api.onChatStream((frame) => this.#take(frame));
    this.#isFollowing = true;
  }

  readonly dismiss = (): void => {
    if (this.#state.text === null || this.#state.isDismissed) return;
    this.#staysDismissed = true;
    this.#change({ ...this.#state, isDismissed: true });
  };

  readonly clearDismissal = (): void => {
    this.#staysDismissed = false;
  };

  readonly take = (): void => {
    if (this.#state !== NONE) this.reset();
  };

  readonly reset = (): void => {
    this.#staysDismissed = false;
    this.#change(NONE);
  };

  #take(frame: ChatStreamFrame): void {
    if (frame.type === 'user_message') this.#change(NONE); // what was proposed answers an older turn
    if (frame.type !== 'suggested_replies') return;
    const reply: unknown = frame.reply;
    const isUsable = typeof reply === 'string' && reply.trim() !== '' && !RUNS_SOMETHING.test(reply.trim());
    this.#change(isUsable ? { text: reply, isDismissed: this.#staysDismissed } : NONE);
  }

  #change(state: SuggestedReply): void {
    if (state === this.#state) return;
    this.#state = state;
    for (const listener of [...this.#listeners]) listener();
  }
}

export const suggestedReplies = new SuggestedReplies();

export function useSuggestedReplies(): SuggestedReply {
  useEffect(() => {
    try {
      suggestedReplies.follow(requireQorApi());
    } catch {
      // a page without the bridge has no chat; a later view tries again
    }
  }, []);
  return useSyncExternalStore(suggestedReplies.subscribe, suggestedReplies.getSnapshot);
}
