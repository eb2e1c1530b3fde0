/*
 * Runs edits, retries, forks, rewinds and rereads against a pane on a fake host. The table cases
 * act once and then compare the screen with what the host stored, so a guess by the pane would
 * show as a difference. The later tests cover a refusal, a failed turn and the text that a rewind
 * gives back. Each test waits for `settled` first, because `refTo` searches the entries already
 * loaded.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openPane } from './pane-host.fixture.ts';

const talk = { s1: ['Plan', 'A plan', 'Paint it red', 'Red'] };
type Pane = ReturnType<typeof openPane>;

// Whatever the user does to a conversation: what is on screen is what the host has.
for (const [name, act, expected] of [
  [
    'a message is edited and sent again',
    ({ history, refTo }) => history.editAndResend(refTo('Paint it red'), 'Paint it blue'),
    ['Plan', 'A plan', 'Paint it blue', 'Done'],
  ],
  [
    'an earlier message is edited: what came after it goes',
    ({ history, refTo }) => history.editAndResend(refTo('Plan'), 'Another plan'),
    ['Another plan', 'Done'],
  ],
  ['the last message is answered again', ({ history }) => history.retry(), ['Plan', 'A plan', 'Paint it red', 'Done']],
  ['the conversation forks', ({ history, refTo }) => history.fork(refTo('A plan')), ['Plan', 'A plan']],
  [
    'the user goes back to a message',
    async ({ history, refTo }) => {
      history.askRewind(refTo('Paint it red'));
      await history.rewind('conversation');
    },
    ['Plan', 'A plan'],
  ],
  ['it is read again', ({ sessions }) => sessions.refreshSessionId(), ['Plan', 'A plan', 'Paint it red', 'Red']],
] as [string, (pane: Pane) => Promise<unknown>, string[]][]) {
  test(`the transcript tells the truth when ${name}`, async () => {
    const pane = openPane(talk);
    await pane.settled();
    await act(pane);
    assert.deepEqual([pane.shown(), pane.kept()], [expected, expected]);
    // The fork moves the host to a new id, here `fork-1`, since one conversation was stored before
    // it. The other cases stay on `s1`.
    assert.equal(pane.sessions.getSnapshot().currentSessionId, pane.host.loaded);
  });
}

test('a refused edit changes nothing and keeps its text in the form', async () => {
  const { host, history, warnings, refTo, shown, settled } = openPane(talk);
  await settled();
  host.busy = true;
  // Index 2 is "Paint it red". A refusal must leave it set, or the form would close and lose the
  // new text.
  history.setEditingEntryIdx(2);
  await history.editAndResend(refTo('Paint it red'), 'Paint it blue');
  assert.deepEqual(shown(), talk.s1);
  assert.deepEqual(
    [history.getSnapshot().editingEntryIdx, history.getSnapshot().editBusy, warnings.length],
    [2, false, 1],
  );
});

test('an answer that cannot be made anew stays, and the user hears why there is no other', async () => {
  const { host, history, warnings, shown, settled } = openPane(talk);
  await settled();
  host.failure = 'No connection';
  await history.retry();
  // The failed turn leaves the stored rows alone, so rereading brings "Red" back and the warning
  // alone carries the reason.
  assert.deepEqual([shown(), warnings], [talk.s1, ['No connection']]);
});

test('going back gives the message to the composer, before what the user is writing', async () => {
  const { history, draft, refTo, settled } = openPane(talk);
  await settled();
  draft.setText('and quickly');
  history.askRewind(refTo('Paint it red'));
  await history.rewind('both');
  assert.equal(draft.getSnapshot().text, 'Paint it red\n\nand quickly');
  assert.equal(history.getSnapshot().rewindTo, undefined);
});
