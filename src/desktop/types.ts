// What the rest of the main process knows of windows and pages.
import type { ProtocolSession } from './protocol.ts';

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
  'did-start-navigation': { url: string; isMainFrame: boolean };
  'will-navigate': NavigationRequest;
  'will-redirect': NavigationRequest;
  'did-navigate': { url: string };
  'did-navigate-in-page': { url: string; isMainFrame: boolean };
  'dom-ready': undefined;
  'did-finish-load': undefined;
  'did-fail-load': { errorDescription: string; url: string; isMainFrame: boolean };
  'did-start-loading': undefined;
  'did-stop-loading': undefined;
  'page-title-updated': { title: string };
  'page-favicon-updated': { favicons: string[] };
  /** The page wants an address opened elsewhere. In a window this is every foreign link: nothing opens by itself. */
  'open-requested': { url: string };
  'console-message': { level: string; message: string };
  'render-process-gone': { reason: string };
  destroyed: undefined;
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
  close(): void;
  zoom(): number;
  setZoom(factor: number): void;
  capture(): Promise<Buffer>;
  openDeveloperTools(): void;
  /** An event for the page's bridge. Skipped when there is none any more. */
  send(channel: string, ...args: unknown[]): void;
  debug(): Promise<DebugSession>;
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
  /** An address below the application's own documents, such as "/renderer/index.html". */
  page: string;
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
  closed: undefined;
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
  setTheme(theme: 'system' | 'dark' | 'light'): void;
  close(): void;
  /** Without asking anybody. */
  destroy(): void;
  on<E extends keyof WindowEvents>(event: E, listener: (detail: WindowEvents[E]) => void): Off;
}

export type BrowserSession = ProtocolSession;
