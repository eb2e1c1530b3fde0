/*
 * Renders the components that share surfaces with the panes and checks two behaviours: which of
 * several places draws a terminal, and how a wheel over floating cards reaches the chat beneath.
 * Both depend on state that outlives a single render, the owner of a tab and the list of overlay
 * regions, so the tests rerender the same root and watch that state change. Cleanup after each
 * test unmounts what was rendered.
 */
import { cleanup, render, screen } from '@testing-library/react';
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { webSurfaceGuard } from '../../hooks/web-surface-guard.ts';
import { FloatingRightLane } from '../floating-right-lane.tsx';
import { PtyTerminalMountGuard } from '../pty-terminal-mount-guard.tsx';

afterEach(cleanup);

test('a terminal is drawn in one place; another takes over when that one goes', () => {
  // The key ties each instance to its location, so React keeps the pane's guard mounted when the
  // side panel before it disappears or returns.
  const site = (location: 'side-panel' | 'pane:main') => (
    <PtyTerminalMountGuard key={location} tabId="terminal:0123abcd-1" location={location}>
      {(purpose) => <p>{purpose}</p>}
    </PtyTerminalMountGuard>
  );
  const { rerender } = render(<>{[site('side-panel'), site('pane:main')]}</>);
  assert.ok(screen.getByText('side-panel'));
  const elsewhere = screen.getByTestId('pty-terminal-mounted-elsewhere');
  assert.equal(elsewhere.dataset.ownerLocation, 'side-panel');
  rerender(<>{[site('pane:main')]}</>);
  assert.ok(screen.getByText('workspace'));
  // Ownership stays with the current holder: the side panel comes first in the markup again, but
  // it gets the placeholder because the pane already has the terminal.
  rerender(<>{[site('side-panel'), site('pane:main')]}</>);
  assert.equal(screen.getByTestId('pty-terminal-mounted-elsewhere').dataset.ownerLocation, 'pane:main');
});

/**
 * There is no layout engine here to compute these sizes, so fixed values are defined on the
 * element itself.
 */
const measure = (element: Element, sizes: { scrollHeight: number; clientHeight: number }) => {
  for (const [name, value] of Object.entries(sizes)) Object.defineProperty(element, name, { value });
};

test('a wheel over floating cards scrolls the chat below, to the last fraction of a pixel', async () => {
  const cards = (names: string[]) => (
    <div data-approval-scope="">
      <div data-chat-scroll-viewport="" data-testid="chat" style={{ lineHeight: '20px' }} />
      <FloatingRightLane>
        {names.map((name) => (
          <p key={name}>{name}</p>
        ))}
      </FloatingRightLane>
    </div>
  );
  // The guard is shared module state, so the test counts relative to what was already registered.
  const before = webSurfaceGuard.overlayRegions.length;
  const { rerender, unmount } = render(cards(['one', 'two']));
  const chat = screen.getByTestId('chat');
  measure(chat, { scrollHeight: 1000, clientHeight: 400 });
  const wheel = (deltaY: number, deltaMode = 0, ctrlKey = false) => {
    const event = new WheelEvent('wheel', { deltaY, deltaMode, bubbles: true });
    Object.defineProperty(event, 'ctrlKey', { value: ctrlKey }); // this page without a browser drops it
    screen.getByText('one').dispatchEvent(event);
    return chat.scrollTop;
  };
  // Fractions add up: 0.4 moves nothing yet, and a second 0.4 brings 1. Two lines of 20 pixels
  // then give 41, one page of 400 gives 441, and a wheel with ctrl held leaves the position alone.
  assert.deepEqual([wheel(0.4), wheel(0.4), wheel(2, 1), wheel(1, 2), wheel(5, 0, true)], [0, 1, 41, 441, 441]);
  // The range ends at 1000 - 400 = 600 and at 0, so larger deltas stop there.
  assert.deepEqual([wheel(900), wheel(-0.6), wheel(-5000)], [600, 599, 0]);

  assert.equal(webSurfaceGuard.overlayRegions.length, before + 2);
  rerender(cards(['one']));
  // A turn of the timer queue lets pending work run before the region of the removed card is
  // counted.
  await new Promise((resolve) => setTimeout(resolve));
  assert.equal(webSurfaceGuard.overlayRegions.length, before + 1);
  unmount();
  assert.equal(webSurfaceGuard.overlayRegions.length, before);
});
