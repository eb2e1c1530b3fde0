import { useSyncExternalStore } from 'react';
import { MAIN_CHAT_GROUP_ID, MAX_PANES } from '../../../../contract/app-contract.ts';
import { Emitter } from '../../../../shared/event.ts';
import type { PaneTree } from '../../../../shared/main-layout.ts';
import { PANE_MIN_WIDTH } from '../../../../shared/shell-geometry.ts';
import type { ElementSize } from '../../hooks/element-size.ts';
import {
  axisOf,
  type Box,
  insertPane,
  neighbourOf,
  type PaneAxis,
  paneBoxes,
  type PaneEdge,
  type PaneGutter,
  paneGutters,
  paneIds,
  paneLeaf,
  type PaneTarget,
  removePaneFromTree,
  resizeAtGutter,
  swapPanes,
} from './pane-tree.ts';
import { useWindowService } from '../window-services.ts';

const PANE_MIN_HEIGHT = 280;
export const minimumAlong = (axis: PaneAxis) => (axis === 'row' ? PANE_MIN_WIDTH : PANE_MIN_HEIGHT);

/** What a pane shows: "home" is its chat, which stays alive behind everything else. */
export interface PaneContent {
  view: string;
  /** The tab id of the terminal, page or folder that the view shows. */
  surface?: string;
}
export const CHAT: PaneContent = Object.freeze({ view: 'home' });

export interface LaidOutPane {
  id: string;
  box: Box;
  /** Another pane has the whole canvas. */
  hidden: boolean;
  panelOpen: boolean;
  thumbnailOpen: boolean;
}

interface PaneState {
  tree: PaneTree;
  focusedId: string;
  contentById: ReadonlyMap<string, PaneContent>;
  panelOpenIds: ReadonlySet<string>;
  thumbnailOpenIds: ReadonlySet<string>;
  maximizedId: string | undefined;
  /** The canvas has no room for panes side by side and shows the focused one alone. */
  singleTile: boolean;
}

export interface PaneLayoutSnapshot extends PaneState {
  groups: readonly { id: string }[];
  panes: readonly LaidOutPane[];
  gutters: readonly PaneGutter[];
  canSplit: boolean;
  closable: boolean;
  canMaximize: boolean;
}

declare module '../window-services.ts' {
  interface WindowServices {
    paneLayout: PaneLayout;
  }
}

const alone: PaneState = {
  tree: paneLeaf(MAIN_CHAT_GROUP_ID),
  focusedId: MAIN_CHAT_GROUP_ID,
  contentById: new Map(),
  panelOpenIds: new Set(),
  thumbnailOpenIds: new Set(),
  maximizedId: undefined,
  singleTile: false,
};
const WHOLE: Box = { left: 0, top: 0, width: 100, height: 100 };

// Which panes the window has, where they lie, what they show, and which of them the user works in.
export class PaneLayout {
  readonly #changed = new Emitter<void>();
  readonly #closed = new Emitter<string>();
  #snapshot: PaneLayoutSnapshot;
  #canvas: HTMLElement | undefined;

  readonly subscribe = this.#changed.event;
  readonly onPaneClosed = this.#closed.event;

  constructor(restored: Partial<PaneState> = {}) {
    this.#snapshot = layOut({ ...alone, ...restored });
  }

  readonly getSnapshot = (): PaneLayoutSnapshot => this.#snapshot;

  /** The element that the panes share. */
  attachCanvas = (canvas: HTMLElement): (() => void) => {
    this.#canvas = canvas;
    return () => {
      this.#canvas = undefined;
    };
  };

  canvasSize = (): ElementSize => ({
    width: this.#canvas?.clientWidth ?? 0,
    height: this.#canvas?.clientHeight ?? 0,
  });

  contentOf = (paneId: string): PaneContent => this.#snapshot.contentById.get(paneId) ?? CHAT;

  focus = (paneId: string): void => {
    const { focusedId, maximizedId } = this.#snapshot;
    if (paneId === focusedId || !this.#has(paneId)) return;
    // Whoever goes to a pane that is hidden wants to see it.
    this.#change({ focusedId: paneId, ...(maximizedId && { maximizedId: paneId }) });
  };

  setPaneContent = (paneId: string, content: PaneContent): void => {
    const { view, surface } = this.contentOf(paneId);
    if (!this.#has(paneId) || (view === content.view && surface === content.surface)) return;
    this.#change({ contentById: new Map(this.#snapshot.contentById).set(paneId, content) });
  };

  /** Every pane that shows the surface goes back to its chat. */
  leaveSurface = (tabId: string): void => {
    for (const [paneId, { surface }] of this.#snapshot.contentById) {
      if (surface === tabId) this.setPaneContent(paneId, CHAT);
    }
  };

  split = (paneId: string, axis: PaneAxis): { id: string } | null =>
    this.placeOnEdge(paneId, axis === 'row' ? 'right' : 'bottom', CHAT);

  /** Whether both halves of the pane would still be large enough to be resized. */
  splitFits = (paneId: string, axis: PaneAxis, canvas = this.canvasSize()): boolean =>
    halvesFit(this.#snapshot.tree, paneId, axis, canvas);

  placeOnEdge = (paneId: string, edge: PaneEdge, content: PaneContent): { id: string } | null => {
    const { tree, contentById } = this.#snapshot;
    const ids = paneIds(tree);
    const id = freePaneId(ids);
    if (!id || !ids.includes(paneId)) return null;
    this.#change({
      tree: insertPane(tree, paneId, edge, paneLeaf(id)),
      contentById: new Map(contentById).set(id, content),
      focusedId: id,
      maximizedId: undefined,
    });
    return { id };
  };

  close = (paneId: string): void => {
    const { tree, focusedId, maximizedId, contentById, panelOpenIds, thumbnailOpenIds } = this.#snapshot;
    if (paneId === MAIN_CHAT_GROUP_ID || !this.#has(paneId)) return;
    const left = removePaneFromTree(tree, paneId);
    const others = new Map(contentById);
    others.delete(paneId);
    this.#change({
      tree: left,
      contentById: others,
      panelOpenIds: toggled(panelOpenIds, paneId, false),
      thumbnailOpenIds: toggled(thumbnailOpenIds, paneId, false),
      focusedId: focusedId === paneId ? paneInPlaceOf(paneId, tree, left) : focusedId,
      maximizedId: maximizedId === paneId ? undefined : maximizedId,
    });
    this.#closed.fire(paneId);
  };

  /** Puts a pane beside another one, or lets the two change places. Answers whether it moved. */
  movePane = (paneId: string, to: string, target: PaneTarget, canvas = this.canvasSize()): boolean => {
    const { tree } = this.#snapshot;
    if (paneId === to || !this.#has(paneId) || !this.#has(to)) return false;
    if (target !== 'center') {
      const without = removePaneFromTree(tree, paneId);
      if (!halvesFit(without, to, axisOf(target), canvas)) return false;
      this.#change({ tree: insertPane(without, to, target, paneLeaf(paneId)), focusedId: paneId });
    } else {
      this.#change({ tree: swapPanes(tree, paneId, to), focusedId: paneId });
    }
    return true;
  };

  /** One step by keyboard: past the neighbour on that side, or out of its row or column to that side of it. */
  stepPane = (paneId: string, edge: PaneEdge, canvas = this.canvasSize()): boolean => {
    const { tree } = this.#snapshot;
    const neighbour = neighbourOf(tree, paneId, edge);
    if (neighbour) return this.movePane(paneId, neighbour, 'center', canvas);
    const across = axisOf(edge) === 'row' ? (['top', 'bottom'] as const) : (['left', 'right'] as const);
    const beside = across.map((side) => neighbourOf(tree, paneId, side)).find(Boolean);
    return beside !== undefined && this.movePane(paneId, beside, edge, canvas);
  };

  toggleMaximize = (paneId: string): void => {
    if (!this.#snapshot.canMaximize || !this.#has(paneId)) return;
    const maximizedId = this.#snapshot.maximizedId === paneId ? undefined : paneId;
    this.#change({ maximizedId, focusedId: paneId });
  };

  resize = (gutter: PaneGutter, ratio: number): void =>
    this.#change({ tree: resizeAtGutter(this.#snapshot.tree, gutter, ratio) });

  /** Where everything would lie, without any view being drawn anew. */
  previewResize = (gutter: PaneGutter, ratio: number) => {
    const tree = resizeAtGutter(this.#snapshot.tree, gutter, ratio);
    return { boxes: paneBoxes(tree), gutters: paneGutters(tree) };
  };

  setPanelOpen = (paneId: string, open: boolean): void => {
    const { panelOpenIds } = this.#snapshot;
    if (panelOpenIds.has(paneId) !== open) this.#change({ panelOpenIds: toggled(panelOpenIds, paneId, open) });
  };

  setThumbnailOpen = (paneId: string, open: boolean): void => {
    const { thumbnailOpenIds: ids } = this.#snapshot;
    if (ids.has(paneId) !== open) this.#change({ thumbnailOpenIds: toggled(ids, paneId, open) });
  };

  setSingleTile = (singleTile: boolean): void => {
    if (singleTile !== this.#snapshot.singleTile) this.#change({ singleTile });
  };

  #has(paneId: string): boolean {
    return this.#snapshot.groups.some(({ id }) => id === paneId);
  }

  #change(change: Partial<PaneState>): void {
    this.#snapshot = layOut({ ...this.#snapshot, ...change });
    this.#changed.fire();
  }
}

function layOut(state: PaneState): PaneLayoutSnapshot {
  const { tree, focusedId, maximizedId, singleTile, panelOpenIds, thumbnailOpenIds } = state;
  const boxes = paneBoxes(tree);
  const several = boxes.length > 1;
  const sideBySide = boxes.some(({ width }) => width < 100);
  const shownAlone = several ? (maximizedId ?? (singleTile && sideBySide ? focusedId : undefined)) : undefined;
  const panes = boxes.map(({ chatGroupId: id, ...box }) => ({
    id,
    box: id === shownAlone ? WHOLE : box,
    hidden: shownAlone !== undefined && id !== shownAlone,
    panelOpen: panelOpenIds.has(id),
    thumbnailOpen: thumbnailOpenIds.has(id),
  }));
  return {
    ...state,
    maximizedId: several ? maximizedId : undefined,
    // Drawn in a steady order, since moving a pane's element would reload the pages in it: as they were opened, which is
    // mostly how they lie, and how the keyboard goes through them.
    panes: panes.sort((a, b) => openingOrder(a.id).localeCompare(openingOrder(b.id), 'en')),
    groups: boxes.map(({ chatGroupId: id }) => ({ id })),
    gutters: shownAlone ? [] : paneGutters(tree),
    canSplit: boxes.length < MAX_PANES,
    closable: several,
    canMaximize: several && (maximizedId !== undefined || !shownAlone),
  };
}

const openingOrder = (paneId: string) => (paneId === MAIN_CHAT_GROUP_ID ? '' : paneId);

// The main process keeps one conversation for each id, and lets it go when the pane closes: ids are used again.
function freePaneId(taken: readonly string[]): string | undefined {
  const ids = Array.from({ length: MAX_PANES - 1 }, (_, index) => `group-${index + 1}`);
  return taken.length < MAX_PANES ? ids.find((id) => !taken.includes(id)) : undefined;
}

function halvesFit(tree: PaneTree, paneId: string, axis: PaneAxis, canvas: ElementSize): boolean {
  const box = paneBoxes(tree).find(({ chatGroupId }) => chatGroupId === paneId);
  if (!box) return false;
  const extent = axis === 'row' ? (canvas.width * box.width) / 100 : (canvas.height * box.height) / 100;
  return extent >= 2 * minimumAlong(axis);
}

/** Who has the middle of the place where the pane was. */
function paneInPlaceOf(paneId: string, before: PaneTree, after: PaneTree): string {
  const { left, top, width, height } = paneBoxes(before).find(({ chatGroupId }) => chatGroupId === paneId)!;
  const [x, y] = [left + width / 2, top + height / 2];
  const covers = (box: Box) => box.left <= x && x <= box.left + box.width && box.top <= y && y <= box.top + box.height;
  return paneBoxes(after).find(covers)!.chatGroupId;
}

function toggled(ids: ReadonlySet<string>, id: string, on: boolean): ReadonlySet<string> {
  const next = new Set(ids);
  if (on) next.add(id);
  else next.delete(id);
  return next;
}

export const showsChat = ({ panes, contentById }: PaneLayoutSnapshot): boolean =>
  panes.some(({ id, hidden }) => !hidden && (contentById.get(id) ?? CHAT).view === CHAT.view);

export function usePaneLayout(): PaneLayoutSnapshot {
  const layout = useWindowService('paneLayout');
  return useSyncExternalStore(layout.subscribe, layout.getSnapshot);
}
