/*
 * Drives the panel with a real MessageQueueStore through simulated keys and clicks, and checks
 * both the stored texts and where the focus ends. The panel moves the focus in an animation frame,
 * so the tests wait for one before they look.
 */
import { act, cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import assert from 'node:assert/strict';
import { afterEach, mock, test } from 'node:test';
import { MessageQueuePanel } from './message-queue-panel.tsx';
import { MessageQueueStore } from './message-queue-store.ts';

afterEach(cleanup);

function show(...items: string[]) {
  const store = new MessageQueueStore();
  for (const item of items) store.add(item);
  const onSendNow = mock.fn();
  render(
    <>
      <input aria-label="composer" />
      <MessageQueuePanel store={store} onSendNow={onSendNow} />
    </>,
  );
  // Reads the list anew at each call, since moves and removals change which element stands at an
  // index.
  const rows = () => [...screen.getByTestId('message-queue-list').children] as HTMLElement[];
  const texts = () => store.getItems().map(({ text }) => text);
  return { store, onSendNow, rows, texts };
}
/**
 * This frame is requested after the panel's own, and the timeout lets that frame's callbacks
 * finish first.
 */
const nextFrame = () => act(() => new Promise<void>((done) => requestAnimationFrame(() => setTimeout(done))));

test('the queue works by keyboard: order, selection, removal, with the focus on its row', async () => {
  const user = userEvent.setup();
  const { store, rows, texts } = show('a', 'b', 'c');
  rows()[0]!.focus();
  await user.keyboard('{Alt>}{ArrowDown}{/Alt}');
  await nextFrame();
  assert.deepEqual([texts(), document.activeElement], [['b', 'a', 'c'], rows()[1]]);
  assert.match(screen.getByRole('status').textContent, /a: now 2 of 3/);
  // From index 1 the first press reaches index 2 and the second wraps round to 0, where "b" now
  // stands.
  await user.keyboard('{ArrowDown}{ArrowDown}');
  assert.equal(document.activeElement, rows()[0]);
  await user.keyboard(' ');
  assert.equal(store.selectedCount(), 1);
  await user.keyboard('{Delete}');
  // The focused row is gone with its message, so the panel has to put the focus on the first row
  // left.
  await nextFrame();
  assert.deepEqual([texts(), document.activeElement], [['a', 'c'], rows()[0]]);
});

test('a message that joins the queue leaves the focus with who writes the next one', async () => {
  const { store, texts } = show('a');
  const composer = screen.getByLabelText('composer');
  composer.focus();
  // The list never had the focus here, so a change in its length must not draw the focus in.
  act(() => void store.add('b'));
  await nextFrame();
  assert.deepEqual([document.activeElement, texts()], [composer, ['a', 'b']]);
});

test('a message is edited in its row; Escape keeps the old text', async () => {
  const user = userEvent.setup();
  const { texts, onSendNow, rows } = show('a');
  const edit = async (keys: string) => {
    await user.click(screen.getByRole('button', { name: 'Edit' }));
    await user.type(screen.getByRole('textbox', { name: 'Queued message' }), keys);
  };
  await edit('b{Escape}');
  assert.deepEqual([texts(), document.activeElement], [['a'], rows()[0]]);
  // Backspace inside the editor deletes a character, not the row: "a" becomes "a b", then "a " and
  // at last "a c".
  await edit(' b{Backspace}c{Enter}');
  assert.deepEqual(texts(), ['a c']);
  await user.click(screen.getByRole('button', { name: 'Send now' }));
  assert.equal(onSendNow.mock.callCount(), 1);
});
