import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ComposerDraft } from '../composer/composer-draft.ts';
import { MessageQueueStore } from '../state/message-queue-store.ts';
import { keepUnsentText } from './unsent-text.ts';

test('what was written comes back to a new page: queued messages, the draft and pasted text, but nothing twice', () => {
  localStorage.clear();
  const open = () => {
    const [draft, queue] = [new ComposerDraft(), new MessageQueueStore()];
    const close = keepUnsentText(localStorage, 'main', draft, queue);
    return { draft, queue, close, text: () => draft.getSnapshot().text };
  };
  const first = open();
  first.queue.add('Queued 하나');
  first.draft.setText('See ');
  first.draft.attach([{ kind: 'paste', n: 1, text: 'a\nb', lines: 2 } as never]);
  first.draft.insertAtCursor('please');

  const second = open();
  assert.equal(second.text(), 'Queued 하나\n\nSee a\nb please');
  second.draft.handOver()?.accept();
  assert.equal(open().text(), '');

  const third = open();
  third.draft.setText('Of a pane that is closed');
  third.close();
  assert.equal(open().text(), '');
});
