// A tab that nobody looks at draws nothing, and input for it goes nowhere. While an agent acts in one, its window keeps it
// laid out; a moment longer, because agents rarely do one thing only.
import { setTimeout as sleep } from 'node:timers/promises';
import { TOOL_TIMEOUT_POLICY } from '../../../shared/tool-timeout-policy.ts';
import { untilAborted } from '../../tool-execution/until-aborted.ts';
import { BrowserActionError, type BrowserGuest } from '../contracts.ts';

const MAX_AWAKE = 4;

interface Lease {
  users: number;
  timer?: NodeJS.Timeout;
  readonly sleep: () => void;
}

export interface LaidOutWork<T> {
  readonly guest: BrowserGuest;
  readonly signal: AbortSignal;
  /** Answers once the page has drawn itself, and perhaps never. */
  readonly laidOut: () => Promise<boolean>;
  /** It can also be done in a page that draws nothing, such as one in a minimised window. */
  readonly isBlind?: boolean;
  readonly run: () => Promise<T>;
}

const notLaidOut = (message: string) => new BrowserActionError('tab-not-laid-out', message);

export class LayoutLeases {
  readonly #setAwake: (guestId: number, awake: boolean) => boolean;
  readonly #leases = new Map<BrowserGuest, Lease>();
  readonly #times: { wakeMs: number; idleMs: number };

  constructor(
    setAwake: (guestId: number, awake: boolean) => boolean,
    times = {
      wakeMs: TOOL_TIMEOUT_POLICY.browserLayoutWakeMs,
      idleMs: TOOL_TIMEOUT_POLICY.browserLayoutIdleGraceMs,
    },
  ) {
    this.#setAwake = setAwake;
    this.#times = times;
  }

  async run<T>(work: LaidOutWork<T>): Promise<T> {
    const { guest, signal, run } = work;
    signal.throwIfAborted();
    const lease = this.#leases.get(guest) ?? this.#wake(guest);
    // Tabs of the user, and windows that a page has opened, nobody wakes: they are seen or they are not.
    if (!lease) {
      await this.#untilLaidOut(work, 'the tab is not laid out; reopen its conversation or show the tab and retry');
      return run();
    }
    clearTimeout(lease.timer);
    lease.users++;
    try {
      await this.#untilLaidOut(work, 'the tab is not laid out; show the tab and retry');
      return await run();
    } finally {
      lease.users--;
      if (lease.users === 0 && this.#leases.get(guest) === lease) {
        if (signal.aborted) lease.sleep();
        else lease.timer = setTimeout(lease.sleep, this.#times.idleMs).unref();
      }
    }
  }

  #wake(guest: BrowserGuest): Lease | undefined {
    const idle = [...this.#leases.values()].find(({ users }) => users === 0);
    if (this.#leases.size >= MAX_AWAKE) {
      if (!idle)
        throw new BrowserActionError(
          'browser-layout-busy',
          'too many browser tabs are acting; wait for an action to finish and retry',
        );
      idle.sleep();
    }
    if (!this.#setAwake(guest.id, true)) return undefined;
    const leave = guest.on('destroyed', () => lease.sleep());
    const lease: Lease = {
      users: 0,
      sleep: () => {
        if (this.#leases.get(guest) !== lease) return;
        clearTimeout(lease.timer);
        this.#leases.delete(guest);
        leave();
        this.#setAwake(guest.id, false);
      },
    };
    this.#leases.set(guest, lease);
    return lease;
  }

  async #untilLaidOut(
    { guest, signal, laidOut, isBlind = false }: Omit<LaidOutWork<unknown>, 'run'>,
    refusal: string,
  ): Promise<void> {
    const ending = new AbortController();
    const late = sleep(isBlind ? this.#times.wakeMs / 10 : this.#times.wakeMs, 'late' as const, {
      signal: ending.signal,
    });
    try {
      for (;;) {
        if (guest.destroyed) throw new BrowserActionError('tab-gone', 'the tab was closed');
        const answer = await untilAborted(signal, Promise.race([laidOut().catch(() => false), late]));
        if (answer === 'late' && !isBlind) throw notLaidOut(refusal);
        if (answer) return;
        await sleep(50, undefined, { signal }); // its document was replaced just now
      }
    } finally {
      ending.abort();
      late.catch(() => {});
    }
  }
}
