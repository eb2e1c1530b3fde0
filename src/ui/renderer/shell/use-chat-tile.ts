import { useCallback, useSyncExternalStore } from 'react';
import type { ChatGroupTile } from '../chat/state/chat-group-state.ts';
import { useWindowService } from './window-services.ts';

/** What the window knows of the chat in a pane without looking into its entries. */
export function useChatTile(paneId: string): ChatGroupTile | undefined {
  const groups = useWindowService('chatGroups');
  const read = useCallback(() => groups.readTiles().find((tile) => tile.chatGroupId === paneId), [groups, paneId]);
  return useSyncExternalStore(groups.subscribeTiles, read);
}
