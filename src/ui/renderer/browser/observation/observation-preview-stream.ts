/*
 * Holds the newest preview picture and the status for each target that was started, and asks the
 * other side to start, stop or go on. start creates the entry, accept fills it from incoming
 * messages, and rendered reports that a picture is on screen. stop removes the entry, after which
 * late messages for it have no effect. Subscribers hear only that something changed and read the
 * state through get.
 */
import type {
  BrowserObservationPreviewMessage,
  BrowserObservationPreviewRequest,
} from '../../../../shared/browser-observation.ts';
import { Emitter } from '../../../../shared/event.ts';

export interface ObservationPreviewTarget {
  readonly targetId: string;
  readonly sessionId: string;
  /** The name by which the agent knows the tab. */
  readonly tabId: string;
}

export interface ObservationPreviewFrame {
  readonly frame: number;
  readonly src: string;
  readonly width: number;
  readonly height: number;
  readonly ts: number;
}

export interface ObservationPreviewState {
  readonly status: 'live' | 'stopped' | 'error';
  readonly updating: boolean;
  readonly frame?: ObservationPreviewFrame;
}

type Ask = (request: BrowserObservationPreviewRequest) => Promise<{ ok: boolean }>;

/**
 * The separator keeps the parts apart: without it 'a', 'bc' and 'ab', 'c' would run together into
 * the same key.
 */
const keyOf = ({ targetId, sessionId, tabId }: ObservationPreviewTarget) => [targetId, sessionId, tabId].join('\0');

/** Live pictures of pages that agents work in. Only the newest one of each is kept. */
export class ObservationPreviewStream {
  readonly #ask: Ask;
  readonly #changed = new Emitter<void>();
  readonly #states = new Map<string, { target: ObservationPreviewTarget; state: ObservationPreviewState }>();
  /**
   * One token for each latest start, compared by identity, so that the answer to an older start
   * can be told from the current one.
   */
  readonly #starts = new Map<string, object>();

  readonly subscribe = this.#changed.event;

  constructor(ask: Ask) {
    this.#ask = ask;
  }

  readonly get = (target: ObservationPreviewTarget | undefined): ObservationPreviewState | undefined =>
    target && this.#states.get(keyOf(target))?.state;

  readonly start = async (target: ObservationPreviewTarget): Promise<void> => {
    const key = keyOf(target);
    const start = {};
    this.#starts.set(key, start);
    // The entry must exist before the request is sent, because accept ignores messages without
    // one. A target that is already live keeps its picture.
    if (this.get(target)?.status !== 'live') this.#set(target, { status: 'live', updating: true });
    const isGranted = await this.#request(target, 'start');
    // A refusal counts only if no newer start or stop came during the wait. Otherwise it would
    // overwrite the newer state or bring back a removed entry.
    if (!isGranted && this.#starts.get(key) === start && this.#states.has(key))
      this.#set(target, { status: 'stopped', updating: false });
  };

  readonly stop = (target: ObservationPreviewTarget): void => {
    this.#starts.delete(keyOf(target));
    // Without an entry there is nothing to end, so a second stop neither notifies nor sends.
    if (!this.#states.delete(keyOf(target))) return;
    this.#changed.fire();
    void this.#request(target, 'stop');
  };

  /** The frame is on screen, so the next one may come. */
  readonly rendered = (target: ObservationPreviewTarget, frame: number): void => {
    // A picture that was replaced in the meantime is not reported; only the one held now is.
    if (this.get(target)?.frame?.frame === frame) void this.#request(target, 'rendered', frame);
  };

  readonly accept = (message: BrowserObservationPreviewMessage): void => {
    const current = this.get(message);
    if (!current) return;
    if (message.kind === 'state') {
      const { state } = message;
      // While updating, the old picture stays visible. Any other state replaces the whole entry
      // and so drops it.
      const next = state === 'updating' ? { ...current, updating: true } : { status: state, updating: false };
      return this.#set(message, next);
    }
    const { mimeType, frame, data, width, height, ts } = message;
    // Pictures may come late or twice. With frame 4 held, 3 and 4 are dropped and 5 is taken.
    // Before the first one, -Infinity lets any number through that is greater, but not NaN.
    if (mimeType !== 'image/jpeg' || !(frame > (current.frame?.frame ?? -Infinity))) return undefined;
    const picture = { frame, src: `data:image/jpeg;base64,${data}`, width, height, ts };
    return this.#set(message, { status: 'live', updating: false, frame: picture });
  };

  readonly dispose = (): void => {
    // The copy is taken first because stop deletes from the map during the loop.
    for (const { target } of [...this.#states.values()]) this.stop(target);
  };

  /**
   * accept passes whole messages as targets. Picking the three ids keeps the picture data out of
   * the stored target.
   */
  #set({ targetId, sessionId, tabId }: ObservationPreviewTarget, state: ObservationPreviewState): void {
    const target = { targetId, sessionId, tabId };
    this.#states.set(keyOf(target), { target, state });
    this.#changed.fire();
  }

  async #request(
    { targetId, sessionId, tabId }: ObservationPreviewTarget,
    action: BrowserObservationPreviewRequest['action'],
    frame = 0,
  ): Promise<boolean> {
    // Errors become false here, so callers that do not wait cause no unhandled rejection.
    try {
      return (await this.#ask({ action, targetId, sessionId, tabId, frame })).ok;
    } catch (error) {
      console.warn('Browser preview request failed.', error);
      return false;
    }
  }
}
