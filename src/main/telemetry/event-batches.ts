import { errorMessageOf } from '../../shared/error-message.ts';
import type { HostFetch } from '../composition/host-services.ts';
import type { Logger } from '../logging/logger.ts';

export interface EventBatchesNeeds {
  fetchImpl: HostFetch;
  log: Pick<Logger, 'warn'>;
  /** Nothing while it is not known or may not be used: events wait. `null`: they are never to be sent. */
  destination: () => string | null | undefined;
  intervalMs: number;
  /** The oldest events beyond it are dropped. */
  cap?: number;
}

const REQUEST_MS = 30_000;

// Events wait in memory and leave together, one request at a time. What was not taken is sent again.
export class EventBatches<E extends object> {
  readonly #needs: EventBatchesNeeds;
  #waiting: E[] = [];
  #timer: NodeJS.Timeout | undefined;
  #flushing: Promise<void> | undefined;

  constructor(needs: EventBatchesNeeds) {
    this.#needs = needs;
  }

  get length(): number {
    return this.#waiting.length;
  }

  add(event: E): void {
    this.#waiting.push(event);
    this.#waiting = this.#waiting.slice(-(this.#needs.cap ?? Infinity));
  }

  start(): void {
    this.#timer ??= setInterval(() => void this.flush(), this.#needs.intervalMs).unref();
  }

  stop(): void {
    clearInterval(this.#timer);
    this.#timer = undefined;
  }

  flush(): Promise<void> {
    return (this.#flushing ??= this.#flush().finally(() => (this.#flushing = undefined)));
  }

  async #flush(): Promise<void> {
    const { destination, fetchImpl, log } = this.#needs;
    const endpoint = destination();
    if (endpoint === null) this.#waiting = [];
    if (!endpoint || this.#waiting.length === 0) return;
    const events = [...this.#waiting];
    try {
      const response = await fetchImpl(endpoint, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify({ events }),
        redirect: 'manual', // what was checked is this address alone
        signal: AbortSignal.timeout(REQUEST_MS),
      });
      await response.body?.cancel();
      if (!response.ok) {
        log.warn('flush non-ok HTTP %d; re-queued %d event(s)', response.status, events.length);
        return;
      }
      // Some of them may have been dropped meanwhile, and others have come.
      const sent = new Set(events);
      this.#waiting = this.#waiting.filter((event) => !sent.has(event));
    } catch (error) {
      log.warn('flush failed (re-queued): %s', errorMessageOf(error));
    }
  }
}
