/*
 * Holds the pane arrangement as an immutable tree and derives the geometry from it. Edits return a
 * tree and leave their argument untouched; inserting and removing end in normalizePaneTree, which
 * restores the shape that the other functions expect. Sizes are fractions of the parent split, and
 * placeChildren turns them into percentages of the canvas for boxes and gutters. A gutter carries
 * the path and index with which resizeAtGutter finds its split again, so it belongs to the tree it
 * was computed from.
 */
import type { PaneTree } from '../../../../shared/main-layout.ts';

// The panes of the window as a tree of splits. A split never has a single child, nor a child that splits the same way.

export type PaneAxis = 'row' | 'column';
export type PaneEdge = 'left' | 'right' | 'top' | 'bottom';
export type PaneTarget = PaneEdge | 'center';

/** In percent of the canvas. */
export interface Box {
  left: number;
  top: number;
  width: number;
  height: number;
}
export interface PaneBox extends Box {
  chatGroupId: string;
}

export interface PaneGutter extends Box {
  /** Names the gutter's place in the tree: the way to its split, and the child before it. */
  key: string;
  axis: PaneAxis;
  /**
   * Child indexes from the root down to the split; empty for the root itself.
   */
  path: number[];
  /**
   * The gutter lies between this child and the one at `index + 1`.
   */
  index: number;
  /** How much of the canvas the children on its two sides take. */
  leading: number;
  trailing: number;
}

type Split = Extract<PaneTree, { kind: 'split' }>;

const WHOLE: Box = { left: 0, top: 0, width: 100, height: 100 };

export const paneLeaf = (chatGroupId: string): PaneTree => ({ kind: 'leaf', chatGroupId });
export const axisOf = (edge: PaneEdge): PaneAxis => (edge === 'left' || edge === 'right' ? 'row' : 'column');
export const paneIds = (tree: PaneTree): string[] =>
  tree.kind === 'leaf' ? [tree.chatGroupId] : tree.children.flatMap(paneIds);

/**
 * A missing size counts as an equal share, so a short or empty `sizes` still gives every child
 * room.
 */
const sizeOf = ({ sizes, children }: Split, index: number) => sizes[index] ?? 1 / children.length;

/**
 * Scales to a sum of 1, so 1 and 3 become 0.25 and 0.75. If the sum is zero, equal shares avoid a
 * division by zero.
 */
function toWhole(sizes: readonly number[]): number[] {
  const sum = sizes.reduce((total, size) => total + size, 0);
  return sizes.map((size) => (sum > 0 ? size / sum : 1 / sizes.length));
}

/**
 * Works from the leaves up: children are normalised first, so a child that collapses into a split
 * of this axis can still be merged here.
 */
export function normalizePaneTree(tree: PaneTree): PaneTree {
  if (tree.kind === 'leaf') return tree;
  const parts = tree.children.flatMap((child, index) => {
    const node = normalizePaneTree(child);
    const size = sizeOf(tree, index);
    if (node.kind === 'leaf' || node.axis !== tree.axis) return [{ node, size }];
    // Inner sizes are fractions of the child, so they are multiplied by its own size: halves of a
    // child with 0.4 become 0.2 each, and nothing moves on the canvas.
    return node.children.map((inner, at) => ({ node: inner, size: size * sizeOf(node, at) }));
  });
  if (parts.length === 1) return parts[0]!.node;
  const sizes = toWhole(parts.map(({ size }) => size));
  return { kind: 'split', axis: tree.axis, children: parts.map(({ node }) => node), sizes };
}

export function removePaneFromTree(tree: PaneTree, paneId: string): PaneTree {
  const ids = paneIds(tree);
  // Returning the same object tells callers that nothing was removed, and keeps at least one pane
  // in the tree.
  if (ids.length <= 1 || !ids.includes(paneId)) return tree;
  return normalizePaneTree(withoutPane(tree, paneId) ?? tree);
}

/**
 * Answers undefined when nothing is left of the subtree, which makes the parent drop it along with
 * its size.
 */
function withoutPane(tree: PaneTree, paneId: string): PaneTree | undefined {
  if (tree.kind === 'leaf') return tree.chatGroupId === paneId ? undefined : tree;
  const left = tree.children.flatMap((child, index) => {
    const node = withoutPane(child, paneId);
    return node ? [{ node, size: sizeOf(tree, index) }] : [];
  });
  if (left.length === 0) return undefined;
  // The remaining siblings grow in proportion: 0.25 and 0.375 without a third of 0.375 become 0.4
  // and 0.6.
  const sizes = toWhole(left.map(({ size }) => size));
  return normalizePaneTree({ ...tree, children: left.map(({ node }) => node), sizes });
}

/** Halves the pane `at` and puts `added` on the given side of it. */
export function insertPane(tree: PaneTree, at: string, edge: PaneEdge, added: PaneTree): PaneTree {
  // Wraps the pane in a split of its own even if the parent has the same axis; normalising
  // afterwards merges the two. An id that is not in the tree adds nothing.
  const insert = (node: PaneTree): PaneTree => {
    if (node.kind === 'split') return { ...node, children: node.children.map(insert) };
    if (node.chatGroupId !== at) return node;
    const children = edge === 'left' || edge === 'top' ? [added, node] : [node, added];
    return { kind: 'split', axis: axisOf(edge), children, sizes: [0.5, 0.5] };
  };
  return normalizePaneTree(insert(tree));
}

/**
 * Exchanges only the ids in the leaves, so shape and sizes stay and no normalising is needed. Both
 * ids must be in the tree: with just one present, it would be renamed to the other.
 */
export function swapPanes(tree: PaneTree, one: string, other: string): PaneTree {
  if (tree.kind === 'split') return { ...tree, children: tree.children.map((child) => swapPanes(child, one, other)) };
  if (tree.chatGroupId === one) return paneLeaf(other);
  return tree.chatGroupId === other ? paneLeaf(one) : tree;
}

interface Placed {
  node: PaneTree;
  box: Box;
  /**
   * Fraction of the parent split, whereas `box` is in percent of the canvas.
   */
  size: number;
}

/**
 * Lays the children end to end along the axis; across it they keep the full extent of the box. In
 * a column 60 wide and 100 high, sizes 0.25 and 0.75 give tops of 0 and 25 and heights of 25 and
 * 75.
 */
function placeChildren(split: Split, box: Box): Placed[] {
  let offset = 0;
  return split.children.map((node, index) => {
    const size = sizeOf(split, index);
    const before = offset;
    offset += size;
    const part =
      split.axis === 'row'
        ? { left: box.left + box.width * before, width: box.width * size }
        : { top: box.top + box.height * before, height: box.height * size };
    return { node, size, box: { ...box, ...part } };
  });
}

/**
 * Keeps the order of paneIds, depth first, which neighbourOf relies on to choose between several
 * candidates.
 */
export function paneBoxes(tree: PaneTree, box: Box = WHOLE): PaneBox[] {
  if (tree.kind === 'leaf') return [{ chatGroupId: tree.chatGroupId, ...box }];
  return placeChildren(tree, box).flatMap((child) => paneBoxes(child.node, child.box));
}

export function paneGutters(tree: PaneTree, box: Box = WHOLE, path: number[] = []): PaneGutter[] {
  if (tree.kind === 'leaf') return [];
  const { axis } = tree;
  const placed = placeChildren(tree, box);
  return placed.flatMap((child, index) => {
    const inside = paneGutters(child.node, child.box, [...path, index]);
    const next = placed[index + 1];
    // The last child has no gutter after it, but may contain some.
    if (!next) return inside;
    const extent = axis === 'row' ? box.width : box.height;
    // A gutter has no thickness along its axis: it sits where the next child starts and spans the
    // split in the other direction.
    const line = axis === 'row' ? { left: next.box.left, width: 0 } : { top: next.box.top, height: 0 };
    const gutter: PaneGutter = {
      key: `${path.join('.')}:${index}`,
      axis,
      path,
      index,
      ...box,
      ...line,
      leading: extent * child.size,
      trailing: extent * next.size,
    };
    return [...inside, gutter];
  });
}

/**
 * Sets the share that the leading child gets of what it and the next one hold together. A gutter
 * that no longer fits the tree gives back the same tree.
 */
export function resizeAtGutter(tree: PaneTree, gutter: Pick<PaneGutter, 'path' | 'index'>, ratio: number): PaneTree {
  if (tree.kind === 'leaf') return tree;
  const { index, path } = gutter;
  const [step, ...rest] = path;
  if (step !== undefined) {
    const child = tree.children[step];
    const resized = child && resizeAtGutter(child, { path: rest, index }, ratio);
    // An unchanged child keeps the identity of the whole tree up to the root.
    return resized === child || !resized ? tree : { ...tree, children: tree.children.with(step, resized) };
  }
  // Reads the stored sizes without the fallback of sizeOf, so a split that lacks one of them is
  // left as it is.
  const [leading, trailing] = [tree.sizes[index], tree.sizes[index + 1]];
  if (leading === undefined || trailing === undefined) return tree;
  const share = Math.min(1, Math.max(0, ratio));
  // Only this sum is divided again, so the other siblings keep their sizes: 0.375 and 0.375 at a
  // ratio of 0.2 become 0.15 and 0.6.
  const sum = leading + trailing;
  return { ...tree, sizes: tree.sizes.with(index, sum * share).with(index + 1, sum * (1 - share)) };
}

/** The neighbour that a pane meets first when it goes in the given direction. */
export function neighbourOf(tree: PaneTree, paneId: string, edge: PaneEdge): string | undefined {
  const boxes = paneBoxes(tree);
  const from = boxes.find(({ chatGroupId }) => chatGroupId === paneId);
  if (!from) return undefined;
  const row = axisOf(edge) === 'row';
  // Picks the property names for the direction of travel and the one across it, so that one
  // comparison serves all four edges.
  const [start, length, side, span] = row
    ? (['left', 'width', 'top', 'height'] as const)
    : (['top', 'height', 'left', 'width'] as const);
  const forward = edge === 'right' || edge === 'bottom';
  const line = forward ? from[start] + from[length] : from[start];
  return boxes.find((box) => {
    // Edges are sums of floating-point products, so they are compared with a small tolerance
    // instead of exactly.
    const touches = Math.abs((forward ? box[start] : box[start] + box[length]) - line) < 0.01;
    // Length of the side that both share. Panes that meet only at a corner share nothing and are
    // no neighbours.
    const middle = Math.min(from[side] + from[span], box[side] + box[span]) - Math.max(from[side], box[side]);
    return box !== from && touches && middle > 0.01;
  })?.chatGroupId;
}
