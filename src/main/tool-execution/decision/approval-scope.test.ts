/*
 * Pins down which calls share a remembered answer, by comparing the keys that `approvalScopeKeys`
 * makes for small invented tools. Equal keys mean that one answer covers both calls.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ApprovalMemoryScope } from '../../../shared/approval.ts';
import { approvalScopeKeys } from './approval-scope.ts';
import { tool } from '../executor.fixture.ts';

const path: ApprovalMemoryScope = { kind: 'path', path: '/a' };
const keyOf = async (name: string, scope: ApprovalMemoryScope, input = {}, planKey?: string) => {
  const asked = tool({ name, category: 'write', approvalMemoryScope: () => scope });
  // The plan key is passed on only when given. With one, `write_file` and `edit_file` would keep
  // their own names in the key and no longer match.
  const { approvalMemory } = await approvalScopeKeys({ tool: asked, input, cwd: '/', ...(planKey && { planKey }) });
  return approvalMemory.kind === 'key' ? approvalMemory.key : undefined;
};
const patch = (line: string) => ({ patch: `*** Begin Patch\n${line}\n*** End Patch` });

test('an answer about a path holds for all ways of writing it, and not for deleting it', async () => {
  const written = await keyOf('write_file', path);
  assert.match(written!, /^file-write-path:/);
  assert.equal(await keyOf('edit_file', path), written);
  assert.notEqual(await keyOf('delete_file', path), written);
  const paths: ApprovalMemoryScope = { kind: 'paths', paths: ['/a'] };
  assert.match((await keyOf('apply_patch', paths, patch('*** Delete File: a')))!, /^apply_patch-delete:/);
  // The colon matters: `/^apply_patch:/` doesn't match a key that begins with
  // `apply_patch-delete:`.
  assert.match((await keyOf('apply_patch', paths, patch('*** Add File: a\n+x')))!, /^apply_patch:/);
});

test('an answer about a command holds only while commands run in the same way', async () => {
  const command: ApprovalMemoryScope = { kind: 'command' };
  // Name and scope are equal here, so only the plan inside the key can tell them apart.
  assert.notEqual(await keyOf('bash', command, {}, 'confined'), await keyOf('bash', command, {}, 'plain'));
});

test('an answer about a site outlives the page that it was given on', async () => {
  const at = (documentId: number): ApprovalMemoryScope => ({
    kind: 'browser-origin',
    origin: 'https://a.b',
    tabOpener: 'user',
    tabId: 't',
    documentId,
    controlGeneration: 1,
  });
  // Document ids 1 and 2 are dropped from the key, which keeps only kind, origin and tab opener.
  assert.equal(await keyOf('browser_click', at(1)), await keyOf('browser_click', at(2)));
});
