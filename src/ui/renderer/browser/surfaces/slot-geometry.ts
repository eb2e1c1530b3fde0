// Where a page is to lie, in pixels of the window: rectangles are measured as the window shows them, also when the
// interface is zoomed.
export interface Area {
  readonly left: number;
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
}

export interface SlotGeometry {
  readonly slot: Area;
  /** The part of the slot that no ancestor and no edge of the window cuts off. */
  readonly visible: Area;
  /** The four corners, clockwise from the top left, as lengths of the document. */
  readonly radius: string;
}

type Radii = readonly [string, string, string, string];
type CornerStyle = Pick<
  CSSStyleDeclaration,
  'borderTopLeftRadius' | 'borderTopRightRadius' | 'borderBottomRightRadius' | 'borderBottomLeftRadius'
>;

const SQUARE = '0px';

export function measureSlotGeometry(slotElement: HTMLElement): SlotGeometry | undefined {
  if (!slotElement.isConnected || slotElement.getClientRects().length === 0) return undefined;
  if (getComputedStyle(slotElement).visibility !== 'visible') return undefined;
  const slot = areaOf(slotElement);
  let visible = overlap(slot, { left: 0, top: 0, right: window.innerWidth, bottom: window.innerHeight });
  const clipping: { box: Area; style: CSSStyleDeclaration }[] = [];
  for (let element = slotElement.parentElement; element && element !== document.body; element = element.parentElement) {
    const style = getComputedStyle(element);
    if (style.overflowX === 'visible' && style.overflowY === 'visible') continue;
    const box = areaOf(element);
    clipping.push({ box, style });
    visible &&= overlap(visible, box);
  }
  if (!visible) return undefined;
  const cut = visible;
  const radii = clipping.reduce<Radii>(
    (merged, { box, style }) => mergeCornerRadii(cut, box, style, merged),
    [SQUARE, SQUARE, SQUARE, SQUARE],
  );
  return { slot, visible, radius: radii.join(' ') };
}

/** A corner is round where it is the corner of a round ancestor, and square where something else cuts it off. */
export function mergeCornerRadii(visible: Area, box: Area, style: CornerStyle, radii: Radii): Radii {
  const meets = (...sides: (keyof Area)[]) => sides.every((side) => Math.abs(visible[side] - box[side]) <= 1);
  const corner = (known: string, radius: string, isShared: boolean) =>
    known === SQUARE && radius && isShared ? radius : known;
  const [topLeft, topRight, bottomRight, bottomLeft] = radii;
  return [
    corner(topLeft, style.borderTopLeftRadius, meets('left', 'top')),
    corner(topRight, style.borderTopRightRadius, meets('right', 'top')),
    corner(bottomRight, style.borderBottomRightRadius, meets('right', 'bottom')),
    corner(bottomLeft, style.borderBottomLeftRadius, meets('left', 'bottom')),
  ];
}

export function overlap(a: Area, b: Area): Area | undefined {
  const left = Math.max(a.left, b.left);
  const top = Math.max(a.top, b.top);
  const right = Math.min(a.right, b.right);
  const bottom = Math.min(a.bottom, b.bottom);
  return right > left && bottom > top ? { left, top, right, bottom } : undefined;
}

export function areaOf(element: Element): Area {
  const { left, top, right, bottom } = element.getBoundingClientRect();
  return { left, top, right, bottom };
}

/** The clip path of an element at `frame`, of which the holes are cut out. */
export function clipPathAround(frame: Area, holes: readonly Area[], scale: number): string {
  if (holes.length === 0) return '';
  const box = ({ left, top, right, bottom }: Area) => {
    const [x, y] = [(left - frame.left) / scale, (top - frame.top) / scale];
    const [x2, y2] = [(right - frame.left) / scale, (bottom - frame.top) / scale];
    return `M${x} ${y}H${x2}V${y2}H${x}Z`;
  };
  // Where two holes overlap they must not fill each other again.
  return `path(evenodd, "${[box(frame), ...apart(holes).map(box)].join('')}")`;
}

/** The same ground in rectangles that do not overlap. */
export function apart(areas: readonly Area[]): Area[] {
  const result: Area[] = [];
  for (const area of areas) {
    let rest = [area];
    for (const known of result.slice()) rest = rest.flatMap((piece) => without(piece, known));
    result.push(...rest);
  }
  return result;
}

function without(area: Area, hole: Area): Area[] {
  const cut = overlap(area, hole);
  if (!cut) return [area];
  return [
    { ...area, bottom: cut.top },
    { ...area, top: cut.bottom },
    { ...cut, left: area.left, right: cut.left },
    { ...cut, left: cut.right, right: area.right },
  ].filter(({ left, top, right, bottom }) => right > left && bottom > top);
}
