import { Emitter } from '../../shared/event.ts';

const IDLE_AFTER_MS = 60_000;

export type IdleState = 'IDLE_SCAN';

interface IdleNeeds {
  /** Somebody waits for a model. */
  isBusy: () => boolean;
  idleAfterMs?: number;
}

// Tells when background work may run. Whether somebody sits at the computer is not asked: "idle" means that no turn ended
// for a minute and none is running.
export class IdleScheduler {
  readonly #needs: IdleNeeds;
  readonly #states = new Emitter<IdleState>();
  #timer: NodeJS.Timeout | undefined;
  #isStopped = false;

  readonly addStateChangeListener = this.#states.event;

  constructor(needs: IdleNeeds) {
    this.#needs = needs;
  }

  signalConversation(): void {
    clearTimeout(this.#timer);
    if (this.#isStopped) return;
    this.#timer = setTimeout(() => {
      if (this.#needs.isBusy()) this.signalConversation();
      else this.#states.fire('IDLE_SCAN');
    }, this.#needs.idleAfterMs ?? IDLE_AFTER_MS).unref();
  }

  stop(): void {
    this.#isStopped = true;
    clearTimeout(this.#timer);
  }
}
