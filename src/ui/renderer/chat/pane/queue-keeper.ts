import type { MessageQueueStore } from '../state/message-queue-store.ts';
import type { PaneSessions } from './pane-sessions.ts';

type Waiting = readonly { text: string; appSource?: string }[];

/** What was queued in a conversation waits there while the pane shows another one. It was not said to that one. */
export function keepQueueWithConversation(
  sessions: Pick<PaneSessions, 'subscribe' | 'getSnapshot'>,
  store: Pick<MessageQueueStore, 'takeAll' | 'add'>,
): () => void {
  const away = new Map<string, Waiting>();
  let shown = sessions.getSnapshot().currentSessionId;
  return sessions.subscribe(() => {
    const { currentSessionId } = sessions.getSnapshot();
    if (currentSessionId === shown) return;
    const pending = store.takeAll();
    if (pending.length > 0) away.set(shown, pending);
    shown = currentSessionId;
    for (const { text, appSource } of away.get(shown) ?? []) store.add(text, appSource);
    away.delete(shown);
  });
}
