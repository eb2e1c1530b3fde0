/*
 * Marks the place in the window where the page of one tab should appear, without drawing the page
 * itself. The slot first learns whether it owns the tab; only an owner hands the tab and its own
 * element to the registry. A slot that does not own the tab shows a short note instead, provided
 * that the owner's location is known.
 */
import { useEffect, useLayoutEffect, useRef, useSyncExternalStore } from 'react';
import { useI18n } from '../../i18n-provider.tsx';
import { type SurfaceLocation, useSurfaceMount } from '../../shell/surfaces/surface-mounts.ts';
import { useWindowService } from '../../shell/window-services.ts';
import { NativeSurfaceHole } from './native-surface-hole.tsx';
import { hostOf } from './surface-host.ts';

export interface WebSurfaceSlotProps {
  tabId: string;
  /** The page that the tab should show. */
  url: string;
  location: SurfaceLocation;
  /** The request of the main process that the tab answers. */
  bindRequestId?: string | undefined;
}

/** Where the page of a tab is to appear. It fills its container; the page itself lies in the layer. */
export function WebSurfaceSlot({ tabId, url, location, bindRequestId }: WebSurfaceSlotProps) {
  const { t } = useI18n();
  const registry = useWindowService('browserTabs')!;
  const bindings = useWindowService('sessionTabBindings');
  const { owned, ownerLocation } = useSurfaceMount(tabId, location);
  const slot = useRef<HTMLDivElement>(null);
  const handle = useSyncExternalStore(registry.subscribe, () => registry.handle(tabId));
  // Set only for the owner, so a slot that has lost the tab draws no hole even while the registry
  // still has a native handle.
  const native = owned && handle?.kind === 'native' ? handle.state : undefined;

  useEffect(() => {
    if (!owned) return;
    // Runs again when the url changes. If that url is where the page has already gone by itself,
    // the registry keeps its old entry and nothing loads anew.
    registry.register({ tabId, url, ...(bindRequestId && { bindRequestId }) }, hostOf(bindings.getSnapshot()));
  }, [registry, bindings, owned, tabId, url, bindRequestId]);
  // The cleanup takes the slot back only if no other element has replaced it by then.
  useLayoutEffect(() => (owned ? registry.placeSlot(tabId, slot.current!) : undefined), [registry, owned, tabId]);

  return (
    <div
      ref={slot}
      data-testid="web-surface-slot"
      data-tab-id={tabId}
      data-owned={owned}
      className="size-full"
      {...(native && { 'data-surface-host': 'native' })}
    >
      {native && <NativeSurfaceHole surface={native} />}
      {!owned && ownerLocation && (
        <div
          data-testid="web-surface-mounted-elsewhere"
          data-owner-location={ownerLocation}
          className="flex size-full items-center justify-center p-4 text-center text-ui text-muted-foreground"
        >
          {t('webSurface.mountedElsewhere')}
        </div>
      )}
    </div>
  );
}
