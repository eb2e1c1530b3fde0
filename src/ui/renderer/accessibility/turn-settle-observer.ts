/*
 * Turns the frames of one chat into at most one report per turn. Stream ids, which must grow, sort
 * out late frames; where frames carry none, the settled flag and a counter do the work.
 */
import type { AccessibilitySignalId } from './accessibility-signals.ts';

export interface SettledTurn {
  id: Extract<AccessibilitySignalId, 'turnFinished' | 'turnFailed'>;
  eventKey: string;
}

interface ObservedFrame {
  streamId?: number;
  type: string;
  route?: string;
}

/** Says once for each turn of a chat how it ended, though its last frames may come twice or late. */
export class TurnSettleObserver {
  readonly #groupKey: string;
  #settled = false;
  #userStopped = false;
  #turnSeq = 0;
  #openStreamId: number | null = null;
  #lastSettledStreamId: number | null = null;

  constructor(groupKey: string) {
    this.#groupKey = groupKey;
  }

  observe({ streamId, type, route }: ObservedFrame): SettledTurn | null {
    if (typeof streamId === 'number' && !this.#follow(streamId)) return null;
    if (type !== 'done' && type !== 'error') {
      if (this.#settled) this.#reset(); // a new turn began
      return null;
    }
    // Catches a second end without a stream id; with an id, #follow has already refused it.
    if (this.#settled) return null;
    this.#settled = true;
    // Stopped turns and commands count too, so seq numbers may have gaps.
    this.#turnSeq += 1;
    if (typeof streamId === 'number') this.#lastSettledStreamId = streamId;
    if (this.#userStopped || (type === 'done' && route === 'command')) return null;
    return {
      id: type === 'error' ? 'turnFailed' : 'turnFinished',
      eventKey: `turn:${this.#groupKey}:${streamId ?? `seq-${this.#turnSeq}`}`,
    };
  }

  /** A turn that the user stopped is no news to the user. */
  noteUserStop(): void {
    this.#userStopped = true;
  }

  clearUserStop(): void {
    this.#userStopped = false;
  }

  #follow(streamId: number): boolean {
    const isOver = this.#lastSettledStreamId !== null && streamId <= this.#lastSettledStreamId;
    if (isOver || (this.#openStreamId !== null && streamId < this.#openStreamId)) return false;
    if (this.#openStreamId !== null && streamId > this.#openStreamId) {
      // With 7 still running, a frame of 8 closes 7 unreported; a later done of 7 is then refused,
      // as 7 <= 7.
      this.#lastSettledStreamId = this.#openStreamId;
      this.#reset();
    }
    this.#openStreamId = streamId;
    return true;
  }

  /**
   * Also drops the user's stop, which holds for one turn only.
   */
  #reset(): void {
    this.#settled = false;
    this.#userStopped = false;
  }
}
