// What the shell needs to know of the web pages that are open in this window, wherever they are shown.
export interface BrowserTabRegistry {
  /** Where the page is now, which may be far from where it was opened. */
  currentUrl(tabId: string): string | undefined;
  /** The owner holds exactly these pages. A page that nobody holds any longer is closed. */
  holdTabs(owner: object, tabIds: readonly string[]): void;
  releaseOwner(owner: object): void;
}

declare module '../window-services.ts' {
  interface WindowServices {
    /** Absent in a window that cannot show web pages. */
    browserTabs?: BrowserTabRegistry;
  }
}
