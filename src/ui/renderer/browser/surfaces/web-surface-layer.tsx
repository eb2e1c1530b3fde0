/*
 * Draws the one layer that holds the pages of all tabs, apart from the panes that show them. The
 * registry supplies the tabs, and the session bindings settle who hosts each one. A webview
 * becomes an element in this layer, while a native page is only opened, navigated and parked
 * through effects. Both kinds share one SurfacePlacements, which followGeometry keeps in line with
 * the slots.
 */
import { useEffect, useEffectEvent, useRef, useState, useSyncExternalStore } from 'react';
import { createPortal } from 'react-dom';
import { webSurfaceGuard } from '../../hooks/web-surface-guard.ts';
import { useWindowService } from '../../shell/window-services.ts';
import type { WebSurfaceEntry } from '../tabs/browser-tab-registry.ts';
import { NativeBrowserSurfaces, type OpenNativeSurface } from './native-browser-surfaces.ts';
import { useSessionTabBindings } from './session-tab-bindings.ts';
import { hostOf } from './surface-host.ts';
import { PAGES_LEVEL, SurfacePlacements } from './surface-placements.ts';
import { followGeometry } from './surface-geometry-watch.ts';
import { WebviewSurface } from './webview-surface.tsx';

/** Holds every page of the window, so that a tab can move without its page. Each one is laid over the slot of its tab. */
export function WebSurfaceLayer() {
  const api = useWindowService('api');
  const registry = useWindowService('browserTabs')!;
  const layout = useWindowService('paneLayout');
  const surfaces = useSyncExternalStore(registry.subscribe, registry.getSurfaces);
  const bindings = useSessionTabBindings();
  // The initializer runs once for the mounted layer, so the placements and their keys outlast
  // every render.
  const [placements] = useState(() => new SurfacePlacements({ registry, guard: webSurfaceGuard }));
  const [natives] = useState(() => new NativeBrowserSurfaces({ api: api.browserTabs, registry, placements }));

  useEffect(() => registry.settleHosts(hostOf(bindings)), [registry, bindings]);
  useEffect(() => natives.follow(), [natives]);
  useEffect(
    () => followGeometry({ registry, layout, placements, guard: webSurfaceGuard }),
    [registry, layout, placements],
  );

  // The portal puts the layer directly into the body, outside the panes, so their clipping and
  // stacking do not apply to it.
  return createPortal(
    <div data-testid="web-surface-layer" className="pointer-events-none fixed inset-0" style={{ zIndex: PAGES_LEVEL }}>
      {surfaces.map((surface) => {
        const { tabId, host, bindRequestId } = surface;
        if (host === 'webview') return <WebviewSurface key={tabId} {...{ api, registry, placements, surface }} />;
        // Nothing is drawn until the host is known. A new bindRequestId changes the key, so the
        // old component unmounts and parks its page before the new one opens.
        return host && <NativeBrowserSurface key={`${tabId} ${bindRequestId}`} natives={natives} surface={surface} />;
      })}
    </div>,
    document.body,
  );
}

/** Draws nothing: the main process lays the page over the window. */
function NativeBrowserSurface({ natives, surface }: { natives: NativeBrowserSurfaces; surface: WebSurfaceEntry }) {
  const page = useRef<OpenNativeSurface>(undefined);
  const { url } = surface;
  // Reads the surface of the latest render without making it a dependency; otherwise each new
  // surface object would park the page and open it again.
  const open = useEffectEvent(() => natives.open(surface));
  useEffect(() => {
    const opened = open();
    page.current = opened;
    return () => opened.park();
  }, [natives]);
  // Effects run in the order they are written, so the page is already open when this first runs.
  // Later a new address navigates that same page.
  useEffect(() => page.current?.navigate(url), [url]);
  return null;
}
