/*
 * Checks the notice store against a fake API: which events it keeps, and what each kind of undo
 * answer makes of a notice. The results are read as text keys through noticeText, so the store and
 * the wording are tested together.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { MemorySaveResultEvent } from '../../../../../shared/memory-save-result.ts';
import { noticeText } from './memory-notice-texts.ts';
import { MemorySaveNotices } from './memory-save-notices.ts';

function open(undo: () => Promise<any> = async () => ({ ok: true, undone: 'created', title: 'Tea' })) {
  // Holds the handler that the store registers in follow, so a test can send events by calling it.
  // Before follow it does nothing.
  let tell: (event: MemorySaveResultEvent) => void = () => {};
  const onMemorySaveResult = (handler: typeof tell) => {
    tell = handler;
    return () => {};
  };
  const store = new MemorySaveNotices({ onMemorySaveResult, memoryUndo: undo });
  store.follow('s1');
  const save = (title: string, sessionId = 's1') => {
    const entry = { id: title, filename: `${title}.md`, title, scope: 'global' } as const;
    tell({ sessionId, result: { status: 'saved', op: 'created', undoToken: `undo-${title}`, entry } });
  };
  const texts = () => store.getSnapshot().map((notice) => noticeText(notice).key.replace('memorySaveNotice.', ''));
  return { store, save, texts };
}

test('the three latest of this conversation are told', () => {
  const { store, save } = open();
  for (const title of ['a', 'b', 'c', 'd']) save(title);
  save('elsewhere', 's2');
  // Keys 1 to 4 go to a, b, c and d, and the limit of three drops key 1. The event of 's2' is
  // ignored before a key is taken, so there is no 5.
  assert.deepEqual(
    store.getSnapshot().map(({ key }) => key),
    [2, 3, 4],
  );
});

for (const [answer, text] of [
  [{ ok: true, undone: 'updated', title: 'Tea' }, 'undoneUpdate'],
  [{ ok: false, error: 'changed' }, 'notUndone'],
  [{ ok: false, error: 'not-found' }, 'notUndoneExpired'],
  [{ ok: false, error: 'write-failed' }, 'undoFailed'],
  [new Error('closed'), 'undoFailed'],
] as const) {
  test(`an undo answered with ${JSON.stringify(answer)} says ${text}`, async () => {
    // A thrown error stands for a call that rejects, which must end like 'write-failed'.
    const { store, save, texts } = open(async () => {
      if (answer instanceof Error) throw answer;
      return answer;
    });
    save('Tea');
    await store.undo(1);
    // A settled notice has no busy field and a failed one has false, so the fallback makes both
    // compare equal.
    assert.deepEqual([texts(), store.getSnapshot()[0]?.busy ?? false], [[text], false]);
  });
}
