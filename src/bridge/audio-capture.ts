/*
 * Exposes the capture object to the page, but only in the top frame.
 */
import type { BridgeGlobals } from '../shared/host-link.ts';
import { buildQorCapture } from './audio-capture-surface.ts';

const world = globalThis as unknown as BridgeGlobals;
if (top === self) world.exposeInPage('__qorCapture', buildQorCapture(world.hostLink));
