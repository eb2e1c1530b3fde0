// Channels of marketplace sources, packages and updates.
import type { CHANNELS } from '../channels.ts';

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {
    /** A link waits to be taken. */
    [CHANNELS.gitMarketplace.deepLink]: null;
  }
}
