import { createContext } from 'react';
import { Emitter } from '../../../../shared/event.ts';

const NEAR_END_PX = 48;

export interface ReadingState {
  atEnd: boolean;
  /** Something was added below while the user read further up. */
  hasNews: boolean;
}

// Keeps the text where the user reads it. At the end of a conversation the view follows what is added; anywhere else
// nothing moves by itself. Positions are set at once: a scroll that glides is always behind a streaming answer.
export class ReadingPosition {
  readonly #changed = new Emitter<void>();
  readonly #endWanted = new Emitter<void>();
  #viewport: HTMLElement | undefined;
  #hasMoreBelow = false;
  #isGoingToEnd = false;
  /** Where the view was set last. The browser tells of that later, when the view may have another size. */
  #settledTop = 0;
  /** Where the user read while the text was last on screen. */
  #place: { turn: string; top: number } | undefined;
  #state: ReadingState = { atEnd: true, hasNews: false };

  readonly subscribe = this.#changed.event;
  /** The user wants to see the end, which may not be drawn yet. */
  readonly onEndWanted = this.#endWanted.event;
  readonly getSnapshot = (): ReadingState => this.#state;

  /** For the element that scrolls. */
  readonly attach = (viewport: HTMLElement | null): (() => void) | undefined => {
    if (!viewport) return undefined;
    this.#viewport = viewport;
    const sizes = new ResizeObserver(this.settle);
    sizes.observe(viewport);
    if (viewport.firstElementChild) sizes.observe(viewport.firstElementChild);
    // What the user opens grows downwards: the line that was clicked stays under the pointer.
    const onToggle = (event: Event) => {
      if (!(event.target as Element).closest('[aria-expanded], summary')) return;
      this.#update({ atEnd: false });
      requestAnimationFrame(this.#read);
    };
    viewport.addEventListener('scroll', this.#read, { passive: true });
    viewport.addEventListener('click', onToggle, { capture: true });
    this.#anchor();
    this.#findPlace(viewport);
    this.settle();
    return () => {
      this.#place = this.#state.atEnd ? undefined : placeIn(viewport);
      sizes.disconnect();
      viewport.removeEventListener('scroll', this.#read);
      viewport.removeEventListener('click', onToggle, { capture: true });
      this.#viewport = undefined;
    };
  };

  /** The same conversation is shown again, after something else was in its pane. */
  #findPlace(viewport: HTMLElement): void {
    if (this.#state.atEnd || !this.#place) return;
    const turn = viewport.querySelector(`[data-turn-start="${this.#place.turn}"]`);
    if (turn) viewport.scrollTop += topIn(viewport, turn) - this.#place.top;
    else this.#update({ atEnd: true });
  }

  readonly #read = (): void => {
    const viewport = this.#viewport;
    if (!viewport || this.#isGoingToEnd || (this.#state.atEnd && viewport.scrollTop === this.#settledTop)) return;
    this.#update({ atEnd: !this.#hasMoreBelow && distanceToEnd(viewport) <= NEAR_END_PX });
  };

  /** After the size of the view or of its content changed, or it is shown again. */
  readonly settle = (): void => {
    if (!this.#viewport || !this.#state.atEnd) return;
    this.#viewport.scrollTop = this.#viewport.scrollHeight;
    this.#settledTop = this.#viewport.scrollTop;
  };

  readonly toEnd = (): void => {
    this.#hasMoreBelow = false;
    this.#isGoingToEnd = true; // until it is drawn: on the way there the view is nowhere near the end
    this.#update({ atEnd: true });
    this.#endWanted.fire();
    requestAnimationFrame(() => {
      this.#isGoingToEnd = false;
      this.settle();
    });
  };

  /** Before something that the user asked for is brought on screen. */
  readonly leaveEnd = (): void => this.#update({ atEnd: false });

  /** The browser keeps the text in place when earlier text is added above, except at the very top. */
  readonly leaveTop = (): void => {
    if (this.#viewport && this.#viewport.scrollTop < 1) this.#viewport.scrollTop = 1;
  };

  readonly noteNews = (): void => {
    if (!this.#state.atEnd) this.#update({ hasNews: true });
  };

  /** What is drawn may stop before the end of the conversation. */
  readonly setMoreBelow = (hasMore: boolean): void => {
    this.#hasMoreBelow = hasMore;
    if (hasMore) this.#update({ atEnd: false });
  };

  #update(change: Partial<ReadingState>): void {
    const next = { ...this.#state, ...change };
    if (next.atEnd) next.hasNews = false;
    if (next.atEnd === this.#state.atEnd && next.hasNews === this.#state.hasNews) return;
    this.#state = next;
    this.#anchor();
    this.#changed.fire();
  }

  /** The browser holds the text that is read in its place. At the end it would lead away from there again. */
  #anchor(): void {
    if (this.#viewport) this.#viewport.style.overflowAnchor = this.#state.atEnd ? 'none' : 'auto';
  }
}

const topIn = (viewport: Element, turn: Element) =>
  turn.getBoundingClientRect().top - viewport.getBoundingClientRect().top;

function placeIn(viewport: HTMLElement) {
  const turns = [...viewport.querySelectorAll<HTMLElement>('[data-turn-start]')];
  const read = turns.findLast((turn) => topIn(viewport, turn) <= 0) ?? turns[0];
  return read && { turn: read.dataset.turnStart!, top: topIn(viewport, read) };
}

const distanceToEnd = ({ scrollHeight, scrollTop, clientHeight }: HTMLElement) =>
  scrollHeight - scrollTop - clientHeight;

/** The place that the transcript is read in, when somebody keeps one. */
export const ReadingPositionContext = createContext<ReadingPosition | undefined>(undefined);
