/*
 * Checks the queue without a window. The table of cases adds cards one after another and compares
 * the ids that are left, in order; the last test follows one routine card through expansion, the
 * running mark, a thumbnail column and dismissal. The helpers for the other source kinds each use
 * a fixed minute, so the expected order can be read off them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { OverlayItem, OverlaySource } from '../../../../shared/overlay-item.ts';
import { OverlayFireQueue, thumbnailColumnOf } from './overlay-fire-queue.ts';

/**
 * Takes a single digit; 10 would give '10:010:00', which does not parse.
 */
const at = (minute: number) => `2026-03-01T10:0${minute}:00Z`;
const item = (id: string, source: OverlaySource, createdAt = at(0)): OverlayItem => ({
  id,
  source,
  title: id,
  summary: '',
  running: false,
  createdAt,
});
/**
 * `createdAt` can stay at minute 0 because a routine card is ordered by `firedAt`.
 */
const routine = (id: string, firedAt: string, routineId = 'r') => item(id, { kind: 'routine', routineId, firedAt });
const app = (id: string) => item(id, { kind: 'app', serverId: 's', eventId: 'e' }, at(1));
const event = (id: string) => item(id, { kind: 'plugin', pluginId: 'p', eventId: 'e' }, at(2));
const alert = (id: string) => item(id, { kind: 'alert', pluginId: 'p', alertId: 'a' }, at(3));
const proposal = (id: string) => item(id, { kind: 'proposal', pluginId: 'p', proposalId: 'a', action: {} }, at(4));

// `expected` lists the ids in queue order. In the first case 'c' (minute 5) pushes out 'a' (minute
// 0) and lands behind the app card of minute 1, hence 'b c'.
for (const [name, fires, expected] of [
  [
    'a later run replaces the earlier one wherever it stood',
    [routine('a', at(0)), app('b'), routine('c', at(5))],
    'b c',
  ],
  ['a run that arrives late is ignored', [routine('a', at(5)), routine('b', at(0))], 'a'],
  ['a run without a time is ignored while another waits', [routine('a', at(5)), routine('b', '?')], 'a'],
  ['a run without a time is kept when it is the only one', [routine('a', '?'), routine('b', at(1))], 'b'],
  ['messages of apps are all kept', [app('a'), app('b')], 'a b'],
  [
    'an alert, an event and a proposal replace their like',
    [event('a'), event('b'), alert('c'), alert('d'), proposal('e'), proposal('f')],
    'b d f',
  ],
  ['the newest comes last', [proposal('a'), alert('b'), routine('c', at(0), 'other')], 'c b a'],
] as const) {
  test(`cards: ${name}`, () => {
    const queue = new OverlayFireQueue();
    fires.forEach(queue.addFire);
    assert.equal(
      queue
        .getSnapshot()
        .queue.map(({ id }) => id)
        .join(' '),
      expected,
    );
  });
}

test('running routines are marked, and a dismissed card is forgotten whole', () => {
  const queue = new OverlayFireQueue();
  queue.addFire(routine('a', at(0)));
  queue.setCardExpanded('a', true);
  queue.setRunningRoutines(new Set(['r']));
  const marked = queue.getSnapshot().queue;
  queue.setRunningRoutines(new Set(['r', 'x']));
  // Compares identity: a running id that no card has must leave the very same array in place, not
  // an equal copy.
  assert.equal(queue.getSnapshot().queue, marked);
  assert.equal(marked[0]?.running, true);

  const column = {};
  const release = queue.registerThumbnailSession(column, 's');
  // A copy outside the queue; the original has no session and so matches no column.
  const shown = { ...marked[0]!, routineSessionId: 's' };
  const columnOf = (card: OverlayItem) => thumbnailColumnOf(card, queue.getSnapshot().thumbnailSessions);
  assert.deepEqual([columnOf(shown) === column, columnOf(marked[0]!)], [true, undefined]);
  release();
  assert.equal(columnOf(shown), undefined);
  queue.dismiss('a');
  assert.deepEqual([queue.getSnapshot().queue.length, queue.getSnapshot().expandedCardIds.size], [0, 0]);
});
