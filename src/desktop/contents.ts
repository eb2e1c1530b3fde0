// What windows, guests and popups have in common: a page that loads, navigates and ends.
import { CodedError } from '../shared/coded-error.ts';
import { fromBrowserUrl, toBrowserUrl } from './origins.ts';
import type { ProtocolClient, TargetSession } from './protocol.ts';
import { TypedEvents } from './typed-events.ts';
import type { ContentsEvents, ContentsKind, DebugSession, PageContents, Sender } from './types.ts';

let lastId = 0;

export interface ContentsNeeds {
  client: ProtocolClient;
  session: TargetSession;
  kind: ContentsKind;
}

export class Contents implements PageContents {
  readonly id = ++lastId;
  readonly kind: ContentsKind;
  readonly session: TargetSession;
  readonly events = new TypedEvents<ContentsEvents>();
  readonly on: PageContents['on'] = this.events.on;
  /** Sends an event to the bridge, once there is one. */
  sendToBridge: ((channel: string, args: unknown[]) => void) | undefined;

  readonly #client: ProtocolClient;
  readonly #frames = new Map<string, { url: string }>();
  #title = '';
  #loading = false;
  #history = { index: 0, length: 1 };
  #zoom = 1;
  #destroyed = false;

  constructor({ client, session, kind }: ContentsNeeds) {
    this.#client = client;
    this.session = session;
    this.kind = kind;
    this.#frames.set(session.targetId, { url: 'about:blank' });
    this.#follow();
  }

  get destroyed(): boolean {
    return this.#destroyed;
  }

  url(): string {
    return fromBrowserUrl(this.#frames.get(this.session.targetId)?.url ?? '');
  }

  title(): string {
    return this.#title;
  }

  loading(): boolean {
    return this.#loading;
  }

  canGoBack(): boolean {
    return this.#history.index > 0;
  }

  canGoForward(): boolean {
    return this.#history.index < this.#history.length - 1;
  }

  async load(url: string): Promise<void> {
    const { errorText } = await this.session.send('Page.navigate', { url: toBrowserUrl(url) });
    if (errorText) throw new CodedError('load-failed', `${url}: ${errorText}`);
  }

  // Reloading through a guest's session reloads the whole window around it, so the page does it itself.
  reload(): void {
    this.#run(() => this.session.send('Runtime.evaluate', { expression: 'location.reload()' }));
  }

  stop(): void {
    this.#run(() => this.session.send('Page.stopLoading'));
  }

  back(): void {
    this.#go(-1);
  }

  forward(): void {
    this.#go(1);
  }

  focus(): void {
    this.#run(() => this.session.send('Page.bringToFront'));
  }

  close(): void {
    this.#run(() => this.session.send('Page.close'));
  }

  zoom(): number {
    return this.#zoom;
  }

  setZoom(factor: number): void {
    this.#zoom = factor;
    const expression = `document.documentElement.style.zoom = ${Number(factor)}`;
    this.#run(() => this.session.send('Runtime.evaluate', { expression }));
  }

  async capture(): Promise<Buffer> {
    const { data } = await this.session.send('Page.captureScreenshot', { format: 'png' });
    return Buffer.from(data, 'base64');
  }

  openDeveloperTools(): void {
    this.#run(() => this.#client.send('Target.openDevTools', { targetId: this.session.targetId }));
  }

  send(channel: string, ...args: unknown[]): void {
    if (!this.#destroyed) this.sendToBridge?.(channel, args);
  }

  async debug(): Promise<DebugSession> {
    const session = await this.#client.attach(this.session.targetId);
    return {
      send: async (method, params = {}) => {
        if (this.kind === 'window') refuseForgedGesture(method, params);
        return session.send(method as never, params as never);
      },
      onEvent: session.onAny,
      onClose: session.onClosed,
      detach: session.detach,
    };
  }

  /** What the browser says of a frame that sent something. Nothing for a frame that is not in this page. */
  senderOf(frameId: string): Sender | undefined {
    const frame = this.#frames.get(frameId);
    const isMain = frameId === this.session.targetId;
    return frame && { contents: this, frame: { id: frameId, isMain, url: fromBrowserUrl(frame.url) } };
  }

  async start(): Promise<void> {
    await this.session.send('Page.enable');
    const { frameTree } = await this.session.send('Page.getFrameTree');
    const add = ({ frame, childFrames }: typeof frameTree): void => {
      this.#frames.set(frame.id, { url: frame.url + (frame.urlFragment ?? '') });
      childFrames?.forEach(add);
    };
    add(frameTree);
  }

  #follow(): void {
    const { session, events } = this;
    const isMain = (frameId: string) => frameId === session.targetId;
    session.on('Page.frameAttached', ({ frameId }) => void this.#frames.set(frameId, { url: 'about:blank' }));
    session.on('Page.frameDetached', ({ frameId, reason }) => {
      if (reason !== 'swap') this.#frames.delete(frameId);
    });
    session.on('Page.frameStartedNavigating', ({ frameId, url }) =>
      events.fire('did-start-navigation', { url: fromBrowserUrl(url), isMainFrame: isMain(frameId) }),
    );
    session.on('Page.frameNavigated', ({ frame }) => {
      const url = frame.url + (frame.urlFragment ?? '');
      this.#frames.set(frame.id, { url });
      if (frame.unreachableUrl) {
        const failed = { url: fromBrowserUrl(frame.unreachableUrl), isMainFrame: isMain(frame.id) };
        events.fire('did-fail-load', { ...failed, errorDescription: 'The page could not be loaded' });
      }
      if (!isMain(frame.id)) return;
      this.#readHistory();
      if (!frame.unreachableUrl) events.fire('did-navigate', { url: fromBrowserUrl(url) });
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      this.#frames.set(frameId, { url });
      if (isMain(frameId)) this.#readHistory();
      events.fire('did-navigate-in-page', { url: fromBrowserUrl(url), isMainFrame: isMain(frameId) });
    });
    session.on('Page.domContentEventFired', () => events.fire('dom-ready'));
    session.on('Page.loadEventFired', () => events.fire('did-finish-load'));
    session.on('Page.frameStartedLoading', ({ frameId }) => isMain(frameId) && this.#setLoading(true));
    session.on('Page.frameStoppedLoading', ({ frameId }) => isMain(frameId) && this.#setLoading(false));
    session.on('Inspector.targetCrashed', () => events.fire('render-process-gone', { reason: 'crashed' }));
    session.onClosed(() => this.markDestroyed());
  }

  /** Told by whoever follows the browser's list of pages. */
  setTitle(title: string): void {
    if (title === this.#title) return;
    this.#title = title;
    this.events.fire('page-title-updated', { title });
  }

  markDestroyed(): void {
    if (this.#destroyed) return;
    this.#destroyed = true;
    this.events.fire('destroyed');
  }

  #setLoading(loading: boolean): void {
    if (loading === this.#loading) return;
    this.#loading = loading;
    this.events.fire(loading ? 'did-start-loading' : 'did-stop-loading');
  }

  #readHistory(): void {
    this.#run(async () => {
      const { currentIndex, entries } = await this.session.send('Page.getNavigationHistory');
      this.#history = { index: currentIndex, length: entries.length };
    });
  }

  #go(step: number): void {
    this.#run(async () => {
      const { currentIndex, entries } = await this.session.send('Page.getNavigationHistory');
      const entry = entries[currentIndex + step];
      if (entry) await this.session.send('Page.navigateToHistoryEntry', { entryId: entry.id });
    });
  }

  // For commands that nobody waits on. They fail only with a page that has gone, which its own event tells.
  #run(command: () => Promise<unknown>): void {
    command().catch(() => {});
  }
}

// Our windows grant what a user asked for with a key or a click. Nothing may produce one in the user's place.
function refuseForgedGesture(method: string, params: object): void {
  if (method.startsWith('Input.') || (params as { userGesture?: boolean }).userGesture)
    throw new CodedError('gesture-refused', `${method}: input to a window comes from the user alone`);
}
