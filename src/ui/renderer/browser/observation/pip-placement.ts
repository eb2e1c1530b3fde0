import { TEST_IDS, testIdSelector } from '../../kit/test-ids.ts';
import { isElementVisible } from '../tabs/element-visibility.ts';

export interface PlacementRegion {
  left: number;
  top: number;
  width: number;
  height: number;
}

const { composer, approvalDock, questionOverlay } = TEST_IDS;
const RESERVED = ['[data-pip-reservation]', ...[composer, approvalDock, questionOverlay].map(testIdSelector)].join(
  ', ',
);

/** Where cards can float without covering what the user writes in or has to answer: at the right, over the composer. */
export function pipPlacementRegion(): PlacementRegion {
  const boxes = [...document.querySelectorAll('[data-pip-region]')]
    .filter(isElementVisible)
    .map((element) => element.getBoundingClientRect());
  const box = boxes.toSorted((a, b) => a.right - b.right || a.bottom - b.bottom).at(-1);
  if (!box) return { left: 0, top: 0, width: 0, height: 0 };
  const left = Math.max(0, box.left);
  const top = Math.max(0, box.top);
  const right = Math.min(window.innerWidth, box.right);
  let bottom = Math.min(window.innerHeight, box.bottom);
  for (const element of [...document.querySelectorAll(RESERVED)].flatMap(drawnParts)) {
    const taken = element.getBoundingClientRect();
    const overlaps = taken.left < right && taken.right > left && taken.top < bottom && taken.bottom > top;
    if (overlaps && isElementVisible(element)) bottom = taken.top;
  }
  return { left, top, width: Math.max(0, right - left), height: Math.max(0, bottom - top) };
}

/** An element without a box of its own is drawn as its children. */
const drawnParts = (element: Element): Element[] =>
  getComputedStyle(element).display === 'contents' ? [...element.children].flatMap(drawnParts) : [element];

/** Keeps the whole card in the region, or its start where it is larger. */
export function clampInto(
  region: PlacementRegion,
  size: { width: number; height: number },
  { left, top }: { left: number; top: number },
): { left: number; top: number } {
  const clamp = (value: number, low: number, room: number) => Math.max(low, Math.min(value, low + room));
  return {
    left: clamp(left, region.left, region.width - size.width),
    top: clamp(top, region.top, region.height - size.height),
  };
}
