// What the rest of the main process knows of windows and pages.
import type { WindowDialogs } from './dialogs.ts';
import type { ContextMenuRequest, EditCommand, FloatingFrame } from './link-messages.ts';

export type Off = () => void;

export interface Rect {
  x: number;
  y: number;
  width: number;
  height: number;
}

export type ContentsKind = 'window' | 'guest' | 'popup';

export interface NavigationRequest {
  readonly url: string;
  readonly method: string;
  readonly isMainFrame: boolean;
  readonly isRedirect: boolean;
  readonly hasBody: boolean;
  /** The page stays where it is. */
  preventDefault(): void;
  /** The request waits for the answer; false prevents it. */
  hold(decision: Promise<boolean>): void;
}

export interface ContentsEvents {
  'did-start-navigation': { url: string; isMainFrame: boolean; isInPage: boolean };
  'will-navigate': NavigationRequest;
  'will-redirect': NavigationRequest;
  'did-navigate': { url: string };
  'did-navigate-in-page': { url: string; isMainFrame: boolean };
  'history-changed': undefined;
  'dom-ready': undefined;
  'did-finish-load': undefined;
  'did-fail-load': { errorDescription: string; url: string; isMainFrame: boolean };
  'did-start-loading': undefined;
  'did-stop-loading': undefined;
  'page-title-updated': { title: string };
  /** The icon as a data URL: the documents of the application load nothing from sites. */
  'page-favicon-updated': { favicons: string[] };
  /** The page wants an address opened elsewhere. In a window this is every foreign link: nothing opens by itself. */
  'open-requested': { url: string };
  focus: undefined;
  blur: undefined;
  'cursor-changed': { cursor: string };
  /** Input that reached a guest. `fromAgent` marks what came over a debug session. */
  'input-event': { type: string; x: number; y: number; button?: number; key?: string; fromAgent: boolean };
  'context-menu': ContextMenuRequest;
  /** From the guest's own bridge. */
  'guest-message': { channel: string; args: unknown[] };
  /** A page that this one opened, and that the window-open handler adopted. Whoever listens places it. */
  'did-open-popup': { view: NativeView; url: string; disposition: string };
  'render-process-gone': { reason: string };
  destroyed: undefined;
}

/** Addresses of our own, which no browser knows: "qor-content://..." and "qor-mcp-app://...". */
export type SchemeName = 'qor-content' | 'qor-mcp-app';

export interface SchemeRequest {
  readonly url: string;
  readonly method: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly sender: Sender | undefined;
}

export interface SchemeResponse {
  status: number;
  headers?: Record<string, string>;
  body?: string | Uint8Array;
}

export type SchemeHandler = (request: SchemeRequest) => Promise<SchemeResponse>;

export interface OpenRequest {
  url: string;
  disposition: string;
}

export interface ForwardedInput {
  type: 'mouseDown' | 'mouseUp' | 'mouseMove' | 'mouseWheel' | 'mouseLeave';
  x: number;
  y: number;
  button?: 'left' | 'middle' | 'right';
  clickCount?: number;
  modifiers?: readonly string[];
  deltaX?: number;
  deltaY?: number;
}

/** A protocol session of the caller's own. */
export interface DebugSession {
  send(method: string, params?: object): Promise<any>;
  onEvent(listener: (method: string, params: any) => void): Off;
  onClose(listener: () => void): Off;
  detach(): Promise<void>;
}

export interface PageContents {
  readonly id: number;
  readonly kind: ContentsKind;
  readonly destroyed: boolean;
  /** Files and folders that the user dropped on the page or chose in it, by the browser's word. */
  readonly givenPaths: Set<string>;
  url(): string;
  title(): string;
  loading(): boolean;
  canGoBack(): boolean;
  canGoForward(): boolean;
  load(url: string): Promise<void>;
  reload(): void;
  stop(): void;
  back(): void;
  forward(): void;
  focus(): void;
  /** Guests only: takes the keyboard from where the user has it. The answer gives it back, unless he took it himself. */
  borrowFocus(): Promise<() => Promise<void>>;
  close(): void;
  zoom(): number;
  setZoom(factor: number): void;
  capture(): Promise<Buffer>;
  openDeveloperTools(): void;
  /** An event for the page's bridge. Skipped when there is none any more. */
  send(channel: string, ...args: unknown[]): void;
  debug(): Promise<DebugSession>;
  setMuted(muted: boolean): void;
  /** An image that the page names, as a data URL; nothing when there is none or it is larger. */
  fetchImage(url: string, maxBytes: number): Promise<string | undefined>;
  /** In the field that has the focus. */
  edit(command: EditCommand): void;
  /** Guests only: pointer and wheel input of the user that arrived elsewhere. */
  sendInput(event: ForwardedInput): void;
  /** What becomes of the pages that this one opens. Refused when nobody decides. */
  setWindowOpenHandler(handler: (request: OpenRequest) => 'deny' | 'adopt'): void;
  on<E extends keyof ContentsEvents>(event: E, listener: (detail: ContentsEvents[E]) => void): Off;
}

/** Who sent a message: the page and the frame in it, as the browser names them, never as the message claims. */
export interface Sender {
  readonly contents: PageContents;
  readonly frame: { readonly id: string; readonly isMain: boolean; readonly url: string };
}

export interface Messages {
  handle(channel: string, handler: (sender: Sender, ...args: any[]) => unknown): Off;
  handleSync(channel: string, handler: (sender: Sender, ...args: any[]) => unknown): Off;
  on(channel: string, listener: (sender: Sender, ...args: any[]) => void): Off;
}

export interface WindowOptions {
  /**
   * An address below the application's own documents, such as "/renderer/index.html". A function decides once the window is
   * there, which shows its background meanwhile.
   */
  page: string | (() => Promise<string>);
  /** The script file of its bridge: compiled, or TypeScript when run from source. */
  bridge?: string;
  title?: string;
  width?: number;
  height?: number;
  x?: number;
  y?: number;
  minWidth?: number;
  minHeight?: number;
  /** A colour such as "#1f2328", seen until the page has painted. */
  background?: string;
  /** Text that runs before the bridge. */
  bridgeSetup?: string;
  /** Called before the page loads: the place to listen from the first event on. */
  prepare?: (window: AppWindow) => void;
}

export interface GuestAttachment {
  readonly src: string;
  readonly partition: string;
  preventDefault(): void;
}

export interface ViewOptions {
  /** The pointer reaches what lies below the page, whence it can be handed on with `sendInput`. */
  isPointerTransparent?: boolean;
}

/** A page that the main process made. It lies over the window's document, under its menus and dialogs. */
export interface NativeView {
  readonly contents: PageContents;
  /** In the window's own pixels. Without bounds the page is hidden and goes on working. */
  place(bounds: Rect | null, clip?: Rect, radius?: number): void;
  /** Shows it above the others, in a frame of its own that the user can move and close. Again: under another title. */
  float(frame: FloatingFrame): void;
  close(): void;
}

export interface PermissionRequest {
  readonly contents: PageContents;
  /** "media", "geolocation", "fullscreen", "pointerLock", "clipboardReadWrite", "clipboardSanitizedWrite" or "notifications". */
  readonly permission: string;
  readonly url: string;
  readonly userGesture: boolean;
}

export interface Download {
  readonly id: string;
  readonly contents: PageContents | undefined;
  readonly url: string;
  readonly suggestedName: string;
  cancel(): void;
  on(event: 'progress', listener: (progress: DownloadProgress) => void): Off;
}

export interface DownloadProgress {
  readonly state: 'inProgress' | 'completed' | 'canceled';
  readonly receivedBytes: number;
  readonly totalBytes: number;
  readonly path?: string;
}

export interface Cookie {
  name: string;
  value: string;
  domain: string;
  path: string;
  expires: number;
  httpOnly: boolean;
  secure: boolean;
  sameSite?: 'Strict' | 'Lax' | 'None';
}

/** What all guests of one name share: their storage, and who decides for them. */
export interface StoragePartition {
  readonly name: string;
  cookies(url?: string): Promise<Cookie[]>;
  setCookie(cookie: Partial<Cookie> & { name: string; value: string; url?: string }): Promise<void>;
  /** Removes all that its pages have stored. */
  clear(): Promise<void>;
  /** Refused when nobody decides. */
  onPermission(decide: (request: PermissionRequest) => Promise<boolean>): void;
  onDownload(admit: (download: Download) => boolean): void;
  /** Answers whether a request may go out. Web sockets don't pass here. */
  filter(allows: (request: { url: string; mainFrame: boolean }) => boolean): void;
  /** Runs in every frame of its guests, in a world of its own that has `guestLink`. */
  addFrameScript(source: string): void;
  /** Pages of this origin have to ask again before they notify. */
  forgetNotifications(origin: string): Promise<void>;
}

export interface WindowEvents {
  focus: undefined;
  blur: undefined;
  resize: Rect;
  maximize: undefined;
  unmaximize: undefined;
  'enter-full-screen': undefined;
  'leave-full-screen': undefined;
  minimize: undefined;
  restore: undefined;
  /** Somebody asks the window to close. */
  close: { preventDefault(): void };
  'will-attach-guest': GuestAttachment;
  'did-attach-guest': { contents: PageContents; src: string; partition: string };
  closed: undefined;
  accelerator: string;
  /** The user turned the wheel with Control held, or pinched. Nothing was zoomed yet. */
  'zoom-changed': 'in' | 'out';
}

export interface PanelOptions {
  page: string;
  bridge?: string;
  bridgeSetup?: string;
  /** On the screen, with the title strip that the browser draws. */
  bounds: Rect;
}

/** A small window that stays above all others. Its page shows no guests. */
export interface AppPanel {
  readonly contents: PageContents;
  setBounds(bounds: Rect): Promise<void>;
  close(): void;
  onClosed(listener: () => void): Off;
}

export interface AppWindow {
  readonly id: number;
  readonly contents: PageContents;
  readonly destroyed: boolean;
  readonly focused: boolean;
  readonly minimized: boolean;
  readonly maximized: boolean;
  readonly fullScreen: boolean;
  readonly visible: boolean;
  bounds(): Rect;
  setBounds(bounds: Partial<Rect>): Promise<void>;
  /** Brings a minimised or covered window to the front. */
  show(): void;
  focus(): void;
  /** There is no hidden window: it is minimised instead. */
  hide(): void;
  minimize(): void;
  toggleMaximize(): void;
  setFullScreen(on: boolean): void;
  /** Where the page of a guest begins in this window's document; nothing for a guest of another window. */
  guestOrigin(contents: PageContents): Promise<{ x: number; y: number } | undefined>;
  /** Menus and dialogs in this window. */
  readonly dialogs: WindowDialogs;
  /** The colour of the window's edge, and of the window until its page has painted. */
  setBackground(color: string): void;
  createView(partition: string, options?: ViewOptions): Promise<NativeView>;
  setTheme(theme: 'system' | 'dark' | 'light'): void;
  close(): void;
  /** Lets the page save what it has, then closes it whatever it says. */
  closeDocument(): void;
  /** Without asking anybody. */
  destroy(): void;
  on<E extends keyof WindowEvents>(event: E, listener: (detail: WindowEvents[E]) => void): Off;
}
