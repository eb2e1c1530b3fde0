/*
 * Subscribes to the chat tiles, sessions, approvals, claims and overlay queue, and recomputes who
 * needs attention when one of them changes. Stores that the window lacks count as empty.
 */
import { use, useMemo, useSyncExternalStore } from 'react';
import { type AttentionAttribution, attributeAttention } from './attention.ts';
import { useOverlayFireQueue } from './overlay/overlay-fire-queue.ts';
import { useWindowService, WindowServicesContext } from './window-services.ts';

/**
 * One shared array, because a new one at each snapshot read would look like a change and render
 * without end.
 */
const nothing: readonly never[] = [];
const silent = () => () => {};

export function useAttention(): AttentionAttribution<{ sessionId?: string }> {
  const chatGroups = useWindowService('chatGroups');
  const services = use(WindowServicesContext);
  const { sessionsList, approvals, claims } = services;
  const { queue } = useOverlayFireQueue();
  const tiles = useSyncExternalStore(chatGroups.subscribeTiles, chatGroups.readTiles);
  const sessions = useSyncExternalStore(
    sessionsList?.subscribe ?? silent,
    () => sessionsList?.getSnapshot().sessions ?? nothing,
  );
  const pending = useSyncExternalStore(approvals?.subscribe ?? silent, () => approvals?.getSnapshot() ?? nothing);
  const version = useSyncExternalStore(claims?.subscribe ?? silent, () => claims?.readVersion() ?? 0);
  return useMemo(
    () =>
      attributeAttention({
        tiles,
        sessions,
        approvals: pending,
        overlayCards: queue,
        // Claims are looked up through `ownerOf`, whose result the memo cannot watch; `version`
        // among its dependencies forces the new lookup. At version 0 no session counts as claimed.
        isClaimed: (sessionId) => version > 0 && Boolean(claims?.ownerOf({ sessionId })),
      }),
    [tiles, sessions, pending, queue, version, claims],
  );
}
