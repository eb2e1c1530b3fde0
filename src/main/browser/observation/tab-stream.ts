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
  #session: DebugSession | undefined;
  #frame = 0;
  #shownAt = 0;
  /** The browser waits for a word about this picture before it draws another. */
  #unanswered: Cast | undefined;
  #timer: NodeJS.Timeout | undefined;
  #committedAt = -Infinity;

  constructor(guest: BrowserGuest, listener: StreamListener) {
    this.#guest = guest;
    this.#listener = listener;
    this.#lifetime.defer(() => clearTimeout(this.#timer));
    this.#lifetime.defer(
      guest.on('did-navigate', () => {
        this.#committedAt = Date.now();
        listener.updating();
      }),
    );
    void this.#start().catch((error: unknown) => this.#fail(error));
  }

  rendered(frame: number): void {
    if (frame !== this.#frame || !this.#unanswered) return;
    this.#later(this.#shownAt + limits.previewMinFrameIntervalMs - Date.now(), () => this.#answer());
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
    const { previewJpegQuality: quality, previewMaxWidth: maxWidth, previewMaxHeight: maxHeight } = limits;
    await session.send('Page.enable');
    await session.send('Page.startScreencast', { format: 'jpeg', quality, maxWidth, maxHeight });
  }

  #take(cast: Cast): void {
    this.#unanswered = cast;
    if (cast.data.length > limits.previewMaxFrameChars) return this.#answer();
    // A new document begins white. The user rather sees the old one a little longer.
    const patience = this.#committedAt + limits.previewCommitBlankMs - Date.now();
    if (patience <= 0 || !isBlankPicture(cast.data)) return this.#show(cast);
    this.#answer();
    this.#later(patience, () => this.#show(cast));
  }

  #show(cast: Cast): void {
    clearTimeout(this.#timer);
    const { deviceWidth, deviceHeight } = cast.metadata;
    const scale = Math.min(1, limits.previewMaxWidth / deviceWidth, limits.previewMaxHeight / deviceHeight);
    this.#frame += 1;
    this.#shownAt = Date.now();
    const size = { width: Math.round(deviceWidth * scale), height: Math.round(deviceHeight * scale) };
    this.#listener.picture({ frame: this.#frame, data: cast.data, ...size });
  }

  #answer(): void {
    const cast = this.#unanswered;
    this.#unanswered = undefined;
    if (cast) {
      void this.#session?.send('Page.screencastFrameAck', { sessionId: cast.sessionId }).catch(() => undefined); // closed
    }
  }

  #later(delayMs: number, run: () => void): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(run, Math.max(0, delayMs)).unref();
  }

  #fail(error: unknown): void {
    if (this.#lifetime.disposed) return;
    void this.stop();
    this.#listener.failed(error);
  }
}
