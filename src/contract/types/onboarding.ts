// Channels of onboarding proposals and the tour.
import type { CHANNELS } from '../channels.ts';
import type { IpcResult } from '../ipc-result.ts';

/** The tour that a new user is taken on. */
export const FIRST_BOOT_SCENARIO_ID = 'first-boot';

export interface TourState {
  completedScenarios: readonly string[];
  lastSeenScenario: string | null;
  dismissedAt: string | null;
}

/** What a plugin suggests to do first with it. */
export interface OnboardingProposal {
  /** The plugin's id, a colon, and the id of the proposal. */
  key: string;
  pluginId: string;
  proposalId: string;
  headline: string;
  body: string;
  actionLabel: string;
  action: unknown;
}

export type ProposalDisposition = 'accepted' | 'never' | 'later';

declare module '../channel-map.ts' {
  interface RequestMap {
    [CHANNELS.tour.getState]: { args: []; answer: IpcResult<{ state: TourState }> };
    [CHANNELS.tour.markComplete]: {
      args: [scenario: { scenarioId: string }];
      answer: IpcResult<{ state: TourState }>;
    };
    [CHANNELS.tour.dismiss]: { args: [scenario: { scenarioId: string }]; answer: IpcResult<{ state: TourState }> };
    [CHANNELS.tour.start]: { args: [scenario: { scenarioId: string }]; answer: IpcResult<{ scenarioId: string }> };
    [CHANNELS.onboarding.listPending]: {
      args: [request?: { locale?: string }];
      answer: IpcResult<{ pending: OnboardingProposal[] }>;
    };
    [CHANNELS.onboarding.answer]: {
      args: [answer: { key: string; disposition: ProposalDisposition; locale?: string }];
      answer: IpcResult<{ pending: OnboardingProposal[] }>;
    };
  }
  interface EventMap {
    [CHANNELS.tour.start]: { scenarioId: string };
  }
}
