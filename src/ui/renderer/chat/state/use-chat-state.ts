import { useEffect, useLayoutEffect, useState, useSyncExternalStore } from 'react';
import { MAIN_CHAT_GROUP_ID } from '../../../../contract/app-contract.ts';
import { useWindowService } from '../../shell/window-services.ts';
import { ChatController, type ChatPlace, type ChatState } from './chat-controller.ts';

/**
 * The chat of a pane, the same object as long as the pane stands. Read it with `useChatValue`; tell it with
 * `useChatPlace` which conversation the pane shows, or the window learns nothing of it.
 */
export function useChatState(chatGroupId: string): ChatController {
  const api = useWindowService('api');
  const registry = useWindowService('chatGroups');
  const signals = useWindowService('accessibilitySignals');
  const [chat] = useState(
    () =>
      new ChatController({
        chatGroupId,
        surface: chatGroupId === MAIN_CHAT_GROUP_ID ? api : api.chatGroup(chatGroupId),
        events: api,
        registry,
        signals,
      }),
  );
  useEffect(() => chat.start(), [chat]);
  return chat;
}

/** Draws anew only when the selected value changes: select a field, never a new object. */
export const useChatValue = <Value>(chat: ChatController, select: (state: ChatState) => Value): Value =>
  useSyncExternalStore(chat.subscribe, () => select(chat.getSnapshot()));

export function useChatPlace(chat: ChatController, place: ChatPlace): void {
  useLayoutEffect(() => chat.setPlace(place));
}
