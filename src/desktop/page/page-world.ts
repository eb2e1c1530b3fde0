import type { Layer } from '../link-messages.ts';
import { startGuests } from './guest-element.ts';
import { isWindowPage } from './own-frame.ts';
import { linkWorlds } from './world-link.ts';

// Sub-frames of the same process run this script too.
if (isWindowPage()) linkWorlds(true, (layer: Layer) => startGuests(layer));
