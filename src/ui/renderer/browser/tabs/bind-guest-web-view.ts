/*
 * Keeps the main process informed of which web contents belong to a tab while the guest element
 * attaches, loads and navigates. Events of the guest start a bind, the newest attempt wins, and
 * boundId changes to a new page only once the main process has accepted it. The same listeners
 * keep the tab's icon in the registry up to date.
 */
import type { QorApi } from '../../qor-api.ts';
import type { BrowserTabRegistry, GuestWebView } from './browser-tab-registry.ts';
import { isElementVisible } from './element-visibility.ts';

/**
 * With a pause of 100 ms this comes to about two seconds of waiting. The count is never reset, so
 * all attempts of one binding share it.
 */
const MAX_RETRIES = 20;
const RETRY_MS = 100;

export interface GuestBinding {
  /** The page that the main process knows under the tab. */
  readonly boundId: number | undefined;
  /** It does not know the page any more. */
  lose(): void;
  dispose(): void;
}

interface BindingNeeds {
  api: { browserTabs: Pick<QorApi['browserTabs'], 'bindTab'> };
  registry: Pick<BrowserTabRegistry, 'describePage' | 'scheduleSurfaceSync'>;
}

/** Tells the main process which page belongs to a tab, for as long as the element shows pages for it. */
export function bindGuestWebView(
  { api, registry }: BindingNeeds,
  guest: GuestWebView,
  tabId: string,
  requestId?: string,
): GuestBinding {
  const life = new AbortController();
  let boundId: number | undefined;
  let requestedId: number | undefined;
  let attempt = 0;
  let retries = 0;
  let retry: ReturnType<typeof setTimeout> | undefined;

  async function bind(): Promise<void> {
    const webContentsId = guest.state.contentsId;
    if (webContentsId === undefined) return;
    clearTimeout(retry);
    attempt += 1;
    const own = attempt;
    requestedId = webContentsId;
    const request = { tabId, webContentsId, parked: !isElementVisible(guest), ...(requestId && { requestId }) };
    const answer = await api.browserTabs.bindTab(request).catch(() => undefined);
    // A newer attempt or dispose may have come during the wait; a late answer must not overwrite
    // what holds now.
    if (own !== attempt || life.signal.aborted) return;
    if (answer?.ok) {
      boundId = webContentsId;
      registry.scheduleSurfaceSync();
      return;
    }
    // Cleared so that the next dom-ready may ask again for the same page.
    requestedId = undefined;
    // Only this error is tried again by timer. A call that failed outright leaves no answer and
    // ends here too.
    if (answer?.error !== 'guest-not-live' || retries >= MAX_RETRIES) return;
    retries += 1;
    retry = setTimeout(() => void bind(), RETRY_MS);
  }

  const listen = (event: string, listener: (event: CustomEvent) => void) =>
    guest.addEventListener(event, listener as EventListener, { signal: life.signal });
  const forgetIcon = () => registry.describePage(tabId, { faviconDataUrl: undefined });
  listen('attached', () => {
    forgetIcon();
    void bind();
  });
  listen('dom-ready', () => {
    // Usually attached has already asked for this page; a second request is made only if the id
    // differs or the last attempt failed.
    if (guest.state.contentsId !== requestedId) void bind();
  });
  listen('navigated', ({ detail }) => {
    // A move within the same page keeps its icon.
    if (!detail.inPage) forgetIcon();
  });
  listen('favicons-changed', ({ detail }) => registry.describePage(tabId, { faviconDataUrl: detail.favicons[0] }));
  void bind();

  return {
    get boundId() {
      return boundId;
    },
    lose: () => (boundId = undefined),
    dispose() {
      life.abort();
      clearTimeout(retry);
      boundId = undefined;
    },
  };
}
