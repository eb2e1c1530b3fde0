/*
 * Checks two rules of the developer labels: which elements get one, and where the label at the
 * pointer goes. The page is plain markup, and each box reports the size written into its data-box.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { hoverLabelPlace, scanComponents } from './component-labels.ts';

test('what has some size is labelled, and a frame around it only when it is larger', () => {
  const box = (id: string, width: number, height: number, inside = '') =>
    `<div data-testid="${id}" data-box="${width},${height}">${inside}</div>`;
  document.body.innerHTML =
    box('app', 800, 600, box('wrapper', 126, 46, box('button', 120, 40)) + box('row', 300, 40) + box('row', 300, 40)) +
    box('small', 119, 40) +
    box('overlay', 800, 600, box('label', 300, 300));
  for (const element of document.querySelectorAll<HTMLElement>('[data-box]')) {
    const [width, height] = element.dataset.box!.split(',').map(Number);
    element.getBoundingClientRect = () => ({ left: 0, top: 0, width, height }) as DOMRect;
  }
  // The button (120 by 40) is within 8 of its wrapper (126 by 46) in both directions, so only the
  // wrapper stays. 'small' misses the minimum width by one, and 'label' lies inside the overlay.
  const labels = scanComponents(document, document.querySelector('[data-testid=overlay]'));
  assert.deepEqual(
    labels.map(({ id, depth, occurrence }) => [id, depth, occurrence]),
    [
      ['app', 0, 0],
      ['wrapper', 1, 0],
      ['row', 1, 1],
      ['row', 1, 2],
    ],
  );
});

// At x 995 the label would start at 1007, so it is held at 992.
test('the label at the pointer stays on the page', () => {
  const page = { width: 1000, height: 700 };
  assert.deepEqual(hoverLabelPlace({ x: 100, y: 100 }, page), { left: 112, top: 118, isLeftOfPointer: false });
  assert.deepEqual(hoverLabelPlace({ x: 995, y: 695 }, page), { left: 992, top: 676, isLeftOfPointer: true });
});
