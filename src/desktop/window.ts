// One window of the application: its page and what the desktop does with it.
import { BridgeLink } from './bridge-link.ts';
import type { Contents } from './contents.ts';
import type { WindowNews } from './link-messages.ts';
import type { MessageHub } from './messages.ts';
import type { ProtocolClient } from './protocol.ts';
import type { Protocol } from './protocol-types.ts';
import { TypedEvents } from './typed-events.ts';
import type { AppWindow, Rect, WindowEvents } from './types.ts';

export const BRIDGE_WORLD = 'qor-bridge';

interface WindowNeeds {
  client: ProtocolClient;
  hub: MessageHub;
  contents: Contents;
  windowId: number;
  bounds: Protocol.Browser.Bounds;
  minimum: { width: number; height: number };
}

type WindowState = NonNullable<Protocol.Browser.Bounds['windowState']>;

export class Window implements AppWindow {
  readonly id: number;
  readonly contents: Contents;
  readonly bridge: BridgeLink;
  readonly #events = new TypedEvents<WindowEvents>();
  readonly on: AppWindow['on'] = this.#events.on;
  readonly #needs: WindowNeeds;
  #rect: Rect;
  #state: WindowState;
  #focused = false;
  #visible = true;
  #leaving = false; // the application itself replaces the document, so nobody is asked about closing

  constructor(needs: WindowNeeds) {
    this.#needs = needs;
    const { hub, contents } = needs;
    this.id = needs.windowId;
    this.contents = contents;
    this.#rect = rectOf(needs.bounds);
    this.#state = needs.bounds.windowState ?? 'normal';
    this.bridge = new BridgeLink({
      session: contents.session,
      hub,
      world: BRIDGE_WORLD,
      senderOf: (frameId) => contents.senderOf(frameId),
      onWindowNews: (news) => this.#hear(news),
    });
    contents.sendToBridge = (channel, args) => this.bridge.send(channel, args);
    contents.session.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type === 'beforeunload') this.#command(this.#answerUnload());
    });
    contents.on('did-navigate', () => {
      this.#leaving = false;
    });
    contents.on('destroyed', () => this.#events.fire('closed'));
  }

  get destroyed(): boolean {
    return this.contents.destroyed;
  }
  get focused(): boolean {
    return this.#focused && !this.destroyed;
  }
  get minimized(): boolean {
    return this.#state === 'minimized';
  }
  get maximized(): boolean {
    return this.#state === 'maximized';
  }
  get fullScreen(): boolean {
    return this.#state === 'fullscreen';
  }
  get visible(): boolean {
    return this.#visible && !this.minimized && !this.destroyed;
  }

  bounds(): Rect {
    return { ...this.#rect };
  }

  async setBounds(bounds: Partial<Rect>): Promise<void> {
    const { minimum } = this.#needs;
    const { width, height, x, y } = { ...this.#rect, ...bounds };
    if (this.#state !== 'normal') await this.#setState('normal');
    await this.#setBrowserBounds({
      left: Math.round(x),
      top: Math.round(y),
      width: Math.round(Math.max(width, minimum.width)),
      height: Math.round(Math.max(height, minimum.height)),
    });
  }

  show(): void {
    this.focus();
  }

  focus(): void {
    this.#command(
      (async () => {
        if (this.minimized) await this.#setState('normal');
        await this.contents.session.send('Page.bringToFront');
      })(),
    );
  }

  hide(): void {
    this.minimize();
  }

  minimize(): void {
    this.#command(this.#setState('minimized'));
  }

  toggleMaximize(): void {
    this.#command(this.#setState(this.maximized ? 'normal' : 'maximized'));
  }

  setFullScreen(on: boolean): void {
    this.#command(this.#setState(on ? 'fullscreen' : 'normal'));
  }

  setTheme(theme: 'system' | 'dark' | 'light'): void {
    const value = theme === 'system' ? '' : theme;
    const features = [{ name: 'prefers-color-scheme', value }];
    this.#command(this.contents.session.send('Emulation.setEmulatedMedia', { features }));
  }

  async load(url: string): Promise<void> {
    this.#leaving = true;
    await this.contents.load(url);
  }

  reload(): void {
    this.#leaving = true;
    this.#command(this.contents.session.send('Page.reload'));
  }

  close(): void {
    if (!this.destroyed && this.#mayClose()) this.destroy();
  }

  destroy(): void {
    const { targetId } = this.contents.session;
    this.#command(this.#needs.client.send('Target.closeTarget', { targetId }));
  }

  #mayClose(): boolean {
    let held = false;
    this.#events.fire('close', { preventDefault: () => (held = true) });
    return !held;
  }

  async #answerUnload(): Promise<void> {
    const accept = this.#leaving || this.#mayClose();
    await this.contents.session.send('Page.handleJavaScriptDialog', { accept });
  }

  #hear(news: WindowNews): void {
    if (news.kind === 'open') return this.contents.events.fire('open-requested', { url: news.url });
    this.#visible = news.visible;
    if (news.focused !== this.#focused) {
      this.#focused = news.focused;
      this.#events.fire(news.focused ? 'focus' : 'blur');
    }
    this.#command(this.#readBounds());
  }

  async #setState(windowState: WindowState): Promise<void> {
    // The browser goes from one special state to another only by way of the normal one.
    if (windowState !== 'normal' && this.#state !== 'normal') await this.#setBrowserBounds({ windowState: 'normal' });
    await this.#setBrowserBounds({ windowState });
  }

  async #setBrowserBounds(bounds: Protocol.Browser.Bounds): Promise<void> {
    await this.#needs.client.send('Browser.setWindowBounds', { windowId: this.id, bounds });
    await this.#readBounds();
  }

  async #readBounds(): Promise<void> {
    const { bounds } = await this.#needs.client.send('Browser.getWindowBounds', { windowId: this.id });
    const [rect, state] = [rectOf(bounds), bounds.windowState ?? 'normal'];
    const before = { rect: this.#rect, state: this.#state };
    this.#rect = rect;
    this.#state = state;
    if (rect.width !== before.rect.width || rect.height !== before.rect.height) this.#events.fire('resize', rect);
    if (state === before.state) return;
    const left = { maximized: 'unmaximize', minimized: 'restore', fullscreen: 'leave-full-screen' } as const;
    const entered = { maximized: 'maximize', minimized: 'minimize', fullscreen: 'enter-full-screen' } as const;
    if (before.state !== 'normal') this.#events.fire(left[before.state]);
    if (state !== 'normal') this.#events.fire(entered[state]);
  }

  // A window that closes meanwhile makes its last commands fail, which concerns nobody.
  #command(work: Promise<unknown>): void {
    work.catch(() => {});
  }
}

function rectOf({ left = 0, top = 0, width = 0, height = 0 }: Protocol.Browser.Bounds): Rect {
  return { x: left, y: top, width, height };
}
