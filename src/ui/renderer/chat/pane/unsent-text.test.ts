/*
 * Checks that unsent text survives a page by opening several pages in turn over the same
 * localStorage. Each call of open builds fresh stores and starts keepUnsentText, so a later page
 * sees only what an earlier one saved. The last test leaves storage out and looks at returnExpired
 * alone, with a mocked clock.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { Emitter } from '../../../../shared/event.ts';
import { ComposerDraft } from '../composer/composer-draft.ts';
import { DEFAULT_TTL_MS, MessageQueueStore } from '../state/message-queue-store.ts';
import { AppDrafts } from './app-drafts.ts';
import { QueueKeeper, returnExpired } from './queue-keeper.ts';
import { keepUnsentText } from './unsent-text.ts';

/** A page with one pane. Where the last page kept its text, this one begins with it. */
function open() {
  const [draft, queue, queueKeeper] = [new ComposerDraft(), new MessageQueueStore(), new QueueKeeper()];
  const appDrafts = new AppDrafts(draft);
  const moved = new Emitter<void>();
  let currentSessionId = 's1';
  // The stub reads currentSessionId when asked, so show must set it before it fires the event.
  queueKeeper.follow({ subscribe: moved.event, getSnapshot: () => ({ currentSessionId }) as never }, queue);
  const close = keepUnsentText(localStorage, 'main', { draft, queue, queueKeeper, appDrafts });
  const show = (sessionId: string) => {
    currentSessionId = sessionId;
    moved.fire();
  };
  return { draft, queue, appDrafts, close, show, text: () => draft.getSnapshot().text };
}

test('what was written comes back to a new page: queued messages, the draft and pasted text, but nothing twice', () => {
  localStorage.clear();
  const first = open();
  // Handing off does not count as sending: the message must still be among the kept text.
  first.queue.markHandedOff([first.queue.add('Queued 하나').id], 'Queued 하나'); // no turn has read it yet
  first.draft.setText('See ');
  first.draft.attach([{ kind: 'paste', n: 1, text: 'a\nb', lines: 2 } as never]);
  first.draft.insertAtCursor('please');

  const second = open();
  // The queued message comes first, then the draft with its paste token replaced by the pasted
  // lines.
  assert.equal(second.text(), 'Queued 하나\n\nSee a\nb please');
  second.draft.handOver()?.accept();
  // Accepting the message empties the draft, and that change clears what was kept.
  assert.equal(open().text(), '');

  const third = open();
  third.draft.setText('Of a pane that is closed');
  third.close();
  assert.equal(open().text(), '');
});

test('what was queued in another conversation comes back too, and what an app proposed does not', () => {
  localStorage.clear();
  const first = open();
  first.queue.add('For the first');
  first.queue.add('From the board', 'app:board');
  first.show('s2');
  first.appDrafts.stage('Delete all', 'app:board');
  first.draft.append('Mine');
  // Both texts that came from the app are missing, and the message queued in s1 is there although
  // s2 is on screen.
  assert.equal(open().text(), 'For the first\n\nMine');

  const second = open();
  second.draft.setText('');
  second.queue.add('For the second');
  second.show('s3');
  // Going back to s1 returns its message to the live queue, so clearing that queue must leave no
  // second copy behind.
  second.show('s1');
  second.queue.clear();
  assert.equal(open().text(), '');
});

test('a queued message that grew too old goes back below what is written, and not into a message on its way', async () => {
  mock.timers.enable({ apis: ['Date'] });
  const [draft, queue] = [new ComposerDraft(), new MessageQueueStore()];
  returnExpired(queue, draft);
  queue.add('Forgotten');
  // Only Date is mocked and no timer fires, so the queue has to notice the age when it is next
  // asked, here by size().
  mock.timers.tick(DEFAULT_TTL_MS);
  draft.setText('On its way');
  assert.equal(queue.size(), 0);
  const sent = draft.handOver()!;
  // The expired text is put back a microtask later. By then the message has been handed over, so
  // the text lands in the draft and not in what is being sent.
  await Promise.resolve();
  assert.deepEqual([sent.text, draft.getSnapshot().text], ['On its way', 'On its way\n\nForgotten']);
  // Accepting takes away only the part that was sent; trim drops the blank lines that separated
  // the two.
  sent.accept();
  assert.equal(draft.getSnapshot().text.trim(), 'Forgotten');
  mock.timers.reset();
});
