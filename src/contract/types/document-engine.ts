// Channels of the document engine. None takes an argument.
import type { CHANNELS } from '../channels.ts';

declare module '../channel-map.ts' {
  interface RequestMap {
    [CHANNELS.documentEngine.status]: { args: []; answer: unknown };
    [CHANNELS.documentEngine.install]: { args: []; answer: unknown };
    [CHANNELS.documentEngine.cancel]: { args: []; answer: unknown };
    [CHANNELS.documentEngine.uninstall]: { args: []; answer: unknown };
  }
  interface EventMap {}
}
