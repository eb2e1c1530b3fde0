/*
 * Checks how tool calls become file edits, how a changed part is cut out of two texts, and how
 * several sources join into one list of changes. The first group runs from a table, with a test
 * for each row. The last test sends one mixed set of files through buildTurnChanges and compares
 * the rows, the files that were read and the totals.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { TurnReviewFile } from '../../../../../contract/types/chat.ts';
import type { ToolRow } from '../../../../../shared/transcript-entries.ts';
import { changedPart, fileEditFromTool } from './file-edit.ts';
import { buildTurnChanges, type PreviewTarget } from './turn-changes.ts';

/**
 * Builds a finished call. The result is stored as JSON text, the form fileEditFromTool parses; the
 * rows that need a broken result or another status override the field by spreading.
 */
const call = (name: string, input: unknown, result?: unknown): ToolRow => ({
  toolUseId: 'a',
  name,
  displayOrder: 0,
  status: 'done',
  input,
  result: result === undefined ? undefined : JSON.stringify(result),
});
const hunk = { oldText: 'a', newText: 'b' };

// Each row holds the test's name, the call, the expected path and the expected number of hunks. An
// undefined path with 0 hunks means that no edit may come back. The '{' result passes the
// first-character check but fails to parse, so the path falls back to the input.
for (const [name, tool, path, hunks] of [
  ['the resolved path wins', call('edit_file', { path: 'a.ts', ...hunk }, { path: '/w/a.ts' }), '/w/a.ts', 1],
  ['an unreadable result', { ...call('edit_file', { path: 'a.ts', ...hunk }), result: '{' }, 'a.ts', 1],
  ['no new text', call('edit_file', { path: 'a.ts', oldText: 'a' }), undefined, 0],
  [
    'malformed replacements are skipped',
    call('multi_edit', { path: 'a.ts', replacements: [hunk, { oldText: 1 }, null] }),
    'a.ts',
    1,
  ],
  ['only malformed replacements', call('multi_edit', { path: 'a.ts', replacements: [{}] }), undefined, 0],
  [
    'a written file',
    call('write_file', {}, { kind: 'qor.write_file', path: 'b', after: 'x', isNewFile: true }),
    'b',
    1,
  ],
  ['another result of a write', call('write_file', { path: 'b' }, { path: 'b', bytes: 1 }), undefined, 0],
  ['a call that failed', { ...call('edit_file', { path: 'a.ts', ...hunk }), status: 'error' as const }, undefined, 0],
  ['another tool', call('bash', { path: 'a.ts', ...hunk }), undefined, 0],
] as const) {
  test(`the edit of a call: ${name}`, () => {
    const edit = fileEditFromTool(tool);
    assert.equal(edit?.path, path);
    assert.equal(edit?.hunks.length ?? 0, hunks);
  });
}

test('a long file shows only the part that a write changed', () => {
  assert.deepEqual(changedPart('a\nb\nc\nd', 'a\nB\nB2\nc\nd'), { oldText: 'b', newText: 'B\nB2', startLine: 2 });
  // Repeated lines must not be matched from both ends.
  assert.deepEqual(changedPart('a\na', 'a\na\na'), { oldText: '', newText: 'a', startLine: 3 });
});

test('the review of the latest turn joins what the conversation knows of the same files', () => {
  // Every reviewed file counts 3 added and 1 removed, which is distinct from the 1 and 1 of the
  // diff target, so the expected rows show which source supplied the numbers.
  const reviewed = (path: string, operation: TurnReviewFile['operation'], countsKnown = true): TurnReviewFile => ({
    ...{ path, operation, countsKnown, added: 3, removed: 1, bytes: 1, lineCount: 1, referenceable: true, hunks: [] },
  });
  // Only the second line differs, so this counts as 1 added and 1 removed.
  const diff = (path: string): PreviewTarget => ({
    ...{ id: path, kind: 'diff', path, title: path, sourceLabel: '', createdOrder: 0, canOpenExternal: false },
    diff: { hunks: [{ oldText: 'a\nb\n', newText: 'a\nc\n' }], truncated: false },
  });
  // The review's root '/w' has to win over '/old', or '/w/a.ts' would not meet the target 'a.ts'.
  // The two spellings of c.ts must fall together under one key.
  const changes = buildTurnChanges({
    files: [
      { path: '/w/a.ts', operation: 'modify' },
      { path: './src/b.ts', operation: 'move' },
      { path: 'src/../c.ts', operation: 'read' },
      { path: 'c.ts', operation: 'read' },
      { path: '/elsewhere/d.ts', operation: 'create' },
    ],
    targets: [diff('a.ts')],
    workspaceRoot: '/old',
    review: {
      sessionId: 's',
      turnId: 't',
      workspaceRoot: '/w',
      files: [reviewed('src/b.ts', 'create'), reviewed('e.ts', 'delete')],
    },
  });
  // The reviewed b.ts keeps its place from the calls and stays a move although the review says
  // create; e.ts, known to the review alone, comes last. The file outside the root keeps its full
  // path, and having no diff its counts are unknown.
  assert.deepEqual(
    changes.changedFiles.map((row) => [
      row.displayPath,
      row.operation,
      row.added,
      row.removed,
      row.countsKnown,
      row.latest,
    ]),
    [
      ['a.ts', 'modify', 1, 1, true, false],
      ['src/b.ts', 'move', 3, 1, true, true],
      ['/elsewhere/d.ts', 'create', 0, 0, false, false],
      ['e.ts', 'delete', 3, 1, true, true],
    ],
  );
  // Of two reads of the same file the later record is kept, hence the plain 'c.ts'.
  assert.deepEqual(changes.sessionFiles, [{ path: 'c.ts', operation: 'read' }]);
  // Totals cover the two reviewed files only, so the unknown counts of d.ts do not make them
  // uncertain.
  assert.deepEqual([changes.added, changes.removed, changes.countsKnown], [6, 2, true]);
});
