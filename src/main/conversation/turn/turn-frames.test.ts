/*
 * Checks how turn events become the flat records that a window receives. A table covers single
 * projections; further tests cover the fallback channel, the shared timeline subscription and the
 * deferred end of a turn. The strict deepEqual tells an absent key from one set to undefined, so
 * these cases also prove that unset fields are left out.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { TurnEvent } from '../../../shared/turn-event.ts';
import { deferTurnCompletion } from './deferred-completion.ts';
import { ConversationTimeline } from '../events/conversation-timeline.ts';
import { type FrameOptions, projectTurnEventFrame, subscribeTimelineFrames } from './turn-frames.ts';

const tool = { toolName: 'read_file', toolUseId: 't1', groupId: 'g', displayOrder: 0 };
const ended = { kind: 'tool.completed', tool, isError: true, durationMs: 3, ownerDetail: { result: 'no' } } as const;
/**
 * Carries its own sendRequestId, so that one case can show a given id replacing it and the
 * timeline test can show it standing when none is given.
 */
const said = {
  kind: 'user.message',
  origin: 'queue-auto',
  ownerDetail: { text: 'hi', messageId: 'm', sendRequestId: 'own' },
} as const;

/**
 * Each row gives a name, the event, the projection options and the exact payload expected on the
 * default stream channel.
 */
const cases: [name: string, event: TurnEvent, options: FrameOptions, frame: unknown][] = [
  ['an ordinary end names no route', { kind: 'turn.completed', route: 'general' }, {}, { type: 'done' }],
  [
    'a command does',
    { kind: 'turn.completed', route: 'command' },
    { streamId: 2 },
    { streamId: 2, type: 'done', route: 'command' },
  ],
  [
    'a redaction belongs to no stream yet',
    { kind: 'privacy.redacted', count: 1, byKind: { email: 1 } },
    { streamId: 2 },
    { type: 'redact_notice', count: 1, byKind: { email: 1 } },
  ],
  [
    'the request that the window knows wins',
    said,
    { sendRequestId: 'given', sessionId: 's' },
    { type: 'user_message', text: 'hi', origin: 'queue-auto', messageId: 'm', sessionId: 's', sendRequestId: 'given' },
  ],
  ['a finished call', ended, {}, { type: 'tool_end', ...tool, isError: true, durationMs: 3, result: 'no' }],
  [
    'a cancelled call',
    { ...ended, cancelled: true },
    {},
    { type: 'tool_end', ...tool, isError: true, cancelled: true, durationMs: 3, result: 'no' },
  ],
];
for (const [name, event, options, frame] of cases) {
  test(`frames: ${name}`, () => {
    assert.deepEqual(projectTurnEventFrame(event, options), { channel: 'qor:chat:stream', payload: frame });
  });
}

test('a fallback travels alone, and what is internal not at all', () => {
  const options = { streamId: 1, fallbackChannel: 'qor:sidechat:fallback' };
  // The fallback payload has no type field; its channel alone tells what it is.
  assert.deepEqual(projectTurnEventFrame({ kind: 'model.fallback', from: 'a/b', to: 'c/d' }, options), {
    channel: 'qor:sidechat:fallback',
    payload: { streamId: 1, from: 'a/b', to: 'c/d' },
  });
  assert.equal(projectTurnEventFrame({ kind: 'turn.started' }), undefined);
});

test('the timeline is followed only while a window listens', () => {
  const timeline = new ConversationTimeline();
  const frames = subscribeTimelineFrames(timeline);
  const seen: unknown[] = [];
  // Creating the frames does not touch the timeline yet; the first listener does.
  assert.equal(timeline.subscriberCount(), 0);
  const first = frames.subscribe((channel, frame) => void seen.push([channel, frame]));
  const second = frames.subscribe(() => undefined);
  // Two listeners are attached here, yet each event is seen once, because they share one timeline
  // subscription. The stream id 7 comes from the turn id 'stream-7'.
  timeline.publish({ conversationId: 's', turnId: 'stream-7', event: said });
  timeline.publish({ conversationId: 's', turnId: 'stream-7', event: { kind: 'turn.completed' } });
  const message = { text: 'hi', messageId: 'm', sendRequestId: 'own', origin: 'queue-auto', sessionId: 's' };
  assert.deepEqual(seen, [
    ['qor:chat:stream', { streamId: 7, type: 'user_message', ...message }],
    ['qor:chat:stream', { streamId: 7, type: 'done' }],
  ]);
  first();
  // Removing the same listener twice must count once. Otherwise the count would fall from 2 to 0
  // and cut off the second listener.
  first();
  assert.equal(timeline.subscriberCount(), 1);
  second();
  assert.deepEqual([timeline.subscriberCount(), frames.subscriberCount()], [0, 0]);
});

test('the end of a turn is told once, when the conversation is free', () => {
  const seen: TurnEvent[] = [];
  const held = deferTurnCompletion((event) => void seen.push(event));
  let settle = () => {};
  // Keeps the listener, so that the test decides when the turn settles.
  held.publishAfterTurnSettles((listener) => {
    settle = listener;
    return () => undefined;
  });
  held.sink({ kind: 'turn.completed', route: 'general' });
  held.sink({ kind: 'turn.started' });
  // Both completions are held while turn.started passes straight through. The later one replaces
  // the earlier, so only the route 'command' is told.
  held.sink({ kind: 'turn.completed', route: 'command' });
  assert.deepEqual(seen, [{ kind: 'turn.started' }]);
  settle();
  // Settling again must not repeat the completion.
  settle();
  assert.deepEqual(seen.slice(1), [{ kind: 'turn.completed', route: 'command' }]);
});
