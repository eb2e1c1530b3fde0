/*
 * Holds the one pending reviewer suggestion outside React and lets components follow it by
 * subscription. Payloads from the bridge are checked first: approval hits go on to the callback
 * given to the constructor, while suggestions are stored. Enabling sends two requests in turn, and
 * success or a dismissal clears the store. A change puts a new object in place and then wakes the
 * listeners, which is what useSyncExternalStore relies on.
 */
import { useSyncExternalStore } from 'react';
import type { QorNamespace } from '../../../bridge/globals.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { isRiskLevel, type RiskLevel } from '../../../shared/risk-verdict.ts';
import { useWindowService } from '../shell/window-services.ts';

// Two things that the host tells beside its questions: that an earlier answer of the user let a call run, and that somebody
// who allows so much may want a reviewer.

export interface UserApprovalHit {
  readonly toolName: string;
  readonly scope: 'session' | 'persistent' | 'global';
  readonly verdictAtApproval: RiskLevel;
}

interface SuggestedReview {
  readonly reason: 'allow-always' | 'repeat-allow';
  readonly allowCount: number;
  readonly windowMs: number;
}

export interface ReviewerSuggestion extends SuggestedReview {
  readonly busy: boolean;
  readonly error?: string;
  readonly onEnable: () => void;
  readonly onDismiss: () => void;
}

export type ReviewerBridge = Pick<
  QorNamespace['permission'],
  'onUserApprovalHit' | 'onReviewSuggestion' | 'reviewerDispatch' | 'setMode'
>;

const ONE_DAY_MS = 86_400_000;

export class ReviewerSuggestions {
  readonly #api: ReviewerBridge;
  readonly #listeners = new Set<() => void>();
  #suggestion: ReviewerSuggestion | null = null;

  /**
   * Both subscriptions start here, so one instance per bridge is enough; a second one would report
   * each hit again. A malformed payload is logged and dropped, and does not throw.
   */
  constructor(api: ReviewerBridge, onUserApprovalHit: (hit: UserApprovalHit) => void) {
    this.#api = api;
    api.onUserApprovalHit((payload) => {
      if (isApprovalHit(payload)) onUserApprovalHit(payload);
      else warn('userApprovalHit', payload);
    });
    api.onReviewSuggestion((payload) => {
      if (isSuggestedReview(payload)) this.#suggest(payload);
      else warn('permission review suggestion', payload);
    });
  }

  /**
   * An arrow field keeps its this when handed bare to useSyncExternalStore. The same object must
   * come back until #replace runs, or React would see a change on each check.
   */
  readonly getSnapshot = (): ReviewerSuggestion | null => this.#suggestion;

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  #suggest({ reason, allowCount, windowMs }: SuggestedReview): void {
    const onEnable = () => void this.#enable();
    const onDismiss = () => this.#replace(null);
    this.#replace({ reason, allowCount, windowMs, busy: false, onEnable, onDismiss });
  }

  async #enable(): Promise<void> {
    // Drops a second call while the first is still under way, so the two requests are not sent
    // twice.
    if (!this.#suggestion || this.#suggestion.busy) return;
    // Takes the old error off so that it vanishes during the new attempt. The copy left over is
    // also what the catch below puts back.
    const { error: _before, ...suggestion } = this.#suggestion;
    this.#replace({ ...suggestion, busy: true });
    try {
      // The mode is switched only after the reviewer request has succeeded, so a refusal here
      // leaves setMode uncalled. A refusal is thrown so that it ends in the same catch as a
      // rejected call.
      const reviewer = await this.#api.reviewerDispatch('mode llm');
      if (!reviewer.ok) throw new Error(reviewer.error || 'reviewer mode change failed');
      const mode = await this.#api.setMode('auto');
      if (!mode.ok) throw new Error(mode.message || mode.error || 'mode change failed');
      this.#replace(null);
    } catch (error) {
      this.#replace({ ...suggestion, busy: false, error: errorMessageOf(error) });
    }
  }

  #replace(suggestion: ReviewerSuggestion | null): void {
    this.#suggestion = suggestion;
    // Walks over a copy, so a listener that subscribes or unsubscribes while being called does not
    // alter this round.
    for (const listener of [...this.#listeners]) listener();
  }
}

const warn = (what: string, payload: unknown) =>
  console.warn(`[chat] dropping malformed ${what} payload (see the types of the permission channels)`, payload);

/**
 * NaN and Infinity are of type number too and are turned away here; zero passes.
 */
const isCount = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value) && value >= 0;

const isApprovalHit = (value: unknown): value is UserApprovalHit =>
  isRecord(value) &&
  typeof value.toolName === 'string' &&
  value.toolName !== '' &&
  ['session', 'persistent', 'global'].some((scope) => scope === value.scope) &&
  isRiskLevel(value.verdictAtApproval);

/**
 * Asks for allowAlwaysCount and threshold as well, although neither is stored. The window must lie
 * above zero and may be one full day at most: 86,400,000 passes, one more does not.
 */
const isSuggestedReview = (value: unknown): value is SuggestedReview =>
  isRecord(value) &&
  (value.reason === 'allow-always' || value.reason === 'repeat-allow') &&
  isCount(value.allowCount) &&
  isCount(value.allowAlwaysCount) &&
  isCount(value.threshold) &&
  value.threshold > 0 &&
  isCount(value.windowMs) &&
  value.windowMs > 0 &&
  value.windowMs <= ONE_DAY_MS;

export function useReviewerSuggestion(): { reviewerSuggestion: ReviewerSuggestion | null } {
  const suggestions = useWindowService('reviewerSuggestions');
  return { reviewerSuggestion: useSyncExternalStore(suggestions.subscribe, suggestions.getSnapshot) };
}
