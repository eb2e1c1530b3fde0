/*
 * Packs what is dragged into the drag data, reads it back at the drop, and works out where on a
 * pane it lands. A type of its own for tabs, panes and sessions tells them apart, and each drag
 * writes just one of them. While the drag goes on only the types are looked at; the content is
 * read and checked at the drop. The landing place is an edge or the center, which also gives the
 * box of the preview.
 */
import { isRecord } from '../../../../shared/is-record.ts';
import type { Box, PaneTarget } from './pane-tree.ts';
import { axisOf, type PaneAxis, type PaneEdge } from './pane-tree.ts';

// What can be dragged onto a pane, and where on the pane it lands.

/** A terminal or a page, from the side panel of a pane or from the pane that shows it. */
export interface PaneDragPayload {
  tabId: string;
  kind: 'terminal' | 'browser';
  from: { side: string } | { pane: string };
}

/**
 * The types must stay in lower case: `DataTransfer` stores formats that way, and `isPaneDrag`
 * compares them exactly.
 */
const TAB_TYPE = 'application/x-qor-tab';
const PANE_TYPE = 'application/x-qor-pane';
const SESSION_TYPE = 'application/x-qor-session';

export type PaneDrop =
  | { kind: 'pane'; paneId: string }
  | { kind: 'tab'; payload: PaneDragPayload }
  | { kind: 'session'; sessionId: string };

export const dragTab = (data: DataTransfer, payload: PaneDragPayload): void =>
  startMove(data, TAB_TYPE, JSON.stringify(payload));
export const dragPane = (data: DataTransfer, paneId: string): void => startMove(data, PANE_TYPE, paneId);
export const dragSession = (data: DataTransfer, sessionId: string): void => startMove(data, SESSION_TYPE, sessionId);

function startMove(data: DataTransfer, type: string, text: string): void {
  data.setData(type, text);
  // Has to agree with the `dropEffect` that the pane sets while the drag is over it, or the
  // browser refuses the drop.
  data.effectAllowed = 'move';
}

/** The data itself can be read only when it is dropped. */
export const isPaneDrag = ({ types }: DataTransfer): boolean =>
  [TAB_TYPE, PANE_TYPE, SESSION_TYPE].some((type) => types.includes(type));

export function readPaneDrop(data: DataTransfer): PaneDrop | undefined {
  // `getData` gives an empty string for a type that is not there, so a plain truth test finds the
  // right kind. For a tab, the empty string fails to parse as JSON and ends as undefined.
  const paneId = data.getData(PANE_TYPE);
  if (paneId) return { kind: 'pane', paneId };
  const sessionId = data.getData(SESSION_TYPE);
  if (sessionId) return { kind: 'session', sessionId };
  const payload = parsePaneDragPayload(data.getData(TAB_TYPE));
  return payload && { kind: 'tab', payload };
}

/**
 * Builds a new object from the checked fields alone, so nothing else in the text gets through.
 * Text that is not JSON gives undefined instead of an error.
 */
export function parsePaneDragPayload(text: string): PaneDragPayload | undefined {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    return undefined;
  }
  if (!isRecord(value) || !isRecord(value.from)) return undefined;
  const { tabId, kind, from } = value;
  if (typeof tabId !== 'string' || (kind !== 'terminal' && kind !== 'browser')) return undefined;
  // When both origins are given, `side` is taken and `pane` dropped.
  if (typeof from.side === 'string') return { tabId, kind, from: { side: from.side } };
  return typeof from.pane === 'string' ? { tabId, kind, from: { pane: from.pane } } : undefined;
}

const EDGE_BAND_PX = 40;
const EDGE_BAND_SHARE = 0.3;

type Area = Pick<DOMRectReadOnly, 'left' | 'top' | 'right' | 'bottom' | 'width' | 'height'>;

/** Near an edge a drop makes a new pane there; elsewhere it goes into the pane. */
export function dropTargetAt(
  point: { clientX: number; clientY: number },
  area: Area,
  fits: (axis: PaneAxis) => boolean,
): PaneTarget {
  // The share keeps a center free in small panes: a width of 400 gives a band of 40 px, a width of
  // 100 one of 30 px, which leaves 40 px between the two bands.
  const bandX = Math.min(EDGE_BAND_PX, EDGE_BAND_SHARE * area.width);
  const bandY = Math.min(EDGE_BAND_PX, EDGE_BAND_SHARE * area.height);
  const edges: [edge: PaneEdge, distance: number, band: number][] = [
    ['left', point.clientX - area.left, bandX],
    ['right', area.right - point.clientX, bandX],
    ['top', point.clientY - area.top, bandY],
    ['bottom', area.bottom - point.clientY, bandY],
  ];
  // The sort is stable, so at equal distances the order of the list decides: 10 px from both left
  // and top goes left.
  const [nearest] = edges.filter(([, distance, band]) => distance <= band).sort(([, a], [, b]) => a - b);
  // Only the nearest edge is tried. If a split along its axis does not fit, the drop goes to the
  // center, not to the next edge.
  return nearest && fits(axisOf(nearest[0])) ? nearest[0] : 'center';
}

export function dropPreviewBox(target: PaneTarget): Box {
  // In percent of the pane: an edge previews the half next to it, the center the whole.
  const whole = { left: 0, top: 0, width: 100, height: 100 };
  switch (target) {
    case 'left':
      return { ...whole, width: 50 };
    case 'right':
      return { ...whole, left: 50, width: 50 };
    case 'top':
      return { ...whole, height: 50 };
    case 'bottom':
      return { ...whole, top: 50, height: 50 };
    case 'center':
      return whole;
  }
}
