import { useCallback, useMemo, useSyncExternalStore } from 'react';
import type { QorApi } from '../../qor-api.ts';
import { requestNativeSurface } from '../surfaces/native-browser-surfaces.ts';
import { useWindowService } from '../../shell/window-services.ts';
import type { BrowserTabRegistry, GuestWebView, SurfaceHandle, TabPage } from '../tabs/browser-tab-registry.ts';

export interface PageNavigation {
  url?: string;
  title?: string;
  canGoBack: boolean;
  canGoForward: boolean;
  loading: boolean;
}

const NOWHERE: PageNavigation = { canGoBack: false, canGoForward: false, loading: false };

const GUEST_EVENTS = ['attached', 'dom-ready', 'navigated', 'history-changed', 'title-changed', 'loading-changed'];

/** Where the page of a tab is, and where the user can go from there. */
export function useSurfaceNavigationState(handle: SurfaceHandle | undefined): PageNavigation {
  const guest = handle?.kind === 'webview' ? handle.element : undefined;
  const subscribe = useCallback((listener: () => void) => followGuest(guest, listener), [guest]);
  // The element changes its own record: a text is the same as long as nothing has changed.
  const text = useSyncExternalStore(subscribe, () => JSON.stringify(readNavigation(handle)));
  return useMemo(() => JSON.parse(text) as PageNavigation, [text]);
}

function followGuest(guest: GuestWebView | undefined, listener: () => void): () => void {
  const life = new AbortController();
  for (const event of GUEST_EVENTS) guest?.addEventListener(event, listener, { signal: life.signal });
  return () => life.abort();
}

function readNavigation(handle: SurfaceHandle | undefined): PageNavigation {
  const page = handle?.kind === 'native' ? handle.state : handle?.element.state;
  if (!page) return NOWHERE;
  const { url, title, canGoBack, canGoForward, loading } = page;
  return { ...(url && { url }), ...(title && { title }), canGoBack, canGoForward, loading };
}

export type PageStep = 'back' | 'forward' | 'reload';

export function takePageStep(api: Pick<QorApi, 'browserTabs'>, handle: SurfaceHandle, step: PageStep): void {
  if (handle.kind === 'webview') return handle.element[step]();
  const { tabId, webContentsId } = handle.state;
  void requestNativeSurface(api.browserTabs, { action: step, tabId, webContentsId });
}

/** Also when the tab was sent to this very address before and has left it since. */
export function openInPage(
  { api, registry }: { api: Pick<QorApi, 'browserTabs'>; registry: BrowserTabRegistry },
  tabId: string,
  url: string,
): void {
  const handle = registry.handle(tabId);
  if (handle?.kind === 'webview') {
    handle.element.removeAttribute('src');
    handle.element.src = url;
  } else if (handle && registry.getSurfaces().some((entry) => entry.tabId === tabId && entry.url === url)) {
    const { webContentsId } = handle.state;
    void requestNativeSurface(api.browserTabs, { action: 'navigate', tabId, webContentsId, url });
  }
}

/** What the page of a tab says of itself. */
export function usePage(tabId: string): TabPage {
  const registry = useWindowService('browserTabs')!;
  return useSyncExternalStore(registry.subscribe, () => registry.page(tabId));
}

/** What shows the page of a tab. */
export function usePageHandle(tabId: string): SurfaceHandle | undefined {
  const registry = useWindowService('browserTabs')!;
  return useSyncExternalStore(registry.subscribe, () => registry.handle(tabId));
}
