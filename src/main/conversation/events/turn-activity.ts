import { CodedError } from '../../../shared/coded-error.ts';
import { Emitter, type Event } from '../../../shared/event.ts';

// A conversation does one thing at a time: a turn, a change of its history, or a move to another session. Whoever wants
// to begin asks here, and the answer holds before anything runs, so two callers are never both admitted.
export interface TransitionAdmission {
  /** What was under way when the admission began. */
  readonly owner: Promise<unknown> | null;
  release(): void;
}

type Work<T, Argument extends unknown[] = []> = (...argument: Argument) => T | Promise<T>;

export class TurnActivityTracker {
  readonly #refusalReason: string;
  readonly #settled = new Emitter<void>();
  readonly #idle = new Emitter<void>();
  #lastStreamId = 0;
  #turn: { promise: Promise<unknown>; abort: AbortController } | null = null;
  #mutation: Promise<unknown> | null = null;
  #admission: TransitionAdmission | null = null;
  #guard: { isInTransition: () => boolean; release: () => void } | null = null;
  #hasUnannouncedEnd = false;

  constructor(refusalReason = 'streaming-active') {
    this.#refusalReason = refusalReason;
  }

  /** A turn has ended and the conversation is idle again. Told before `onIdle`. */
  readonly onTurnSettled: Event<void> = this.#settled.event;
  readonly onIdle: Event<void> = this.#idle.event;

  allocateStreamId(): number {
    if (this.#lastStreamId >= Number.MAX_SAFE_INTEGER) throw new CodedError('stream-id-exhausted');
    return (this.#lastStreamId += 1);
  }

  isBusy(): boolean {
    return Boolean(this.#admission || this.#guard?.isInTransition() || this.#turn || this.#mutation);
  }

  activeTurn(): Promise<unknown> | null {
    return this.#turn?.promise ?? null;
  }

  activeMutation(): Promise<unknown> | null {
    return this.#mutation;
  }

  abortActiveTurn(reason: unknown = new Error('user cancelled turn')): void {
    this.#turn?.abort.abort(reason);
  }

  tryTrackTurn<T>(run: Work<T, [AbortSignal]>): Promise<T> | null {
    if (this.isBusy()) return null;
    const abort = new AbortController();
    const promise = Promise.resolve().then(() => run(abort.signal));
    this.#turn = { promise, abort };
    this.#whenOver(promise, () => {
      this.#turn = null;
      this.#hasUnannouncedEnd = true;
    });
    return promise;
  }

  trackTurn<T>(run: Work<T, [AbortSignal]>): Promise<T> {
    return this.tryTrackTurn(run) ?? Promise.reject(new CodedError(this.#refusalReason));
  }

  trackMutation<T>(run: Work<T>): Promise<T> | null {
    if (this.isBusy()) return null;
    const promise = Promise.resolve().then(run);
    this.#mutation = promise;
    this.#whenOver(promise, () => (this.#mutation = null));
    return promise;
  }

  #whenOver(work: Promise<unknown>, release: () => void): void {
    const over = () => {
      release();
      this.#announceIdle();
    };
    work.then(over, over); // a failure is the caller's, who holds the same promise
  }

  /** Counts the loop's own session changes as activity. A new binding replaces the one before. */
  bindSessionTransitionGuard(isInTransition: () => boolean, onTransitionSettled: Event<void>): () => void {
    this.#guard?.release();
    const unsubscribe = onTransitionSettled(() => this.#announceIdle());
    const guard = {
      isInTransition,
      release: () => {
        if (this.#guard !== guard) return;
        this.#guard = null;
        unsubscribe();
        this.#announceIdle();
      },
    };
    this.#guard = guard;
    return guard.release;
  }

  beginSessionTransitionAdmission(): TransitionAdmission | null {
    if (this.#admission) return null;
    const admission: TransitionAdmission = Object.freeze({
      owner: this.activeTurn() ?? this.activeMutation(),
      release: () => {
        if (this.#admission !== admission) return;
        this.#admission = null;
        this.#announceIdle();
      },
    });
    this.#admission = admission;
    return admission;
  }

  #announceIdle(): void {
    if (this.isBusy()) return;
    if (this.#hasUnannouncedEnd) {
      this.#hasUnannouncedEnd = false;
      this.#settled.fire();
      if (this.isBusy()) return; // a listener began something
    }
    this.#idle.fire();
  }
}

export const createTurnActivityTracker = (refusalReason?: string): TurnActivityTracker =>
  new TurnActivityTracker(refusalReason);
