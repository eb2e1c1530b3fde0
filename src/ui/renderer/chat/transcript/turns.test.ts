/*
 * Checks, without rendering, how a flat list of entries becomes turns, classes and parts, and
 * which prompt label and entry keys follow from it. Small factories build the entries, and many
 * expectations are compact strings that show the whole shape of a turn when a case fails. Two
 * tables drive the cases for the classes and for the prompt label.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { TranscriptEntry } from '../../../../shared/transcript-entries.ts';
import { latestUserPromptLabel } from './latest-user-prompt.ts';
import { classifyTranscriptEntries } from './transcript-classes.ts';
import { transcriptEntryKey } from './transcript-entry-key.ts';
import { partsOfTurn } from './turn-parts.ts';
import { deriveTurns } from './turns.ts';

/**
 * Picks the union member of one kind, so that a factory's extra fields are checked against that
 * entry type alone.
 */
type Of<Kind extends TranscriptEntry['kind']> = Extract<TranscriptEntry, { kind: Kind }>;

const user = (text = 'ask', more: Partial<Of<'user'>> = {}): TranscriptEntry => ({ kind: 'user', text, ...more });
const said = (more: Partial<Of<'assistant'>> = {}): TranscriptEntry => ({
  ...{ kind: 'assistant', text: 'said', streaming: false },
  ...more,
});
const thought: TranscriptEntry = { kind: 'reasoning', text: 'hm', streaming: false };
/**
 * The name doubles as the toolUseId, so review('b') belongs to the call made by tools('b').
 */
const tools = (...names: string[]): TranscriptEntry => ({
  ...{ kind: 'tool_group', groupId: 'g', groupIds: ['g'], status: 'done' },
  tools: names.map((name) => ({ toolUseId: name, name, displayOrder: 0, status: 'done' })),
});
const review = (toolUseId: string): TranscriptEntry => ({
  ...{ kind: 'permission_review', status: 'reviewing', toolName: 'bash', groupId: 'g', displayOrder: 0, createdAt: 1 },
  toolUseId,
});
const summary = { kind: 'turn_summary', turnDurationMs: 1 } as TranscriptEntry;

// The last column has one character per entry: the first letter of its class, such as i for
// intermediate or l for live, and a dash for an entry without one. An ask, a tool call and a text
// give '-if' when done, but '-ii' while running, as the text is not settled as the answer yet.
for (const [name, entries, streaming, classes] of [
  ['an answer after work', [user(), tools('a'), said()], false, '-if'],
  ['the same while it runs', [user(), tools('a'), said()], true, '-ii'],
  ['an answer alone', [user(), said()], false, '-f'],
  ['work without an answer', [user(), tools('a')], false, '-l'],
  ['work without an answer that was summarised', [user(), tools('a'), summary], false, '-i-'],
  ['text on the way', [user(), said({ phase: 'work' }), tools('a'), said()], false, '-iif'],
  ['two texts around work', [user(), said(), tools('a'), said()], false, '-iif'],
  ['an answer that was final before more came', [user(), said({ phase: 'final' }), said()], false, '-ff'],
  ['only the last turn runs', [user(), thought, said(), user(), thought], true, '-if-i'],
  ['entries before the first message', [said(), user()], false, 'f-'],
] as const) {
  test(`classes of ${name}`, () => {
    const { entryClassMap } = classifyTranscriptEntries(entries, streaming);
    assert.equal(entries.map((_, idx) => entryClassMap.get(idx)?.[0] ?? '-').join(''), classes);
  });
}

test('turns that did not change stay the same objects', () => {
  // Array.with copies the list and replaces one entry, so the first two turns still hold the very
  // same entry objects.
  const entries = [user('a'), said(), user('b'), said(), user('c'), said()];
  const turns = deriveTurns(entries);
  const next = deriveTurns(entries.with(5, said({ text: 'more' })), turns);
  assert.deepEqual(
    turns.map((turn, index) => turn === next[index]),
    [true, true, false],
  );
  // Without the first two entries, the turns that began at 2 and 4 begin at 0 and 2; a reused turn
  // must not keep its old start.
  const shorter = deriveTurns(entries.slice(2), turns);
  assert.deepEqual(
    shorter.map(({ start }) => start),
    [0, 2],
  );
});

const sketch = (entries: TranscriptEntry[], isLive: boolean, level: 'tools' | 'reasoning' | 'full' = 'full') => {
  const { parts } = partsOfTurn({ start: 0, entries }, isLive, level);
  // Every tool step has a review property, even if undefined, so its value is tested as well as
  // its presence.
  return parts.map((part) =>
    part.kind === 'entry'
      ? part.entry.kind
      : `${part.kind}(${part.steps.map((step) => step.kind + ('review' in step && step.review ? '+review' : '')).join()})`,
  );
};

test('the work of a turn is one group, and what the user should see stands outside', () => {
  const turn = [
    user(),
    thought,
    said({ phase: 'work' }),
    tools('a', 'b'),
    review('b'),
    said({ phase: 'final' }),
    summary,
  ];
  assert.deepEqual(sketch(turn, false), ['user', 'work(reasoning,text,tool,tool+review)', 'assistant']);
  // Each lower level drops one more kind of step, first the text on the way, then the reasoning.
  // The final answer stays at every level.
  assert.deepEqual(sketch(turn, false, 'reasoning'), ['user', 'work(reasoning,tool,tool+review)', 'assistant']);
  assert.deepEqual(sketch(turn, false, 'tools'), ['user', 'work(tool,tool+review)', 'assistant']);
  // A finished render_html call goes into open steps. The next call then starts a work group,
  // because a step joins only the part that is last and of the same kind.
  assert.deepEqual(sketch([user(), tools('render_html'), tools('a'), said()], false), [
    ...['user', 'steps(tool)', 'work(tool)', 'assistant'],
  ]);
  // No call in the turn has this id, so the review is a step of its own.
  assert.deepEqual(sketch([user(), review('not called yet')], true), ['user', 'work(review)']);
});

test('the text that a running turn ends with stands where its answer will stand', () => {
  const growing = said({ streaming: true });
  // The text is still classed as intermediate here; it stands alone only because it is the last
  // visible entry of a live turn.
  assert.deepEqual(sketch([user(), tools('a'), growing], true), ['user', 'work(tool)', 'assistant']);
  // With a tool call after it, the text is no longer last and folds into the work.
  assert.deepEqual(sketch([user(), said(), tools('a')], true), ['user', 'work(text,tool)']);
  const waiting = partsOfTurn(
    { start: 0, entries: [user(), said({ phase: 'status', text: 'Retrying' })] },
    true,
    'full',
  );
  // The one part is the user's message; a status text makes no part and is handed over separately.
  assert.deepEqual([waiting.parts.length, waiting.statusText], [1, 'Retrying']);
});

const trigger = (importedAt: number): TranscriptEntry => ({
  ...{ kind: 'imported_trigger', sessionId: 's', source: 'app:x', prompt: '', summary: '', toolCallCount: 0 },
  importedAt: new Date(importedAt).toISOString(),
});

// The cases are judged against the time 10 passed below: a message queued at 20 is passed over,
// one queued at 5 is taken. Undefined means that there is no label. White space is collapsed, and
// 90 characters are cut to 80.
for (const [name, entries, label] of [
  ['the latest question', [user('first'), said(), user(' two\n words ')], 'two words'],
  ['a message that was queued later', [user('asked'), user('later', { injectHint: 'queue', createdAt: 20 })], 'asked'],
  ['a message that was queued before', [user('asked'), user('then', { injectHint: 'queue', createdAt: 5 })], 'then'],
  ['a resumed turn', [user('asked'), user('go on', { resumesInterruptedTurn: true })], 'asked'],
  ['a report', [user('asked'), user('report', { injectHint: 'sub-agent', createdAt: 5 })], undefined],
  ['a turn of somebody else', [user('asked'), trigger(5)], undefined],
  ['a later turn of somebody else', [user('asked'), trigger(20)], 'asked'],
  ['a long question', [user('x'.repeat(90))], 'x'.repeat(80)],
] as const) {
  test(`the prompt of the running turn: ${name}`, () => assert.equal(latestUserPromptLabel(entries, 10), label));
}

test('the key of an entry changes with what it shows', () => {
  // All six share index 1, so their keys can differ only through kind and content.
  const keys = [said(), said({ text: 'other' }), said({ streaming: true }), thought, tools('a'), tools('b')].map(
    (entry) => transcriptEntryKey({ entry, idx: 1 }),
  );
  assert.equal(new Set(keys).size, keys.length);
  // A newly built but equal entry gets the same key, so the key does not hang on object identity.
  assert.equal(transcriptEntryKey({ entry: said(), idx: 1 }), keys[0]);
  assert.notEqual(transcriptEntryKey({ entry: said(), idx: 1, starred: true }), keys[0]);
  // The key of a user message holds its index and kind but not its text.
  assert.equal(transcriptEntryKey({ entry: user(), idx: 4 }), '4:user');
});
