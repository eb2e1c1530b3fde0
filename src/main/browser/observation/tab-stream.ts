import type { DebugSession } from '../../../desktop/types.ts';
import { OBSERVATION_LIMITS as limits } from '../../../shared/observation.ts';
import type { BrowserGuest } from '../contracts.ts';
import { isBlankPicture } from './blank-picture.ts';

export interface StreamedPicture {
  readonly frame: number;
  readonly data: string;
  readonly width: number;
  readonly height: number;
}

export interface StreamListener {
  picture(picture: StreamedPicture): void;
  /** The page is loading another document; the last picture still shows the old one. */
  updating(): void;
  /** Nothing more comes, for another reason than a stop. */
  failed(error: unknown): void;
}

export interface PictureSize {
  readonly width: number;
  readonly height: number;
}

const LIVE: PictureSize = { width: limits.previewMaxWidth, height: limits.previewMaxHeight };

interface Cast {
  readonly data: string;
  readonly sessionId: number;
  readonly metadata: { readonly deviceWidth: number; readonly deviceHeight: number };
}

/** Small pictures of a page as it changes. The next one is drawn only when the window has shown the last. */
export class TabStream {
  readonly #guest: BrowserGuest;
  readonly #listener: StreamListener;
  readonly #lifetime = new DisposableStack();
  readonly #size: PictureSize;
  #session: DebugSession | undefined;
  #frame = 0;
  #isShown = true;
  #shownAt = 0;
  #next: { cast: Cast; isBlank: boolean } | undefined;
  /** The browser draws only a few pictures ahead of our answers. */
  #unanswered: Cast[] = [];
  #timer: NodeJS.Timeout | undefined;
  /** When the page began another document of which nothing was shown yet. */
  #newDocumentAt: number | undefined = Date.now();

  constructor(guest: BrowserGuest, listener: StreamListener, size: PictureSize = LIVE) {
    this.#guest = guest;
    this.#size = size;
    this.#listener = listener;
    this.#lifetime.defer(() => clearTimeout(this.#timer));
    this.#lifetime.defer(
      guest.on('did-navigate', () => {
        this.#newDocumentAt = Date.now();
        listener.updating();
      }),
    );
    void this.#start().catch((error: unknown) => this.#fail(error));
  }

  rendered(frame: number): void {
    if (frame !== this.#frame) return;
    this.#isShown = true;
    this.#proceed();
  }

  async stop(): Promise<void> {
    if (this.#lifetime.disposed) return;
    this.#lifetime.dispose();
    await this.#session?.detach().catch(() => undefined); // the page may be gone
  }

  async #start(): Promise<void> {
    const session = await this.#guest.debug();
    this.#session = session;
    if (this.#lifetime.disposed) return session.detach();
    this.#lifetime.defer(session.onClose(() => this.#fail(new Error('The page is gone.'))));
    this.#lifetime.defer(
      session.onEvent((method, params) => {
        if (method === 'Page.screencastFrame') this.#take(params as Cast);
      }),
    );
    const { width: maxWidth, height: maxHeight } = this.#size;
    const format = { format: 'jpeg', quality: limits.previewJpegQuality };
    await session.send('Page.enable');
    await session.send('Page.startScreencast', { ...format, maxWidth, maxHeight });
  }

  #take(cast: Cast): void {
    const isBlank = isBlankPicture(cast.data);
    // A page that is put to rest turns white, and so does one that has just begun.
    const isWorthless = isBlank && this.#newDocumentAt === undefined;
    if (isBlank || cast.data.length > limits.previewMaxFrameChars) this.#answer(cast);
    else this.#unanswered.push(cast);
    if (isWorthless || cast.data.length > limits.previewMaxFrameChars) return;
    this.#next = { cast, isBlank };
    this.#proceed();
  }

  /** Shows the newest picture as soon as that is due. */
  #proceed(): void {
    clearTimeout(this.#timer);
    if (!this.#isShown) return;
    const patientUntil = this.#next?.isBlank ? (this.#newDocumentAt ?? 0) + limits.previewCommitBlankMs : 0;
    const wait = Math.max(this.#shownAt + limits.previewMinFrameIntervalMs, patientUntil) - Date.now();
    if (wait > 0) {
      this.#timer = setTimeout(() => this.#proceed(), wait).unref();
      return;
    }
    for (const cast of this.#unanswered.splice(0)) this.#answer(cast);
    if (!this.#next) return;
    const { data, metadata } = this.#next.cast;
    const { deviceWidth, deviceHeight } = metadata;
    const scale = Math.min(1, this.#size.width / deviceWidth, this.#size.height / deviceHeight);
    this.#next = undefined;
    this.#newDocumentAt = undefined;
    this.#isShown = false;
    this.#shownAt = Date.now();
    this.#frame += 1;
    const size = { width: Math.round(deviceWidth * scale), height: Math.round(deviceHeight * scale) };
    this.#listener.picture({ frame: this.#frame, data, ...size });
  }

  #answer({ sessionId }: Cast): void {
    void this.#session?.send('Page.screencastFrameAck', { sessionId }).catch(() => undefined); // closed
  }

  #fail(error: unknown): void {
    if (this.#lifetime.disposed) return;
    void this.stop();
    this.#listener.failed(error);
  }
}
