/*
 * Hands list, add and remove requests for starred messages to the store, and checks the field
 * types of an entry before adding it.
 */
import { CHANNELS } from '../../../contract/channels.ts';
import type { StarredStore } from '../../sessions/starred-store.ts';
import type { Ipc } from '../handle.ts';

interface StarredNeeds extends Pick<Ipc, 'handle'> {
  readonly starredStore: StarredStore;
}

export function registerStarredIpc({ handle, starredStore }: StarredNeeds): void {
  handle(CHANNELS.starred.list, {}, () => starredStore.list());
  handle(CHANNELS.starred.add, {}, (_sender, entry) => {
    const { sessionId, messageIndex, role, text } = entry;
    // A missing field fails here, as does an index of 1.5 or '3'. An empty text passes.
    const isValid =
      [sessionId, role, text].every((value) => typeof value === 'string') && Number.isSafeInteger(messageIndex);
    return isValid ? starredStore.add({ sessionId, messageIndex, role, text }) : { ok: false, error: 'invalid-star' };
  });
  handle(CHANNELS.starred.remove, {}, (_sender, { id }) => starredStore.remove(id));
}
