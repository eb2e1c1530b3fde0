import type { BrowserTabRegistry as WholeRegistry } from '../../browser/tabs/browser-tab-registry.ts';

/** What the shell needs to know of the web pages that are open in this window, wherever they are shown. */
export type BrowserTabRegistry = Pick<WholeRegistry, 'currentUrl' | 'holdTabs' | 'releaseOwner'>;

declare module '../window-services.ts' {
  interface WindowServices {
    /** Absent in a window that cannot show web pages. */
    browserTabs?: WholeRegistry;
    /** By tab id, what open pages say of themselves. */
    pageTitles: { subscribe: WholeRegistry['subscribe']; getSnapshot: WholeRegistry['getPages'] };
  }
}
