/*
 * Checks the message queue in two halves. The first tests drive a MessageQueueStore directly: what
 * it refuses, how its items age, what a reservation locks and where a batch is cut. The later ones
 * join a store to a MessageQueueDelivery through connect(), whose fake chat records sends and
 * guidance and leaves them open until the test answers. The test also fires the chat's events
 * itself, so it can play orders of answer and event that depend on timing. Where promises are
 * involved, settled() lets the delivery catch up before the result is read.
 */
import assert from 'node:assert/strict';
import { afterEach, mock, test } from 'node:test';
import { Emitter } from '../../../../shared/event.ts';
import type { GuidanceOutcome, TurnEnd } from './chat-controller.ts';
import type { SendOptions } from './chat-sends.ts';
import { MessageQueueDelivery } from './message-queue-delivery.ts';
import { DEFAULT_TTL_MS, MAX_ITEM_CHARS, MAX_ITEMS, MessageQueueStore } from './message-queue-store.ts';

afterEach(() => mock.timers.reset());

const texts = (store: MessageQueueStore) => store.getItems().map(({ text }) => text);
const filled = (...items: string[]) => {
  const store = new MessageQueueStore();
  for (const item of items) store.add(item);
  return store;
};

test('what the queue refuses', () => {
  // The store stays full throughout this test, yet blank, overlong and wrongly sourced items get
  // their own messages below, so those checks have to come before the one for room. The spaces
  // around each text show that items are stored trimmed.
  const store = filled(...Array.from({ length: MAX_ITEMS }, (_, at) => ` message ${at} `));
  assert.equal(texts(store)[0], 'message 0');
  const refused: [() => unknown, string][] = [
    [() => store.add('one more'), 'MessageQueueStore.add: queue full (50)'],
    [() => store.add('  '), 'MessageQueueStore.add: empty text rejected'],
    [() => store.add('x'.repeat(MAX_ITEM_CHARS + 1)), 'MessageQueueStore.add: item exceeds 8000 chars'],
    [() => store.add('x', 'mail'), 'MessageQueueStore.add: invalid app source'],
    [() => store.update(store.getItems()[0]!.id, ' '), 'MessageQueueStore.update: empty text rejected'],
  ];
  for (const [run, message] of refused) assert.throws(run, { message });
});

test('old messages go, but never one whose delivery is under way', () => {
  // Must come before the store is filled, so that the items are stamped by the fake clock that
  // tick() moves.
  mock.timers.enable({ apis: ['Date'] });
  const store = filled('on its way', 'forgotten');
  const reservation = store.reservePending([store.getItems()[0]!.id])!;
  // An age of exactly DEFAULT_TTL_MS is already too old: the free item goes, while the reserved
  // one of the same age stays.
  mock.timers.tick(DEFAULT_TTL_MS);
  assert.deepEqual(texts(store), ['on its way']);
  // Releasing starts the item's age afresh. Otherwise it would vanish from getPending() at once,
  // since a full lifetime has already passed; it takes a second one to remove it.
  store.releaseReservation(reservation.id);
  assert.deepEqual(
    store.getPending().map(({ text }) => text),
    ['on its way'],
  );
  mock.timers.tick(DEFAULT_TTL_MS);
  assert.deepEqual(texts(store), []);
});

test('what is on its way can be neither moved nor passed, changed or taken', () => {
  const store = filled('a', 'b', 'c');
  const [a, b, c] = store.getItems().map(({ id }) => id) as [string, string, string];
  store.reservePending([b]);
  // The first move would carry the reserved b ahead of a, the second would push a past it. Both
  // must leave the order as it is.
  store.move(b, -1);
  store.move(a, 1);
  store.toggleSelect(b);
  store.remove(b);
  assert.equal(store.update(b, 'x'), false);
  assert.deepEqual([texts(store), store.hasSelected(), store.takeOne(b)], [['a', 'b', 'c'], false, undefined]);
  // c is not reserved, so it can go; takeAll() then yields a and leaves b out.
  store.remove(c);
  assert.deepEqual(
    store.takeAll().map(({ text }) => text),
    ['a'],
  );
});

test('a batch has one source', () => {
  const store = filled('a', 'b');
  store.add('from the app', 'app:board');
  store.add('c');
  const batches: string[][] = [];
  // The reservations stay open, so each call goes on behind the last one. The first batch ends at
  // the app's item, and c does not join a and b across it although the source is the same.
  for (let batch = store.reservePending(); batch; batch = store.reservePending())
    batches.push(batch.items.map(({ text }) => text));
  assert.deepEqual(batches, [['a', 'b'], ['from the app'], ['c']]);
});

/** A chat whose turns begin and end at the test's word. */
function connect(...items: string[]) {
  const store = filled(...items);
  const sends: { text: string; options: SendOptions; end: () => void }[] = [];
  const guides: { text: string; answer: (answer: { ok: boolean; error?: string }) => void }[] = [];
  // A turn is running while startedTurn is ahead of settledTurn. The one object is changed in
  // place, so each getSnapshot() call sees the current numbers.
  const turn = { startedTurn: 0, settledTurn: 0 };
  const guidance = new Emitter<GuidanceOutcome>();
  const ended = new Emitter<TurnEnd>();
  const tools = new Emitter<void>();
  const failed: string[] = [];
  const delivery = new MessageQueueDelivery({
    store,
    chat: {
      getSnapshot: () => turn as never,
      onGuidance: guidance.event,
      onTurnEnded: ended.event,
      onToolsBegan: tools.event,
      // The promise stands for the whole turn and resolves by end(). Whether the message was taken
      // is told separately, through onAccepted or onRefused in the recorded options.
      send: (text, _intent, options = {}) => new Promise((end) => sends.push({ text, options, end })),
      guide: (text) => new Promise((answer) => guides.push({ text, answer: answer as never })),
    },
  });
  delivery.start((text) => failed.push(text));
  const begin = () => (turn.startedTurn += 1);
  const end = (outcome: TurnEnd['outcome'] = 'finished') => {
    // Set before the event fires, so that a listener reading the snapshot finds the turn over.
    turn.settledTurn = turn.startedTurn;
    ended.fire({ outcome, command: false });
  };
  return { store, delivery, sends, guides, guidance, tools, failed, begin, end };
}
/**
 * setImmediate runs after the promise callbacks already queued and those they queue in turn, so a
 * chain of awaits has run through by then.
 */
const settled = () => new Promise(setImmediate);
const token = { inputOrigin: 'user-keyboard', token: 'x' } as const;

test('the end of a turn sends what waits, and a refused message stays in its place', async () => {
  const { store, sends, begin, end } = connect('a', 'b');
  begin();
  end();
  await settled();
  assert.equal(sends[0]?.text, 'a\nb');
  assert.deepEqual([sends[0]?.options.injectHint, sends[0]?.options.inputOrigin], ['queue', 'queue-auto']);
  sends[0]?.options.onRefused?.({ text: 'busy' });
  sends[0]?.end();
  await settled();
  assert.deepEqual(
    store.getPending().map(({ text }) => text),
    ['a', 'b'],
  );
  begin();
  end('stopped');
  await settled();
  assert.equal(sends.length, 1); // the user stopped the agent: it does not go on by itself
  begin();
  end();
  await settled();
  // Acceptance alone empties the queue; this send's promise is still open.
  sends[1]?.options.onAccepted?.();
  assert.deepEqual([sends[1]?.text, texts(store)], ['a\nb', []]);
});

test('what the user sends now interrupts, its draft comes last, and the rest follows', async () => {
  const { store, delivery, sends, begin, end } = connect('draft', 'a', 'later');
  const [draft, a] = store.getItems().map(({ id }) => id) as [string, string];
  begin();
  // The draft is named first in itemIds and also stands first in the store, but as composerItemId
  // it is put last in the text.
  delivery.sendPending({ intent: token, itemIds: [draft, a], composerItemId: draft });
  await settled();
  assert.deepEqual([sends[0]?.text, sends[0]?.options.injectHint], ['a\ndraft', 'interrupt']);
  sends[0]?.options.onAccepted?.();
  // A stopped turn holds the queue back in the test above. Here the stop belongs to the
  // interrupting send, so the rest still goes out.
  end('stopped');
  sends[0]?.end();
  await settled();
  assert.deepEqual(
    sends.map(({ text }) => text),
    ['a\ndraft', 'later'],
  );
});

test('while tools work the running turn gets what waits, once the user has answered', async () => {
  const { store, delivery, guides, guidance, tools, begin } = connect('a', 'b');
  begin();
  delivery.setHeld(true);
  tools.fire();
  assert.equal(guides.length, 0);
  // Letting go delivers at once, without waiting for another tool event.
  delivery.setHeld(false);
  assert.equal(guides[0]?.text, 'a\nb');
  guides[0]?.answer({ ok: true });
  await settled();
  // An ok answer means the guidance was handed over, not that it was read. The items stay
  // reserved, in the store but not pending, until the injected event with their text removes them.
  assert.deepEqual([texts(store), store.getPending()], [['a', 'b'], []]);
  guidance.fire({ outcome: 'injected', text: 'a\nb' });
  assert.deepEqual(texts(store), []);
});

test('guidance that the agent read before the answer came is not sent again', async () => {
  const { store, sends, guides, guidance, tools, begin, end } = connect('a');
  begin();
  tools.fire();
  guidance.fire({ outcome: 'injected', text: 'a' });
  end();
  // The refusal arrives after the injected event and must not bring the item back, or the agent
  // would read it twice.
  guides[0]?.answer({ ok: false, error: 'no-active-turn' });
  await settled();
  assert.deepEqual([texts(store), sends.length], [[], 0]);
});

test('a turn that refuses guidance is asked once; its end sends the messages', async () => {
  const { store, sends, guides, tools, failed, begin, end } = connect('a');
  const warn = mock.method(console, 'warn', () => {});
  begin();
  tools.fire();
  guides[0]?.answer({ ok: false, error: 'queue-full' });
  await settled();
  // A second tool event in the same turn must not ask again: one guide call, one reported failure,
  // and the item is pending for the turn's end.
  tools.fire();
  assert.deepEqual([guides.length, failed.length, store.getPending().length], [1, 1, 1]);
  end();
  await settled();
  assert.equal(sends[0]?.text, 'a');
  warn.mock.restore();
});

test('guidance that its turn never read becomes a new turn', async () => {
  const { sends, guides, tools, begin, end } = connect('a');
  begin();
  tools.fire();
  end(); // before the answer
  // The ok comes when the turn is over and no injected event has told of the text, so the item
  // goes out as an ordinary message.
  guides[0]?.answer({ ok: true });
  await settled();
  assert.equal(sends[0]?.text, 'a');
});
