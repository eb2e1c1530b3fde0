// Finds what a developer can name on the page: every element of some size with a test id.
export interface ComponentLabel {
  id: string;
  left: number;
  top: number;
  width: number;
  height: number;
  /** How many labelled elements lie around it. */
  depth: number;
  /** 0 for an id that is there once, else its place among those of the same id. */
  occurrence: number;
}

const MIN_WIDTH = 120;
const MIN_HEIGHT = 40;
/** An element that fills another one is the same to the eye. */
const SAME_SIZE = 8;

export function scanComponents(root: ParentNode, overlay: Element | null): ComponentLabel[] {
  const found = new Map<Element, ComponentLabel>();
  for (const element of root.querySelectorAll<HTMLElement>('[data-testid]')) {
    if (overlay?.contains(element)) continue;
    const { left, top, width, height } = element.getBoundingClientRect();
    if (width < MIN_WIDTH || height < MIN_HEIGHT) continue;
    const around = ancestorsIn(element, found);
    const [nearest] = around;
    if (nearest && Math.abs(nearest.width - width) <= SAME_SIZE && Math.abs(nearest.height - height) <= SAME_SIZE)
      continue;
    found.set(element, { id: element.dataset.testid!, left, top, width, height, depth: around.length, occurrence: 0 });
  }
  const labels = [...found.values()];
  for (const alike of Map.groupBy(labels, ({ id }) => id).values()) {
    if (alike.length > 1) alike.forEach((label, index) => (label.occurrence = index + 1));
  }
  return labels;
}

function ancestorsIn(element: Element, found: ReadonlyMap<Element, ComponentLabel>): ComponentLabel[] {
  const around: ComponentLabel[] = [];
  for (let parent = element.parentElement; parent; parent = parent.parentElement) {
    const label = found.get(parent);
    if (label) around.push(label);
  }
  return around;
}

const RIGHT_EDGE = 240;

/** Beside the pointer, and to its left where there is no room. */
export function hoverLabelPlace({ x, y }: { x: number; y: number }, page: { width: number; height: number }) {
  const left = Math.min(x + 12, page.width - 8);
  const top = Math.min(y + 18, page.height - 24);
  return { left, top, isLeftOfPointer: x > page.width - RIGHT_EDGE };
}
