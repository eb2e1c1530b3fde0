import { lazy } from 'react';
import { defineSlots } from '../shell/slot-lists.ts';
import type { WindowServices } from '../shell/window-services.ts';
import { SidePanelOfChat } from './side-panel-slot.tsx';
import { PaneSidePanels } from './side-panels.ts';
import { SubAgentConversations } from './sub-agents/sub-agent-conversations.ts';

function createSidePanels(services: WindowServices): Partial<WindowServices> {
  const sidePanels = new PaneSidePanels(services);
  const open = (originSessionId: string, sessionId: string) => void sidePanels.openSideChat(originSessionId, sessionId);
  return { sidePanels, sideChats: { open }, subAgentConversations: new SubAgentConversations() };
}

export default defineSlots({
  services: [{ key: 'side-panels', order: 20, create: createSidePanels }],
  sidePanel: [{ key: 'previews', order: 10, view: SidePanelOfChat }],
  overlays: [
    {
      key: 'sub-agent-conversation',
      order: 50,
      view: lazy(() => import('./sub-agents/open-sub-agent-conversation.tsx')),
    },
  ],
});
