/*
 * Checks the three pure functions that prepare sub-agent transcripts and rows: joining stored with
 * live entries, putting the task first, and folding the runs of one child into a row. The builders
 * below fill in only the fields these functions read or the assertions compare, hence the casts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { TranscriptEntry } from '../../../../shared/transcript-entries.ts';
import type { SubAgentSpawn } from '../../chat/state/agent-events.ts';
import { listedSpawns, mergedEntries, withInstructions } from './sub-agent-transcript.ts';

const say = (kind: 'user' | 'assistant', text: string) => ({ kind, text, streaming: false }) as TranscriptEntry;
const calls = (groupId: string, ...ids: string[]) =>
  ({
    kind: 'tool_group',
    groupId,
    groupIds: [groupId],
    status: 'done',
    tools: ids.map((toolUseId) => ({ toolUseId })),
  }) as unknown as TranscriptEntry;

// The stored group yields the identities of calls `a` and `b`, so `live-1` and `live-2` drop out
// although their group ids are unknown. `half ` is trimmed and matches too, which leaves only call
// `c` to be appended.
test('what is stored is not said twice, also when its calls are grouped in another way', () => {
  const stored = [say('user', 'task'), calls('g1', 'a', 'b'), say('assistant', 'half')];
  const live = [calls('live-1', 'a'), calls('live-2', 'b'), say('assistant', 'half '), calls('live-3', 'c')];
  assert.deepEqual(mergedEntries(stored, live), [...stored, live[3]]);
  assert.equal(mergedEntries([], live), live);
});

// The last column tells replacing from inserting: two entries stay two when the first is the
// user's, while a lone answer grows to two.
for (const [name, entries, instructions, first, count] of [
  ['replaces the first message', [say('user', 'x'), say('assistant', 'y')], ' do it ', 'do it', 2],
  ['stands before an answer', [say('assistant', 'y')], 'do it', 'do it', 2],
  [
    'is found behind what its mode asks for',
    [say('user', '<qor-agent-mode-posture>\nslow\n</qor-agent-mode-posture>\n\ndo it')],
    undefined,
    'do it',
    1,
  ],
] as const) {
  test(`the task ${name}`, () => {
    const shown = withInstructions(entries, instructions);
    assert.deepEqual([shown[0]!.kind, (shown[0] as { text: string }).text, shown.length], ['user', first, count]);
  });
}

test('a child that was resumed is one row with its first name and its latest state; who works comes first', () => {
  const spawn = (spawnId: string, childSessionId: string | undefined, status: string): SubAgentSpawn => {
    const named = { spawnId, title: `title ${spawnId}`, status, toolCallCount: 2, entries: [say('user', spawnId)] };
    return childSessionId ? { ...named, childSessionId } : named;
  };
  // Runs 1 and 4 share child `c`: the title comes from 1, the status from 4, the calls add up to 2
  // + 2 = 4 and the entries to 1 + 1 = 2. Run 2 has no child and stays a row of its own.
  const rows = listedSpawns([
    spawn('1', 'c', 'done'),
    spawn('2', undefined, 'error'),
    spawn('3', 'd', 'running'),
    spawn('4', 'c', 'waiting'),
  ]);
  assert.deepEqual(
    rows.map(({ title, status, toolCallCount, entries }) => [title, status, toolCallCount, entries.length]),
    [
      ['title 3', 'running', 2, 1],
      ['title 1', 'waiting', 4, 2],
      ['title 2', 'error', 2, 1],
    ],
  );
});
