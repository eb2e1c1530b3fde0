import type { ChatGroupRegistry } from '../chat/state/chat-group-registry.ts';
import type { ChatGroupSnapshot } from '../chat/state/chat-group-state.ts';

/** The chat of a pane, once it is there: that of a new pane starts a moment after the pane. */
export function chatOf(
  groups: Pick<ChatGroupRegistry, 'read' | 'subscribe'>,
  chatGroupId: string,
): Promise<ChatGroupSnapshot> {
  return new Promise((resolve) => {
    const settle = () => {
      const chat = groups.read(chatGroupId);
      if (!chat) return;
      stop();
      resolve(chat);
    };
    const stop = groups.subscribe(chatGroupId, settle);
    settle();
  });
}
