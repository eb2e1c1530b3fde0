/*
 * Tests the transcript and its search in a simulated page, without layout. Small builders make
 * entries, show wraps them in a transcript, and most tests draw once and then draw again with
 * changed props to see what follows. Clicks are recorded in lists, so that order and arguments are
 * compared together. The search is tested as a bare hook, and the cost of a turn as a plain
 * function.
 */
import { act, cleanup, fireEvent, render, renderHook, screen } from '@testing-library/react';
import assert from 'node:assert/strict';
import { afterEach, mock, test } from 'node:test';
import { installModelCatalog } from '../../../../shared/models/catalog.ts';
import type { TranscriptEntry } from '../../../../shared/transcript-entries.ts';
import type { TurnSummary } from '../../../../shared/turn-summary.ts';
import { I18nContextProvider } from '../../i18n-provider.tsx';
import { turnCost } from './entries/turn-cost.tsx';
import { Transcript } from './transcript.tsx';
import type { TranscriptProps } from './transcript-props.ts';
import { useTranscriptSearch } from './transcript-search.ts';

// Takes down what a test has drawn; otherwise the texts of one test would be found by the queries
// of the next.
afterEach(() => {
  cleanup();
  mock.restoreAll();
});
// An empty catalog is installed while the module loads, before the first test draws anything.
installModelCatalog({ schemaVersion: 1, providers: {} } as never);

/**
 * The text doubles as the message id, so two messages with the same text need an id given by hand.
 */
const user = (text: string, messageId = text): TranscriptEntry => ({ kind: 'user', text, messageId });
/**
 * The extra fields are spread last and so replace the defaults, as with phase "work" in the search
 * test.
 */
const answer = (text: string, more: object = {}): TranscriptEntry => ({
  ...{ kind: 'assistant', text, streaming: false, phase: 'final', messageId: `a-${text}` },
  ...more,
});
const thought = (text: string, durationMs: number): TranscriptEntry => ({
  ...{ kind: 'reasoning', text, streaming: false, durationMs },
});
/**
 * 61,000 milliseconds is the "1m 1s" looked for below.
 */
const summary = { turnDurationMs: 61_000, freshInputTokens: 1, tokensOut: 1 } as TurnSummary;

const show = (props: Partial<TranscriptProps> & Pick<TranscriptProps, 'entries'>) => (
  <Transcript streaming={false} currentSessionId="s" {...props} />
);

test('a turn shows its work while it runs, and folds it when it ends', () => {
  // A thought of 999 milliseconds is labelled without a duration; the same thought with 1000 reads
  // "Thought for 1.0s" further down.
  const entries = [user('go'), thought('hm', 999)];
  const { rerender } = render(show({ entries, streaming: true }));
  assert.ok(screen.getByText('Working'));
  assert.ok(screen.getByText('Thought'));
  fireEvent.click(screen.getByText('Working'));
  assert.equal(screen.queryByText('Thought'), null);
  // The second click opens the group again, so that the fold checked next comes from the end of
  // the turn and not from the reader.
  fireEvent.click(screen.getByText('Working'));
  const finished = [...entries, answer('done')];
  // The summary is found by the index of the turn's first entry, here 0.
  rerender(show({ entries: finished, turnSummaryByTurnStart: new Map([[0, summary]]) }));
  assert.equal(screen.queryByText('Thought'), null);
  fireEvent.click(screen.getByText('Worked for 1m 1s'));
  assert.ok(screen.getByText('Thought'));
  // Forced open, the work shows without a click.
  rerender(show({ entries: [user('go'), thought('hm', 1000), answer('done')], workGroupsForceOpen: true }));
  assert.ok(screen.getByText('Thought for 1.0s'));
});

test('an answer says how it ended, also when only that changes', () => {
  const shown = (more: object) => show({ entries: [user('go'), answer('half', more)] });
  // Text and message id stay the same through the loop and just the flags differ, so a view that
  // compared no more than the text would keep its old notice.
  const { rerender } = render(shown({}));
  for (const [more, text] of [
    [{ interrupted: true }, 'Stopped by user'],
    [{ interrupted: true, interruptedBy: 'host-exit' }, 'Interrupted — Qor closed'],
    [{ systemNotice: 'context-error' }, 'System Notice — Model Limit Exceeded'],
    [{ terminalError: true }, 'System Notice — Request Not Completed'],
    [{ systemNotice: 'stream-error', restored: true }, 'Error from a previous session'],
    [{ terminalError: true, noticePaneTabId: 'terminal:0badcafe-1' }, 'This conversation is open in a terminal.'],
  ] as const) {
    rerender(shown(more));
    assert.ok(screen.getByText(text));
  }
  // Here the notice comes from a summary entry behind the answer, not from a flag on the answer.
  const ended = { kind: 'turn_summary', ...summary, cutAtLengthLimit: true } as const;
  rerender(show({ entries: [user('go'), answer('half'), ended] }));
  assert.ok(screen.getByText("The answer was cut at the model's length limit."));
});

test('actions name their message, and a message is edited in its place', () => {
  const calls: unknown[] = [];
  const entries = [user('first'), answer('one'), user('second'), answer('two')];
  const actions = {
    // The entry at index 1 counts as starred, so its button is the one labelled "Unpin".
    isEntryStarred: ({ idx }: { idx: number }) => idx === 1,
    onFork: ({ idx }: { idx: number }) => calls.push(['fork', idx]),
    onToggleStar: ({ idx }: { idx: number }) => calls.push(['star', idx]),
    onReturnHere: ({ idx }: { idx: number }) => calls.push(['return', idx]),
  };
  const edit = (editingEntryIdx: number | null) => ({
    editingEntryIdx,
    setEditingEntryIdx: (idx: number | null) => calls.push(['edit', idx]),
    onEditSave: ({ idx }: { idx: number }, text: string) => calls.push(['save', idx, text]),
  });
  const { rerender } = render(show({ entries, actions, edit: edit(null) }));
  // Fork buttons belong to the answers at 1 and 3, so the second is entry 3. "Return here" and
  // "Edit" belong to the user messages at 0 and 2.
  fireEvent.click(screen.getAllByLabelText('Fork')[1]!);
  fireEvent.click(screen.getByLabelText('Unpin'));
  fireEvent.click(screen.getAllByLabelText('Return here')[0]!);
  fireEvent.click(screen.getAllByLabelText('Edit')[1]!);
  // The click on "Edit" merely reports index 2; the field appears when the owner passes that index
  // back.
  rerender(show({ entries, actions, edit: edit(2) }));
  const field = screen.getByLabelText('Edit your message');
  fireEvent.change(field, { target: { value: '둘' } });
  // This Enter ends the composing of a Korean syllable and must not save. The list below holds a
  // single save, from the plain Enter after it.
  fireEvent.keyDown(field, { key: 'Enter', isComposing: true });
  fireEvent.keyDown(field, { key: 'Enter' });
  assert.deepEqual(calls, [
    ['fork', 3],
    ['star', 1],
    ['return', 0],
    ['edit', 2],
    ['save', 2, '둘'],
  ]);

  // A range end of 2 keeps entries 0 and 1, so "second" at index 2 is gone. An earlier state
  // cannot be edited either, which removes the button.
  rerender(show({ entries, actions, edit: edit(null), viewMode: { compactNum: 1, slicedRangeEnd: 2 } }));
  assert.equal(screen.queryByText('second'), null);
  assert.equal(screen.queryByLabelText('Edit'), null);
});

test('a checkpoint can be viewed and branched from, unless only its contents were shortened', () => {
  const calls: unknown[] = [];
  const actions = {
    handleEnterView: (num: number) => calls.push(['view', num]),
    handleBranchFrom: (num: number) => calls.push(['branch', num]),
  };
  // Everything but the status is the same in both marks, so the status alone decides whether the
  // actions are offered.
  const mark = (compactStatus: string): TranscriptEntry => ({
    ...{ kind: 'checkpoint', removedMessages: 4, freedTokens: 9, compactNum: 2, compactStatus },
  });
  const { rerender } = render(show({ entries: [user('a'), mark('summarized'), user('b')], actions }));
  fireEvent.click(screen.getByTestId('ck-btn-view'));
  fireEvent.click(screen.getByTestId('ck-btn-fork'));
  assert.deepEqual(calls, [
    ['view', 2],
    ['branch', 2],
  ]);
  // The divider is still drawn, but without its actions, although the handlers are passed as
  // before.
  rerender(show({ entries: [user('a'), mark('content_truncated')], actions }));
  assert.ok(screen.getByTestId('checkpoint-divider'));
  assert.equal(screen.queryByTestId('checkpoint-actions'), null);
});

test('a pointer into the changes of a turn is a button in the message', () => {
  const opened: string[] = [];
  // The pointer stands inside a sentence, so it has to be cut out of the text around it. The
  // button shows just path and lines.
  const text = 'See [File #1 — path: "src/a.ts" — lines: 3-9 — turn: "t1" — hunk: null], please';
  const { rerender } = render(show({ entries: [user(text)], onPreviewTarget: ({ path }) => opened.push(path) }));
  fireEvent.click(screen.getByText('src/a.ts:3–9'));
  assert.deepEqual(opened, ['src/a.ts']);
  const broken = text.replace('3-9', '9-3');
  rerender(show({ entries: [user(broken)], onPreviewTarget: () => {} }));
  assert.ok(screen.getByText(broken));
});

test('the search finds what the transcript shows, and nothing else', () => {
  // Two turns: entries 0 to 3 and entries 4 to 5. Entry 3 does not contain the word and so is in
  // none of the lists below.
  const entries = [
    user('Find a lock'),
    thought('a lock?', 1),
    answer('LOCK', { phase: 'work' }),
    answer('no'),
    user('lock'),
    thought('lock', 1),
  ];
  const search = renderHook(
    ({ level, streaming }) => useTranscriptSearch(entries, { processingDisplayLevel: level, streaming }),
    {
      initialProps: { level: 'full' as 'full' | 'reasoning' | 'tools', streaming: false },
    },
  );
  const now = () => search.result.current;
  act(() => now().changeQuery('lock'));
  // Case is ignored at first, so "LOCK" at 2 counts as well.
  assert.deepEqual(now().matches, [0, 1, 2, 4, 5]);
  search.rerender({ level: 'full', streaming: true });
  // While the last turn runs, its thought at 5 is a running step and drops out. The thought at 1
  // stays, because its turn has ended.
  assert.deepEqual(now().matches, [0, 1, 2, 4]);
  search.rerender({ level: 'reasoning', streaming: false });
  // At this level the working answer at 2 is hidden, while both thoughts remain.
  assert.deepEqual(now().matches, [0, 1, 4, 5]);
  search.rerender({ level: 'tools', streaming: false });
  // Here the thoughts go too, which leaves the two user messages.
  assert.deepEqual(now().matches, [0, 4]);

  // With two matches, a step back from 0 wraps to 1, and the step forward after it wraps to 0
  // again.
  act(() => now().prevMatch());
  assert.equal(now().matchIdx, 1);
  act(() => now().nextMatch());
  assert.equal(now().matchIdx, 0);
  // The query is set but the bar was never opened, so nothing is highlighted yet.
  assert.deepEqual([now().open, now().highlight], [false, '']);
  // Position 9 is brought down to the last match, 1, and the jump opens the bar.
  act(() => now().jumpToMatch(9));
  assert.deepEqual([now().open, now().highlight, now().matchIdx], [true, 'lock', 1]);
  act(() => now().toggleCase());
  // With case respected just entry 2 has "LOCK", and the current level hides it, so no match is
  // left.
  act(() => now().changeQuery('LOCK'));
  assert.deepEqual(now().matches, []);
  // A step without matches must leave the position at 0 and not make it NaN.
  act(() => now().nextMatch());
  assert.equal(now().matchIdx, 0);
  act(() => now().closeOverlay());
  assert.equal(now().query, '');
});

test('a turn costs what its models cost, when all their prices are known', () => {
  // Each model reads a million tokens and writes none, so at 2 per million it costs 2, and two
  // models cost 4.
  const usage = (vendorModel: string, pricing?: unknown) => ({
    ...{ vendorProvider: 'openai', vendorModel, pricing },
    tokenUsage: { inputTokens: 1_000_000, outputTokens: 0 },
  });
  const rates = { inputPer1M: 2, outputPer1M: 4 };
  const known = usage('a', { source: 'user', rates });
  // The first model carries its price in its usage; the others are looked up here, where "b" has a
  // price and "c" has none.
  const prices = (_: string, model: string) =>
    model === 'b' ? ({ source: 'user', rates } as const) : ({ source: 'unknown' } as const);
  assert.equal(turnCost({ ...summary, usageByModel: [known, usage('b')] }, prices), 4);
  // One unknown price makes the whole cost undefined, rather than a sum that leaves a model out.
  assert.equal(turnCost({ ...summary, usageByModel: [known, usage('c')] }, prices), undefined);
  // Usage under a subscription leaves the cost undefined too, though the price of the one model is
  // known.
  assert.equal(turnCost({ ...summary, usageByModel: [known], subscriptionUsage: [{} as never] }, prices), undefined);
});

test('durations are Korean in Korean', () => {
  // No answer follows the thought and nothing runs, so it can be read without opening a group.
  const entries = [user('go'), thought('hm', 2_000)];
  render(
    <I18nContextProvider locale="ko" setLocale={() => {}}>
      {show({ entries })}
    </I18nContextProvider>,
  );
  // 2,000 milliseconds become 2.0 with the Korean unit. The pattern leaves the words around it
  // open.
  assert.ok(screen.getByText(/2\.0초/));
});
