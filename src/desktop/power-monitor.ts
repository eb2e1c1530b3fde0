// No event of the system reaches a plain process when the machine sleeps. A timer that comes far too late tells of it.
import { Emitter, type Event } from '../shared/event.ts';

export interface PowerMonitor {
  readonly onResume: Event<void>;
  readonly onLockChanged: Event<boolean>;
  stop(): void;
}

const STEP_MS = 10_000;
const LATE_MS = 30_000;

export class ClockPowerMonitor implements PowerMonitor {
  readonly #resumed = new Emitter<void>();
  readonly #lock = new Emitter<boolean>();
  readonly onResume = this.#resumed.event;
  readonly onLockChanged = this.#lock.event;
  readonly #timer: NodeJS.Timeout;
  #locked = false;

  constructor(now: () => number = Date.now) {
    let expected = now() + STEP_MS;
    this.#timer = setInterval(() => {
      const late = now() - expected;
      expected = now() + STEP_MS;
      if (late > LATE_MS) this.#resumed.fire();
    }, STEP_MS).unref();
  }

  /** Told by a window, which alone can see it. */
  setLocked(locked: boolean): void {
    if (locked === this.#locked) return;
    this.#locked = locked;
    this.#lock.fire(locked);
  }

  stop(): void {
    clearInterval(this.#timer);
  }
}
