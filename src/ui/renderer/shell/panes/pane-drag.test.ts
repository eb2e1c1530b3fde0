/*
 * Checks, by tables of cases, where on a pane a drop lands and which dragged text is accepted as a
 * tab.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { dropTargetAt, parsePaneDragPayload } from './pane-drag.ts';

/**
 * Starts at the origin, so the pointer's coordinates are also its distances from the left and top
 * edges.
 */
const area = (width: number, height: number) => ({ left: 0, top: 0, right: width, bottom: height, width, height });
const anywhere = () => true;

// At 400 x 300 both bands are 40 px, so x = 40 is still left and 41 is center. At 100 x 100 they
// shrink to 30 px, which puts 31 outside. The last row refuses the column axis, so the bottom edge
// turns into center.
for (const [x, y, width, height, fits, expected] of [
  [30, 10, 400, 300, anywhere, 'top'],
  [10, 10, 400, 300, anywhere, 'left'],
  [40, 150, 400, 300, anywhere, 'left'],
  [41, 150, 400, 300, anywhere, 'center'],
  [31, 50, 100, 100, anywhere, 'center'],
  [395, 150, 400, 300, anywhere, 'right'],
  [200, 299, 400, 300, anywhere, 'bottom'],
  [200, 299, 400, 300, (axis: string) => axis === 'row', 'center'],
] as const) {
  test(`a drop at ${x}, ${y} of ${width} x ${height} goes ${expected}`, () =>
    assert.equal(dropTargetAt({ clientX: x, clientY: y }, area(width, height), fits), expected));
}

const tab = { tabId: 'browser:0123abcd-1', kind: 'browser' };
// The first two rows show that extra fields are dropped and that `side` wins over `pane`.
for (const [value, expected] of [
  [
    { ...tab, from: { pane: 'main' }, more: 1 },
    { ...tab, from: { pane: 'main' } },
  ],
  [
    { ...tab, from: { side: 'main', pane: 'x' } },
    { ...tab, from: { side: 'main' } },
  ],
  [{ ...tab, kind: 'folder', from: { pane: 'main' } }, undefined],
  [{ ...tab, tabId: 1, from: { pane: 'main' } }, undefined],
  [{ ...tab, from: {} }, undefined],
  [tab, undefined],
  [null, undefined],
] as const) {
  test(`dragged data: ${JSON.stringify(value)}`, () =>
    assert.deepEqual(parsePaneDragPayload(JSON.stringify(value)), expected));
}
test('text from another program is no dragged tab', () => assert.equal(parsePaneDragPayload('{'), undefined));
