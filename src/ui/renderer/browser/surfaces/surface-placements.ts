import type {
  BrowserNativeSurfaceRequest,
  BrowserNativeSurfaceState,
} from '../../../../shared/browser-native-surface.ts';
import type { webSurfaceGuard } from '../../hooks/web-surface-guard.ts';
import type { BrowserTabRegistry, GuestWebView } from '../tabs/browser-tab-registry.ts';
import { type Area, areaOf, clipPathAround, measureSlotGeometry, overlap, type SlotGeometry } from './slot-geometry.ts';

/** A page that is an element of this document, in the frame that clips it. */
export interface WebviewPlacement {
  readonly frame: HTMLElement;
  readonly guest: GuestWebView;
  /** What was applied last: a place, "hidden" or "observed-hidden". */
  key: string;
  /** What the main process knows: whether somebody can see the page. */
  parked?: boolean;
  /** What it is being told. */
  reported?: boolean | undefined;
  /** Answers whether it was accepted. */
  readonly reportParking: (parked: boolean) => Promise<boolean>;
}

/** A page that the main process lays over the window. */
export interface NativePlacement {
  readonly surface: BrowserNativeSurfaceState;
  sequence: number;
  /** What was asked for last: a place or "parked"; empty when it has to be asked again. */
  requestedKey: string;
  /** Answers whether it was done. */
  readonly request: (request: BrowserNativeSurfaceRequest) => Promise<boolean>;
}

interface PlacementNeeds {
  registry: Pick<BrowserTabRegistry, 'slot' | 'worksHidden' | 'scheduleSurfaceSync'>;
  guard: Pick<typeof webSurfaceGuard, 'gestureActive' | 'overlayRegions'>;
}

const HIDDEN = /^(?:observed-)?hidden$/;
const px = (value: number) => `${value}px`;

// The pages lie in a layer of their own, so that they can be shown elsewhere without loading again. Here each one is laid
// over the slot in which its tab is shown, and only what has changed is written to the document.
export class SurfacePlacements {
  readonly #needs: PlacementNeeds;
  readonly #sizes = new WeakMap<GuestWebView, { width: number; height: number }>();
  readonly webviews = new Map<string, WebviewPlacement>();
  readonly natives = new Map<string, NativePlacement>();

  constructor(needs: PlacementNeeds) {
    this.#needs = needs;
  }

  get isEmpty(): boolean {
    return this.webviews.size + this.natives.size === 0;
  }

  syncSurfaceGeometry = (): { visible: number; moved: number } => {
    const count = { visible: 0, moved: 0 };
    const above = this.#needs.guard.overlayRegions.filter(liesBelowPages).map(areaOf);
    const note = (isShown: boolean, hasMoved: boolean) => {
      if (isShown) count.visible += 1;
      if (hasMoved) count.moved += 1;
    };
    for (const [tabId, placement] of this.webviews) {
      const geometry = this.#geometryOf(tabId);
      note(geometry !== undefined, geometry ? this.#show(placement, geometry, above) : this.#hide(tabId, placement));
    }
    for (const [tabId, placement] of this.natives) {
      const geometry = this.#geometryOf(tabId);
      note(geometry !== undefined, this.#present(tabId, placement, geometry));
    }
    return count;
  };

  #geometryOf(tabId: string): SlotGeometry | undefined {
    const slot = this.#needs.registry.slot(tabId);
    return slot && measureSlotGeometry(slot);
  }

  #show(placement: WebviewPlacement, { slot, visible, radius }: SlotGeometry, above: readonly Area[]): boolean {
    const { frame, guest } = placement;
    const isSuspended = this.#needs.guard.gestureActive;
    const scale = scaleOf(frame);
    const holes = above.flatMap((area) => overlap(area, visible) ?? []);
    const clipPath = clipPathAround(visible, holes, scale);
    this.#report(placement, false);
    const places = [visible, slot].flatMap(({ left, top, right, bottom }) => [left, top, right, bottom]);
    const key = [...places, scale, Number(isSuspended), radius, clipPath].join();
    if (key === placement.key) return false;
    placement.key = key;

    const size = { width: (slot.right - slot.left) / scale, height: (slot.bottom - slot.top) / scale };
    this.#sizes.set(guest, size);
    frame.removeAttribute('aria-hidden');
    frame.inert = false;
    Object.assign(frame.style, {
      visibility: 'visible',
      filter: '',
      left: px(visible.left / scale),
      top: px(visible.top / scale),
      width: px((visible.right - visible.left) / scale),
      height: px((visible.bottom - visible.top) / scale),
      clipPath,
      borderRadius: radius,
      pointerEvents: isSuspended ? 'none' : 'auto',
    });
    Object.assign(guest.style, {
      left: px((slot.left - visible.left) / scale),
      top: px((slot.top - visible.top) / scale),
      width: px(size.width),
      height: px(size.height),
    });
    return true;
  }

  #hide(tabId: string, placement: WebviewPlacement): boolean {
    const { frame, guest } = placement;
    this.#report(placement, true);
    const isShown = placement.key !== '' && !HIDDEN.test(placement.key);
    // An agent must never take a hidden page for one that the user sees.
    if (!placement.parked && isShown && guest.state.contentsId !== undefined) return false;
    const key = this.#needs.registry.worksHidden(tabId) ? 'observed-hidden' : 'hidden';
    if (key === placement.key) return false;
    placement.key = key;

    frame.style.pointerEvents = 'none';
    if (key === 'hidden') {
      frame.removeAttribute('aria-hidden');
      frame.inert = false;
      Object.assign(frame.style, { visibility: 'hidden', filter: '' });
      return true;
    }
    // Without opacity of its own, the browser would draw the page only now and then.
    const { width, height } = this.#sizes.get(guest) ?? { width: 1024, height: 768 };
    const size = { left: '0', top: '0', width: px(width), height: px(height) };
    frame.setAttribute('aria-hidden', 'true');
    frame.inert = true;
    Object.assign(frame.style, size, { visibility: 'visible', filter: 'opacity(0)', clipPath: '', borderRadius: '' });
    Object.assign(guest.style, size);
    return true;
  }

  #report(placement: WebviewPlacement, parked: boolean): void {
    if ((placement.reported ?? placement.parked) === parked) return;
    placement.reported = parked;
    void placement.reportParking(parked).then((accepted) => {
      if (placement.reported !== parked) return; // the page has moved on
      placement.reported = undefined;
      if (!accepted) return; // the next pass tries again
      placement.parked = parked;
      this.#needs.registry.scheduleSurfaceSync();
    });
  }

  #present(tabId: string, placement: NativePlacement, geometry: SlotGeometry | undefined): boolean {
    const key = geometry ? JSON.stringify(geometry) : 'parked';
    if (key === placement.requestedKey) return false;
    placement.requestedKey = key;
    placement.sequence += 1;
    const { sequence, surface } = placement;
    const { webContentsId, epoch } = surface;
    const place = geometry && { bounds: boxOf(geometry.slot), ...roundedClip(geometry, scaleOf(document.body)) };
    const request = { action: 'present', tabId, webContentsId, epoch, sequence, bounds: null, ...place } as const;
    void placement.request(request).then((done) => {
      if (!done && this.natives.get(tabId) === placement && placement.sequence === sequence)
        placement.requestedKey = '';
    });
    return true;
  }
}

/** Over the panes, their cards and panels, in which pages are shown; under the sidebar that lies over them, and menus. */
export const PAGES_LEVEL = 25;

// What is drawn over the pages anyway keeps its round corners and its shadow. The rest is seen through a hole in the page.
function liesBelowPages(floating: Element): boolean {
  let level = 0;
  for (let element: Element | null = floating; element && element !== document.body; element = element.parentElement) {
    level = Number.parseInt(getComputedStyle(element).zIndex, 10) || level;
  }
  return level < PAGES_LEVEL;
}

/** How much larger the window shows an element than the document says. */
const scaleOf = (element: Element): number => (element as { currentCSSZoom?: number }).currentCSSZoom || 1;

// All corners of a clip are equally round. Where those of one side must be square, that side lies outside of the page.
function roundedClip({ slot, visible, radius }: SlotGeometry, scale: number) {
  const [topLeft = 0, topRight = 0, bottomRight = 0, bottomLeft = 0] = radius
    .split(' ')
    .map((length) => Number.parseFloat(length) * scale);
  const borderRadius = Math.max(topLeft, topRight, bottomRight, bottomLeft);
  const beyond = (side: keyof Area, ...corners: number[]) =>
    Math.max(...corners) === 0 && visible[side] === slot[side] ? borderRadius : 0;
  const clip = {
    left: visible.left - beyond('left', topLeft, bottomLeft),
    top: visible.top - beyond('top', topLeft, topRight),
    right: visible.right + beyond('right', topRight, bottomRight),
    bottom: visible.bottom + beyond('bottom', bottomRight, bottomLeft),
  };
  return { clipBounds: boxOf(clip), borderRadius };
}

const boxOf = ({ left, top, right, bottom }: Area) => ({ x: left, y: top, width: right - left, height: bottom - top });
