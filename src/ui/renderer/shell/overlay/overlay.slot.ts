/*
 * Creates the overlay queue as a window service, connects it to the api's events before handing it
 * out, and places the cards of a pane above the composer.
 */
import { defineSlots } from '../slot-lists.ts';
import { followOverlayEvents } from './overlay-events.ts';
import { OverlayFireQueue } from './overlay-fire-queue.ts';
import { PaneOverlayCards } from './pane-overlay-cards.tsx';

export default defineSlots({
  services: [
    {
      key: 'overlay-queue',
      order: 11,
      create: ({ api }) => {
        const overlayQueue = new OverlayFireQueue();
        followOverlayEvents(api, overlayQueue);
        return { overlayQueue };
      },
    },
  ],
  composerAbove: [{ key: 'overlay-cards', order: 20, view: PaneOverlayCards }],
});
