import { MainSurfaces } from './main-surfaces.ts';
import { OverlayFireQueue } from './overlay/overlay-fire-queue.ts';
import { PaneLayout } from './pane-layout.ts';
import { SideTabSinks } from './side-tab-sinks.ts';
import { defineSlots } from './slot-lists.ts';

export default defineSlots({
  services: [
    {
      key: 'shell',
      order: 10,
      create: ({ browserTabs }) => ({
        mainSurfaces: new MainSurfaces(browserTabs),
        paneLayout: new PaneLayout(),
        sideTabSinks: new SideTabSinks(),
        overlayQueue: new OverlayFireQueue(),
      }),
    },
  ],
});
