import type { BridgeSetup } from '../contract/bridge-setup.ts';
import type { BridgeGlobals } from '../shared/host-link.ts';
import { installHostDocumentPreload } from './install.ts';

const world = globalThis as unknown as BridgeGlobals & { bridgeSetup: BridgeSetup };

// A new window shows empty pages first. Frames inside a page are not the application's.
if (!location.pathname.endsWith('blank') && top === self) installHostDocumentPreload(world, world.bridgeSetup);
