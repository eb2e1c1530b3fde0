// Channels of browser tabs and the browser workspace.
import type { CHANNELS } from '../channels.ts';
import type { PaneSurface } from './side-chat.ts';

declare module '../channel-map.ts' {
  interface RequestMap {
    /** The page or terminal that the user looks at: tools that name none mean it. */
    [CHANNELS.surface.setActive]: { args: [surface: PaneSurface | null]; answer: unknown };
  }
  interface EventMap {}
}
