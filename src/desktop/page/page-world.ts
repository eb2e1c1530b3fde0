import type { Layer } from '../link-messages.ts';
import { startGuests } from './guest-element.ts';
import { linkWorlds } from './world-link.ts';

// Sub-frames of the same process run this script too, and get no bridge.
if (top === self) linkWorlds(true, (layer: Layer) => startGuests(layer));
