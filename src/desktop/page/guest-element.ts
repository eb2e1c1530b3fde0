// Guests are made here and not in the bridge's isolated world, where the browser gives these elements no life.
import type { GuestControls, GuestState } from '../../shared/guest-element.ts';
import type { Layer, PageOrders, Placement } from '../link-messages.ts';
import { floatView } from './floating-view.ts';

interface ControlledFrame extends HTMLElement {
  src: string;
  reload(): void;
  setZoom(factor: number): Promise<void>;
  setAudioMuted(muted: boolean): void;
  setUserAgentOverride(name: string): void;
  setClientHintsUABrandEnabled(enabled: boolean): void;
  clearData(options: object, types: object): Promise<void>;
}

type PermissionEvent = Event & {
  permission: string;
  url?: string;
  origin?: string;
  userGesture?: boolean;
  request: { allow(): void; deny(): void };
};
type NewWindowEvent = Event & {
  targetUrl: string;
  windowOpenDisposition: string;
  window: { attach(frame: HTMLElement): void; discard(): void };
};
type DialogEvent = Event & {
  messageType: 'alert' | 'confirm' | 'prompt';
  messageText: string;
  defaultPromptText: string;
  url: string;
  dialog: { ok(text?: string): void; cancel(): void };
};

/**
 * The isHidden flag follows the last placement. Borrowing the focus lifts inert from a hidden
 * holder, and returnFocus restores it from this flag.
 */
interface View {
  holder: HTMLElement;
  isPointerTransparent: boolean;
  isHidden: boolean;
  /** Of its page, which keeps it while it is hidden. */
  size: { width: string; height: string };
}

const EVERYTHING = { cookies: true, localStorage: true, indexedDB: true, cache: true, fileSystems: true };
/**
 * A function, so that each guest gets an object of its own; report writes into it in place.
 */
const fresh = (): GuestState => ({ url: '', title: '', loading: false, canGoBack: false, canGoForward: false });

/**
 * Guests are known by number. Every frame is in frames, those inside a qor-guest element also have
 * an entry in elements, and those the main process asked for, or that a guest opened, have one in
 * views. Orders look the number up and do nothing for one that is gone, since an order can arrive
 * after its guest has left.
 */
export function startGuests(layer: Layer): void {
  const frames = new Map<number, ControlledFrame>();
  const elements = new Map<number, Guest>();
  const views = new Map<number, View>();

  function createFrame(guest: number, partition: string): ControlledFrame {
    const frame = document.createElement('controlledframe') as ControlledFrame;
    // The partition has to be set before the frame loads anything, so the frame is returned
    // without an address and the caller supplies it.
    if (partition) frame.setAttribute('partition', partition);
    frame.style.cssText = 'display: block; width: 100%; height: 100%; border: 0';
    frame.addEventListener('permissionrequest', (event) => {
      const { permission, url, origin, userGesture = false, request } = event as PermissionEvent;
      // Preventing the default keeps the request open until the answer comes. A refusal and a
      // failed question both deny it, so no request is left hanging.
      event.preventDefault();
      layer.ask('permission', guest, { permission, url: url ?? origin ?? '', userGesture }).then(
        (allowed) => (allowed ? request.allow() : request.deny()),
        () => request.deny(),
      );
    });
    frame.addEventListener('newwindow', (event) => {
      const { targetUrl, windowOpenDisposition, window } = event as NewWindowEvent;
      event.preventDefault();
      layer.ask('open', guest, { url: targetUrl, disposition: windowOpenDisposition }).then(
        (popup) => {
          // Without a number for the new page the window is discarded. Otherwise it gets a view in
          // its opener's partition, hidden until it is placed or floated. No address is set here,
          // because attaching brings the page along.
          if (popup === undefined) return window.discard();
          window.attach(createView(popup, partition));
        },
        () => window.discard(),
      );
    });
    frame.addEventListener('close', () => {
      // A page may close itself only where it has a view. In a qor-guest element the document
      // decides, by removing the element.
      if (views.has(guest)) void layer.ask('dismiss', guest);
    });
    frame.addEventListener('dialog', (event) => {
      const { messageType, messageText, defaultPromptText, url, dialog } = event as DialogEvent;
      // The guest's script waits for its dialog, so a failed question cancels it and lets the page
      // go on.
      event.preventDefault();
      const request = { type: messageType, message: messageText, value: defaultPromptText, url };
      layer.ask('dialog', guest, request).then(
        ({ accept, text }) => (accept ? dialog.ok(text) : dialog.cancel()),
        () => dialog.cancel(),
      );
    });
    frames.set(guest, frame);
    return frame;
  }

  // The main process recognises a guest by this address, then sends it on its way.
  const firstAddress = (guest: number) => `about:blank#qor-guest-${guest}`;

  // Connecting asks for a number and then makes the frame; disconnecting undoes both. Moving the
  // element within the document does the two in turn, so the page starts anew under a fresh
  // number.
  class Guest extends HTMLElement implements GuestControls {
    static readonly observedAttributes = ['src'];
    readonly #root = this.attachShadow({ mode: 'closed', delegatesFocus: true });
    #guest: number | undefined;
    /**
     * Goes up with each connecting and disconnecting, so a late answer can be told from a current
     * one. Connected at 1 and removed at 2, an answer that remembers 1 gives its number back
     * instead of making a frame.
     */
    #life = 0;
    state: GuestState = fresh();

    get src(): string {
      return this.getAttribute('src') ?? '';
    }
    set src(url: string) {
      this.setAttribute('src', url);
    }
    get partition(): string {
      return this.getAttribute('partition') ?? '';
    }
    set partition(name: string) {
      this.setAttribute('partition', name);
    }

    connectedCallback(): void {
      if (!this.style.display) this.style.display = 'block';
      const life = ++this.#life;
      const { src, partition } = this;
      const refused = () => this.#tell('refused');
      void layer.ask('attach', { src, partition }).then((guest) => {
        if (guest === undefined) return refused();
        if (life !== this.#life) return layer.ask('detached', guest); // it left the document meanwhile
        this.#guest = guest;
        elements.set(guest, this);
        const frame = createFrame(guest, partition);
        frame.src = firstAddress(guest);
        this.#root.replaceChildren(frame);
        // While the number was awaited, attributeChangedCallback had no guest to steer. A src
        // changed in that time is caught up with here.
        if (this.src !== src) void layer.ask('navigate', guest, this.src);
        return undefined;
      }, refused);
    }

    disconnectedCallback(): void {
      // Counted even where no number has come yet, since that is just when an answer is still
      // under way.
      this.#life++;
      this.#root.replaceChildren();
      this.state = fresh();
      const guest = this.#guest;
      if (guest === undefined) return;
      this.#guest = undefined;
      elements.delete(guest);
      frames.delete(guest);
      void layer.ask('detached', guest);
    }

    attributeChangedCallback(_name: string, before: string | null, now: string | null): void {
      // Setting the same address again does not load it again, and an empty or removed one leaves
      // the page as it is. Before there is a number the change is left to connectedCallback.
      if (this.#guest !== undefined && now && now !== before) void layer.ask('navigate', this.#guest, now);
    }

    reload(): void {
      if (this.#guest !== undefined) frames.get(this.#guest)?.reload();
    }
    stop(): void {
      this.#step('stop');
    }
    back(): void {
      this.#step('back');
    }
    forward(): void {
      this.#step('forward');
    }
    send(channel: string, ...args: unknown[]): void {
      if (this.#guest !== undefined) void layer.ask('tell', this.#guest, channel, args);
    }

    report(event: string, state: Partial<GuestState>, detail?: unknown): void {
      // The state is merged before the event goes out, so listeners already read the new values.
      // Fields that were not reported keep theirs.
      Object.assign(this.state, state);
      this.#tell(event, detail);
    }

    #step(way: 'back' | 'forward' | 'stop'): void {
      if (this.#guest !== undefined) void layer.ask('step', this.#guest, way);
    }
    #tell(event: string, detail?: unknown): void {
      this.dispatchEvent(new CustomEvent(event, { detail }));
    }
  }
  // Elements already in the document come to life at this line, and their connectedCallback runs
  // at once.
  customElements.define('qor-guest', Guest);

  // Pages that the main process made. They lie over the document, under its menus and dialogs.
  function createView(guest: number, partition: string, isPointerTransparent = false): ControlledFrame {
    const holder = document.createElement('div');
    holder.dataset.qorView = String(guest);
    holder.style.cssText = 'position: fixed; z-index: 25; overflow: hidden';
    const frame = createFrame(guest, partition);
    frame.style.position = 'absolute';
    holder.append(frame);
    // Both maps must hold the guest before placeView is called, which returns without effect when
    // either entry is missing. The size gives the page a layout before it is first shown.
    views.set(guest, { holder, isPointerTransparent, isHidden: true, size: { width: '1024px', height: '768px' } });
    placeView(guest, null);
    document.documentElement.append(holder);
    return frame;
  }

  // Null hides the view. Otherwise the holder takes the visible part, clip, and cuts off the rest,
  // while the frame keeps the full bounds inside it. With bounds.x at 100 and clip.x at 150 the
  // frame sits at -50, and its first 50 pixels are out of sight.
  function placeView(guest: number, placement: Placement | null): void {
    const view = views.get(guest);
    const frame = frames.get(guest);
    if (!view || !frame) return;
    const { holder } = view;
    view.isHidden = holder.inert = !placement;
    // Hidden this way a page goes on painting at full speed, and pictures of it can be taken.
    holder.style.filter = placement ? '' : 'opacity(0)';
    holder.style.pointerEvents = placement && !view.isPointerTransparent ? '' : 'none';
    if (!placement) {
      // A hidden page keeps its last size, so it does not lay itself out anew each time it goes
      // and returns.
      const hidden = { left: '0', top: '0', ...view.size };
      Object.assign(holder.style, hidden, { borderRadius: '' });
      return void Object.assign(frame.style, hidden);
    }
    const { bounds, clip, radius } = placement;
    // The document may be zoomed, and places are given in the window's own pixels.
    const zoom = Number(getComputedStyle(document.documentElement).zoom) || 1;
    const px = (value: number) => `${value / zoom}px`;
    const box = ({ x, y, width, height }: typeof bounds) => ({
      left: px(x),
      top: px(y),
      width: px(width),
      height: px(height),
    });
    Object.assign(holder.style, box(clip), { borderRadius: px(radius) });
    view.size = { width: px(bounds.width), height: px(bounds.height) };
    Object.assign(frame.style, box({ ...bounds, x: bounds.x - clip.x, y: bounds.y - clip.y }));
  }

  // A frame inside a shadow root is not the document's activeElement, which names the host
  // instead, so its own root is asked.
  const hasFocus = (frame: HTMLElement) => (frame.getRootNode() as Document | ShadowRoot).activeElement === frame;
  // An entry exists while the focus is lent. Null means the frame had it already and there is
  // nobody to give it back to.
  const lenders = new Map<number, Element | null>();

  function borrowFocus(guest: number): void {
    const frame = frames.get(guest);
    const holder = views.get(guest)?.holder;
    // Returning here leaves no entry in lenders, so the returnFocus that follows does nothing.
    if (!frame || (hasFocus(frame) && !document.hasFocus())) return;
    lenders.set(guest, hasFocus(frame) ? null : document.activeElement);
    if (hasFocus(frame)) frame.blur(); // chosen by the document, and without the keyboard all the same
    if (holder) holder.inert = false; // hidden pages are out of the keyboard's reach otherwise
    frame.focus({ preventScroll: true });
  }

  function returnFocus(guest: number): void {
    const frame = frames.get(guest);
    const view = views.get(guest);
    const lender = lenders.get(guest);
    // The lender is read above because delete drops it; its result tells whether anything was
    // lent.
    if (!lenders.delete(guest) || !frame) return;
    // If the focus has moved elsewhere meanwhile, it stays there. A lender that has left the
    // document is passed over.
    if (hasFocus(frame)) {
      frame.blur();
      if (lender instanceof HTMLElement && lender.isConnected) lender.focus({ preventScroll: true });
    }
    // Uses the present state, so a page that was shown in the meantime stays within reach.
    if (view) view.holder.inert = view.isHidden;
  }

  const orders: { [O in keyof PageOrders]: (...args: Parameters<PageOrders[O]>) => unknown } = {
    report: (guest, event, state, detail) => elements.get(guest)?.report(event, state, detail),
    reload: (guest) => frames.get(guest)?.reload(),
    focus(guest) {
      const frame = frames.get(guest);
      if (!frame) return;
      // It can be the document's choice and yet have lost the keyboard to it. Then choosing it again would do nothing.
      if (document.hasFocus() && (frame.getRootNode() as Document).activeElement === frame) frame.blur();
      frame.focus();
    },
    borrowFocus,
    returnFocus,
    zoom: (guest, factor) => frames.get(guest)?.setZoom(factor),
    userAgent(guest, name) {
      frames.get(guest)?.setUserAgentOverride(name);
      frames.get(guest)?.setClientHintsUABrandEnabled(false);
    },
    origin(guest) {
      // A guest without a frame answers 0, 0 instead of failing.
      const { x = 0, y = 0 } = frames.get(guest)?.getBoundingClientRect() ?? {};
      return { x, y };
    },
    mute: (guest, muted) => frames.get(guest)?.setAudioMuted(muted),
    // Since 0 means from the beginning of time.
    clearData: (guest) => frames.get(guest)?.clearData({ since: 0 }, EVERYTHING),
    createView(guest, partition, isPointerTransparent) {
      createView(guest, partition, isPointerTransparent).src = firstAddress(guest);
    },
    placeView,
    floatView(guest, shown) {
      const view = views.get(guest);
      const frame = frames.get(guest);
      // The close button only asks. The view stays until an order to remove it arrives.
      if (view && frame) floatView(view.holder, frame, shown, () => void layer.ask('dismiss', guest));
    },
    removeView(guest) {
      views.get(guest)?.holder.remove();
      views.delete(guest);
      frames.delete(guest);
    },
    pressKey(press) {
      // It bubbles from the body, so listeners on the document and the window hear it too.
      document.body.dispatchEvent(new KeyboardEvent('keydown', { ...press, bubbles: true, cancelable: true }));
    },
  };
  layer.serve((order, ...args) => (orders[order] as (...args: unknown[]) => unknown)(...args));
}
