/*
 * Pins down how the transcript list changes under each kind of chat report, from a single streamed
 * text up to a whole stored session. Inputs are mostly frozen, so a function that writes into its
 * list throws. Results are compared by identity where nothing should change and by deep equality
 * where something should. The clock is mocked, which makes created times and durations exact
 * numbers. Small builders for entries, frames and stored rows keep each case down to the fields
 * that matter to it.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, mock, test } from 'node:test';
import {
  appendPendingUserEntry,
  applyReasoningDelta,
  applyTerminalError,
  applyToolEnd,
  applyToolStart,
  applyToolStreamFrame,
  clearTurnInterrupted,
  confirmUserEntry,
  finalizeAssistant,
  finalizeReasoning,
  historyToEntries,
  markTurnInterrupted,
  removeStreamingStatus,
  type TranscriptEntries,
  type TranscriptEntry,
  upsertPermissionReview,
  upsertStreamingText,
} from './chat-stream-state.ts';
import type { ToolStreamFrame } from './chat-stream-state/stream-frames.ts';
import type { TranscriptDisplayMessage } from './transcript-display-message.ts';

const user: TranscriptEntry = { kind: 'user', text: 'hi' };
/**
 * The extra fields are spread last, so a case can add a phase or a mark and could also override a
 * default.
 */
const streaming = (text: string, more = {}): TranscriptEntry => ({ kind: 'assistant', text, streaming: true, ...more });
const said = (text: string, more = {}): TranscriptEntry => ({ kind: 'assistant', text, streaming: false, ...more });
const status = streaming('waiting', { phase: 'status' });
/**
 * Stands for tool work in a turn. Closing an answer looks only at the kind of this entry, so the
 * empty list of tools is enough.
 */
const group = { kind: 'tool_group', groupId: 'g', groupIds: ['g'], status: 'done', tools: [] } as const;
const usage = { turnDurationMs: 1, toolCount: 0, cumulativeToolMs: 0, tokensIn: 5, freshInputTokens: 5, tokensOut: 1 };

/** A reducer that writes into its input throws on these. */
function frozen(...entries: TranscriptEntry[]): TranscriptEntries {
  // The freeze is shallow. It covers the list and each entry, but not a list nested in an entry,
  // such as the tools of a group.
  for (const entry of entries) Object.freeze(entry);
  return Object.freeze(entries);
}

// Only Date is mocked. It stands at 1000 until a test ticks it, and each test starts from 1000
// again whatever the one before did.
beforeEach(() => mock.timers.enable({ apis: ['Date'], now: 1000 }));
afterEach(() => mock.timers.reset());

// Each row is the rest of a turn in which a status line has no place. The last row gets there by
// another way: a streaming status line does leave room for a new one, but text and phase are
// already the same, so there is nothing to write.
for (const [name, turn] of [
  ['a finished turn', [{ kind: 'turn_summary', ...usage }]],
  ['a final answer', [said('done', { phase: 'final' })]],
  ['a failure', [said('no', { terminalError: true })]],
  ['an interrupted answer', [said('half', { interrupted: true })]],
  ['a streaming answer', [streaming('real')]],
  ['streaming reasoning', [{ kind: 'reasoning', text: 'hm', streaming: true }]],
  ['the same status line', [streaming('retry', { phase: 'status' })]],
] as [string, TranscriptEntry[]][]) {
  test(`a status line changes nothing beside ${name}`, () => {
    const entries = frozen(user, ...turn);
    // Strict equality of two lists means the same reference. An equal copy would fail here, and
    // would look like a change to callers.
    assert.equal(upsertStreamingText(entries, 'retry', 'status'), entries);
  });
}

test('the answer takes over the status line, in place, and only in its own turn', () => {
  const entries = frozen(user, status, group);
  // The expected answer has no phase key, and strict deep equality tells a missing key from an
  // undefined one. So the phase of the status line has to be dropped, not set to undefined.
  assert.deepEqual(upsertStreamingText(entries, 'Hello'), [user, streaming('Hello'), group]);
  // Here the status line stands before the user entry and so belongs to an earlier turn. The
  // search begins at the current turn, finds nothing and adds a new answer at the end.
  assert.deepEqual(upsertStreamingText(frozen(status, user), 'Hello'), [status, user, streaming('Hello')]);
  assert.deepEqual(removeStreamingStatus(entries), [user, group]);
});

test('reasoning drops the status line, stands before the answer and keeps the time it took', () => {
  // Empty reasoning still removes the status line, but opens no entry of its own.
  assert.deepEqual(applyReasoningDelta(frozen(user, status), ''), [user]);
  // Created at 1000 and placed before the answer, although the answer began to stream first.
  let entries = applyReasoningDelta(frozen(user, streaming('answer')), 'why');
  mock.timers.tick(3000);
  entries = applyReasoningDelta(entries, 'why not');
  // The clock now reads 13000, but the last reasoning came at 4000. The duration is 4000 - 1000 =
  // 3000, so the wait before closing is not counted. The text passed to the closing call loses to
  // the text that streamed.
  mock.timers.tick(9000);
  assert.deepEqual(finalizeReasoning(entries, 'ignored'), [
    user,
    { kind: 'reasoning', text: 'why not', streaming: false, durationMs: 3000 },
    streaming('answer'),
  ]);
  // Nothing streamed, so the stored thought becomes a closed entry, without a duration because no
  // start was measured.
  assert.deepEqual(finalizeReasoning(frozen(user), 'stored'), [
    user,
    { kind: 'reasoning', text: 'stored', streaming: false },
  ]);
});

// Each row holds the list before, the closing text, the options and the list after. The time 1000
// appears only where a streaming answer is closed, because that path falls back on the clock; an
// answer that never streamed gets no time unless the options bring one. In the status row the
// streamed text "waiting" wins over the passed "x", while an override wins over both even when it
// is empty.
for (const [name, before, text, options, after] of [
  ['an empty answer goes', [user, streaming('')], '', {}, [user]],
  [
    'an empty answer stays in a turn with tools',
    [user, streaming(''), group],
    '',
    {},
    [user, said('', { createdAt: 1000 }), group],
  ],
  ['tools of the next turn do not keep it', [streaming(''), user, group], '', {}, [user, group]],
  ['an override empties what streamed', [user, streaming('[x]')], 'x', { overrideText: '' }, [user]],
  ['a status phase is cleared', [status], 'x', {}, [said('waiting', { createdAt: 1000 })]],
  ['an answer that never streamed is added', [user], 'x', { phase: 'final' }, [user, said('x', { phase: 'final' })]],
  [
    'an answer cut by the end of the host is shown though empty',
    [user],
    '',
    { restored: true, interrupted: true, interruptedBy: 'host-exit' },
    [user, said('', { restored: true, interrupted: true, interruptedBy: 'host-exit' })],
  ],
] as [string, TranscriptEntry[], string, object, TranscriptEntry[]][]) {
  test(`closing an answer: ${name}`, () => {
    assert.deepEqual(finalizeAssistant(frozen(...before), text, options), after);
  });
}

test('a failure replaces the streaming answer, but keeps the text of one that the user stopped', () => {
  // The failure takes the place of the status line and sheds its phase. No thought is passed, so
  // no reasoning entry appears before it.
  assert.deepEqual(applyTerminalError(frozen(user, status), 'No key', '', 'stream-error'), [
    user,
    said('No key', { terminalError: true, systemNotice: 'stream-error' }),
  ]);
  // The stop only marks the answer, which goes on streaming. The error that follows closes it, and
  // its message "aborted" is not shown because "half" is kept.
  const stopped = markTurnInterrupted(frozen(user, streaming('half')));
  assert.deepEqual(applyTerminalError(stopped, 'aborted'), [
    user,
    said('half', { interrupted: true, terminalError: true }),
  ]);
});

test('a stop marks the answer of the running turn, across guidance, and can be withdrawn', () => {
  // The inject hint is what makes this user entry guidance. Without it the entry would start a new
  // turn and hide the answer before it.
  const guidance: TranscriptEntry = { kind: 'user', text: 'faster', injectHint: 'queue' };
  const running = frozen(user, streaming('half'), guidance);
  const marked = markTurnInterrupted(running);
  assert.deepEqual(marked, [user, streaming('half', { interrupted: true }), guidance]);
  // A second stop finds the mark already set and hands back the same list.
  assert.equal(markTurnInterrupted(marked), marked);
  // Deep equality with the first list shows that the mark is removed as a key and does not stay
  // behind as false or undefined.
  assert.deepEqual(clearTurnInterrupted(marked), running);

  // In the first list the answer was finished before the guidance came, in the second a plain user
  // entry ends the search, and the third is empty. None has an answer to mark or to clear.
  for (const nothingRuns of [frozen(user, said('whole'), guidance), frozen(said('old'), user), frozen()]) {
    assert.equal(markTurnInterrupted(nothingRuns), nothingRuns);
    assert.equal(clearTurnInterrupted(nothingRuns), nothingRuns);
  }
});

const tool = { toolName: 'shell', displayOrder: 0 };
/**
 * Feeds the frames in order, each into the list that the one before it gave.
 */
const frames = (entries: TranscriptEntries, ...list: ToolStreamFrame[]) => list.reduce(applyToolStreamFrame, entries);

test('tool rounds with nothing between them share one entry, which runs until its last call ends', () => {
  const start = (groupId: string, toolUseId: string) =>
    ({ type: 'tool_start', groupId, toolUseId, input: {}, ...tool }) as const;
  const end = (groupId: string, toolUseId: string, more = {}) =>
    ({ type: 'tool_end', groupId, toolUseId, result: 'ok', isError: false, durationMs: 7, ...tool, ...more }) as const;
  // Exactly as long as the live output that a call keeps, so any further character has to push out
  // an older one.
  const output = { type: 'tool_output', groupId: 'g2', toolUseId: 'b', text: 'x'.repeat(65_536), ...tool } as const;

  // Both groups start with no other entry between them and so share one. Call "a" ends while "b"
  // still runs, which must not end the entry.
  let entries = frames(
    frozen(user, status),
    start('g1', 'a'),
    start('g2', 'b'),
    end('g1', 'a', { cancelled: true, isError: true }),
  );
  entries = frames(entries, output, { ...output, text: 'last line' });
  const running = entries[1]!;
  // Two entries are left, the user and the tools, so the first tool start also removed the status
  // line.
  assert.ok(running.kind === 'tool_group' && entries.length === 2);
  assert.deepEqual(running.groupIds, ['g1', 'g2']);
  assert.equal(running.status, 'running');
  // The frame was marked both as cancelled and as an error, and cancelled wins.
  assert.deepEqual(running.tools[0], {
    toolUseId: 'a',
    name: 'shell',
    displayOrder: 0,
    status: 'cancelled',
    input: {},
    result: 'ok',
    durationMs: 7,
  });
  // The two outputs have 65,536 + 9 = 65,545 characters. The oldest 9 are dropped and the newest
  // text stays at the end.
  assert.equal(running.tools[1]!.liveOutput?.length, 65_536);
  assert.ok(running.tools[1]!.liveOutput.endsWith('xlast line'));

  entries = frames(entries, end('g2', 'b'));
  assert.equal(entries[1]!.kind === 'tool_group' && entries[1].status, 'done');
  assert.equal(frames(entries, output), entries, 'output behind the end is late');
  // No entry holds group "g9", so an end that names it changes nothing, even with a known call id.
  assert.equal(frames(entries, end('g9', 'b')), entries);
  // The answer between them keeps the new round from joining the old group. The list is then user,
  // tools, answer and a second tools entry.
  assert.equal(frames([...entries, said('so')], start('g3', 'c')).length, 4);
});

test('a review keeps one entry for each call', () => {
  const review = { toolName: 'shell', groupId: 'g', toolUseId: 'a' };
  const reviewing = upsertPermissionReview(frozen(user), { ...review, status: 'reviewing', reason: '' });
  mock.timers.tick(500);
  // The verdict updates the first entry where it stands, before the group. It keeps the created
  // time 1000 although the clock reads 1500, and the empty reason of the first call leaves no key
  // behind.
  assert.deepEqual(
    upsertPermissionReview([...reviewing, group], { ...review, status: 'auto_approved', verdictLevel: 'low' }),
    [
      user,
      {
        kind: 'permission_review',
        ...review,
        displayOrder: 0,
        createdAt: 1000,
        status: 'auto_approved',
        verdictLevel: 'low',
      },
      group,
    ],
  );
});

/**
 * Fifteen characters, one over the limit of a label, so it is shown as thirteen and an ellipsis.
 */
const LONG = '123456789012345';
// The last column holds the expected rows. An empty list means an entry that is marked as
// dismissed, while undefined means that no entry is made at all.
for (const [name, result, rows] of [
  ['a choice and typed text', { answers: [{ choice: 'A', freeText: ' x ' }] }, [['Which?', 'Selected: A / Typed: x']]],
  ['several choices', { answers: [null, { choices: ['A', ' ', 'B '] }] }, [['1234567890123…', 'Selected: A, B']]],
  ['an answer without a question', { answers: [{}, {}, { freeText: 'x' }] }, [['Answer 3', 'Typed: x']]],
  ['a dismissal', { dismissed: true }, []],
  ['no answers', { answers: [{ choice: ' ' }] }, undefined],
  ['a list', [], undefined],
] as [string, unknown, [string, string][] | undefined][]) {
  test(`the answer to a question is shown once: ${name}`, () => {
    const call = { groupId: 'g', toolUseId: 'q' };
    // Only two questions, so a third answer has none to take its label from and is called "Answer
    // 3" by its place.
    const input = { questions: [{ question: 'Which?' }, { question: LONG }] };
    const asked = applyToolStart(frozen(user), { ...call, name: 'ask_user_question', input });
    const ended = applyToolEnd(asked, { ...call, result: JSON.stringify(result) });
    const dismissed = rows?.length === 0 ? { dismissed: true } : {};
    const labelled = rows?.map(([label, value]) => ({ label, value }));
    const expected = { kind: 'ask_user_answer', sourceToolUseId: 'q', ...dismissed, rows: labelled };
    // The first two entries are the user and the tool group; the answer to the question is added
    // behind them.
    assert.deepEqual(ended.slice(2), rows ? [expected] : []);
    // The same end arriving twice must not add a second answer entry.
    assert.equal(applyToolEnd(ended, { ...call, result: JSON.stringify(result) }).length, ended.length);
  });
}

test('the host confirms the entry of its send; what it or the queue sent is added', () => {
  // Both sends carry the same text, so only the request id can tell which entry the host confirms.
  const pending = appendPendingUserEntry(
    appendPendingUserEntry([], 'same', undefined, false, 's1'),
    'same',
    'queue',
    true,
    's2',
  );
  const confirmed = confirmUserEntry(pending, { text: 'same', messageId: 'm1', sendRequestId: 's1' });
  // The confirmed entry gains its message id and holds nothing else of the pending send. The
  // queued one is left as it was.
  assert.deepEqual(confirmed, [{ kind: 'user', text: 'same', createdAt: 1000, messageId: 'm1' }, pending[1]]);
  // A repeated confirmation is known by its message id and changes nothing.
  assert.equal(confirmUserEntry(confirmed, { text: 'same', messageId: 'm1', sendRequestId: 's1' }), confirmed);
  assert.deepEqual(confirmUserEntry(confirmed, { text: 'from the host', messageId: 'm3' }).slice(2), [
    { kind: 'user', text: 'from the host', createdAt: 1000, messageId: 'm3' },
  ]);
});

/**
 * The cast lets a row carry only the fields that its test is about.
 */
const row = (index: number, role: TranscriptDisplayMessage['role'], content: string, more = {}) =>
  ({ index, role, content, ...more }) as TranscriptDisplayMessage;

test('a stored session comes back as it streamed', () => {
  const call = (id: string) => ({ id, name: 'shell', input: {} });
  // Row 3 names no call, so it gets an id from its index and the third place behind "a" and "b".
  // Row 5 ends call "b" after the next user entry has begun a new turn, and must still reach the
  // group of the earlier turn.
  const entries = historyToEntries([
    row(0, 'user', 'raw', { displayText: 'build it', messageId: 'm0' }),
    row(1, 'assistant', 'On it', { thought: 'hm', toolCalls: [call('a'), call('b')] }),
    row(2, 'tool_result', 'fine', { toolUseId: 'a', toolDisplay: { durationMs: 3 } }),
    row(3, 'tool_result', 'odd', {}),
    row(4, 'user', 'next', { subAgentReport: { title: 'Scout' } }),
    row(5, 'tool_result', 'late', { toolUseId: 'b', isError: true }),
    row(6, 'assistant', '[[checkpoint]]', { turnSummary: { ...usage, subscriptionUsage: [{ provider: 'none' }] } }),
  ]);
  assert.deepEqual(entries[0], { kind: 'user', text: 'build it', restored: true, messageId: 'm0' });
  // One tool group only: neither the unnamed result nor the late one opens another.
  assert.deepEqual(
    entries.map((entry) => entry.kind),
    ['user', 'reasoning', 'assistant', 'tool_group', 'user', 'assistant', 'turn_summary'],
  );
  const tools = entries[3]!.kind === 'tool_group' ? entries[3].tools : [];
  assert.deepEqual(
    tools.map((each) => [each.toolUseId, each.name, each.displayOrder, each.status, each.result]),
    [
      ['a', 'shell', 0, 'done', 'fine'],
      ['b', 'shell', 1, 'error', 'late'],
      ['hist-tool-3', 'tool', 2, 'done', 'odd'],
    ],
  );
  // The text of the last row is nothing but a directive, so the stock sentence takes its place.
  // The subscription usage with provider "none" does not reach the summary entry.
  assert.deepEqual(entries.slice(4), [
    { kind: 'user', text: 'next', restored: true, injectHint: 'sub-agent', subAgentTitle: 'Scout' },
    said('The model gave no answer.', { restored: true }),
    { kind: 'turn_summary', ...usage },
  ]);
});

test('behind a compaction only newer turns tell how full the context is', () => {
  // The created time decides whether the usage counts. The checkpoint is at 10, so the answer from
  // 5 loses its summary and the answer from 11 keeps it; both texts are shown.
  const answer = (index: number, createdAt: number) => row(index, 'assistant', 'a', { createdAt, turnSummary: usage });
  const checkpointMeta = { removedMessages: 4, freedTokens: 9, contextTokensAfter: 70.9 };
  const entries = historyToEntries([
    row(0, 'user', '', { createdAt: 10, checkpointMeta }),
    answer(1, 5),
    answer(2, 11),
  ]);
  assert.deepEqual(
    entries.map((entry) => entry.kind),
    ['checkpoint', 'context_usage', 'assistant', 'assistant', 'turn_summary'],
  );
  // The estimate 70.9 is cut down to the whole number 70.
  assert.deepEqual(entries[1], { kind: 'context_usage', tokensIn: 70, source: 'compact-estimate' });
});

test('a trigger is shown as such only when its source is one of ours', () => {
  // The summary is 3000 characters long, which is over the cap of 2000.
  const trigger = { sessionId: 's', prompt: 'p', summary: 'x'.repeat(3000), toolCallCount: 1, importedAt: 'now' };
  const imported = (source: string) => row(0, 'user', 'text', { importedTrigger: { ...trigger, source } });
  const envelope = '<app-message source="app:mail">\nNew mail\n</app-message>';
  const [known, again, ...others] = historyToEntries([
    imported('overlay:mail'),
    imported('overlay:mail'),
    imported('evil'),
    row(3, 'user', envelope),
  ]);
  assert.equal(known!.kind === 'imported_trigger' && known.summary.length, 2000);
  // The repeated trigger belongs to a session already shown and is left out. The second entry is
  // therefore the row with the unknown source, shown as a plain user entry.
  assert.deepEqual(again, { kind: 'user', text: 'text', restored: true });
  // This row has no trigger record, so its entry is read from the envelope. The session id comes
  // from row index 3, and the missing created time becomes the epoch.
  assert.deepEqual(others, [
    {
      kind: 'imported_trigger',
      sessionId: 'history-imported-3',
      source: 'app:mail',
      prompt: envelope,
      summary: 'New mail',
      toolCallCount: 0,
      importedAt: '1970-01-01T00:00:00.000Z',
    },
  ]);
});
