/*
 * Sets up the first-run store for the window, tells it when a tour ends, and lets the tour key
 * bring up the chat.
 */
import { getLocale } from '../../../i18n/runtime.ts';
import { showsChat } from '../shell/panes/pane-layout.ts';
import { defineSlots } from '../shell/slot-lists.ts';
import { FirstRunTour, type KeyQuestions } from './first-run-tour.ts';
import { followTourKey } from './tour-key.ts';

export default defineSlots({
  services: [
    {
      key: 'first-run',
      order: 51, // after the tour
      create: ({ api, tour, paneLayout, viewNavigation }) => {
        const firstRunTour = new FirstRunTour({ api: api as typeof api & Partial<KeyQuestions>, locale: getLocale });
        // Joined before begin(), so that the end of the tour begun there is heard.
        tour.onEnded(firstRunTour.end);
        followTourKey(api.tour, () => {
          if (!showsChat(paneLayout.getSnapshot())) viewNavigation.handleViewSelect('home');
        });
        void firstRunTour.begin();
        return { firstRunTour };
      },
    },
  ],
});
