import { use, useCallback, useSyncExternalStore } from 'react';
import type { Neighbours } from './neighbours.ts';
import { WindowServicesContext } from './window-services.ts';

const silent = () => () => {};

/** What the window knows of the chat in a pane without looking into its entries. */
export function useChatTile(paneId: string) {
  const { chatGroups } = use(WindowServicesContext) as Partial<Neighbours>;
  const read = useCallback(
    () => chatGroups?.readTiles().find((tile) => tile.chatGroupId === paneId),
    [chatGroups, paneId],
  );
  return useSyncExternalStore(chatGroups?.subscribeTiles ?? silent, read);
}
