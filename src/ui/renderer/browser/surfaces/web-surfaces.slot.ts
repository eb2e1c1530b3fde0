/*
 * Gives the shell the services that keep and steer browser tabs, and the overlay in which their
 * pages lie.
 */
import { defineSlots } from '../../shell/slot-lists.ts';
import { BrowserTabHosts } from '../tabs/browser-tab-hosts.ts';
import { BrowserTabRegistry } from '../tabs/browser-tab-registry.ts';
import { SessionTabBindingsStore } from './session-tab-bindings.ts';
import { WebSurfaceLayer } from './web-surface-layer.tsx';

export default defineSlots({
  // The shell, which comes later, says from its start on which pages are open.
  services: [
    {
      key: 'browser-tabs',
      order: 5,
      create({ api }) {
        // One registry has to serve both the titles and the hosts: with two, an operation would
        // act on tabs that the titles never hear of.
        const browserTabs = new BrowserTabRegistry();
        return {
          browserTabs,
          pageTitles: { subscribe: browserTabs.subscribe, getSnapshot: browserTabs.getPages },
          browserTabHosts: new BrowserTabHosts(api.browserTabs, browserTabs),
          sessionTabBindings: new SessionTabBindingsStore(api.browserTabs),
        };
      },
    },
  ],
  overlays: [{ key: 'web-surfaces', order: 0, view: WebSurfaceLayer }],
});
