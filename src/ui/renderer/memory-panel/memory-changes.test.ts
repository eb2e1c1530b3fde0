/*
 * Checks what `MemoryChanges` tells the user, and when it reloads the notes, for the different
 * answers to a deletion or an undo. `change` builds an instance on a fake API that records its
 * calls and counts the reloads. An answer that reports an error and a call that rejects are both
 * covered.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { MemoryChanges } from './memory-changes.ts';

const note = { filename: 'a.md', title: 'Locks' };
const failed = { ok: false as const, error: 'write-failed' };

/**
 * Both fake methods write their arguments into the one list `calls`, in the order they are called.
 */
function change(answers: { delete?: unknown; undo?: unknown }) {
  const calls: unknown[][] = [];
  let reloads = 0;
  const answer =
    (name: keyof typeof answers) =>
    async (...call: unknown[]) => {
      calls.push(call);
      const given = answers[name];
      // An `Error` given as the answer stands for a call that rejects; anything else is returned
      // as it is.
      if (given instanceof Error) throw given;
      return given;
    };
  const api = { memoryDeleteEntry: answer('delete'), memoryUndo: answer('undo') };
  const changes = new MemoryChanges({ api: api as never, reload: () => (reloads += 1) });
  return { changes, calls, notice: () => changes.getSnapshot().notice, reloads: () => reloads };
}

test('a deleted note can be put back as long as the answer says how', async () => {
  const { changes, calls, notice, reloads } = change({ delete: { ok: true, undoToken: 't1' } });
  assert.equal(await changes.deleteNote(note), true);
  assert.deepEqual(notice(), { kind: 'deleted', title: 'Locks', undoToken: 't1' });
  await changes.deleteNote(note, { projectRoot: '/p' });
  // Without options the call has exactly one argument, not a second one that is undefined. Two
  // deletions make two reloads.
  assert.deepEqual([calls, reloads()], [[['a.md'], ['a.md', { projectRoot: '/p' }]], 2]);
});

// Nothing was removed in either case, so the list is not reloaded.
for (const answer of [failed, new Error('gone')]) {
  test(`a note that could not be deleted stays, and the user hears it (${answer instanceof Error ? 'no' : 'an'} answer)`, async () => {
    const { changes, notice, reloads } = change({ delete: answer });
    assert.equal(await changes.deleteNote(note), false);
    assert.deepEqual([notice(), reloads()], [{ kind: 'message', text: 'Could not be deleted: Locks' }, 0]);
  });
}

/**
 * After a failed write the notice keeps its token, so that the user can try again.
 */
const again = { kind: 'deleted', title: 'Locks', undoToken: 't1', undoFailed: true };
// The notes are also reloaded after 'changed' and 'not-found', because those answers mean that the
// panel may show an old state. Where the outcome is a retry, the count stays 0.
for (const [name, answer, notice, reloads] of [
  ['done', { ok: true }, { kind: 'message', text: 'Remembered again: Locks' }, 1],
  [
    'changed since',
    { ok: false, error: 'changed' },
    { kind: 'message', text: 'Not put back, because it has changed since: Locks' },
    1,
  ],
  ['too late', { ok: false, error: 'not-found' }, { kind: 'message', text: 'Too late to put back: Locks' }, 1],
  ['not written', failed, again, 0],
  ['not answered', new Error('gone'), again, 0],
] as const) {
  test(`putting a note back: ${name}`, async () => {
    const watched = change({ undo: answer });
    await watched.changes.undo('Locks', 't1');
    assert.deepEqual([watched.notice(), watched.reloads()], [notice, reloads]);
    assert.equal(watched.changes.getSnapshot().busy, false);
  });
}
