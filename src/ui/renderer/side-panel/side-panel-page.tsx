/*
 * Fits a side panel tab to the shared web panel. The tab id picks the page handle, the navigation
 * state is read from that handle, and a new address is written back to the panel under the same
 * id.
 */
import { usePageHandle, useSurfaceNavigationState } from '../browser/web-panel/page-navigation.ts';
import { WebPanel } from '../browser/web-panel/web-panel.tsx';
import { useWindowService } from '../shell/window-services.ts';
import type { SidePanelStore } from './side-panel-store.ts';
import type { SideTab } from './tabs/side-tab.ts';

interface SidePanelPageProps {
  tab: SideTab;
  panel: SidePanelStore;
  chatGroupId: string;
  visible: boolean;
}

/** A web page beside a chat. */
export function SidePanelPage({ tab, panel, chatGroupId, visible }: SidePanelPageProps) {
  const api = useWindowService('api');
  const { id: tabId, content, agentRequestId } = tab;
  const guest = usePageHandle(tabId);
  const navigation = useSurfaceNavigationState(guest);
  // Content from another source, or none at all, gives null, so the web panel is handed no
  // address.
  const url = content?.source === 'browser' ? content.url : null;
  return (
    <WebPanel
      {...{ api, guest, navigation }}
      composerGroupId={chatGroupId}
      surface={{ tabId, url, ...(agentRequestId && { agentRequestId }) }}
      location="side-panel"
      attended={visible}
      onNavigate={(next) => panel.setUrl(tabId, next)}
    />
  );
}
