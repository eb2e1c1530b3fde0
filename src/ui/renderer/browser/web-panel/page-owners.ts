/*
 * Connects the places that show web pages with the registry that keeps the pages alive and with
 * the hosts through which agents reach them. Changes in the side panels flow into `holdTabs`, so a
 * page lives as long as a panel lists its tab. One host is registered for the main area and two
 * for each pane, and the pane hosts come and go with the layout. When an agent loads a page, the
 * tab's owner is asked first, and only then is the page registered.
 */
import type { WindowServices } from '../../shell/window-services.ts';
import type { BrowserTabHost } from '../tabs/browser-tab-hosts.ts';

type Services = Pick<
  WindowServices,
  | 'browserTabs'
  | 'browserTabHosts'
  | 'chatGroups'
  | 'mainSurfaces'
  | 'paneLayout'
  | 'sidePanels'
  | 'sideTabSinks'
  | 'surfaceCommands'
>;

// Web pages are open in the main area and in the panels beside the chats. Here the panels say which ones they keep, and
// agents get at the tabs of both.
export function connectPageOwners(services: Services): void {
  const { browserTabs, browserTabHosts, mainSurfaces, paneLayout, sideTabSinks, surfaceCommands } = services;
  if (!browserTabs) return;
  const load = (tabId: string, url: string, bindRequestId: string) =>
    // Nobody may be looking at the tab, and the agent waits for its page.
    browserTabs.register({ tabId, url, bindRequestId }, () => 'native');

  // Serves only as an identity: all panels hold their tabs as one owner, so a tab that moves
  // between two of them is not let go.
  const panels = {};
  const holdPanelTabs = () => {
    // A pane whose panel has no sink yet simply adds no tabs.
    const records = paneLayout.getSnapshot().groups.flatMap(({ id }) => [...(sideTabSinks.get(id)?.snapshot() ?? [])]);
    const tabIds = records.filter(({ kind }) => kind === 'browser').map(({ tabId }) => tabId);
    browserTabs.holdTabs(panels, tabIds);
  };
  sideTabSinks.onChanged(holdPanelTabs);
  // Tabs may be open before the subscription exists, so the first state is taken over by hand.
  holdPanelTabs();

  browserTabHosts.registerBrowserTabHost({
    hasTab: (tabId) => mainSurfaces.get(tabId)?.kind === 'browser',
    selectTab: surfaceCommands.open,
    closeTab: surfaceCommands.close,
    // The main area belongs to no conversation.
    sessionId: () => undefined,
    openBeside(tabId, url, active) {
      const projectRoot = mainSurfaces.get(tabId)?.projectRoot;
      // A tab that is already gone has no project to open the new page in.
      if (projectRoot === undefined) return;
      const opened = mainSurfaces.create('browser', { url, projectRoot });
      if (active) surfaceCommands.open(opened.tabId);
    },
    loadAgentTab(tabId, url, requestId) {
      const isFree = mainSurfaces.loadAgent(tabId, url, requestId);
      // Registered only when the tab took the load; otherwise the page that is already there would
      // be sent to another address.
      if (isFree) load(tabId, url, requestId);
      return isFree;
    },
  });

  // By pane id, what takes that pane's hosts away again.
  const registered = new Map<string, () => void>();
  // Compares the layout with what is registered and changes only the difference, so it can run on
  // every layout change. Deleting from a `Map` while going through it is allowed and skips no
  // entry.
  const followPanes = () => {
    const paneIds = new Set(paneLayout.getSnapshot().groups.map(({ id }) => id));
    for (const [paneId, unregister] of registered) {
      if (paneIds.has(paneId)) continue;
      unregister();
      registered.delete(paneId);
    }
    for (const paneId of paneIds) {
      if (registered.has(paneId)) continue;
      // The function is handed over without its object, so it must not depend on `this`.
      const stops = panelHosts(services, paneId, load).map(browserTabHosts.registerBrowserTabHost);
      registered.set(paneId, () => stops.forEach((stop) => stop()));
    }
  };
  paneLayout.subscribe(followPanes);
  followPanes();
}

/** The chat of a pane and the side chat in its panel both open their pages in that panel. */
function panelHosts(
  { chatGroups, sidePanels, surfaceCommands }: Services,
  paneId: string,
  load: (tabId: string, url: string, requestId: string) => void,
): BrowserTabHost[] {
  // Read anew on each call, because the pane can change its conversation while the host stays
  // registered.
  const chat = () => chatGroups.read(paneId);
  return [() => chat()?.currentSessionId, () => chat()?.sideChat?.sessionId ?? ''].map((sessionId) => ({
    sessionId,
    // The panel is looked up each time as well; without one the pane has no tabs.
    hasTab: (tabId) => sidePanels.get(paneId)?.hasPage(tabId) ?? false,
    selectTab: surfaceCommands.open,
    closeTab: (tabId) => sidePanels.get(paneId)?.close(tabId),
    openBeside: (_tabId, url) => sidePanels.get(paneId)?.openPinned({ source: 'browser', url }),
    openAgentTab(url, requestId, active) {
      const tabId = sidePanels.get(paneId)?.openAgentPage(url, requestId, active);
      // Without a tab id no tab was opened, and a page registered anyway would belong to nobody.
      if (tabId !== undefined) load(tabId, url, requestId);
    },
    loadAgentTab(tabId, url, requestId) {
      const isFree = sidePanels.get(paneId)?.loadAgentPage(tabId, url, requestId) ?? false;
      if (isFree) load(tabId, url, requestId);
      return isFree;
    },
  }));
}
