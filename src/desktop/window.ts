// One window of the application: its page and what the desktop does with it.
import { BridgeLink } from './bridge-link.ts';
import type { Contents } from './contents.ts';
import { answerPageDialog, createWindowDialogs, type WindowDialogs } from './dialogs.ts';
import { listFolder } from './folder-listing.ts';
import { type GuestNeeds, Guests } from './guests.ts';
import type { FromPage, ToPage, WindowNews } from './link-messages.ts';
import type { MessageHub } from './messages.ts';
import type { ProtocolClient } from './protocol.ts';
import type { Protocol } from './protocol-types.ts';
import { TypedEvents } from './typed-events.ts';
import type { AppWindow, NativeView, PageContents, Rect, Sender, ViewOptions, WindowEvents } from './types.ts';

export const BRIDGE_WORLD = 'qor-bridge';

/**
 * What the constructor is given. `bounds` holds only the first rectangle and state; later ones are
 * read from the browser. `accelerators` is a function, so a changed table counts from the next key
 * press or the next sending on.
 */
interface WindowNeeds {
  client: ProtocolClient;
  hub: MessageHub;
  contents: Contents;
  windowId: number;
  bounds: Protocol.Browser.Bounds;
  minimum: { width: number; height: number };
  guests: Pick<GuestNeeds, 'targets' | 'partition' | 'scriptsPath' | 'userAgent'>;
  accelerators: () => Record<string, string>;
  onLocked: (locked: boolean) => void;
}

type WindowState = NonNullable<Protocol.Browser.Bounds['windowState']>;

/**
 * Commands go out to the browser over the page's session or the client, and news comes back
 * through the bridge, the guests and the contents. `#rect` and `#state` hold the browser's last
 * answer, not what was last asked for. After the constructor only `#readBounds` writes them, and
 * it fires the events for size and state, whether the user or the code made the change.
 */
export class Window implements AppWindow {
  readonly id: number;
  readonly contents: Contents;
  readonly bridge: BridgeLink;
  readonly guests: Guests;
  readonly dialogs: WindowDialogs;
  readonly #events = new TypedEvents<WindowEvents>();
  /**
   * Fields are initialised from top to bottom, so this one must stay below `#events`.
   */
  readonly on: AppWindow['on'] = this.#events.on;
  readonly #needs: WindowNeeds;
  #rect: Rect;
  #state: WindowState;
  /**
   * What the page last said of itself. `#focused` is what listeners were last told, and also
   * counts the guests.
   */
  #pageFocused = false;
  #focused = false;
  #checkingFocus = false;
  #background: string | undefined;
  #visible = true;
  /**
   * Set by `closeDocument` and never taken back: from then on an unload question is accepted
   * without asking the `close` listeners.
   */
  #closesAnyway = false;
  #resized: NodeJS.Timeout | undefined;

  constructor(needs: WindowNeeds) {
    this.#needs = needs;
    const { client, contents } = needs;
    this.id = needs.windowId;
    this.contents = contents;
    this.#rect = rectOf(needs.bounds);
    this.#state = needs.bounds.windowState ?? 'normal';
    this.bridge = new BridgeLink({
      session: contents.session,
      world: BRIDGE_WORLD,
      senderOf: (frameId) => contents.senderOf(frameId),
      take: (sender, message, reply) => this.#take(sender, message, reply),
    });
    this.dialogs = createWindowDialogs((order, ...args) => this.bridge.order(order, ...args));
    this.guests = new Guests({
      ...needs.guests,
      client,
      order: (order, ...args) => this.bridge.order(order, ...args),
      // The answer is read as soon as the event has fired, so a listener has to call
      // `preventDefault` before it returns. After an `await` it comes too late.
      mayAttach: (request) => {
        let allowed = true;
        this.#events.fire('will-attach-guest', { ...request, preventDefault: () => (allowed = false) });
        return allowed;
      },
      onAttached: (guest) => this.#events.fire('did-attach-guest', guest),
      onFocus: () => this.#checkFocus(),
      onKeys: (keys, press) => {
        // The application's accelerators come first. Only a press that none of them claims is
        // handed to the page.
        const accelerator = needs.accelerators()[keys];
        if (accelerator) this.#events.fire('accelerator', accelerator);
        else this.#command(this.bridge.order('pressKey', press)); // our page has keys of its own
      },
      askUser: (dialog) => answerPageDialog(this.dialogs, dialog),
      listFolder,
    });
    // The contents reach the page's bridge by way of these two functions, which the window lends
    // them.
    contents.orderEdit = (command) => this.bridge.order('edit', command);
    contents.sendToBridge = (channel, args) => this.bridge.send(channel, args);
    contents.session.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type === 'beforeunload') this.#command(this.#answerUnload());
    });
    contents.on('did-navigate', () => {
      this.guests.clear(); // they went with the last document
    });
    // The theme colour sits in the document's head and is lost with the document, so each new one
    // is painted again and told the accelerators.
    contents.on('dom-ready', () => {
      this.#paintEdge();
      this.sendAccelerators();
    });
    contents.on('destroyed', () => {
      this.guests.clear();
      this.#events.fire('closed');
    });
  }

  get destroyed(): boolean {
    return this.contents.destroyed;
  }
  get focused(): boolean {
    // The last report may still say focused when the page is gone, hence the second condition.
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
    // A copy, so that a caller who changes it leaves `#rect` alone.
    return { ...this.#rect };
  }

  /**
   * Fields that are left out come from the last known rectangle, and sizes are raised to the
   * minimum: with a minimum width of 480, a request for 300 gives 480. The window goes back to
   * normal first, because the browser takes no position or size together with a special state.
   */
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
        // A minimised window has to be restored before its page can come to the front.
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
    // From full screen this leads to maximised, by way of normal, as `#setState` arranges.
    this.#command(this.#setState(this.maximized ? 'normal' : 'maximized'));
  }

  setFullScreen(on: boolean): void {
    // Off means 'normal' whatever the state was, so a maximised window leaves that state too.
    this.#command(this.#setState(on ? 'fullscreen' : 'normal'));
  }

  sendAccelerators(): void {
    // `dom-ready` sends the table by itself. Whoever changes the table later has to call this
    // again, or the page keeps the old one.
    this.#command(this.bridge.order('accelerators', this.#needs.accelerators()));
  }

  guestOrigin(contents: PageContents): Promise<{ x: number; y: number } | undefined> {
    return this.guests.originOf(contents);
  }

  createView(partition: string, options?: ViewOptions): Promise<NativeView> {
    return this.guests.createView(partition, options);
  }

  setBackground(color: string): void {
    // Kept as well as painted, since the next document needs it again.
    this.#background = color;
    this.#paintEdge();
  }

  setTheme(theme: 'system' | 'dark' | 'light'): void {
    const value = theme === 'system' ? '' : theme;
    // The page's style sheets see the choice through their media query: 'dark' makes
    // `prefers-color-scheme: dark` match, with no message to the page's scripts.
    const features = [{ name: 'prefers-color-scheme', value }];
    this.#command(this.contents.session.send('Emulation.setEmulatedMedia', { features }));
  }

  close(): void {
    if (!this.destroyed && this.#mayClose()) this.destroy();
  }

  closeDocument(): void {
    // Has to be set before the command goes out: `Page.close` runs the page's `beforeunload`, and
    // the question that this may raise is answered in `#answerUnload`, which looks at the flag.
    this.#closesAnyway = true;
    this.#command(this.contents.session.send('Page.close'));
  }

  destroy(): void {
    const { targetId } = this.contents.session;
    this.#command(this.#needs.client.send('Target.closeTarget', { targetId }));
  }

  #mayClose(): boolean {
    let held = false;
    // Listeners decide at once, as with `will-attach-guest`: a `preventDefault` after the event
    // has returned changes nothing.
    this.#events.fire('close', { preventDefault: () => (held = true) });
    return !held;
  }

  async #answerUnload(): Promise<void> {
    // The order matters: `close` listeners are asked only when neither of the first two settles
    // it. The page stands still until the dialog is answered, so a refusal is sent as well.
    const accept = this.#closesAnyway || this.contents.isReplaced || this.#mayClose();
    await this.contents.session.send('Page.handleJavaScriptDialog', { accept });
  }

  /**
   * Sorts what the page sends by its first element. 'invoke' and 'send' go to the hub from any
   * frame, the rest counts from the main frame only. An 'ask' is answered under its own id:
   * `['ask', 7, question, args]` brings `['answer', 7, value]` or `['failed', 7, text]`.
   */
  #take(sender: Sender, message: FromPage, reply: (message: ToPage) => void): void {
    if (message[0] === 'invoke' || message[0] === 'send') return this.#needs.hub.receive(sender, message, reply);
    if (!sender.frame.isMain) return; // the rest is the layer's own, which has no script in sub-frames
    if (message[0] === 'window') return this.#hear(message[1]);
    if (message[0] !== 'ask') return;
    const [, id, question, args] = message;
    // The async wrapper turns an error thrown at once into a rejection, so that the page gets its
    // 'failed' in that case too.
    (async () => this.guests.answer(question, args))().then(
      (value) => reply(['answer', id, value]),
      (error: Error) => reply(['failed', id, error.message]),
    );
  }

  // The focus goes from the page to a guest and back while the window keeps it, so both are asked once it has settled.
  #checkFocus(): void {
    // Reports that arrive before the check runs share it. When the page loses the focus and a
    // guest gains it meanwhile, the outcome is still true and no event fires.
    if (this.#checkingFocus) return;
    this.#checkingFocus = true;
    setImmediate(() => {
      // Cleared before the events fire, so that a listener that moves the focus can bring about
      // another check.
      this.#checkingFocus = false;
      const focused = this.#pageFocused || this.guests.focused;
      if (focused === this.#focused) return;
      this.#focused = focused;
      this.#events.fire(focused ? 'focus' : 'blur');
    });
  }

  // The browser paints the window's edge in the colour that the page names.
  #paintEdge(): void {
    if (!this.#background) return;
    // An existing tag is reused, so repeated calls don't pile up tags. `JSON.stringify` makes the
    // colour a quoted literal, so that quotes in it cannot end the string early.
    const expression = `{
      const meta = document.head.querySelector('meta[name=theme-color]') ?? document.head.appendChild(document.createElement('meta'));
      meta.name = 'theme-color';
      meta.content = ${JSON.stringify(this.#background)};
    }`;
    this.#command(this.contents.session.send('Runtime.evaluate', { expression }));
  }

  #hear(news: WindowNews): void {
    if (news.kind === 'file-chooser') return this.#command(this.bridge.pressFileChooser());
    if (news.kind === 'open') return this.contents.events.fire('open-requested', { url: news.url });
    if (news.kind === 'accelerator') return this.#events.fire('accelerator', news.accelerator);
    if (news.kind === 'zoom') return this.#events.fire('zoom-changed', news.direction);
    if (news.kind === 'menu') return this.contents.events.fire('context-menu', news.menu);
    if (news.kind === 'screen') return this.#needs.onLocked(news.locked);
    // The kind that is left reports visibility and focus. The size may have changed as well, so
    // the bounds are read anew.
    this.#visible = news.visible;
    this.#pageFocused = news.focused;
    this.#checkFocus();
    this.#command(this.#readBounds());
    // Each report starts the wait again, so the minimum is enforced once 400 ms have passed
    // without one. The timer does not keep the process alive.
    clearTimeout(this.#resized);
    // The browser knows no smallest size, and correcting one while the user still pulls would fight with the hand.
    this.#resized = setTimeout(() => this.#command(this.#keepMinimum()), 400).unref();
  }

  async #keepMinimum(): Promise<void> {
    const { minimum } = this.#needs;
    const { width, height } = this.#rect;
    // Empty bounds suffice, as `setBounds` raises what is too small: with a minimum of 800 by 600,
    // a window of 700 by 650 becomes 800 by 650. Other states are left out because `setBounds`
    // would bring them back to normal.
    if (this.#state === 'normal' && (width < minimum.width || height < minimum.height)) await this.setBounds({});
  }

  async #setState(windowState: WindowState): Promise<void> {
    // The browser goes from one special state to another only by way of the normal one.
    if (windowState !== 'normal' && this.#state !== 'normal') await this.#setBrowserBounds({ windowState: 'normal' });
    // From 'maximized' to 'fullscreen' this is the second command. The first has read the bounds
    // again, so listeners can hear of the leaving before the entering.
    await this.#setBrowserBounds({ windowState });
  }

  async #setBrowserBounds(bounds: Protocol.Browser.Bounds): Promise<void> {
    await this.#needs.client.send('Browser.setWindowBounds', { windowId: this.id, bounds });
    // Read back rather than assumed, since the browser may settle on other values than those asked
    // for.
    await this.#readBounds();
  }

  async #readBounds(): Promise<void> {
    const { bounds } = await this.#needs.client.send('Browser.getWindowBounds', { windowId: this.id });
    const [rect, state] = [rectOf(bounds), bounds.windowState ?? 'normal'];
    const before = { rect: this.#rect, state: this.#state };
    // Both fields are set before any event fires, so a listener that asks for `bounds()` or
    // `maximized` gets the new values. A mere move updates the rectangle and fires nothing.
    this.#rect = rect;
    this.#state = state;
    if (rect.width !== before.rect.width || rect.height !== before.rect.height) this.#events.fire('resize', rect);
    if (state === before.state) return;
    const left = { maximized: 'unmaximize', minimized: 'restore', fullscreen: 'leave-full-screen' } as const;
    const entered = { maximized: 'maximize', minimized: 'minimize', fullscreen: 'enter-full-screen' } as const;
    // Leaving is told before entering: from 'maximized' to 'minimized' fires `unmaximize`, then
    // `minimize`; from 'minimized' to 'normal' only `restore`.
    if (before.state !== 'normal') this.#events.fire(left[before.state]);
    if (state !== 'normal') this.#events.fire(entered[state]);
  }

  // A window that closes meanwhile makes its last commands fail, which concerns nobody.
  #command(work: Promise<unknown>): void {
    // Failures end here. A caller that has to know the outcome must await the work itself, as
    // `setBounds` does.
    work.catch(() => {});
  }
}

function rectOf({ left = 0, top = 0, width = 0, height = 0 }: Protocol.Browser.Bounds): Rect {
  // What the browser leaves out counts as 0: `{ left: 10, width: 800 }` gives x 10, y 0, width
  // 800, height 0.
  return { x: left, y: top, width, height };
}
