/*
 * Decides which preview is shown and when, and holds it as a snapshot for subscribers. A request
 * either shows at once or starts a timer; a new request or an accepted hide first cancels that
 * timer and makes any load still under way out of date. A preview appears with the data at hand,
 * and loaded data replaces it when it arrives in time.
 */
import { createContext } from 'react';
import { Emitter } from '../../../../shared/event.ts';

// One preview at a time stands beside the sidebar: after the pointer has rested on a row, or at once for whoever comes by
// keyboard or moves on from another preview.

export type PreviewData =
  | { kind: 'browser'; title: string; url?: string | undefined; imageDataUrl?: string | undefined }
  | { kind: 'terminal'; title: string; command?: string | undefined }
  | {
      kind: 'conversation';
      title: string;
      message?: string | undefined;
      modifiedAt: string;
      running: boolean;
      waiting: boolean;
    };

export interface PreviewRequest {
  id: string;
  row: HTMLElement;
  data: PreviewData;
  loadPreview?: (() => Promise<PreviewData>) | undefined;
}

export type ShownPreview = Pick<PreviewRequest, 'id' | 'row' | 'data'>;

const REST_MS = 500;
/**
 * How long after a warm hide the next preview skips the rest time.
 */
const WARM_MS = 100;

export class PreviewController {
  readonly #changed = new Emitter<void>();
  #shown: ShownPreview | null = null;
  /**
   * Whoever asked last, already from the start of the wait, so leaving a row before its preview
   * appears cancels the timer too.
   */
  #requester: string | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #warmUntil = 0;
  /** An answer that comes after the user moved on belongs to nothing any more. */
  #generation = 0;

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): ShownPreview | null => this.#shown;

  show = (request: PreviewRequest, immediate = false): void => {
    this.#begin(request.id);
    // While one preview is shown, the next replaces it without a wait.
    if (immediate || this.#shown || Date.now() < this.#warmUntil) this.#showNow(request);
    else this.#timer = setTimeout(() => this.#showNow(request), REST_MS);
  };

  /** A warm hide lets the next preview come at once. */
  hide = (warm = false, requesterId?: string): void => {
    // A late leave or blur from an earlier row must not hide the preview of the current one.
    // Without an id, the hide applies to whichever is there.
    if (requesterId !== undefined && requesterId !== this.#requester) return;
    this.#begin(undefined);
    // Read before the change below clears what is shown. A hide that had nothing to hide leaves no
    // warmth.
    this.#warmUntil = warm && this.#shown ? Date.now() + WARM_MS : 0;
    this.#change(null);
  };

  update = (id: string, data: PreviewData): void => {
    const shown = this.#shown;
    // The generation stays as it is, so a load under way for this row can still deliver.
    if (shown?.id === id) this.#change({ ...shown, data: keepLoaded(shown.data, data) });
  };

  #begin(requester: string | undefined): void {
    clearTimeout(this.#timer);
    this.#generation += 1;
    this.#requester = requester;
  }

  #showNow({ id, row, data, loadPreview }: PreviewRequest): void {
    this.#change({ id, row, data });
    // Taken after the change and compared when the answer comes; any begin in between makes the
    // two differ.
    const mine = this.#generation;
    loadPreview?.().then(
      (loaded) => {
        if (mine === this.#generation) this.#change({ id, row, data: loaded });
      },
      (error: unknown) => console.warn('Sidebar preview unavailable', error),
    );
  }

  #change(shown: ShownPreview | null): void {
    // Compares identity, so hiding when nothing is shown wakes no subscriber.
    if (shown === this.#shown) return;
    this.#shown = shown;
    this.#changed.fire();
  }
}

/**
 * A row's fresh data usually lacks what was loaded for it, so the image or command is carried over
 * while the address or the terminal's title is the same. Otherwise the new data stands alone.
 */
function keepLoaded(before: PreviewData, data: PreviewData): PreviewData {
  if (before.kind === 'browser' && data.kind === 'browser' && before.url === data.url) {
    return { ...data, imageDataUrl: data.imageDataUrl ?? before.imageDataUrl };
  }
  if (before.kind === 'terminal' && data.kind === 'terminal' && before.title === data.title) {
    return { ...data, command: data.command ?? before.command };
  }
  return data;
}

export const PreviewContext = createContext<PreviewController | undefined>(undefined);
