/*
 * Connects the callbacks of a child's turn to its transcript and to an observer. Each callback
 * updates the transcript or the observer, and changes are announced at once through notify, except
 * for reasoning, which goes through a timer that gathers many small pieces into one announcement.
 */
import type { AssistantRoundReport, TurnCallbacks } from '../contracts.ts';
import type { SubAgentTranscriptAccumulator } from '../events/sub-agent-transcript.ts';
import { cleanText } from './clean-text.ts';

const REASONING_INTERVAL_MS = 150;

export interface ChildObserver {
  transcript: SubAgentTranscriptAccumulator;
  /** The transcript has changed. */
  notify: () => void;
  onToolEnd(): void;
  onRound(round: AssistantRoundReport): void;
  onError(message: string): void;
}

/** Thoughts come in single words, and each would send the whole transcript to every window. */
export class ReasoningEmitter {
  readonly #emit: () => void;
  #timer: NodeJS.Timeout | undefined;

  constructor(emit: () => void) {
    this.#emit = emit;
  }

  schedule(): void {
    // The first piece starts the timer and later ones join it: pieces at 0, 50 and 100 ms give one
    // emit at about 150 ms. Being unreferenced, the timer does not keep the process alive.
    this.#timer ??= setTimeout(() => {
      // Cleared before the emit, so that the next piece can start a new timer.
      this.#timer = undefined;
      this.#emit();
    }, REASONING_INTERVAL_MS).unref();
  }

  cancel(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }
}

/** Turns what the child's loop reports into its transcript. */
export function buildTurnCallbacks(observer: ChildObserver, reasoning: ReasoningEmitter): TurnCallbacks {
  const { transcript, notify } = observer;
  return {
    onReasoningDelta(text) {
      transcript.onReasoningDelta(text);
      reasoning.schedule();
    },
    onLlmStatus(status) {
      // Announced only when the transcript reports a change.
      if (transcript.onLlmStatus(status)) notify();
    },
    onToolStart(...start) {
      transcript.onToolStart(...start);
      notify();
    },
    onPermissionReview(review) {
      transcript.onPermissionReview(review);
      notify();
    },
    onToolEnd(...end) {
      observer.onToolEnd();
      transcript.onToolEnd(...end);
      notify();
    },
    onAssistantRound(round) {
      observer.onRound(round);
      // The round is announced below, which makes a pending reasoning emit superfluous.
      reasoning.cancel();
      transcript.onAssistantRound(round);
      notify();
    },
    onError(message, _notice, _category, source) {
      if (source !== 'compaction') observer.onError(cleanText(message)); // the turn goes on without one
    },
  };
}
