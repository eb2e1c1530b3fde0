import { isFloatingDockUrl } from '../contract/app-pages.ts';
import type { BridgeGlobals } from '../shared/host-link.ts';
import { openChannels } from './channels.ts';
import { buildDockGlobals } from './floating-dock-surface.ts';

// The dock's page lies in a frame: the browser has such windows for frames alone.
const world = globalThis as unknown as BridgeGlobals;
if (isFloatingDockUrl(location.href)) {
  for (const [name, value] of Object.entries(buildDockGlobals(openChannels(world.hostLink)))) {
    world.exposeInPage(name, value);
  }
}
