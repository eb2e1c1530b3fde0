import { useSyncExternalStore } from 'react';
import { useSurfaceNavigationState } from '../browser/web-panel/page-navigation.ts';
import { WebPanel } from '../browser/web-panel/web-panel.tsx';
import { useWindowService } from '../shell/window-services.ts';
import type { SidePanelStore } from './side-panel-store.ts';
import type { SideTab } from './tabs/side-tab.ts';

/** A web page beside a chat. */
export function SidePanelPage({ tab, panel, visible }: { tab: SideTab; panel: SidePanelStore; visible: boolean }) {
  const api = useWindowService('api');
  const registry = useWindowService('browserTabs')!;
  const { id: tabId, content, agentRequestId } = tab;
  const guest = useSyncExternalStore(registry.subscribe, () => registry.handle(tabId));
  const navigation = useSurfaceNavigationState(guest);
  const url = content?.source === 'browser' ? content.url : null;
  return (
    <WebPanel
      {...{ api, guest, navigation }}
      surface={{ tabId, url, ...(agentRequestId && { agentRequestId }) }}
      location="side-panel"
      attended={visible}
      onNavigate={(next) => panel.setUrl(tabId, next)}
    />
  );
}
