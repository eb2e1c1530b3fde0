import { errorMessageOf } from '../../../shared/error-message.ts';
import type { AppSettings } from '../../../shared/app-settings.ts';

// Short sounds for who does not look at the window: a turn finished, a turn failed, somebody waits for an answer.
export type AccessibilitySignalId = 'turnFinished' | 'approvalNeeded' | 'turnFailed';
export type AccessibilitySignalModes = Readonly<
  Record<AccessibilitySignalId, AppSettings['system']['signalTurnFinished']>
>;

const MAX_SEEN = 512;

export interface AccessibilitySignalsDeps {
  play: (signal: AccessibilitySignalId) => Promise<void>;
  isWindowFocused: () => boolean;
}

export class AccessibilitySignals {
  readonly #deps: AccessibilitySignalsDeps;
  readonly #seen = new Set<string>();
  #modes: AccessibilitySignalModes;

  constructor(deps: AccessibilitySignalsDeps, modes: AccessibilitySignalModes) {
    this.#deps = deps;
    this.#modes = { ...modes };
  }

  setModes(modes: AccessibilitySignalModes): void {
    this.#modes = { ...modes };
  }

  /** Answers whether the sound was started. An event counts once, also when its signal was off at the time. */
  signal(signalId: AccessibilitySignalId, eventKey: string): boolean {
    if (this.#seen.has(eventKey)) return false;
    this.#seen.add(eventKey);
    if (this.#seen.size > MAX_SEEN) this.#seen.delete(this.#seen.values().next().value!);

    const mode = this.#modes[signalId];
    if (mode !== 'on' && !(mode === 'unfocused' && !this.#deps.isWindowFocused())) return false;
    this.#deps.play(signalId).catch((error: unknown) => {
      console.warn(`[accessibility-signal] ${signalId} did not play:`, errorMessageOf(error));
    });
    return true;
  }

  /** For the settings: plays in every mode, and the caller hears of a failure. */
  preview(signalId: AccessibilitySignalId): Promise<void> {
    return this.#deps.play(signalId);
  }
}

export const signalModesOf = ({ system }: Pick<AppSettings, 'system'>): AccessibilitySignalModes => ({
  turnFinished: system.signalTurnFinished,
  approvalNeeded: system.signalApprovalNeeded,
  turnFailed: system.signalTurnFailed,
});
