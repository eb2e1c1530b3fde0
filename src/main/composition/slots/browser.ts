/*
 * Starts the browser in layers: the tab authority, the workspace on top of it, then the native
 * surfaces and the agent's observation, which both use the tabs and the workspace's guests. The
 * layers take each other as arguments, so their order is fixed. At shutdown the flush of the tab
 * bindings and the disposal of the uploads run side by side, and the step ends when both have.
 */
import type { BrowserNativeSurfaces, BrowserTabAuthority } from '../../browser/contracts.ts';
import type { BrowserObservation } from '../../browser/observation/browser-observation.ts';
import { startNativeSurfaces } from '../../browser/native-surfaces/start-native-surfaces.ts';
import { startAgentBrowser } from '../../browser/start-agent-browser.ts';
import { startTabAuthority } from '../../browser/tabs/start-tab-authority.ts';
import { disposeBrowserUploads } from '../../browser/uploads/live-uploads.ts';
import {
  type BrowserWorkspaceServices,
  startBrowserWorkspace,
} from '../../browser/workspace/start-browser-workspace.ts';
import type { CompositionModule } from '../module.ts';

declare module '../service-map.ts' {
  /** Absent on hosts without windows. */
  interface ServiceMap extends Partial<BrowserWorkspaceServices> {
    browserTabAuthority?: BrowserTabAuthority;
    browserNativeSurfaces?: BrowserNativeSurfaces;
    browserObservation?: BrowserObservation;
  }
}

export const browser: CompositionModule = {
  name: 'browser',
  boot(context) {
    const { desktop } = context.host;
    // Undefined adds nothing to the context, so whoever reads these members must cope with their
    // absence.
    if (context.mode !== 'desktop' || !desktop) return undefined;
    const tabs = startTabAuthority(context);
    const workspace = startBrowserWorkspace({ tabs, desktop });
    const { browserGuests, browserWorkspace } = workspace;
    const browserNativeSurfaces = startNativeSurfaces({
      tabs,
      // Wiring goes through the workspace's guests, which is why the native surfaces can't start
      // before the workspace.
      attach: (page, window) => browserGuests.wireBrowserGuest(page, window, true),
    });
    const browserObservation = startAgentBrowser(context, { tabs, browserGuests, previews: browserWorkspace.previews });
    return { browserTabAuthority: tabs, ...workspace, browserNativeSurfaces, browserObservation };
  },
  shutdown: {
    'browser-tab-bindings': ({ services }) =>
      Promise.all([services?.browserTabAuthority?.flushBindingWrites(), disposeBrowserUploads()]),
  },
};
