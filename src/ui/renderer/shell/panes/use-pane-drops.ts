/*
 * Turns a drop on a pane into a command to the service in charge of what was dropped: the layout
 * for panes, the surface commands for tabs, the conversation actions for sessions.
 */
import type { PaneDrop } from './pane-drag.ts';
import type { PaneAxis, PaneTarget } from './pane-tree.ts';
import { useWindowService } from '../window-services.ts';

// What a pane does with the pane, tab or conversation that is dropped on it.
export function usePaneDrops(paneId: string) {
  const layout = useWindowService('paneLayout');
  const surfaces = useWindowService('surfaceCommands');
  const conversations = useWindowService('conversationActions');
  return {
    fits: (axis: PaneAxis) => layout.splitFits(paneId, axis),
    take: (drop: PaneDrop, target: PaneTarget): void => {
      switch (drop.kind) {
        case 'pane':
          layout.movePane(drop.paneId, paneId, target);
          break;
        case 'tab':
          surfaces.dropTab(drop.payload.tabId, drop.payload.from, paneId, target);
          break;
        case 'session':
          // Opening is asynchronous and is not awaited, so take returns before the conversation is
          // there.
          void conversations.openAt(paneId, target, drop.sessionId);
          break;
      }
    },
  };
}
