/*
 * Checks what a remote surface gets to know of a conversation: which events it sees and in what
 * reduced form, what a snapshot says, and when an old cursor is no longer good enough. Turn events
 * go through a sink into a real timeline, and the shared projection is read at the other end. The
 * owner's details carry the word 'secret' where a leak would make the comparison fail.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { TurnEvent } from '../../../shared/turn-event.ts';
import { attachLogTarget } from '../../logging/logger.ts';
import { ConversationTimeline } from './conversation-timeline.ts';
import { SharedConversationTimeline, type SharedTimelineEntry } from './shared-timeline.ts';
import { projectTimelineEvent } from './timeline-event.ts';
import { createTimelineTurnSink, streamIdOfTurnId, streamTurnId } from './turn-sink.ts';

attachLogTarget({ write: () => {} }); // readers fail here on purpose

const tool = { toolName: 'shell', toolUseId: 'u', groupId: 'g', displayOrder: 0 };
const reviewed = (status: 'needs_approval' | 'auto_approved', toolName = 'shell'): TurnEvent => ({
  kind: 'permission.reviewed',
  review: { status, tool: { ...tool, toolName }, ownerDetail: { reason: 'secret' } },
});
const started: TurnEvent = { kind: 'tool.started', tool, ownerDetail: { input: 'secret' } };
const ended = (more: object): TurnEvent =>
  ({
    kind: 'tool.completed',
    tool,
    isError: false,
    durationMs: 1,
    ownerDetail: { result: 'secret' },
    ...more,
  }) as TurnEvent;
const text = (piece: string): TurnEvent => ({ kind: 'assistant.text.delta', text: piece });

// An expected undefined means that the event has no public form at all. A call that is both failed
// and cancelled is reported as cancelled.
for (const [name, event, expected] of [
  ['a call that was cancelled', ended({ isError: true, cancelled: true }), { kind: 'tool.state', state: 'cancelled' }],
  ['a failed call', ended({ isError: true }), { kind: 'tool.state', state: 'failed' }],
  ['a wait for approval', reviewed('needs_approval'), { kind: 'approval.waiting-local', tool: 'shell' }],
  ['a tool whose name hides something', reviewed('needs_approval', 'a\u202eb'), { kind: 'approval.waiting-local' }],
  ['an approval that nobody waits for', reviewed('auto_approved'), undefined],
  [
    'a message',
    { kind: 'user.message', origin: 'user-keyboard', ownerDetail: { text: 'secret', messageId: 'm' } },
    undefined,
  ],
  [
    'a failure',
    { kind: 'turn.error', failure: { category: 'auth', summary: 'No key' }, ownerDetail: { message: 'secret' } },
    { kind: 'turn.failed', failure: { category: 'auth', summary: 'No key' } },
  ],
] as [string, TurnEvent, object | undefined][]) {
  test(`remote surfaces see only the public side of ${name}`, () => {
    assert.deepEqual(projectTimelineEvent(event), expected);
  });
}

/**
 * The clock stands still at 7, which is where `updatedAt` in the snapshot comes from.
 */
function shared(options = {}) {
  const timeline = new ConversationTimeline({ now: () => 7 });
  const projection = new SharedConversationTimeline(timeline, options);
  const send = (conversationId: string, ...events: TurnEvent[]) =>
    events.forEach(createTimelineTurnSink(timeline, { conversationId }));
  return { timeline, projection, send };
}

test('a remote surface follows a conversation and can look at how it stands', () => {
  const { projection, send } = shared({ maxAssistantTextChars: 4 });
  const seen: SharedTimelineEntry[] = [];
  // This reader subscribes first and fails each time, to show that the one after it still receives
  // everything.
  projection.subscribe('c', () => {
    throw new Error('a reader failed');
  });
  const { unsubscribe } = projection.subscribe('c', (entry) => void seen.push(entry));
  send('c', { kind: 'turn.started' }, text('abc'), text('def'), reviewed('needs_approval'), ended({}));
  send('other', text('x'));
  // Five events give cursor 5; those of 'other' do not count. The text 'abcdef' is cut to its last
  // four characters. The wait for approval is still on, although a tool completed after it.
  assert.deepEqual(projection.snapshot('c', { busy: true }), {
    version: 1,
    conversationId: 'c',
    cursor: 5,
    updatedAt: 7,
    busy: true,
    awaitingLocalApproval: true,
    assistantText: 'cdef',
  });
  unsubscribe();
  send('c', started);
  // The projection goes on following after a reader leaves: the started tool has ended the wait,
  // while `seen` stops at 5.
  assert.equal(projection.snapshot('c', { busy: true }).awaitingLocalApproval, false);
  assert.deepEqual(
    seen.map((entry) => entry.cursor),
    [1, 2, 3, 4, 5],
  );
  // The failing reader is still subscribed, as its errors do not remove it.
  assert.equal(projection.subscriberCount(), 1);
});

test('a remote surface catches up, or is told to look at the whole again', () => {
  const { projection, send } = shared({ replayLimitPerConversation: 2, maxTrackedConversations: 1 });
  projection.start();
  // Room for two entries leaves 3 and 4. A reader at 2 can go on from there; one at 1 has missed 2
  // and gets no entries at all, just the request to take a snapshot.
  send('c', text('1'), text('2'), text('3'), text('4'));
  for (const [afterCursor, snapshotRequired, cursors] of [
    [undefined, false, [3, 4]],
    [1, true, []],
    [2, false, [3, 4]],
    [4, false, []],
    [5, true, []],
  ] as const) {
    const read = projection.read('c', { afterCursor });
    assert.deepEqual([read.snapshotRequired, read.events.map((entry) => entry.cursor)], [snapshotRequired, cursors]);
  }
  // Nothing can have been missed at 0 in a conversation without events, but 1 is a cursor that it
  // did not give out.
  assert.equal(projection.read('unknown', { afterCursor: 0 }).snapshotRequired, false);
  assert.equal(projection.read('unknown', { afterCursor: 1 }).snapshotRequired, true);

  // With a single tracked conversation, 'd' displaces 'c'. If 'c' then began to count at 1 again,
  // its two new texts would be 1 and 2, and a reader at the old cursor 2 would wrongly seem up to
  // date.
  send('d', text('pushes the first one out'));
  send('c', text('5'), text('6'));
  assert.equal(projection.read('c', { afterCursor: 2 }).snapshotRequired, true, 'an old cursor names no new event');
});

test('the sink names the turn, and the request that the message came with', () => {
  const { timeline } = shared();
  const sink = createTimelineTurnSink(timeline, { conversationId: 'c', turnId: streamTurnId(3), sendRequestId: 'r' });
  const seen: unknown[] = [];
  // Subscribes without a conversation, so it hears whatever the sink publishes. The turn id is
  // turned back into the stream number 3 that it was made from.
  timeline.subscribe(({ turnId, event }) => void seen.push([streamIdOfTurnId(turnId), event]));
  // The message carries no request id itself; the sink adds its own to the owner's details.
  sink({ kind: 'user.message', origin: 'user-keyboard', ownerDetail: { text: 'hi', messageId: 'm' } });
  assert.deepEqual(seen, [
    [
      3,
      {
        kind: 'user.message',
        origin: 'user-keyboard',
        ownerDetail: { text: 'hi', messageId: 'm', sendRequestId: 'r' },
      },
    ],
  ]);
  // JavaScript's `Number` would read '0x1' as 1, so this shows that a hexadecimal suffix is not
  // taken for a stream number.
  assert.equal(streamIdOfTurnId('stream-0x1'), undefined);
});
