import { useSyncExternalStore } from 'react';
import { Emitter } from '../../../shared/event.ts';
import { LLM_VENDORS } from '../../../shared/models/vendors.ts';
import type { QorApi } from '../qor-api.ts';
import { FIRST_BOOT_SCENARIO_ID } from '../../../contract/types/onboarding.ts';
import type { TourEnd } from '../shell/tour/tour-store.ts';
import { useWindowService } from '../shell/window-services.ts';

/** Whether a key is stored, for the chosen provider or for the one named. */
export interface KeyQuestions {
  hasApiKey: (vendor?: string) => Promise<unknown>;
}

type FirstRunApi = Pick<QorApi, 'getSettings' | 'tour' | 'onboarding'> & Partial<KeyQuestions>;

export interface FirstRunSnapshot {
  /** Null until the first answer. */
  effectiveHasApiKey: boolean | null;
  documentEngineOnboardingOpen: boolean;
}

declare module '../shell/window-services.ts' {
  interface WindowServices {
    firstRunTour: FirstRunTour;
  }
}

interface FirstRunNeeds {
  api: FirstRunApi;
  locale: () => string;
}

// Shows a new user around once. Plugins make their proposals after that, so that not everybody speaks at the same time.
export class FirstRunTour {
  readonly #api: FirstRunApi;
  readonly #locale: () => string;
  readonly #changed = new Emitter<void>();
  #snapshot: FirstRunSnapshot = { effectiveHasApiKey: null, documentEngineOnboardingOpen: false };
  #isOurs = false;
  #hasAsked = false;

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): FirstRunSnapshot => this.#snapshot;

  constructor({ api, locale }: FirstRunNeeds) {
    this.#api = api;
    this.#locale = locale;
  }

  /** Called once for each page. */
  begin = async (): Promise<void> => {
    try {
      await this.checkApiKey();
      const progress = await this.#readProgress();
      if (progress === 'done') this.#openGate();
      if (progress !== 'new' || (await this.#hasAnyKey())) return;
      this.#isOurs = true;
      const { ok } = await this.#api.tour.start(FIRST_BOOT_SCENARIO_ID);
      if (!ok) this.#isOurs = false;
    } catch {
      this.#isOurs = false; // the user can start the tour by its key
    }
  };

  checkApiKey = async (): Promise<boolean | null> => {
    const answer = await this.#api.hasApiKey?.().catch(() => null);
    const effectiveHasApiKey = typeof answer === 'boolean' ? answer : null;
    this.#change({ effectiveHasApiKey });
    return effectiveHasApiKey;
  };

  /** Only the end of the tour that was started here opens the way to the proposals. */
  end = (how: TourEnd): void => {
    if (!this.#isOurs) return;
    this.#isOurs = false;
    if (how === 'dismissed') return;
    this.#openGate();
    this.#change({ documentEngineOnboardingOpen: true });
  };

  dismissDocumentEngineOnboarding = (): void => this.#change({ documentEngineOnboardingOpen: false });

  async #readProgress(): Promise<'new' | 'done' | 'unknown'> {
    const tour = await this.#api.tour.getState().catch(() => undefined);
    if (!tour?.ok) {
      const { features } = await this.#api.getSettings();
      return features.onboardingCompleted === true ? 'done' : 'unknown';
    }
    const { completedScenarios, lastSeenScenario, dismissedAt } = tour.state;
    const wasDismissed = lastSeenScenario === FIRST_BOOT_SCENARIO_ID && dismissedAt !== null;
    return wasDismissed || completedScenarios.includes(FIRST_BOOT_SCENARIO_ID) ? 'done' : 'new';
  }

  /** Who has a key knows the way. Where keys cannot be asked for, nobody is taken for new. */
  async #hasAnyKey(): Promise<boolean> {
    const { hasApiKey } = this.#api;
    if (!hasApiKey) return true;
    const has = (vendor?: string) =>
      hasApiKey(vendor).then(
        (answer) => answer === true,
        () => false,
      );
    return (await Promise.all([has(), ...LLM_VENDORS.map(has)])).includes(true);
  }

  #openGate(): void {
    if (this.#hasAsked) return;
    this.#hasAsked = true;
    // The main process puts the first proposal above the composer itself.
    this.#api.onboarding.listPending(this.#locale()).catch(() => {});
  }

  #change(change: Partial<FirstRunSnapshot>): void {
    this.#snapshot = { ...this.#snapshot, ...change };
    this.#changed.fire();
  }
}

export function useFirstRunTour() {
  const store = useWindowService('firstRunTour');
  const { checkApiKey, dismissDocumentEngineOnboarding } = store;
  const snapshot = useSyncExternalStore(store.subscribe, store.getSnapshot);
  return { ...snapshot, checkApiKey, dismissDocumentEngineOnboarding };
}
