import type { SessionTabBindingsState } from '../../../../shared/browser-surface.ts';
import type { WebSurfaceEntry } from '../tabs/browser-tab-registry.ts';

/** Who makes the page of a tab: the main process for those of agents, this window for the user's. */
export const hostOf =
  (bindings: SessionTabBindingsState | undefined) =>
  ({ tabId, bindRequestId }: WebSurfaceEntry): WebSurfaceEntry['host'] => {
    if (bindRequestId || bindings?.nativeBrowserTabIds.includes(tabId)) return 'native';
    return bindings ? 'webview' : undefined;
  };
