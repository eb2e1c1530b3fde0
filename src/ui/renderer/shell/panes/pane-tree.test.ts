/*
 * Checks the pure tree functions on small hand-built trees, from normalising through removal,
 * insertion and swapping to the boxes, gutters and neighbours derived from the sizes. Most cases
 * compare whole trees by value. Where nothing may change, they compare by identity instead, so
 * returning an equal copy would fail.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PaneTree } from '../../../../shared/main-layout.ts';
import {
  insertPane,
  neighbourOf,
  normalizePaneTree,
  type PaneAxis,
  paneBoxes,
  paneGutters,
  paneIds,
  paneLeaf,
  removePaneFromTree,
  resizeAtGutter,
  swapPanes,
} from './pane-tree.ts';

/**
 * Builds the tree exactly as written, without normalising it, which lets the cases below start
 * from nested, oversized or missing sizes. A plain string stands for a leaf.
 */
const split = (axis: PaneAxis, sizes: number[], ...children: (PaneTree | string)[]): PaneTree => ({
  kind: 'split',
  axis,
  sizes,
  children: children.map((child) => (typeof child === 'string' ? paneLeaf(child) : child)),
});
const row = (sizes: number[], ...children: (PaneTree | string)[]) => split('row', sizes, ...children);
const column = (sizes: number[], ...children: (PaneTree | string)[]) => split('column', sizes, ...children);

for (const [name, tree, expected] of [
  [
    'a split of the same axis is taken apart',
    row([0.6, 0.4], 'a', row([0.5, 0.5], 'b', 'c')),
    row([0.6, 0.2, 0.2], 'a', 'b', 'c'),
  ],
  ['a split with one child is that child', row([1], column([0.5, 0.5], 'a', 'b')), column([0.5, 0.5], 'a', 'b')],
  ['sizes fill the whole', row([1, 3], 'a', 'b'), row([0.25, 0.75], 'a', 'b')],
  ['sizes of nothing are equal', row([0, 0], 'a', 'b'), row([0.5, 0.5], 'a', 'b')],
  ['a missing size is an equal share', row([], 'a', 'b'), row([0.5, 0.5], 'a', 'b')],
] as const) {
  test(`normalising: ${name}`, () => assert.deepEqual(normalizePaneTree(tree), expected));
}

test('removing a pane leaves no split of one, and never removes the last', () => {
  assert.deepEqual(removePaneFromTree(row([0.3, 0.7], 'a', 'b'), 'a'), paneLeaf('b'));
  const nested = row([0.5, 0.5], 'a', column([0.5, 0.5], 'b', row([0.5, 0.5], 'c', 'd')));
  // Without `b` the column has one child left and dissolves. The row of `c` and `d` then sits
  // directly in the outer row and is merged too, each pane getting 0.5 * 0.5 = 0.25.
  assert.deepEqual(removePaneFromTree(nested, 'b'), row([0.5, 0.25, 0.25], 'a', 'c', 'd'));
  // The last pane and an unknown id both give back the very same object.
  for (const tree of [paneLeaf('a'), nested]) assert.equal(removePaneFromTree(tree, tree === nested ? 'x' : 'a'), tree);
});

/**
 * Shared by the tests below, which is possible because the functions return new trees and leave
 * their argument alone.
 */
const tree = row([0.4, 0.6], 'a', column([0.25, 0.75], 'b', 'c'));

test('boxes and gutters lie where the sizes put them', () => {
  assert.deepEqual(
    paneBoxes(tree).map(({ chatGroupId, ...box }) => [chatGroupId, ...Object.values(box)]),
    [
      ['a', 0, 0, 40, 100],
      ['b', 40, 0, 60, 25],
      ['c', 40, 25, 60, 75],
    ],
  );
  // Two children have one gutter between them. The root's key begins with a bare colon because its
  // path is empty, and `1:0` means the first gutter in the root's second child.
  const gutters = paneGutters(tree);
  assert.deepEqual(gutters, [
    { key: ':0', axis: 'row', path: [], index: 0, left: 40, top: 0, width: 0, height: 100, leading: 40, trailing: 60 },
    {
      key: '1:0',
      axis: 'column',
      path: [1],
      index: 0,
      left: 40,
      top: 25,
      width: 60,
      height: 0,
      leading: 25,
      trailing: 75,
    },
  ]);
  const resized = resizeAtGutter(tree, gutters[1]!, 0.5);
  assert.deepEqual(resized, row([0.4, 0.6], 'a', column([0.5, 0.5], 'b', 'c')));
  // A ratio of 7 is clamped to 1, so the leading child takes the joint share of both.
  assert.deepEqual(resizeAtGutter(tree, { path: [], index: 0 }, 7), row([1, 0], 'a', column([0.25, 0.75], 'b', 'c')));
  // Stale gutters: a child that does not exist, a path that ends at a leaf, and an index with no
  // child after it.
  for (const gone of [
    { path: [3], index: 0 },
    { path: [0], index: 0 },
    { path: [], index: 1 },
  ]) {
    assert.equal(resizeAtGutter(tree, gone, 0.5), tree);
  }
});

test('panes are put beside others, change places, and know their neighbours', () => {
  // `c` gives half of its 0.75 to `d`, and the new column merges into the one around it, so three
  // siblings remain.
  assert.deepEqual(
    insertPane(tree, 'c', 'bottom', paneLeaf('d')),
    row([0.4, 0.6], 'a', column([0.25, 0.375, 0.375], 'b', 'c', 'd')),
  );
  assert.deepEqual(paneIds(insertPane(tree, 'a', 'left', paneLeaf('d'))), ['d', 'a', 'b', 'c']);
  assert.deepEqual(paneIds(swapPanes(tree, 'a', 'c')), ['c', 'b', 'a']);
  const neighbours = (id: string) =>
    (['left', 'right', 'top', 'bottom'] as const).map((edge) => neighbourOf(tree, id, edge));
  // Both `b` and `c` touch the right side of `a`; the first in tree order wins.
  assert.deepEqual(neighbours('a'), [undefined, 'b', undefined, undefined]);
  assert.deepEqual(neighbours('c'), ['a', undefined, 'b', undefined]);
});
