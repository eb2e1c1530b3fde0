import type { BridgeSetup } from '../contract/bridge-setup.ts';
import type { BridgeGlobals } from '../shared/host-link.ts';
import { installBrowserNativeInput } from './browser-native-input.ts';
import { openChannels } from './channels.ts';
import { installHostDocumentPreload } from './install.ts';

const world = globalThis as unknown as BridgeGlobals & { bridgeSetup: BridgeSetup };

// A new window shows empty pages first. Frames inside a page are not the application's.
if (!location.pathname.endsWith('blank') && top === self) {
  installBrowserNativeInput(openChannels(world.hostLink)); // its listeners come before those of the page
  installHostDocumentPreload(world, world.bridgeSetup);
}
