/*
 * Tells for a conversation whether it is responding and how many answers it waits for. Open chat
 * tiles are asked first, and the listed row fills in where no tile shows the conversation.
 */
import { useMemo, useSyncExternalStore } from 'react';
import { useAttention } from '../../shell/use-attention.ts';
import { useWindowService } from '../../shell/window-services.ts';
import type { SessionRow } from '../sessions/sessions-list.ts';

/** What each conversation does at this moment. */
export function useSessionStates() {
  const chatGroups = useWindowService('chatGroups');
  const tiles = useSyncExternalStore(chatGroups.subscribeTiles, chatGroups.readTiles);
  const { sessionIds: waiting } = useAttention();
  return useMemo(() => {
    // A tile that is not streaming outweighs a row still marked as running. Attention without a
    // tile counts as 1.
    const tileOf = (id: string) => tiles.find(({ sessionId }) => sessionId === id);
    return {
      isResponding: ({ id, running = false }: SessionRow) => tileOf(id)?.streaming ?? running,
      /** How many answers it waits for, or 0. */
      waitingFor: ({ id, attention }: SessionRow) =>
        waiting.has(id) || attention ? Math.max(1, tileOf(id)?.askQuestions.length ?? 0) : 0,
    };
  }, [tiles, waiting]);
}
