// Channels of installed content.
import type { Announcement } from '../../shared/announcement.ts';
import type { MARKETPLACE } from '../../shared/ipc-channels.ts';

declare module '../channel-map.ts' {
  interface RequestMap {}
  interface EventMap {
    /** The newest first. */
    [MARKETPLACE.announcements]: readonly Announcement[];
  }
}
