/*
 * Checks the path search, the file operations of a call and the finished digest on hand-made tool
 * calls. The helpers share one counter, so each call gets its own id and a display order that
 * follows the order of creation.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ToolRow, TranscriptEntry } from '../../../../../shared/transcript-entries.ts';
import { fileOperationsOfCall } from './file-operations.ts';
import { pathsInValue } from './paths-in-value.ts';
import { buildToolActivityDigest } from './tool-activity-digest.ts';

let calls = 0;
const tool = (name: string, input: unknown, more: Partial<ToolRow> = {}): ToolRow => {
  calls += 1;
  return { toolUseId: `t${calls}`, name, input, displayOrder: calls, status: 'done', ...more };
};
/**
 * Tools built within the argument list exist before the body runs, so the group takes the number
 * of the last one.
 */
const group = (...tools: ToolRow[]): TranscriptEntry => {
  return { kind: 'tool_group', groupId: `g${calls}`, groupIds: [], status: 'done', tools };
};

// In the fourth case the search ends at `c`, which names no path and is met at depth 2, so the
// `path` further down is not reached.
for (const [value, paths] of [
  ['notes.md', ['notes.md']],
  ['https://a.test/notes.md', []],
  ['a sentence without any', []],
  [{ a: { b: { c: { d: { path: 'deep.md' } } } } }, []],
  [{ items: [{ other: 'x/y.md', path: 'z.md' }] }, ['z.md']],
] as const) {
  test(`paths in ${JSON.stringify(value)}`, () => assert.deepEqual(pathsInValue(value), paths));
}

test('a patch gives each file its own operation; a move names both ends', () => {
  const patch = '*** Begin Patch\n*** Add File: new.ts\n+x\n*** Update File: old.ts\n@@\n-a\n+b\n*** End Patch';
  assert.deepEqual(fileOperationsOfCall(tool('apply_patch', { patch })), [
    { path: 'new.ts', operation: 'create' },
    { path: 'old.ts', operation: 'modify' },
  ]);
  const move = tool('move_file', { sourcePath: 'a.ts', destinationPath: 'b/a.ts' });
  const { changedFiles } = buildToolActivityDigest([group(move)]);
  assert.deepEqual(
    changedFiles.map(({ label, detail }) => [label, detail]),
    [
      ['a.ts', 'move_file · b/a.ts'],
      ['b/a.ts', 'move_file · a.ts'],
    ],
  );
});

test('a file counts once however often it was changed; pages that were only linked to are few', () => {
  const links = Array.from({ length: 7 }, (_, index) => `https://found.test/${index}`).join(' ');
  const digest = buildToolActivityDigest([
    group(tool('edit_file', { path: 'a.ts' }), tool('read_file', { path: 'b.ts' })),
    group(tool('edit_file', { path: 'a.ts' }), tool('web_fetch', { url: 'https://asked.test/' }, { result: links })),
    group(tool('query', {}, { source: 'mcp', mcpServerId: 'db', pluginId: 'mail' })),
  ]);
  const { toolCallCount, pluginCallCount, mcpCallCount, changedFileCount, readFileCount, fetchedPages } = digest;
  // Five calls: two edits, a read, a fetch and a query. The query has both a plugin and a server
  // and counts for each, while two edits of a.ts make one changed file.
  assert.deepEqual([toolCallCount, pluginCallCount, mcpCallCount, changedFileCount, readFileCount], [5, 1, 1, 1, 1]);
  // The page that was asked for, and five of the seven links that stood only in the result.
  assert.equal(fetchedPages.length, 6);
  assert.equal(fetchedPages.filter(({ label }) => label === 'asked.test').length, 1);
});
