/*
 * Registers the side panel's services and views with the window's slots. One factory creates the
 * panels of the panes, the way to open a side chat and the sub-agent conversations; the other ties
 * the lifetime of pane chats to the tabs that exist.
 */
import { lazy } from 'react';
import { defineSlots } from '../shell/slot-lists.ts';
import type { WindowServices } from '../shell/window-services.ts';
import { SidePanelOfChat } from './side-panel-slot.tsx';
import { PaneChats } from './work-panel/pane-chats.ts';
import { PaneSidePanels } from './side-panels.ts';
import { SubAgentConversations } from './sub-agents/sub-agent-conversations.ts';

function createSidePanels(services: WindowServices): Partial<WindowServices> {
  const sidePanels = new PaneSidePanels(services);
  const open = (originSessionId: string, sessionId: string) => void sidePanels.openSideChat(originSessionId, sessionId);
  return { sidePanels, sideChats: { open }, subAgentConversations: new SubAgentConversations() };
}

function createPaneChats({ api, mainSurfaces, sideTabSinks, paneLayout }: WindowServices): Partial<WindowServices> {
  const paneChats = new PaneChats(api.sideChat);
  const follow = () => {
    const inPanels = paneLayout.getSnapshot().groups.flatMap(({ id }) => [...(sideTabSinks.get(id)?.snapshot() ?? [])]);
    // A chat is kept while its tab is in the main surfaces or in a pane's panel: with t1 in the
    // first and t2 in the second, both stay. A pane without a registered sink adds no ids.
    paneChats.keepOnly(new Set([...mainSurfaces.getSnapshot(), ...inPanels].map(({ tabId }) => tabId)));
  };
  // The microtask runs after the current synchronous work, so a release followed at once by an
  // adopt is seen as finished.
  mainSurfaces.subscribe(() => queueMicrotask(follow)); // a tab that moves is nowhere for a moment
  sideTabSinks.onChanged(() => queueMicrotask(follow));
  return { paneChats };
}

export default defineSlots({
  services: [
    { key: 'side-panels', order: 20, create: createSidePanels },
    { key: 'pane-chats', order: 30, create: createPaneChats },
  ],
  sidePanel: [{ key: 'previews', order: 10, view: SidePanelOfChat }],
  overlays: [
    {
      key: 'sub-agent-conversation',
      order: 50,
      view: lazy(() => import('./sub-agents/open-sub-agent-conversation.tsx')),
    },
  ],
});
