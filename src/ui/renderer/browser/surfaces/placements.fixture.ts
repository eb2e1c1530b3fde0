// Runs in a real page, where things have sizes. The guests are plain boxes here: only where they lie is looked at.
import { webSurfaceGuard } from '../../hooks/web-surface-guard.ts';
import { BrowserTabRegistry, type GuestWebView } from '../tabs/browser-tab-registry.ts';
import { isElementVisible } from '../tabs/element-visibility.ts';
import { followGeometry } from './surface-geometry-watch.ts';
import { SurfacePlacements } from './surface-placements.ts';

const registry = new BrowserTabRegistry();
const placements = new SurfacePlacements({ registry, guard: webSurfaceGuard });

function show(slot: HTMLElement) {
  const frame = document.createElement('div');
  // With a contentsId set, a shown page is not hidden before its parking report has been accepted.
  const guest = Object.assign(document.createElement('div'), { state: { contentsId: 1 } }) as unknown as GuestWebView;
  frame.style.cssText = 'position: fixed; overflow: hidden';
  guest.style.cssText = 'position: absolute';
  frame.append(guest);
  document.body.append(frame);
  registry.placeSlot('a', slot);
  const reports: boolean[] = [];
  // The empty key means that nothing was applied yet, so the first pass counts as a move. Since
  // push returns the new length, each report is accepted.
  const placement = { frame, guest, key: '', reportParking: async (parked: boolean) => reports.push(parked) > 0 };
  placements.webviews.set('a', placement);
  return { frame, guest, reports };
}

const present = (slot: HTMLElement) => {
  const requests: object[] = [];
  registry.placeSlot('n', slot);
  const surface = { webContentsId: 1, epoch: 1 } as never;
  // Here push returns 1, 2, 3, so the second request alone answers false.
  const request = async (asked: object) => requests.push(asked) !== 2; // the second one fails
  placements.natives.set('n', { surface, sequence: 0, requestedKey: '', request });
  return requests;
};

/**
 * Rounding hides fractions that zoom brings in: 62.5 becomes 63.
 */
const boxOf = (element: Element) => {
  const { left, top, width, height } = element.getBoundingClientRect();
  return [left, top, width, height].map(Math.round).join(' ');
};

/**
 * The layout never announces a change here, so passes come from the other sources that
 * followGeometry watches.
 */
const follow = () =>
  followGeometry({ registry, placements, guard: webSurfaceGuard, layout: { subscribe: () => () => {} } });

// Scripts given to evaluate run outside this module's scope and reach these names only as globals.
Object.assign(globalThis, {
  follow,
  registry,
  placements,
  guard: webSurfaceGuard,
  show,
  present,
  boxOf,
  isElementVisible,
});
