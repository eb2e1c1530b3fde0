// Channels of the window and its title bar.
import type { CHANNELS } from '../channels.ts';

declare module '../channel-map.ts' {
  interface RequestMap {
    [CHANNELS.window.minimize]: { args: []; answer: void };
    [CHANNELS.window.toggleMaximize]: { args: []; answer: void };
    [CHANNELS.window.close]: { args: []; answer: void };
  }
  interface EventMap {
    [CHANNELS.window.maximizedChanged]: boolean;
    [CHANNELS.window.fullscreenChanged]: boolean;
  }
}
