import type { ComposerDraft } from '../composer/composer-draft.ts';
import { joinedText, type MessageQueueStore, type QueuedMessage } from '../state/message-queue-store.ts';
import type { PaneSessions } from './pane-sessions.ts';

/** What was queued in a conversation waits there while the pane shows another one. It was not said to that one. */
export class QueueKeeper {
  readonly #away = new Map<string, readonly QueuedMessage[]>();

  /** What waits in the conversations that the pane does not show. */
  readonly getAway = (): QueuedMessage[] => [...this.#away.values()].flat();

  follow(
    sessions: Pick<PaneSessions, 'subscribe' | 'getSnapshot'>,
    store: Pick<MessageQueueStore, 'getPending' | 'takeAll' | 'add'>,
  ): () => void {
    let shown = sessions.getSnapshot().currentSessionId;
    return sessions.subscribe(() => {
      const { currentSessionId } = sessions.getSnapshot();
      if (currentSessionId === shown) return;
      const pending = store.getPending();
      if (pending.length > 0) this.#away.set(shown, pending); // before the queue tells that it is empty
      store.takeAll();
      shown = currentSessionId;
      const back = this.#away.get(shown) ?? [];
      this.#away.delete(shown);
      for (const { text, appSource } of back) store.add(text, appSource);
    });
  }
}

/** A message that is too old to go out by itself is still the user's text: it goes back to where it was written. */
export const returnExpired = (
  store: Pick<MessageQueueStore, 'onExpired'>,
  draft: Pick<ComposerDraft, 'append'>,
): (() => void) =>
  store.onExpired((items) => {
    const text = joinedText(items.filter(({ appSource }) => appSource === undefined));
    if (text !== '') queueMicrotask(() => draft.append(text)); // what is just being sent goes without it
  });
