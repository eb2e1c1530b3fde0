import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import type { MemorySaveResultEvent } from '../../shared/memory-save-result.ts';
import type { ToolExecutionContext, ToolInput } from '../tool-execution/contracts.ts';
import { createMemoryTools } from './memory-tools.ts';
import { startMemory } from './memory.fixture.ts';
import { MemorySaveNotices } from './save-notices.ts';

const TYPED = { sessionId: 's1', turnMessageId: 'm1', memoryWriteTainted: false };

function startTools(t: TestContext, maxRecords?: number) {
  const { memoryManager } = startMemory(t);
  const notices = new MemorySaveNotices({ memoryManager, ...(maxRecords && { maxRecords }) });
  const events: MemorySaveResultEvent[] = [];
  notices.setSink((event) => void events.push(event));
  const uses: string[] = [];
  const memoryUsageLog = {
    record: ({ via, memoryIds }: { via: string; memoryIds: readonly string[] }) =>
      void uses.push(`${via} ${memoryIds.length}`),
  };
  const tools = new Map(
    createMemoryTools({ memoryManager, notices, memoryUsageLog, storeOfSession: () => 'main' }).map((tool) => [
      tool.name,
      tool,
    ]),
  );
  const run = async (name: string, input: ToolInput, metadata: ToolExecutionContext['metadata'] = TYPED) => {
    const context = { cwd: '/', abortSignal: new AbortController().signal, metadata };
    const { output, isError } = await tools.get(`memory_${name}`)!.execute(input, context);
    const answer = JSON.parse(output);
    assert.equal(isError, 'error' in answer);
    return answer;
  };
  return { memoryManager, notices, events, uses, run };
}

test('an agent saves, finds, reads, corrects and deletes, and the user hears of each change', async (t) => {
  const { run, events, uses, notices, memoryManager } = startTools(t);
  const here = { ...TYPED, memoryProject: { projectRoot: '/work/here' } };
  const saved = await run('write', { title: ' Indent ', content: 'Tabs.' }, here);
  assert.deepEqual({ ...saved, id: '' }, { saved: true, op: 'created', id: '', title: 'Indent', scope: 'project' });
  assert.deepEqual(memoryManager.listMemoryEntries(here.memoryProject)[0]?.origin, {
    v: 1,
    sessionId: 's1',
    messageId: 'm1',
    store: 'main',
  });
  assert.equal((await run('search', {})).total, 0, 'another project does not see it');
  await run('write', { title: 'Tea', content: 'Green tea with tabs of sugar.' });
  const found = await run('search', { query: 'indent tabs', limit: 0 }, here);
  assert.deepEqual(found, {
    query: 'indent tabs',
    total: 2,
    memories: [{ id: saved.id, title: 'Indent', scope: 'project', excerpt: 'Tabs.' }],
    truncated: true,
  });
  const updated = await run('write', { id: saved.id, title: 'Indent', content: 'Spaces.', scope: 'global' }, here);
  assert.deepEqual([updated.op, updated.scope, updated.id], ['updated', 'global', saved.id]);
  assert.equal((await run('read', { id: saved.id.toUpperCase() })).content, 'Spaces.');
  assert.deepEqual(await run('delete', { id: saved.id }), { deleted: true, id: saved.id });
  assert.deepEqual(uses, ['searched 0', 'searched 1', 'read 1']);
  assert.deepEqual(
    events.map(({ sessionId, anchorMessageId, result }) => [
      sessionId,
      anchorMessageId,
      result.status === 'saved' && result.op,
    ]),
    ['created', 'created', 'updated', 'deleted'].map((op) => ['s1', 'm1', op]),
  );
  const [created, , , deleted] = events.map(({ result }) => (result as { undoToken: string }).undoToken);
  assert.deepEqual(await notices.undo(created!), { ok: false, error: 'not-found' }, 'it is gone with the note');
  assert.deepEqual(await notices.undo(deleted!), { ok: true, undone: 'deleted', title: 'Indent' });
  assert.deepEqual(await notices.undo(deleted!), { ok: false, error: 'not-found' });
  assert.equal((await run('read', { id: saved.id })).content, 'Spaces.');
});

test('nothing that the user did not type becomes a memory, and no secret', async (t) => {
  const { run, events, memoryManager } = startTools(t);
  const fact = { title: 'T', content: 'C' };
  const key = `sk-ant-api03-${'a1B2'.repeat(20)}`;
  for (const [input, metadata, message, reason] of [
    [fact, { sessionId: 's1' }, /external-context/, 'external-context'],
    [fact, { ...TYPED, memoryWriteTainted: true }, /external-context/, 'external-context'],
    [{ ...fact, scope: 'project' }, TYPED, /`scope` may only be "global"/, undefined],
    [{ ...fact, id: 7 }, TYPED, /`id` must be a memory id/, undefined],
    [{ title: 'T' }, TYPED, /both `title` and `content`/, undefined],
    [{ ...fact, title: 'a\nb' }, TYPED, /single-line label/, 'unsafe-text'],
    [{ ...fact, content: '<!--qor:x-->' }, TYPED, /reserved/, 'unsafe-text'],
    [{ ...fact, content: 'a\u202Eb' }, TYPED, /hidden or control characters/, 'unsafe-text'],
    [{ ...fact, content: `The key is ${key}` }, TYPED, /Not remembered/, 'credential'],
  ] as const) {
    events.length = 0;
    assert.match((await run('write', input, metadata)).error, message);
    assert.deepEqual(
      events.map(({ result }) => result),
      reason ? [{ status: 'skipped', reason }] : [],
    );
  }
  const { entry } = await memoryManager.saveMemory('T', 'C', {}, 'user');
  assert.match((await run('delete', { id: entry.id }, { sessionId: 's1' })).error, /not deleted \(external-context\)/);
  assert.match((await run('read', { id: 'nonsense' })).error, /no memory with that id/);
  assert.equal(memoryManager.listMemoryEntries().length, 1);
});

test('an undo that fails can be tried again, and the oldest are forgotten', async (t) => {
  const { notices, memoryManager } = startTools(t, 2);
  const save = async (title: string) => {
    const result = await memoryManager.saveMemory(title, 'x', {}, 'user');
    return { result, token: notices.saved(undefined, result)! };
  };
  const first = await save('1');
  const second = await save('2');
  const third = await save('3');
  assert.deepEqual(await notices.undo(first.token), { ok: false, error: 'not-found' });
  const scrub = t.mock.method(memoryManager, 'deleteMemoryIfUnchanged', () => Promise.reject(new Error('disk full')));
  await assert.rejects(notices.undo(second.token), /disk full/);
  scrub.mock.restore();
  assert.deepEqual(await notices.undo(second.token), { ok: true, undone: 'created', title: '2' });
  await memoryManager.saveMemory('3', 'changed', {}, 'user');
  assert.deepEqual(await notices.undo(third.token), { ok: false, error: 'changed' });
});
