import type { WindowServices } from '../shell/window-services.ts';

type Places = Pick<WindowServices, 'mainSurfaces' | 'sideTabSinks' | 'paneLayout'>;

/** Whether the window still has the tab: in its main area or in the side panel of a pane. */
export const isTabOpen =
  ({ mainSurfaces, sideTabSinks, paneLayout }: Places) =>
  (tabId: string): boolean =>
    mainSurfaces.get(tabId) !== undefined ||
    paneLayout.getSnapshot().groups.some(({ id }) =>
      sideTabSinks
        .get(id)
        ?.snapshot()
        .some((tab) => tab.tabId === tabId),
    );
