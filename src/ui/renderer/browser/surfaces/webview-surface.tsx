import { type DetailedHTMLProps, type HTMLAttributes, useLayoutEffect, useRef } from 'react';
import { BROWSER_PARTITION } from '../../../../shared/browser-partition.ts';
import type { QorApi } from '../../qor-api.ts';
import { bindGuestWebView } from '../tabs/bind-guest-web-view.ts';
import type { BrowserTabRegistry, GuestWebView, WebSurfaceEntry } from '../tabs/browser-tab-registry.ts';
import type { SurfacePlacements, WebviewPlacement } from './surface-placements.ts';

declare module 'react' {
  namespace JSX {
    interface IntrinsicElements {
      'qor-guest': DetailedHTMLProps<HTMLAttributes<GuestWebView>, GuestWebView> & { src: string; partition: string };
    }
  }
}

interface WebviewSurfaceProps {
  api: QorApi;
  registry: BrowserTabRegistry;
  placements: SurfacePlacements;
  surface: WebSurfaceEntry;
}

/** The page of a tab as an element of the layer. It stays as long as the tab is open anywhere. */
export function WebviewSurface({ api, registry, placements, surface }: WebviewSurfaceProps) {
  const { tabId, url, bindRequestId } = surface;
  const frame = useRef<HTMLDivElement>(null);
  const element = useRef<GuestWebView>(null);

  useLayoutEffect(() => {
    const guest = element.current!;
    const stopFollowing = followPage(guest, tabId, registry);
    const stopTelling = tellWindowOfPress(guest, tabId, registry);
    registry.setHandle(tabId, { kind: 'webview', element: guest });
    return () => {
      stopFollowing();
      stopTelling();
      registry.dropHandle(tabId);
    };
  }, [registry, tabId]);

  useLayoutEffect(() => {
    const guest = element.current!;
    const binding = bindGuestWebView({ api, registry }, guest, tabId, bindRequestId);
    const placement: WebviewPlacement = {
      frame: frame.current!,
      guest,
      key: '',
      async reportParking(parked) {
        const webContentsId = guest.state.contentsId;
        // Whom the main process does not know it takes for nobody's.
        if (webContentsId === undefined || binding.boundId !== webContentsId) return true;
        const answer = await api.browserTabs.bindTab({ tabId, webContentsId, parked }).catch(() => undefined);
        if (answer && !answer.ok) binding.lose();
        return answer !== undefined && binding.boundId === guest.state.contentsId;
      },
    };
    placements.webviews.set(tabId, placement);
    registry.scheduleSurfaceSync();
    return () => {
      binding.dispose();
      placements.webviews.delete(tabId);
    };
  }, [api, registry, placements, tabId, bindRequestId]);

  return (
    <div
      ref={frame}
      data-testid="web-surface-frame"
      data-tab-id={tabId}
      className="pointer-events-none invisible fixed top-0 left-0 size-0 overflow-hidden"
    >
      <qor-guest
        ref={element}
        data-testid="chat-side-panel-browser-webview"
        data-tab-id={tabId}
        className="absolute border-0 bg-transparent"
        partition={BROWSER_PARTITION}
        src={url}
      />
    </div>
  );
}

function followPage(guest: GuestWebView, tabId: string, registry: BrowserTabRegistry): () => void {
  const life = new AbortController();
  const listen = (event: string, listener: () => void) =>
    guest.addEventListener(event, listener, { signal: life.signal });
  listen('attached', () =>
    registry.describePage(tabId, { url: undefined, title: undefined, faviconDataUrl: undefined }),
  );
  listen('navigated', () => registry.describePage(tabId, { url: guest.state.url || undefined }));
  listen('title-changed', () => registry.describePage(tabId, { title: guest.state.title }));
  return () => life.abort();
}

// The page lies outside of the pane that shows it, and keeps the pointer to itself. The pane is to become the one in use
// all the same, menus that are open close as with any other press beside them, and the focus has moved.
function tellWindowOfPress(guest: GuestWebView, tabId: string, registry: BrowserTabRegistry): () => void {
  const tell = () => {
    registry.slot(tabId)?.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
    guest.dispatchEvent(new FocusEvent('focusin', { bubbles: true }));
  };
  guest.addEventListener('pressed', tell);
  return () => guest.removeEventListener('pressed', tell);
}
