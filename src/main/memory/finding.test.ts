/*
 * Checks how notes are found for a message and how many of them fit. The first tests call the
 * search and selection functions directly with notes made by `note`; the later ones go through a
 * whole memory from `startMemory`, where scopes, overviews and deletion play together.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { estimateTokens } from '../../shared/models/token-estimate.ts';
import type { MemoryEntry } from './contracts.ts';
import { startMemory } from './memory.fixture.ts';
import { cutToTokens, rankMemories, selectMemories } from './selection.ts';
import { searchTerms } from './search-terms.ts';

/**
 * The content begins with the title as a heading, so words of a title occur in the content as
 * well. The shared date makes notes equal in age unless a test says otherwise.
 */
const note = (title: string, body: string, more: Partial<MemoryEntry> = {}): MemoryEntry => ({
  filename: `${title}.md`,
  title,
  content: `# ${title}\n\n${body}`,
  updatedAt: '2026-01-01T00:00:00.000Z',
  ...more,
});

// The full-width letter is folded to a plain "t", and Korean endings come off their nouns. A
// message of nothing but filler words keeps them, or there would be nothing to search by.
test('notes are found by the words that tell what a message is about', () => {
  assert.deepEqual(searchTerms('What is the colour of my Ｔent?'), ['colour', 'tent']);
  assert.deepEqual(searchTerms('배포는 어디에서?'), ['배포', '어디']);
  assert.deepEqual(searchTerms('what is it'), ['what', 'is', 'it']);
});

test('the best match comes first, and pinned notes come also without one', () => {
  const notes = [
    note('deploy steps', 'x'),
    note('other', 'how to deploy'),
    note('pin', 'x', { pinned: true }),
    note('unrelated', 'x'),
  ];
  const scores = (query: string, includeUnmatchedPinned = true) =>
    rankMemories(notes, query, { includeUnmatchedPinned }).map(({ entry, score }) => [entry.title, score]);
  // A hit in the title outweighs one in the body, and the pinned note without a match stays below
  // both. The unrelated note is missing altogether.
  assert.deepEqual(scores('deploy'), [
    ['deploy steps', 39],
    ['other', 9],
    ['pin', 8],
  ]);
  // An empty query matches nothing, so only the pin is left, and with the option off not even
  // that.
  assert.deepEqual(scores(''), [['pin', 8]]);
  assert.deepEqual(scores('', false), []);
  // With equal scores the newer note wins, then the title decides: "c" is a day younger, "a" comes
  // before "b".
  const ties = [note('b tie', ''), note('a tie', ''), note('c tie', '', { updatedAt: '2026-01-02T00:00:00.000Z' })];
  assert.deepEqual(
    rankMemories(ties, 'tie').map(({ entry }) => entry.title),
    ['c tie', 'a tie', 'b tie'],
  );
});

test('no more notes are given than there is room for', () => {
  const ranked = rankMemories(
    Array.from({ length: 40 }, (_, at) => note(`tea ${at}`, 'tea '.repeat(1_000))),
    'tea',
  );
  // The pairs are limits and the number of notes expected. Without limits the budget is 1,500
  // tokens, which here holds three notes; 9,000 is more than the ceiling of 8,000 checked below.
  for (const [limits, count] of [
    [{}, 3],
    [{ tokenBudget: 0 }, 0],
    [{ tokenBudget: 9_000, maxEntries: 100 }, 16],
    [{ tokenBudget: 9_000, maxEntries: 2 }, 2],
  ] as const) {
    const { entries, context, usedTokens } = selectMemories(ranked, limits);
    assert.equal(entries.length, count);
    // The count is that of the finished context, so whatever stands between the notes is paid for
    // too.
    assert.equal(usedTokens, context === '' ? 0 : estimateTokens(context));
    assert.equal(usedTokens <= Math.min(8_000, limits.tokenBudget ?? 1_500), true);
  }
  // Latin and Hangul are both tried, because a cut by characters alone might keep the limit for
  // one script and break it for the other.
  for (const text of ['a'.repeat(999), '가'.repeat(999)])
    assert.equal(estimateTokens(cutToTokens(text, 50)) <= 50, true);
});

test('an overview is shown only while the notes are those that it tells of, and goes when one is forgotten', async (t) => {
  const { memoryManager: memory } = startMemory(t);
  const project = { projectRoot: '/work/here' };
  await memory.saveMemory('A', 'always', {}, 'user');
  const own = await memory.saveMemory('B', 'here', project, 'user');
  // The snapshot is taken right before the write, so nothing can have changed in between.
  const consolidate = async (scope: object, text: string) =>
    (await memory.upsertConsolidatedMemoryIfUnchanged(memory.getConsolidationSnapshot(scope), text)).status;
  assert.equal(await consolidate({}, 'All of it'), 'updated');
  assert.equal(await consolidate(project, 'What is here'), 'updated');
  // The note that holds everywhere does not count here: a project without notes of its own has
  // nothing to sum up.
  assert.equal(await consolidate({ projectRoot: '/work/other' }, 'Nothing'), 'empty');
  assert.match(memory.getPromptLongTermMemoryOverview(project), /^### .*\nAll of it\n\n---\n\n### .*\nWhat is here$/);
  assert.deepEqual(
    memory.selectRelevantMemories('all of it here', project).entries.map(({ title }) => title),
    ['B'],
  );
  assert.doesNotMatch(memory.memoryIndex, /overview/i);

  // Taken before the next note is saved, so it is out of date by the time it is used.
  const old = memory.getConsolidationSnapshot();
  await memory.saveMemory('C', 'new', {}, 'user');
  assert.equal((await memory.upsertConsolidatedMemoryIfUnchanged(old, 'x')).status, 'sources-changed');
  // The new note alone is enough to hide the old overview, though no other has replaced it.
  assert.equal(memory.getPromptLongTermMemoryOverview(), '');

  // The project's overview was made from this note and would go on telling what it said, so it has
  // to go along with it.
  await memory.deleteMemoryById(own.entry.id!, project, 'user');
  assert.deepEqual(
    memory.listMemoryEntries(project).filter(({ content }) => content.includes('What is here')),
    [],
  );
});

test('the panel counts the notes of every place', async (t) => {
  const { memoryManager: memory } = startMemory(t);
  await memory.saveMemory('A', 'x', {}, 'user');
  await memory.saveMemory('B', 'x', { projectRoot: '/default' }, 'user');
  await memory.saveMemory('C', 'x', { projectRoot: '/other' }, 'user');
  // Seen from `/other`, the note of `/default` is counted but not listed. The slash at the end of
  // the default root makes no difference to the count.
  const { notes, scopeCounts } = memory.readMemoryPanelCatalog({ projectRoot: '/other' }, '/default/');
  assert.deepEqual(notes.map(({ title }) => title).toSorted(), ['A', 'C']);
  assert.deepEqual(scopeCounts, { project: 1, global: 1, defaultProject: 1, defaultProjectApplicable: false });
});
