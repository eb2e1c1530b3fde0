// The element that shows a web page inside a page of ours: `<qor-guest src partition>`, an HTMLElement with `GuestControls`.
// The desktop layer defines it in every window. It takes its size from its own style, and focus as any element does.
export interface GuestState {
  /** Names the guest in the main process; absent until it has attached. */
  contentsId?: number;
  url: string;
  title: string;
  loading: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
}

/** What the script of a guest's partition has to speak with the element that shows it. */
export interface GuestLink {
  send(channel: string, ...args: unknown[]): void;
  on(channel: string, listener: (...args: any[]) => void): () => void;
}

/**
 * Events: "attached" and "refused"; "navigated" (detail {url, inPage}), "history-changed",
 * "title-changed", "favicons-changed" (detail
 * {favicons}, as data URLs), "dom-ready", "loading-changed", "load-failed" (detail {url, errorDescription}), "gone";
 * "pressed" when the user has pressed something in the page, which the document does not notice otherwise; and "message"
 * (detail {channel, args}) for what the guest's own bridge sends here.
 */
export interface GuestControls {
  /** Setting another address navigates. */
  src: string;
  partition: string;
  readonly state: Readonly<GuestState>;
  reload(): void;
  stop(): void;
  back(): void;
  forward(): void;
  /** To the guest's bridge, when its partition has one. */
  send(channel: string, ...args: unknown[]): void;
}
