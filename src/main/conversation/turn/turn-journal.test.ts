/*
 * Runs a turn journal against a real session store in a temporary home and reads back what a later
 * load would find. The tests share one pattern: begin the journal, append rows or note partial
 * answers, end it, then load the session. They cover throttled partials, a replaced answer,
 * recovery after a crash, leaving a session and a failing disk.
 */
import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { test, type TestContext } from 'node:test';
import type { ChatMessage } from '../../../shared/chat-message.ts';
import { temporaryHome } from '../../home/temporary-home.fixture.ts';
import { SessionStore } from '../../sessions/session-store.ts';
import type { TurnJournalRecord, TurnPartial } from '../../sessions/turn-journal-record.ts';
import { ConversationHistory } from '../conversation-history.ts';
import { leaveTurnJournal, TurnJournal, type TurnJournalOptions } from './turn-journal.ts';

/**
 * The message id defaults to the content; a test passes its own when the row must match the
 * streamed answer.
 */
const row = (role: 'user' | 'assistant', content: string, messageId = content): ChatMessage => ({
  role,
  content,
  meta: { messageId },
});
const texts = (rows: ChatMessage[] | null) => rows?.map(({ content }) => content);

class WatchedStore extends SessionStore {
  /**
   * Records the content of each partial in order; undefined stands for a partial taken back.
   */
  readonly partials: (string | undefined)[] = [];
  isDiskFull = false;

  override writeTurnPartial(sessionId: string, startedAt: number, partial?: TurnPartial): Promise<void> {
    this.partials.push(partial?.content);
    return super.writeTurnPartial(sessionId, startedAt, partial);
  }

  override async appendSessionProgress(...args: Parameters<SessionStore['appendSessionProgress']>) {
    // Fails before anything is written, so the rows saved earlier stay on disk.
    if (this.isDiskFull) throw new Error('disk full');
    return super.appendSessionProgress(...args);
  }
}

function setup(t: TestContext, options?: TurnJournalOptions) {
  const store = new WatchedStore({ home: temporaryHome(t) });
  const history = new ConversationHistory();
  return { store, history, journal: new TurnJournal(store, 's', history, options) };
}

test('of many notes in one interval the latest is written, and its row takes its place', async (t) => {
  // The clock is mocked before setup because the journal picks up Date.now when it is constructed.
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'], now: 10_000 });
  const { store, history, journal } = setup(t);
  await journal.begin();
  history.append(row('user', 'Go'));
  const note = (content: string) => journal.notePartial(() => ({ content }));
  note('a');
  t.mock.timers.tick(0);
  // The three notes share one timer. The partial 'a' was written at 10,000, so the next is due at
  // 11,000 and takes the newest snapshot, 'abcd'.
  for (const content of ['ab', 'abc', 'abcd']) note(content);
  t.mock.timers.tick(999);
  // Waits for queued writes, so the check at 999 ms cannot pass merely because a write was still
  // under way.
  await journal.settled();
  assert.deepEqual(store.partials, ['a']);
  t.mock.timers.tick(1);
  await journal.settled();
  assert.deepEqual(store.partials, ['a', 'abcd']);

  // The row carries the id reserved for the streamed answer, so the partial needs no taking back.
  history.append(row('assistant', 'abcd', journal.currentRoundRowId()));
  // Its timer is still waiting when end() drops it, so it is never written.
  note('next round');
  await journal.end();
  assert.deepEqual(store.partials, ['a', 'abcd']);
  assert.deepEqual(texts(store.loadSession('s')), ['Go', 'abcd']);
});

test('a row that is not the streamed one takes the partial answer back', async (t) => {
  const { store, history, journal } = setup(t, { partialIntervalMs: 0 });
  await journal.begin();
  const written = Promise.withResolvers<void>();
  journal.notePartial(() => {
    // The snapshot is taken just before its write is queued. Resolving through setImmediate lets
    // that happen before the replacing row is appended.
    setImmediate(written.resolve);
    return { content: 'Half an ans' };
  });
  await written.promise;
  history.append(row('assistant', 'An error took its place'));
  await journal.end();
  assert.deepEqual(store.partials, ['Half an ans', undefined]);
});

test('what was recovered after a crash is saved before the next turn begins its own record', async (t) => {
  const { store, history, journal } = setup(t);
  await store.saveSession('s', [row('user', 'Tell me')]);
  const partial = { messageId: 'p', content: 'Once upon', updatedAt: 2 };
  mkdirSync(store.folders.folder('s'), { recursive: true });
  const record: TurnJournalRecord = { v: 1, startedAt: 1, partial };
  // Written by hand to stand for a host that ended mid-answer. The load below adds this partial to
  // the saved rows.
  writeFileSync(store.folders.inFlightTurn('s'), JSON.stringify(record));

  history.restore(store.loadSession('s')!);
  // begin() saves the recovered rows before it replaces this record; in the other order 'Once
  // upon' could be lost.
  await journal.begin();
  store.endTurnJournal('s'); // as if this host had ended too
  assert.deepEqual(texts(store.loadSession('s')), ['Tell me', 'Once upon']);
});

test('a conversation that turns to another session leaves the old one as it was', async (t) => {
  const { store, history, journal } = setup(t);
  history.restore([row('user', 'Old'), row('assistant', 'Yes')]);
  await journal.begin();
  // Has to come before clear(), while the history still holds the old rows. It also stops the
  // observer, so 'New' is not saved under the old session.
  leaveTurnJournal(history);
  history.clear();
  history.append(row('user', 'New'));
  await journal.end();
  assert.deepEqual(texts(store.loadSession('s')), ['Old', 'Yes']);
  // Even a journal that has left must close its record in end().
  assert.equal(store.isTurnJournalLive('s'), false);
});

test('a turn whose last rows could not be saved is repaired at the next load', async (t) => {
  const { store, history, journal } = setup(t);
  await journal.begin();
  history.append(row('user', 'Go'));
  // Makes sure that 'Go' is on disk before saving starts to fail.
  await journal.settled();
  store.isDiskFull = true;
  history.append(row('assistant', 'Done'));
  // The last append fails as well, so end() does not clear the record, and the next load can tell
  // that the turn is incomplete.
  await journal.end();
  const loaded = store.loadSession('s');
  assert.deepEqual(texts(loaded), ['Go', '']);
  assert.equal(loaded?.at(-1)?.meta?.interruptedBy, 'host-exit');
  // Loading again gives the same rows, so the repair adds its closing row only once.
  assert.deepEqual(store.loadSession('s'), loaded);
});
