// What windows, guests and popups have in common: a page that loads, navigates and ends.
import { CodedError } from '../shared/coded-error.ts';
import type { EditCommand } from './link-messages.ts';
import { fromBrowserUrl, isFirstGuestAddress, toBrowserUrl } from './origins.ts';
import { AGENT_KEY_TIME, AGENT_TWIST, mouseEvent, refuseForgedGesture, refuseUnaimedText } from './page-input.ts';
import { fetchImage } from './page-images.ts';
import type { ProtocolClient, TargetSession } from './protocol.ts';
import { TypedEvents } from './typed-events.ts';
import type {
  ContentsEvents,
  ContentsKind,
  DebugSession,
  ForwardedInput,
  OpenRequest,
  PageContents,
  Sender,
} from './types.ts';

let lastId = 0;

const MARKS: Readonly<Record<string, object>> = {
  'Input.dispatchMouseEvent': { twist: AGENT_TWIST },
  'Input.dispatchKeyEvent': { timestamp: AGENT_KEY_TIME },
};

/** What a guest's element does better than the protocol, or alone can do. */
export interface ElementControls {
  reload(): void;
  focus(): void;
  borrowFocus(): Promise<void>;
  returnFocus(): Promise<void>;
  zoom(factor: number): void;
  mute(muted: boolean): void;
}

export interface ContentsNeeds {
  client: ProtocolClient;
  session: TargetSession;
  kind: ContentsKind;
  element?: ElementControls;
  /** Its page lies in the first frame of a document that says nothing itself. */
  isFramed?: boolean;
}

export class Contents implements PageContents {
  readonly id = ++lastId;
  readonly kind: ContentsKind;
  readonly session: TargetSession;
  readonly givenPaths = new Set<string>();
  readonly events = new TypedEvents<ContentsEvents>();
  readonly on: PageContents['on'] = this.events.on;
  /** In a window the bridge does it: no key is made up there. */
  orderEdit: ((command: EditCommand) => Promise<void>) | undefined;
  /** Sends an event to the bridge, once there is one. */
  sendToBridge: ((channel: string, args: unknown[]) => void) | undefined;

  /** A debug session lets the page believe that it has the focus, whoever has it. */
  onFocusKnown: ((focused: boolean) => void) | undefined;
  readonly #pretending = new Set<TargetSession>();

  readonly #client: ProtocolClient;
  readonly #element: ElementControls | undefined;
  readonly #frames = new Map<string, { url: string }>();
  #mainFrame: string | undefined;
  #title = '';
  #loading = false;
  #history = { index: 0, length: 1 };
  #zoom = 1;
  #destroyed = false;
  #agentInputs = 0;
  #commanded = 0;
  #isReplaced = false;
  #committed: string | undefined;
  #failed: string | undefined;
  #loaded: string | undefined;
  #decideOpening: (request: OpenRequest) => 'deny' | 'adopt' = () => 'deny';

  constructor({ client, session, kind, element, isFramed = false }: ContentsNeeds) {
    this.#mainFrame = isFramed ? undefined : session.targetId;
    this.#element = element;
    this.#client = client;
    this.session = session;
    this.kind = kind;
    this.#frames.set(session.targetId, { url: 'about:blank' });
    this.#follow();
  }

  get destroyed(): boolean {
    return this.#destroyed;
  }

  get pretendsFocus(): boolean {
    return this.#pretending.size > 0;
  }

  /** Its next document was asked for by the main process, which needs no leave. */
  get isLoadedByCommand(): boolean {
    return this.#commanded > 0;
  }

  /** A guest that waits for its first page. */
  get isEmpty(): boolean {
    return isFirstGuestAddress(this.#frames.get(this.#mainFrame ?? '')?.url);
  }

  /** Another one for each document that it shows. */
  get documentId(): string | undefined {
    return this.#committed;
  }

  /** Another document is on its way, so the present one ends without its window closing. */
  get isReplaced(): boolean {
    return this.#isReplaced;
  }

  /** Of a page that could not load, where it was to be. */
  url(): string {
    return fromBrowserUrl(this.#failed ?? this.#frames.get(this.#mainFrame ?? '')?.url ?? '');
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
    this.#commanded++;
    this.#isReplaced = true;
    const frame = this.#mainFrame === this.session.targetId ? {} : { frameId: this.#mainFrame };
    const navigated = this.session.send('Page.navigate', { url: toBrowserUrl(url), ...frame });
    const { errorText, loaderId } = await navigated.finally(() => this.#commanded--);
    if (errorText) throw new CodedError('load-failed', `${url}: ${errorText}`);
    if (!loaderId || this.#loaded === loaderId) return; // it went to another place of the same document
    await new Promise<void>((resolve, reject) => {
      const loaded = this.on('did-finish-load', () => this.#loaded === loaderId && settle(resolve));
      const replaced = this.on('did-navigate', () => this.#committed !== loaderId && settle(resolve));
      const gone = this.on('destroyed', () =>
        settle(() => reject(new CodedError('page-gone', `${url}: the page closed`))),
      );
      const settle = (finish: () => void) => [loaded, replaced, gone, finish].forEach((leave) => leave());
    });
  }

  reload(): void {
    this.#isReplaced = true;
    // Reloading through a guest's session would reload the whole window around it.
    if (this.#element) this.#element.reload();
    else this.#run(() => this.session.send('Page.reload'));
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
    if (this.#element) this.#element.focus();
    else this.#run(() => this.session.send('Page.bringToFront'));
  }

  async borrowFocus(): Promise<() => Promise<void>> {
    if (!this.#element) throw new CodedError('gesture-refused', "The focus of a window is the user's");
    const element = this.#element;
    await element.borrowFocus();
    return () => element.returnFocus();
  }

  close(): void {
    this.#run(() => this.session.send('Page.close'));
  }

  zoom(): number {
    return this.#zoom;
  }

  setZoom(factor: number): void {
    this.#zoom = factor;
    if (this.#element) return this.#element.zoom(factor);
    this.#zoomDocument();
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

  setMuted(muted: boolean): void {
    this.#element?.mute(muted);
  }

  fetchImage(url: string, maxBytes: number): Promise<string | undefined> {
    return fetchImage(this.session, url, maxBytes).catch(() => undefined); // the page has gone
  }

  edit(command: EditCommand): void {
    if (this.kind === 'window') this.#run(() => this.orderEdit?.(command) ?? Promise.resolve());
    else this.#run(() => this.session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] }));
  }

  setWindowOpenHandler(handler: (request: OpenRequest) => 'deny' | 'adopt'): void {
    this.#decideOpening = handler;
  }

  mayOpen(request: OpenRequest): boolean {
    return !this.#destroyed && this.#decideOpening(request) === 'adopt';
  }

  sendInput(event: ForwardedInput): void {
    if (this.kind === 'window') throw new CodedError('gesture-refused', 'Input to a window comes from the user alone');
    this.#run(() => this.session.send('Input.dispatchMouseEvent', mouseEvent(event)));
  }

  /** Whether input came over a debug session. Presses and keys say it; for the rest, those commands answer later. */
  isAgentInput(twist: number | undefined, type: string): boolean {
    return /^(?:pointer|key)/.test(type) ? twist === AGENT_TWIST : this.#agentInputs > 0;
  }

  async debug(): Promise<DebugSession> {
    const session = await this.#client.attach(this.session.targetId);
    return {
      send: async (method, params = {}) => {
        if (this.kind === 'window') refuseForgedGesture(method, params);
        refuseUnaimedText(method);
        if (method === 'Emulation.setFocusEmulationEnabled') this.#pretendFocus(session, params);
        if (!method.startsWith('Input.')) return session.send(method as never, params as never);
        this.#agentInputs++;
        const passed = (params as { type?: string }).type === 'mouseWheel' ? this.#wheelReported() : undefined;
        const marked = { ...params, ...MARKS[method] };
        return session.send(method as never, marked as never).finally(() => void this.#letAgentInputPass(passed));
      },
      onEvent: session.onAny,
      onClose: session.onClosed,
      detach: session.detach,
    };
  }

  // The page tells of the input on a way of its own, which may take longer than the answer to the command. This question
  // takes the same way.
  async #letAgentInputPass(reported: Promise<void> | undefined): Promise<void> {
    if (reported) await reported; // the question below leaves at once otherwise, before the user's next key
    await this.session.send('Runtime.evaluate', { expression: '0' }).catch(() => {});
    this.#agentInputs--;
  }

  // The browser answers for a wheel before the page has heard of it, and never tells a page that nobody sees.
  #wheelReported(): Promise<void> {
    return new Promise((resolve) => {
      const leave = this.on('input-event', ({ type }) => type === 'wheel' && settle());
      const timer = setTimeout(() => settle(), 1000).unref();
      const settle = () => {
        leave();
        clearTimeout(timer);
        resolve();
      };
    });
  }

  #pretendFocus(session: TargetSession, { enabled }: { enabled?: boolean }): void {
    const end = () => {
      if (!this.#pretending.delete(session) || this.pretendsFocus) return;
      this.#run(async () => {
        const { result } = await this.session.send('Runtime.evaluate', { expression: 'document.hasFocus()' });
        this.onFocusKnown?.(result.value === true);
      });
    };
    if (!enabled) return end();
    this.#pretending.add(session);
    this.onFocusKnown?.(false); // what the page says of it is worth nothing from now on
    session.onClosed(end);
  }

  /** What the browser says of a frame that sent something. Nothing for a frame that is not in this page. */
  senderOf(frameId: string): Sender | undefined {
    const frame = this.#frames.get(frameId);
    const isMain = frameId === this.#mainFrame;
    return frame && { contents: this, frame: { id: frameId, isMain, url: fromBrowserUrl(frame.url) } };
  }

  async start(): Promise<void> {
    const [{ frameTree }] = await Promise.all([
      this.session.send('Page.getFrameTree'),
      this.session.send('Page.enable'),
      this.session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
    ]);
    const add = ({ frame, childFrames }: typeof frameTree): void => {
      this.#frames.set(frame.id, { url: frame.url + (frame.urlFragment ?? '') });
      childFrames?.forEach(add);
    };
    add(frameTree);
  }

  #follow(): void {
    const { session, events } = this;
    const isMain = (frameId: string) => frameId === this.#mainFrame;
    session.on('Page.frameAttached', ({ frameId }) => {
      this.#mainFrame ??= frameId;
      this.#frames.set(frameId, { url: 'about:blank' });
    });
    session.on('Page.frameDetached', ({ frameId, reason }) => {
      if (reason !== 'swap') this.#frames.delete(frameId);
    });
    session.on('Page.frameRequestedNavigation', ({ frameId, disposition }) => {
      if (isMain(frameId) && disposition === 'currentTab') this.#isReplaced = true; // by the page itself
    });
    session.on('Page.frameStartedNavigating', ({ frameId, url, navigationType }) =>
      events.fire('did-start-navigation', {
        url: fromBrowserUrl(url),
        isMainFrame: isMain(frameId),
        isInPage: /sameDocument/i.test(navigationType),
      }),
    );
    session.on('Page.frameNavigated', ({ frame }) => {
      const url = frame.url + (frame.urlFragment ?? '');
      this.#frames.set(frame.id, { url });
      if (frame.unreachableUrl) {
        const failed = { url: fromBrowserUrl(frame.unreachableUrl), isMainFrame: isMain(frame.id) };
        events.fire('did-fail-load', { ...failed, errorDescription: 'The page could not be loaded' });
      }
      if (!isMain(frame.id)) return;
      this.#failed = frame.unreachableUrl;
      this.#committed = frame.loaderId;
      this.#isReplaced = false;
      this.#readHistory();
      if (!frame.unreachableUrl) events.fire('did-navigate', { url: fromBrowserUrl(url) });
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      this.#frames.set(frameId, { url });
      if (isMain(frameId)) this.#readHistory();
      events.fire('did-navigate-in-page', { url: fromBrowserUrl(url), isMainFrame: isMain(frameId) });
    });
    session.on('Page.lifecycleEvent', ({ frameId, loaderId, name }) => {
      if (!isMain(frameId) || loaderId !== this.#committed) return; // enabling it tells the past of the first document
      if (name === 'DOMContentLoaded') {
        this.#readHistory(); // a page that has just come may not be in it yet
        if (!this.#element && this.#zoom !== 1) this.#zoomDocument();
        events.fire('dom-ready');
      } else if (name === 'load') {
        this.#loaded = loaderId;
        events.fire('did-finish-load');
      }
    });
    session.on('Page.frameStartedLoading', ({ frameId }) => isMain(frameId) && this.#setLoading(true));
    session.on('Page.frameStoppedLoading', ({ frameId }) => isMain(frameId) && this.#setLoading(false));
    session.on('Inspector.targetCrashed', () => events.fire('render-process-gone', { reason: 'crashed' }));
    session.onClosed(() => this.markDestroyed());
  }

  /** Told by the guest's script: the browser's list of pages learns of titles late. */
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

  // Zooming the root element also scales the guests in it. The browser's own zoom is out of the protocol's reach.
  #zoomDocument(): void {
    const expression = `document.documentElement.style.zoom = ${Number(this.#zoom)}`;
    this.#run(() => this.session.send('Runtime.evaluate', { expression }));
  }

  #setLoading(loading: boolean): void {
    if (loading === this.#loading) return;
    this.#loading = loading;
    this.events.fire(loading ? 'did-start-loading' : 'did-stop-loading');
  }

  #readHistory(): void {
    this.#run(async () => {
      const { currentIndex, entries } = await this.session.send('Page.getNavigationHistory');
      const first = isFirstGuestAddress(entries[0]?.url) && entries.length > 1 ? 1 : 0;
      this.#history = { index: currentIndex - first, length: entries.length - first };
      this.events.fire('history-changed');
    });
  }

  #go(step: number): void {
    this.#run(async () => {
      const { currentIndex, entries } = await this.session.send('Page.getNavigationHistory');
      const entry = entries[currentIndex + step];
      if (!entry || isFirstGuestAddress(entry.url)) return;
      this.#isReplaced = true;
      if (entry) await this.session.send('Page.navigateToHistoryEntry', { entryId: entry.id });
    });
  }

  // For commands that nobody waits on. They fail only with a page that has gone, which its own event tells.
  #run(command: () => Promise<unknown>): void {
    command().catch(() => {});
  }
}
