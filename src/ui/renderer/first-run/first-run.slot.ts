import { getLocale } from '../../../i18n/runtime.ts';
import { defineSlots } from '../shell/slot-lists.ts';
import { FirstRunTour, type KeyQuestions } from './first-run-tour.ts';
import { followTourKey } from './tour-key.ts';

export default defineSlots({
  services: [
    {
      key: 'first-run',
      order: 51, // after the tour
      create: ({ api, tour }) => {
        const firstRunTour = new FirstRunTour({ api: api as typeof api & Partial<KeyQuestions>, locale: getLocale });
        tour.onEnded(firstRunTour.end);
        followTourKey(api.tour);
        void firstRunTour.begin();
        return { firstRunTour };
      },
    },
  ],
});
