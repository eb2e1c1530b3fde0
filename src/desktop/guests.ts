// The guests of one window: web pages in elements of the document, and pages that the main process lays over it.
import { CodedError } from '../shared/coded-error.ts';
import type { GuestState } from '../shared/guest-element.ts';
import { BridgeLink } from './bridge-link.ts';
import { Contents } from './contents.ts';
import type {
  DialogAnswer,
  FolderListing,
  FromPage,
  GuestNews,
  GuestRequest,
  KeyPress,
  PageDialog,
  Questions,
  ToPage,
} from './link-messages.ts';
import { firstGuestAddress } from './origins.ts';
import { readFavicon } from './page-images.ts';
import { layerScript } from './page-scripts.ts';
import type { Partition } from './partitions.ts';
import type { ProtocolClient, TargetSession } from './protocol.ts';
import type { TargetInfo, Targets } from './targets.ts';
import type { NativeView, PageContents, Rect, Sender, ViewOptions } from './types.ts';

/**
 * Keeps the guests of one window in a map by id, from the moment an id is given out until the
 * guest is forgotten. A guest begins with a request from the document, with createView or as a
 * popup; each is registered first and then adopted, which finds its browser target, attaches to it
 * and wires scripts and filters. Messages from the page become events on its Contents, and for
 * guests in elements these are reported back to the document. Work towards the document goes out
 * through the order function, whose failure mostly means that the document has gone.
 */
const GUEST_WORLD = 'qor-guest';
/**
 * Counted for the whole module and not for each instance, because a new page is recognised by an
 * address made from this number: two windows must not wait for the same one.
 */
let lastGuest = 0;

/** A page that asks more often does not let go of the user. */
const MAX_DIALOGS = 10;

export interface GuestNeeds {
  client: ProtocolClient;
  targets: Targets;
  partition: (name: string) => Partition;
  scriptsPath: string | undefined;
  userAgent: string | undefined;
  order: BridgeLink['order'];
  /** Whether the page may show this guest. */
  mayAttach: (request: GuestRequest) => boolean;
  /**
   * Called for guests in elements only, and before their first address is loaded, so listeners
   * added here miss nothing of that load. Views go to the caller of createView, popups to the
   * listeners of "did-open-popup".
   */
  onAttached: (guest: { contents: Contents; src: string; partition: string }) => void;
  onFocus: () => void;
  /** The user has pressed these in a guest, which had no use for them. */
  onKeys: (keys: string, press: KeyPress) => void;
  askUser: (dialog: PageDialog) => Promise<DialogAnswer>;
  listFolder: (folder: string) => Promise<FolderListing>;
}

/**
 * The entry exists before its page does. Until #adopt has set contents, requests for the guest are
 * ignored or refused.
 */
interface Guest {
  partition: string;
  contents?: Contents;
  focused: boolean;
  /** Since the user last did something in the page. */
  dialogsInRow: number;
  /** The document and the addresses of its icons, as last told. */
  icons?: string;
}

export class Guests {
  readonly #needs: GuestNeeds;
  readonly #guests = new Map<number, Guest>();

  constructor(needs: GuestNeeds) {
    this.#needs = needs;
  }

  get focused(): boolean {
    return [...this.#guests.values()].some(({ focused }) => focused);
  }

  contents(): Contents[] {
    // Guests whose page is still awaited are left out.
    return [...this.#guests.values()].flatMap(({ contents }) => contents ?? []);
  }

  /** Lays a page of the main process's own over the window's document, hidden at first. */
  async createView(partition: string, { isPointerTransparent = false }: ViewOptions = {}): Promise<NativeView> {
    const id = this.#register(partition);
    // Started but not awaited: the page comes into being through the order below, so waiting for
    // it here would never end.
    const adopted = this.#adopt(id, this.#firstPage(id));
    await this.#needs.order('createView', id, partition, isPointerTransparent).catch((error: Error) => {
      this.#forget(id);
      throw error;
    });
    return this.#viewOf(id, await adopted);
  }

  /** Where a guest's page begins in the document. */
  async originOf(contents: PageContents): Promise<{ x: number; y: number } | undefined> {
    const [id] = [...this.#guests].find(([, guest]) => guest.contents === contents) ?? [];
    return id === undefined ? undefined : this.#needs.order('origin', id);
  }

  answer<Q extends keyof Questions>(question: Q, args: unknown[]): unknown {
    return (this.#answers[question] as (...args: unknown[]) => unknown)(...args);
  }

  /** The document that held them is gone. */
  clear(): void {
    // A Map allows entries to be deleted while its keys are walked. An adoption still under way
    // finds its id missing and fails with "page-gone".
    for (const id of this.#guests.keys()) this.#forget(id);
  }

  /**
   * What a function returns is the answer to the document. The functions attach and open give the
   * id at once, while the adoption goes on behind it; undefined means that the guest was refused.
   */
  readonly #answers: { [Q in keyof Questions]: (...args: Parameters<Questions[Q]>) => unknown } = {
    attach: ({ src, partition }) => {
      if (!this.#needs.mayAttach({ src, partition })) return undefined;
      const id = this.#register(partition);
      this.#adopt(id, this.#firstPage(id)).then(
        (contents) => {
          // The order matters: the element and the main process must both be listening, and the
          // element must know its contents id, before load sets off the first events.
          this.#follow(id, contents);
          this.#needs.onAttached({ contents, src, partition });
          this.#report(id, 'attached', { contentsId: contents.id });
          if (src) contents.load(src).catch(() => {}); // told as "load-failed"
        },
        () => this.#forget(id), // the element left the document before its page was there
      );
      return id;
    },
    detached: (id) => this.#forget(id),
    navigate: (id, url) =>
      void this.#guests
        .get(id)
        ?.contents?.load(url)
        .catch(() => {}),
    step: (id, way) => this.#guests.get(id)?.contents?.[way](),
    tell: (id, channel, args) => this.#guests.get(id)?.contents?.send(channel, ...args),
    permission: (id, request) => {
      const guest = this.#guests.get(id);
      // Without contents there is no page to judge, so the answer is no.
      if (!guest?.contents) return false;
      if (request.permission === 'download') return true; // each is admitted or cancelled when it begins
      return this.#needs.partition(guest.partition).permits({ ...request, contents: guest.contents });
    },
    open: (id, { url, disposition }) => {
      const opener = this.#guests.get(id);
      // The first request of a new page leaves before its filter could be set.
      if (!opener?.contents || this.#needs.partition(opener.partition).filtered) return undefined;
      if (!opener.contents.mayOpen({ url, disposition })) return undefined;
      const popup = this.#register(opener.partition);
      const { contents } = opener;
      const openerId = contents.session.targetId;
      // The popup is announced to the targets before the search for it begins. It has no first
      // address of ours to be known by, so its type and opener identify it. If this opener already
      // has one adopted popup, #isKnown rules that one out and the new one is found.
      this.#needs.targets.admit(openerId, url);
      const page = (target: TargetInfo) => target.type === 'webview' && target.openerId === openerId;
      this.#adopt(popup, page, 'popup').then(
        (opened) => contents.events.fire('did-open-popup', { view: this.#viewOf(popup, opened), url, disposition }),
        () => this.#forget(popup),
      );
      return popup;
    },
    dialog: (id, request) => this.#ask(id, request),
    dismiss: (id) => this.#removeView(id),
    listFolder: (folder) => this.#needs.listFolder(folder),
  };

  // While a dialog is open the user can reach nothing else, not even the button that closes the page.
  async #ask(id: number, request: PageDialog): Promise<DialogAnswer> {
    const guest = this.#guests.get(id);
    // The count goes up before it is compared: the tenth dialog in a row still reaches the user,
    // the eleventh is declined unseen. Input in the page sets it back to 0 in #hear.
    return guest && ++guest.dialogsInRow <= MAX_DIALOGS ? this.#needs.askUser(request) : { accept: false };
  }

  #register(partition: string): number {
    const id = ++lastGuest;
    this.#guests.set(id, { partition, focused: false, dialogsInRow: 0 });
    return id;
  }

  #forget(id: number): void {
    // A second call for the same id finds no entry and does nothing, so the several ways in which
    // a guest can end need not know of each other.
    this.#guests.get(id)?.contents?.markDestroyed();
    this.#guests.delete(id);
  }

  #firstPage(id: number) {
    return ({ url }: TargetInfo) => url === firstGuestAddress(id);
  }

  async #adopt(
    id: number,
    page: (target: TargetInfo) => boolean,
    kind: 'guest' | 'popup' = 'guest',
  ): Promise<Contents> {
    const { client, targets, order } = this.#needs;
    const guest = this.#guests.get(id);
    const { targetId } = await targets.find((target) => page(target) && !this.#isKnown(target.targetId));
    const session = await client.attach(targetId);
    // The guest may have been forgotten during the two waits above, so the map is asked again; the
    // entry read earlier would still look valid.
    if (!guest || !this.#guests.has(id)) throw new CodedError('page-gone', 'The guest has left the window');
    // For orders whose outcome nobody awaits. The functions borrowFocus and returnFocus hand their
    // promise on instead, so their caller learns of a failure.
    const command = (work: Promise<void>) => void work.catch(() => {}); // the window has gone, and the guest with it
    const element = {
      reload: () => command(order('reload', id)),
      focus: () => command(order('focus', id)),
      borrowFocus: () => order('borrowFocus', id),
      returnFocus: () => order('returnFocus', id),
      zoom: (factor: number) => command(order('zoom', id, factor)),
      mute: (muted: boolean) => command(order('mute', id, muted)),
    };
    const contents = new Contents({ client, session, kind, element });
    // Set before the wiring: from here on #isKnown keeps other searches off this target, and
    // #forget can mark the contents as destroyed.
    guest.contents = contents;
    contents.onFocusKnown = (focused) => this.#setFocused(guest, focused);
    const partition = this.#needs.partition(guest.partition);
    const { userAgent } = this.#needs;
    if (userAgent) await order('userAgent', id, userAgent);
    // Callers get the contents only when scripts, filters and partition are in place. The real
    // address is loaded after that, so its first document already meets them.
    await Promise.all([contents.start(), this.#wire(guest, contents, session, partition)]);
    await partition.join({ contents, clearData: () => order('clearData', id) });
    // Covers a page that ends by itself, without a word from the document.
    contents.on('destroyed', () => this.#guests.delete(id));
    return contents;
  }

  #isKnown(targetId: string): boolean {
    return this.contents().some(({ session }) => session.targetId === targetId);
  }

  // Frames of other sites have sessions of their own, and wait for their filter where requests are filtered. Workers then
  // wait too, whatever is asked for: they are let go at once, for their requests pass through the filter of their page.
  async #wire(guest: Guest, contents: Contents, session: TargetSession, partition: Partition): Promise<void> {
    const { client, scriptsPath } = this.#needs;
    // This method calls itself for frames that have a session of their own; only the first call,
    // for the page's own session, is the main one.
    const isMain = session === contents.session;
    const link = new BridgeLink({
      session,
      world: GUEST_WORLD,
      // A frame that the contents do not know yet is taken for a subframe at the page's address.
      // As it is not main, its "send" messages are not passed on as guest messages.
      senderOf: (frameId) =>
        contents.senderOf(frameId) ?? { contents, frame: { id: frameId, isMain: false, url: contents.url() } },
      take: (sender, message, reply) => this.#hear(guest, sender, message, reply),
    });
    // Messages to the page go through the link of its main session. A subframe's link must not
    // take that place.
    if (isMain) contents.sendToBridge = (channel, args) => link.send(channel, args);
    // Listening has to start before Target.setAutoAttach is sent below, since that command also
    // announces the frames that exist already.
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo, waitingForDebugger }) => {
      const child = client.session(sessionId, targetInfo.targetId);
      const ready = targetInfo.type === 'iframe' ? this.#wire(guest, contents, child, partition) : Promise.resolve();
      // A frame is let go only once its own wiring is done; released sooner, it could send
      // requests before its filter was set.
      ready
        .then(() => (waitingForDebugger ? child.send('Runtime.runIfWaitingForDebugger') : undefined))
        .catch(() => {}); // it ended meanwhile
    });
    const [page, host] = await Promise.all([
      isMain ? layerScript('guest-page', scriptsPath) : '',
      layerScript('guest-host', scriptsPath),
    ]);
    // The first entry that matches decides: frames and workers are attached, and the last entry
    // shuts out every other type.
    const filter = [{ type: 'iframe' }, { type: 'worker' }, { exclude: true }];
    await Promise.all([
      partition.filterRequests(session, contents.session.targetId),
      session.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: partition.filtered,
        flatten: true,
        filter,
      }),
      link.install(page, [host, ...partition.scripts], true),
    ]);
  }

  #hear(guest: Guest, { contents, frame }: Sender, message: FromPage, reply: (message: ToPage) => void): void {
    const { events } = contents as Contents;
    // Ordinary messages count from the main frame only, while the "guest" news below is taken from
    // subframes as well.
    if (message[0] === 'send' && frame.isMain) events.fire('guest-message', { channel: message[1], args: message[2] });
    if (message[0] !== 'guest') return;
    const news: GuestNews = message[1];
    switch (news.kind) {
      case 'cursor':
        return events.fire('cursor-changed', { cursor: news.cursor });
      case 'input': {
        guest.dialogsInRow = 0;
        const { type, x, y, button, key, twist } = news;
        const fromAgent = (contents as Contents).isAgentInput(twist, type);
        return events.fire('input-event', { type, x, y, button, key, fromAgent });
      }
      case 'menu':
        return events.fire('context-menu', news.menu);
      case 'keys':
        return this.#needs.onKeys(news.keys, news.press);
      case 'head':
        (contents as Contents).setTitle(news.title);
        return void this.#tellFavicon(guest, contents as Contents, news.favicons);
      case 'notifications':
        // The reply is sent when the decision is there; #askForNotifications turns its failures
        // into "denied", so the page gets an answer in either case.
        void this.#askForNotifications(guest, contents, frame.url).then((answer) => reply(['answer', 0, answer]));
        return;
      case 'focus':
        // While the contents pretend to have the focus, the page's word for it is not believed and
        // the guest counts as unfocused.
        this.#setFocused(guest, news.focused && !(contents as Contents).pretendsFocus);
    }
  }

  // Each title comes with the same icons again.
  async #tellFavicon(guest: Guest, contents: Contents, addresses: string[]): Promise<void> {
    // The document is part of the key, so a new document with the same icon addresses has them
    // read again.
    const icons = JSON.stringify([contents.documentId, addresses]);
    if (icons === guest.icons) return;
    guest.icons = icons;
    const favicons = await readFavicon(contents.session, addresses);
    // Reading takes time. If other icons were told or the page ended meanwhile, this result is out
    // of date and is dropped.
    if (icons === guest.icons && !contents.destroyed) contents.events.fire('page-favicon-updated', { favicons });
  }

  #setFocused(guest: Guest, focused: boolean): void {
    // Focus is told both by the contents and by the page, so the same news can come twice; only a
    // change fires an event.
    if (guest.focused === focused) return;
    // Set before onFocus is called, so that whoever then reads the focused getter sees the new
    // state.
    guest.focused = focused;
    this.#needs.onFocus();
    guest.contents?.events.fire(focused ? 'focus' : 'blur');
  }

  async #askForNotifications(guest: Guest, contents: PageContents, url: string): Promise<'granted' | 'denied'> {
    const request = { contents, permission: 'notifications', url, userGesture: false };
    try {
      if (!(await this.#needs.partition(guest.partition).permits(request))) return 'denied';
      const permission = { name: 'notifications' };
      const { origin } = new URL(url);
      await this.#needs.client.send('Browser.setPermission', { permission, setting: 'granted', origin });
      return 'granted';
    } catch {
      return 'denied';
    }
  }

  // The element in the page follows its guest.
  #follow(id: number, contents: Contents): void {
    // A function, not a value: the state is read afresh for each event, so every report made
    // through tell carries the page as it is at that moment.
    const state = (): Partial<GuestState> => ({
      url: contents.isEmpty ? '' : contents.url(),
      title: contents.title(),
      loading: contents.loading(),
      canGoBack: contents.canGoBack(),
      canGoForward: contents.canGoForward(),
    });
    const tell = (event: string, detail?: unknown) => this.#report(id, event, state(), detail);
    contents.on('did-navigate', ({ url }) => tell('navigated', { url, inPage: false }));
    // Moves within a subframe do not change the address that the element shows, so they are not
    // told.
    contents.on(
      'did-navigate-in-page',
      ({ url, isMainFrame }) => isMainFrame && tell('navigated', { url, inPage: true }),
    );
    contents.on('history-changed', () => tell('history-changed'));
    contents.on('page-title-updated', () => tell('title-changed'));
    contents.on('page-favicon-updated', (detail) => tell('favicons-changed', detail));
    contents.on('dom-ready', () => tell('dom-ready'));
    contents.on('did-start-loading', () => tell('loading-changed'));
    contents.on('did-stop-loading', () => tell('loading-changed'));
    contents.on('did-fail-load', (detail) => detail.isMainFrame && tell('load-failed', detail));
    contents.on('render-process-gone', () => tell('gone'));
    contents.on('guest-message', (detail) => tell('message', detail));
    // Only a press by the user is told; one made by an agent is held back.
    contents.on('input-event', ({ type, fromAgent }) => type === 'pointerdown' && !fromAgent && tell('pressed'));
  }

  #report(id: number, event: string, state: Partial<GuestState>, detail?: unknown): void {
    this.#needs.order('report', id, event, state, detail).catch(() => {}); // the document has gone, and its element with it
  }

  #viewOf(id: number, contents: Contents): NativeView {
    const command = (work: Promise<void>) => void work.catch(() => {});
    return {
      contents,
      // Without a clip the whole of the bounds shows: a view of 300 by 200 is clipped to the same
      // 300 by 200. Null bounds are sent on as null, with neither clip nor radius.
      place: (bounds: Rect | null, clip: Rect | undefined = bounds ?? undefined, radius = 0) =>
        command(this.#needs.order('placeView', id, bounds && { bounds, clip: clip ?? bounds, radius })),
      float: (frame) => command(this.#needs.order('floatView', id, frame)),
      close: () => this.#removeView(id),
    };
  }

  #removeView(id: number): void {
    // The answer is not awaited: the guest is forgotten at once, even if the document can no
    // longer remove the view.
    this.#needs.order('removeView', id).catch(() => {}); // the document has gone, and the view with it
    this.#forget(id);
  }
}
