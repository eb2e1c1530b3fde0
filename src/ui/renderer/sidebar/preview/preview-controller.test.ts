/*
 * Checks the timing of the preview controller and what becomes of data that is loaded late. The
 * clock is mocked, so the tests step right up to the limits of 500 ms and 100 ms without waiting.
 * Loads are settled promises, which need only the microtask queue to run.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, mock, test } from 'node:test';
import { PreviewController, type PreviewData } from './preview-controller.ts';

// Date is mocked along with setTimeout because the controller measures the warm time with
// Date.now().
beforeEach(() => mock.timers.enable({ apis: ['setTimeout', 'Date'] }));
afterEach(() => {
  mock.timers.reset();
  mock.restoreAll();
});

/**
 * The controller only passes the row on, so an empty object will do.
 */
const row = {} as HTMLElement;
const page = (title: string, url?: string): PreviewData => ({ kind: 'browser', title, url });
const shownBy = (previews: PreviewController) => previews.getSnapshot()?.id;

test('a preview waits for a pointer at rest, and the next one does not', () => {
  const previews = new PreviewController();
  const point = (id: string, immediate = false) => previews.show({ id, row, data: page(id) }, immediate);
  point('a');
  mock.timers.tick(499);
  assert.equal(shownBy(previews), undefined);
  mock.timers.tick(1);
  assert.equal(shownBy(previews), 'a');
  previews.hide(true, 'b');
  assert.equal(shownBy(previews), 'a', 'another row cannot hide it');

  previews.hide(true, 'a');
  // The hide at 500 ms keeps previews warm until 600; at 599 the next one still comes at once.
  mock.timers.tick(99);
  point('b');
  assert.equal(shownBy(previews), 'b');
  previews.hide(true, 'b');
  // The limit itself is already cold: warm until 699, and the clock now stands at 699.
  mock.timers.tick(100);
  point('c');
  assert.equal(shownBy(previews), undefined);
  previews.hide();
  mock.timers.tick(1000);
  assert.equal(shownBy(previews), undefined);
  point('d', true);
  assert.equal(shownBy(previews), 'd');
  // A hide that is not warm makes the next row wait, even though a preview was showing.
  previews.hide(false, 'd');
  point('e');
  assert.equal(shownBy(previews), undefined);
});

test('what is loaded for a row stays with it, and is dropped when the user has moved on', async () => {
  const previews = new PreviewController();
  const warn = mock.method(console, 'warn', () => {});
  const loaded = async () => ({ ...page('Loaded', '/x'), imageDataUrl: 'data:1' }) as PreviewData;
  previews.show({ id: 'a', row, data: page('A'), loadPreview: loaded }, true);
  previews.show({ id: 'b', row, data: page('B', '/x'), loadPreview: loaded }, true);
  // Lets the answers of both loads arrive; the one for 'a' is dropped because 'b' has begun since.
  await Promise.resolve();
  await Promise.resolve();
  assert.deepEqual(previews.getSnapshot()?.data, { ...page('Loaded', '/x'), imageDataUrl: 'data:1' });
  previews.update('a', page('other'));
  previews.update('b', page('Renamed', '/x'));
  assert.deepEqual(previews.getSnapshot()?.data, { ...page('Renamed', '/x'), imageDataUrl: 'data:1' });
  // A new address drops the image, which belonged to the old page.
  previews.update('b', page('Elsewhere', '/y'));
  assert.deepEqual(previews.getSnapshot()?.data, page('Elsewhere', '/y'));

  previews.show({ id: 'c', row, data: page('C'), loadPreview: () => Promise.reject(new Error('gone')) }, true);
  // setImmediate is not mocked, so this wait lets the rejection reach its handler.
  await new Promise((resolve) => setImmediate(resolve));
  assert.deepEqual([shownBy(previews), warn.mock.calls[0]?.arguments[0]], ['c', 'Sidebar preview unavailable']);
});
