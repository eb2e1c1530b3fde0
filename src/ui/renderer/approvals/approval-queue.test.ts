/*
 * Checks the approval queue and the reviewer suggestions against bridges made by hand. open()
 * starts a queue whose list and answers are promises that a test settles itself, so each test
 * decides what arrives first. Sent answers and signals are collected in arrays, and settle() lets
 * the waiting promise callbacks run before the results are compared.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import type { ApprovalCard, ApprovalResponse } from '../../../shared/approval.ts';
import { ApprovalQueue } from './approval-queue.ts';
import { type ReviewerBridge, ReviewerSuggestions } from './reviewer-suggestion.ts';

/**
 * Only the fields that the queue needs to find a card and answer it. The nonce and hmac differ by
 * id, so a mix-up of two cards would show.
 */
const card = (id: string) => ({ id, nonce: `n-${id}`, hmac: `h-${id}` }) as ApprovalCard;
/**
 * setImmediate comes after the promise callbacks that are already due, including those they queue
 * in turn.
 */
const settle = () => new Promise(setImmediate);

/**
 * request and settled are the handlers that the queue registers in start(), so start() must run
 * before they are returned.
 */
function open() {
  let request: (card: ApprovalCard) => void;
  let settled: (notice: { requestId: string }) => void;
  const sent: ApprovalResponse[] = [];
  const listed = Promise.withResolvers<ApprovalCard[]>();
  const answered = Promise.withResolvers<object>();
  const heard: string[] = [];
  const queue = new ApprovalQueue(
    {
      onRequest: (handler) => ((request = handler), () => {}),
      onSettled: (handler) => ((settled = handler), () => {}),
      listPending: () => listed.promise as never,
      respond: (response) => (sent.push(response), answered.promise as never),
      selectSentence: async (requestId, input) =>
        input.includes('read') ? { ok: true, requestId, choice: 'allow-once' } : { ok: false, error: 'allow-no-match' },
    },
    { signal: (_signal, key) => (heard.push(key), true) },
  );
  queue.start();
  const ids = () => queue.getSnapshot().map(({ id }) => id);
  return { queue, ids, sent, listed, answered, heard, request: request!, settled: settled! };
}

test('what was open before the page came stands first, and nothing that has ended comes back', async () => {
  const { ids, listed, heard, request, settled, queue } = open();
  request(card('live'));
  request(card('both'));
  request(card('gone'));
  // This ends before the list has arrived, so the queue must remember it, or the list below would
  // bring 'gone' back.
  settled({ requestId: 'gone' });
  settled({ requestId: '' });
  // The answer never completes in this test. 'live' therefore stays in the queue, but counts as
  // being answered and is not taken from the list again.
  void queue.decide('live', 'deny-once');
  listed.resolve([card('old'), card('both'), card('gone'), card('live')]);
  await settle();
  // 'old' and 'both' come from the list in its order, and 'live' follows from what was already in
  // the queue.
  assert.deepEqual(ids(), ['old', 'both', 'live']);
  // Cards that were only in the list give no signal, so 'old' is not heard. 'both' is heard once.
  assert.deepEqual(heard, ['approval:live', 'approval:both', 'approval:gone']);
});

test('one answer leaves the window, and its card goes with it, even when it fails', async () => {
  const { queue, ids, sent, answered, request, settled } = open();
  const warn = mock.method(console, 'warn', () => {});
  request(card('a'));
  void queue.decide('a', 'allow-once', undefined, { egressScope: 'tab' });
  // The first answer is still on its way, so this one is dropped without being sent.
  void queue.decide('a', 'deny-once');
  // Nor does the host's notice remove a card that is being answered; decide does that when respond
  // ends.
  settled({ requestId: 'a' });
  assert.deepEqual(ids(), ['a'], 'the answer takes it away');
  answered.reject(new Error('gone'));
  await settle();
  assert.deepEqual(ids(), []);
  assert.deepEqual(sent, [{ requestId: 'a', choice: 'allow-once', nonce: 'n-a', hmac: 'h-a', egressScope: 'tab' }]);
  assert.deepEqual(warn.mock.calls[0]?.arguments, ['[qor] approval.respond failed:', 'gone']);
  warn.mock.restore();
});

test('a sentence of the user points at an answer of the card, and gives none', async () => {
  const { queue, sent, request } = open();
  const refused: string[] = [];
  const take = (text: string) => queue.takeSentence('s', text, (error) => refused.push(error));
  assert.equal(take('/allow only reading'), false, 'nothing is asked');
  request({ ...card('f'), kind: 'out-of-allowed-dir', sessionId: 's' });
  assert.deepEqual([take('allow it'), take('/allowance'), take('/allow only reading')], [false, false, true]);
  await settle();
  // The proposal is there for the card to point at, while nothing has been sent to the host.
  assert.deepEqual([queue.getProposal(), sent], [{ requestId: 'f', choice: 'allow-once' }, []]);
  take('/allow hm');
  await settle();
  assert.deepEqual(refused, ['allow-no-match']);
});

test('a reviewer is offered to who allows much, and stays offered while it cannot be switched on', async () => {
  let suggest: (payload: unknown) => void;
  let hit: (payload: unknown) => void;
  let answer: object = { ok: false, error: 'no-model' };
  const hits: unknown[] = [];
  const warn = mock.method(console, 'warn', () => {});
  const api = {
    onReviewSuggestion: (handler: typeof suggest) => (suggest = handler),
    onUserApprovalHit: (handler: typeof hit) => (hit = handler),
    // Reads the variable at each call, so giving answer a new value further down changes what the
    // second attempt gets.
    reviewerDispatch: async () => answer,
    setMode: async () => ({ ok: true }),
  };
  const store = new ReviewerSuggestions(api as unknown as ReviewerBridge, (seen) => hits.push(seen));
  const good = { reason: 'repeat-allow', allowCount: 3, allowAlwaysCount: 0, threshold: 3, windowMs: 86_400_000 };
  // Each entry spoils one field of a good payload. The window is one millisecond longer than the
  // one accepted below.
  for (const bad of [{ windowMs: 86_400_001 }, { threshold: 0 }, { allowCount: -1 }, { allowAlwaysCount: NaN }]) {
    suggest!({ ...good, ...bad });
    assert.equal(store.getSnapshot(), null);
  }
  suggest!(good);
  store.getSnapshot()!.onEnable();
  assert.equal(store.getSnapshot()!.busy, true);
  await settle();
  // After a failure the suggestion is free to be tried again and carries the error; only success
  // takes it away.
  assert.deepEqual([store.getSnapshot()!.busy, store.getSnapshot()!.error], [false, 'no-model']);
  answer = { ok: true };
  store.getSnapshot()!.onEnable();
  await settle();
  assert.equal(store.getSnapshot(), null);

  for (const scope of ['project', 'global']) hit!({ toolName: 'bash', scope, verdictAtApproval: 'low' });
  // The hit for the project is not passed on, the global one is, with its fields unchanged.
  assert.deepEqual(hits, [{ toolName: 'bash', scope: 'global', verdictAtApproval: 'low' }]);
  assert.equal(warn.mock.callCount(), 5);
  warn.mock.restore();
});
