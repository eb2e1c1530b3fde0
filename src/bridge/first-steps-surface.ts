/*
 * Wraps the channels of the guided tour and of the onboarding proposals. The requests pack their
 * arguments into one object, while the tour's start channel is used both ways: a page may ask for
 * a start and may also be told of one.
 */
import { CHANNELS } from '../contract/app-contract.ts';
import type { ProposalDisposition } from '../contract/types/onboarding.ts';
import type { Channels } from './channels.ts';

const { onboarding, tour } = CHANNELS;

/** How a new user gets to know the application and its plugins. */
export const firstStepsSurface = ({ invoke, subscribe }: Channels) => ({
  tour: {
    getState: () => invoke(tour.getState),
    markComplete: (scenarioId: string) => invoke(tour.markComplete, { scenarioId }),
    dismiss: (scenarioId: string) => invoke(tour.dismiss, { scenarioId }),
    start: (scenarioId: string) => invoke(tour.start, { scenarioId }),
    onStart: (handler: (start: { scenarioId: string }) => void) =>
      subscribe(tour.start, (start: { scenarioId?: unknown } | undefined) => {
        // The payload may be missing or malformed. Undefined, an empty id and an id that is no
        // string are dropped, and the handler gets a new object with the id alone.
        const scenarioId = start?.scenarioId;
        if (typeof scenarioId === 'string' && scenarioId) handler({ scenarioId });
      }),
  },
  onboarding: {
    listPending: (locale: string) => invoke(onboarding.listPending, { locale }),
    answer: (key: string, disposition: ProposalDisposition, locale: string) =>
      invoke(onboarding.answer, { key, disposition, locale }),
  },
});
