/*
 * Drives `ResizeController` without rendering anything: first a table of key presses with the
 * values they commit, then two drags made of plain objects and window events. Commits are
 * collected in `commits`, which is emptied before each test.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { ResizeController, type ResizeInput } from './resize-controller.ts';
import { webSurfaceGuard } from './web-surface-guard.ts';

let commits: number[];
beforeEach(() => {
  commits = [];
});

function controllerOf(input: Partial<ResizeInput>) {
  const full: ResizeInput = {
    width: 400,
    edge: 'end',
    min: 100,
    max: 1000,
    onWidthCommit: (value) => commits.push(value),
    ...input,
  };
  return new ResizeController(full);
}

const at = (clientX: number, clientY = 0) => ({
  clientX,
  clientY,
  pointerId: 1,
  currentTarget: { setPointerCapture() {} },
  preventDefault() {},
});
/**
 * The controller listens on `window` and reads just the coordinates of a move, so a plain event
 * with these two fields will do.
 */
const pointer = (type: string, clientX = 0, clientY = 0) =>
  window.dispatchEvent(Object.assign(new Event(type), { clientX, clientY }));

// Unless a row says otherwise, the width is 400 within 100 to 1000 and an arrow moves it by 16.
// With `keyStep` 0 an arrow merely rounds: 463 in units of 10 is 46.3 and gives 460, while 465 is
// 46.5 and gives 470.
for (const [name, input, key, expected] of [
  ['the outward arrow grows', { edge: 'start' }, 'ArrowLeft', 416],
  ['the inward arrow shrinks', { edge: 'start' }, 'ArrowRight', 384],
  ['a row grows downward', { axis: 'y' }, 'ArrowDown', 416],
  ['Home goes to the minimum, even past the maximum', { min: 500, max: 450 }, 'Home', 500],
  ['End goes to the present maximum', { max: () => 640 }, 'End', 640],
  ['a step stops at the limit', { width: 995 }, 'ArrowRight', 1000],
  ['steps keep to whole units', { width: 463, keyStep: 0, unitsPerPixel: 10 }, 'ArrowRight', 460],
  ['halves go up', { width: 465, keyStep: 0, unitsPerPixel: 10 }, 'ArrowRight', 470],
  ['other keys are left alone', {}, 'Enter', undefined],
] as const) {
  test(name, () => {
    let prevented = false;
    controllerOf(input as Partial<ResizeInput>).onKeyDown({ key, preventDefault: () => (prevented = true) });
    assert.deepEqual(commits, expected === undefined ? [] : [expected]);
    // A key without a meaning here must keep its default action.
    assert.equal(prevented, expected !== undefined);
  });
}

test('a drag follows the pointer, commits once, and keeps web pages from taking the pointer', () => {
  const live: number[] = [];
  const controller = controllerOf({ edge: 'start', onWidthChange: (value) => live.push(value) });
  controller.onPointerDown(at(300));
  assert.equal(webSurfaceGuard.gestureActive, true);
  pointer('pointermove', 270);
  pointer('pointermove', -5000);
  pointer('pointerup');
  pointer('pointermove', 0); // after the end nobody listens
  // From 300 to 270 the pointer moves 30 outward, so 400 becomes 430. At -5000 the distance is
  // 5300, and the value stops at 1000.
  assert.deepEqual([live, commits, webSurfaceGuard.gestureActive], [[430, 1000], [1000], false]);
});

test('a drag in progress ends when another begins or the view goes', () => {
  const controller = controllerOf({});
  controller.onPointerDown(at(0));
  pointer('pointermove', 50);
  // Ends the first drag, which commits 450. The input still says 400, so the second drag starts
  // there and commits 400 unmoved; the last `endDrag` finds nothing to end.
  controller.onPointerDown(at(0));
  controller.endDrag();
  controller.endDrag();
  assert.deepEqual([commits, webSurfaceGuard.gestureActive], [[450, 400], false]);
});
