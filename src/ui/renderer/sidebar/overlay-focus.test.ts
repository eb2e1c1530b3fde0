/*
 * Runs holdFocus on a small page and checks how Tab goes round, what closes the sidebar, and where
 * the focus lands on release.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { holdFocus } from './overlay-focus.ts';

test('a sidebar over the panes holds the focus until it is closed', () => {
  // Only #first and #search can be reached: the others are disabled, have a negative tabindex or
  // sit in a hidden box. The dialog lies outside the app shell.
  document.body.innerHTML = `
    <div data-testid="app-shell">
      <button data-testid="sidebar-collapse-toggle"></button>
      <div id="sidebar" tabindex="-1">
        <button id="first"></button><button disabled></button><button tabindex="-1"></button>
        <div hidden><button></button></div><input id="search" />
      </div>
      <main></main>
    </div>
    <div role="dialog"><button id="of-dialog"></button></div>`;
  const at = () => document.activeElement?.id || document.activeElement?.getAttribute('data-testid');
  const get = (selector: string) => document.querySelector<HTMLElement>(selector)!;
  const press = (key: string, shiftKey = false) =>
    document.activeElement!.dispatchEvent(
      new KeyboardEvent('keydown', { key, shiftKey, bubbles: true, cancelable: true }),
    );
  let closed = 0;
  const release = holdFocus(get('#sidebar'), () => (closed += 1));
  const places = [at()];
  // From the sidebar itself Tab goes to first, search and round to first; backwards it goes round
  // to search and then to first.
  for (const back of [false, false, false, true, true]) {
    press('Tab', back);
    places.push(at());
  }
  assert.deepEqual(places, ['sidebar', 'first', 'search', 'first', 'search', 'first']);

  get('#search').focus();
  press('Escape'); // belongs to the field
  get('#of-dialog').focus();
  press('Escape');
  press('Tab');
  // In the dialog neither Escape nor Tab was touched.
  assert.deepEqual([at(), closed], ['of-dialog', 0]);
  get('#first').focus();
  press('Escape');
  get('main').dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  get('#first').dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  get('#of-dialog').dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  // Escape on the button and the press on main count; the presses in the sidebar and the dialog do
  // not.
  assert.equal(closed, 2);
  release();
  assert.equal(at(), 'sidebar-collapse-toggle');
});
