/*
 * Shows the web page of one main tab in a pane, with its side chat and work panel. The tab id
 * leads to the stored surface and to the handle of the live page; what the page reports wins over
 * what is stored. Navigation by the user goes the other way, from the panel into `mainSurfaces`.
 */
import { useI18n } from '../../i18n-provider.tsx';
import { EmptyState } from '../../kit/empty-state.tsx';
import { PaneFrame } from '../../shell/panes/pane-frame.tsx';
import type { MainViewProps } from '../../shell/slots.ts';
import { type MainSurface, useMainSurfaces } from '../../shell/surfaces/main-surfaces.ts';
import { useWindowService } from '../../shell/window-services.ts';
import { hostOf } from '../../side-panel/tabs/side-tab-title.ts';
import { PaneChatToggle } from '../../side-panel/work-panel/chat-toggle.tsx';
import { usePaneChat } from '../../side-panel/work-panel/pane-chats.ts';
import { PaneWorkPanel } from '../../side-panel/work-panel/pane-work-panel.tsx';
import { usePageHandle, useSurfaceNavigationState } from './page-navigation.ts';
import { WebPanel } from './web-panel.tsx';

/** A web page in a pane. */
export default function WebPane({ surface: tabId, paneId, focused }: MainViewProps) {
  const { t } = useI18n();
  // Finds nothing once the tab has been closed while the pane still names it; the empty state is
  // shown then.
  const surface = useMainSurfaces().find((open) => open.tabId === tabId);
  // The key gives each tab a component of its own, so no local state of one page carries over when
  // the pane changes tabs.
  if (surface) return <OpenPage key={tabId} {...{ surface, paneId, focused }} />;
  return (
    <PaneFrame title={t('sidebar.view.web')} icon="globe">
      <EmptyState title={t('mainPanels.webGone')} />
    </PaneFrame>
  );
}

/**
 * Separate from `WebPane` so that its hooks run only for a tab that exists.
 */
function OpenPage({ surface, paneId, focused }: { surface: MainSurface } & Pick<MainViewProps, 'paneId' | 'focused'>) {
  const { t } = useI18n();
  const api = useWindowService('api');
  const surfaces = useWindowService('mainSurfaces');
  const { tabId, ordinal, url } = surface;
  const guest = usePageHandle(tabId);
  const navigation = useSurfaceNavigationState(guest);
  // Until the page reports an address, the stored one is used; a stored null becomes undefined, as
  // for a tab that has none.
  const address = navigation.url ?? url ?? undefined;
  const host = address && hostOf(address);
  const chat = usePaneChat(tabId);
  // The first text that isn't empty wins. A title of blanks only is trimmed to nothing and gives
  // way to the host, and a tab without an address gets the general name with its number, such as
  // "Web 2" where the translation is "Web" and `ordinal` is 2.
  const title = navigation.title?.trim() || host || `${t('sidebar.view.web')} ${ordinal}`;
  return (
    <PaneFrame
      title={title}
      icon="globe"
      description={address}
      trailing={<PaneChatToggle kind="browser" tabId={tabId} />}
    >
      <WebPanel
        {...{ api, surface, guest, navigation }}
        location={`pane:${paneId}`}
        attended={focused}
        {...(chat.open && { composerGroupId: `side:pane:${paneId}` })}
        onNavigate={(next) => surfaces.setUrl(tabId, next)}
      />
      <PaneWorkPanel
        surface={{
          kind: 'browser',
          tabId,
          name: title,
          ...(host && host !== title && { detail: host, detailTitle: address! }),
        }}
        changesTab={null}
      />
    </PaneFrame>
  );
}
