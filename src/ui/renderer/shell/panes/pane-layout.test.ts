/*
 * Drives a PaneLayout directly, without React or a DOM, and reads the outcome back from its
 * snapshots. Each test builds a fresh layout that starts with one pane, `main`, and applies
 * splits, closes, moves and maximising in sequence, so later assertions rest on the arrangement
 * left by earlier calls. Sizes are percentages of the canvas, while checks for room work in
 * pixels.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CHAT, PaneLayout } from './pane-layout.ts';
import { paneIds } from './pane-tree.ts';

/**
 * Passed explicitly because no element is attached here: canvasSize() would answer 0 by 0, and
 * then no directional move would fit.
 */
const canvas = { width: 1900, height: 1200 };
const ids = (layout: PaneLayout) => paneIds(layout.getSnapshot().tree);
/**
 * Follows the order of `panes`, which is by opening with `main` first, whereas `ids` follows the
 * tree from left to right and top to bottom.
 */
const shown = (layout: PaneLayout) =>
  layout
    .getSnapshot()
    .panes.filter(({ hidden }) => !hidden)
    .map(({ id, box }) => `${id} ${box.width}x${box.height}`);

test('a window holds four panes; closing one lets its conversation go and frees its id', () => {
  const layout = new PaneLayout();
  const closed: string[] = [];
  layout.onPaneClosed((id) => closed.push(id));
  assert.deepEqual(layout.split('main', 'row'), { id: 'group-1' });
  layout.split('main', 'column');
  layout.split('group-1', 'column');
  assert.deepEqual(ids(layout), ['main', 'group-2', 'group-1', 'group-3']);
  assert.equal(layout.getSnapshot().canSplit, false);
  assert.equal(layout.placeOnEdge('main', 'left', CHAT), null);

  // Closing `main` is ignored, so only `group-3` is reported as closed. That pane had the focus
  // and its middle lay at 75, 75, which `group-1` covers once it has grown to the full height, so
  // the focus goes there.
  layout.close('main');
  layout.close('group-3');
  assert.deepEqual([ids(layout), closed], [['main', 'group-2', 'group-1'], ['group-3']]);
  assert.equal(layout.getSnapshot().focusedId, 'group-1');
  // The lowest unused number is handed out, and with `group-1` and `group-2` still open that is 3
  // again.
  assert.deepEqual(layout.placeOnEdge('main', 'left', { view: 'settings' }), { id: 'group-3' });
  assert.deepEqual(ids(layout)[0], 'group-3');
  assert.equal(layout.contentOf('group-3').view, 'settings');
});

test('one pane has the canvas when it is maximised, or when the canvas is too narrow for two', () => {
  const layout = new PaneLayout();
  layout.split('main', 'row');
  layout.toggleMaximize('main');
  assert.deepEqual(shown(layout), ['main 100x100']);
  // While a pane is maximised, focusing another hands the whole canvas to it instead of ending the
  // maximised state.
  layout.focus('group-1');
  assert.deepEqual(shown(layout), ['group-1 100x100']);
  layout.toggleMaximize('group-1');
  assert.deepEqual(shown(layout), ['main 50x100', 'group-1 50x100']);

  layout.setSingleTile(true);
  assert.deepEqual(shown(layout), ['group-1 100x100']);
  assert.deepEqual([layout.getSnapshot().gutters, layout.getSnapshot().canMaximize], [[], false]);
  layout.close('group-1');
  layout.split('main', 'column');
  assert.equal(shown(layout).length, 2, 'panes above each other need no width');
});

test('a split must leave two panes that can be resized', () => {
  const layout = new PaneLayout();
  const fits = (width: number, height: number) =>
    (['row', 'column'] as const).map((axis) => layout.splitFits('main', axis, { width, height }));
  // The limit is inclusive: a height of 560 leaves two halves of 280, exactly the minimum, and one
  // pixel less fails.
  assert.deepEqual(fits(896, 560), [true, true]);
  assert.deepEqual(fits(895, 559), [false, false]);
});

test('panes move by drop and by step, and only where there is room', () => {
  const layout = new PaneLayout();
  layout.split('main', 'row');
  layout.setPaneContent('main', { view: 'web', surface: 'browser:0123abcd-1' });
  // A drop on the centre swaps the two ids in the tree and needs no room, unlike the drop on an
  // edge below, where 300 pixels are fewer than the 560 needed.
  assert.equal(layout.movePane('main', 'group-1', 'center', canvas), true);
  assert.deepEqual(ids(layout), ['group-1', 'main']);
  assert.equal(layout.movePane('main', 'group-1', 'top', { width: 1900, height: 300 }), false);
  // Nothing lies above `main` in the row, so the step takes it out of the row and puts it over its
  // left neighbour. The second step fails because it then has no neighbour above or at either
  // side.
  assert.equal(layout.stepPane('main', 'top', canvas), true);
  assert.deepEqual(shown(layout), ['main 100x50', 'group-1 100x50']);
  assert.deepEqual(ids(layout), ['main', 'group-1']);
  assert.equal(layout.stepPane('main', 'top', canvas), false);
  // Content is kept by pane id, so it survives both moves.
  assert.equal(layout.contentOf('main').view, 'web');
  layout.leaveSurface('browser:0123abcd-1');
  assert.equal(layout.contentOf('main'), CHAT);
});
