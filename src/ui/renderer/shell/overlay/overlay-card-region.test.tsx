/*
 * Renders OverlayCardRegion over a real OverlayFireQueue and clicks its buttons as a user would.
 * The callbacks write to a log, and the heading tells which card is on show, since the title of a
 * card is its id. Comparing both shows whether a click closed the card and which callback it
 * reached.
 */
import { act, cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import type { OverlayItem, OverlaySource } from '../../../../shared/overlay-item.ts';
import { WindowServicesContext } from '../window-services.ts';
import { OverlayCardRegion } from './overlay-card-region.tsx';
import { OverlayFireQueue } from './overlay-fire-queue.ts';

// The queries search the whole document, so a region left mounted would be found by the next test.
afterEach(cleanup);

/**
 * One time for all cards, so the newest is the one added last.
 */
const firedAt = '2026-03-01T10:00:00Z';
const item = (id: string, source: OverlaySource, more: Partial<OverlayItem> = {}): OverlayItem => ({
  id,
  source,
  title: id,
  summary: '',
  running: false,
  createdAt: firedAt,
  ...more,
});
const routine = (id: string, more: Partial<OverlayItem> = {}) =>
  item(id, { kind: 'routine', routineId: id, firedAt }, { routineSessionId: 's', ...more });

function show(...items: OverlayItem[]) {
  const queue = new OverlayFireQueue();
  items.forEach(queue.addFire);
  const log: string[] = [];
  // Read when a card opens its session, so refuse still works after the render.
  let opens = true;
  // The region belongs to the tile main. A card with an originSessionId is placed in the tile of
  // that name, one without it in main.
  render(
    <WindowServicesContext value={{ overlayQueue: queue }}>
      <OverlayCardRegion
        chatGroupId="main"
        actionChatGroupId="main"
        overlayCardTile={({ originSessionId }) => ({ chatGroupId: originSessionId ?? 'main' })}
        openSession={async () => opens}
        onPluginPrimaryAction={({ id }) => log.push(`accept ${id}`)}
        onContinueInNewConversation={({ id }) => log.push(`elsewhere ${id}`)}
        onAlertDismiss={({ id }) => log.push(`closed ${id}`)}
        onRoutineAcknowledge={(id) => log.push(`seen ${id}`)}
        onProposalAnswer={({ id }, answer) => log.push(`${answer} ${id}`)}
      />
    </WindowServicesContext>,
  );
  const title = () => screen.queryByRole('heading')?.textContent;
  const press = (name: string) => userEvent.click(screen.getByRole('button', { name }));
  return { queue, log, title, press, refuse: () => (opens = false) };
}

test('the newest card is shown, and the others can be looked through', async () => {
  const { queue, title, press } = show(
    routine('a'),
    routine('b'),
    routine('elsewhere', { originSessionId: 'group-1' }),
  );
  // The card elsewhere was added last but belongs to group-1, so b is the newest here, and the
  // later count is 3, not 4.
  assert.equal(title(), 'b');
  await press('Previous card');
  assert.equal(title(), 'a');
  // The queue changes outside a user event, so act is needed to apply the render before the
  // assertions.
  act(() => queue.addFire(routine('c')));
  assert.equal(title(), 'c');
  assert.ok(screen.getByText('3 / 3'));
  act(() => queue.dismiss('c'));
  assert.equal(title(), 'b');
});

test('the result of a routine counts as seen only when it was', async () => {
  const { log, title, press, refuse } = show(routine('a'), routine('running', { running: true }), routine('last'));
  refuse();
  await press('View result');
  assert.deepEqual([title(), log], ['last', []]);
  await press('Dismiss');
  // Closes the card that is still running. It has no result yet, so no acknowledgement is logged
  // for it.
  await press('Dismiss');
  assert.deepEqual([title(), log], ['a', ['seen last']]);
});

// Where no callback is expected, the button just takes the card away.
for (const [name, source, button, expected] of [
  ['an alert', { kind: 'alert', alertId: 'a', pluginId: 'p' }, 'Continue', 'accept x'],
  ['an alert', { kind: 'alert', alertId: 'a', pluginId: 'p' }, 'Dismiss', 'closed x'],
  ['an app', { kind: 'app', serverId: 's', eventId: 'e' }, 'Continue in new chat', 'elsewhere x'],
  ['an app', { kind: 'app', serverId: 's', eventId: 'e' }, 'Dismiss', undefined],
  ['a proposal', { kind: 'proposal', pluginId: 'p', proposalId: 'e', action: {} }, 'Continue', 'accepted x'],
  ['a proposal', { kind: 'proposal', pluginId: 'p', proposalId: 'e', action: {} }, 'Later', 'later x'],
  ['a proposal', { kind: 'proposal', pluginId: 'p', proposalId: 'e', action: {} }, 'Dismiss', undefined],
] as const) {
  test(`the card of ${name}: ${button}`, async () => {
    const { log, title, press } = show(item('x', source));
    await press(button);
    assert.deepEqual([title(), log], [undefined, expected ? [expected] : []]);
  });
}
