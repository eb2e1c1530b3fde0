import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ChatMessage } from '../../../shared/chat-message.ts';
import { repairToolHistory } from './tool-history-repair.ts';

const user: ChatMessage = { role: 'user', content: 'go on' };
const calls = (...ids: string[]): ChatMessage => ({
  role: 'assistant',
  content: '',
  toolCalls: ids.map((id) => ({ id, name: 'bash', input: {} })),
});
const result = (toolUseId: string): ChatMessage => ({ role: 'tool_result', toolUseId, content: 'ok' });

const thinking: ChatMessage = { ...calls('a'), role: 'assistant', content: '', thought: 'hm' };
const { toolCalls: _calls, ...onlyThinking } = thinking as ChatMessage & { role: 'assistant' };

for (const [name, rows, expected, removed] of [
  [
    'a whole round stays',
    [calls('a', 'b'), result('b'), result('a')],
    [calls('a', 'b'), result('b'), result('a')],
    [0, 0],
  ],
  ['an open call goes with its empty row', [user, calls('a'), user], [user, user], [1, 1]],
  ['a row that reasoned stays without its call', [thinking, user], [onlyThinking, user], [0, 1]],
  ['one of two calls was answered', [calls('a', 'b'), result('a'), user], [calls('a'), result('a'), user], [0, 1]],
  ['a result before its call', [result('a'), calls('a'), user], [user], [2, 1]],
  ['a result behind the next user row', [calls('a'), user, result('a')], [user], [2, 1]],
  ['two results for one call', [calls('a'), result('a'), result('a')], [calls('a'), result('a')], [1, 0]],
] as const) {
  test(`repair: ${name}`, () => {
    const { messages, removedMessages, removedToolCalls } = repairToolHistory(rows);
    assert.deepEqual(messages, expected);
    assert.deepEqual([removedMessages, removedToolCalls], removed);
  });
}

test('the open tail of a running round stays when asked', () => {
  const rows = [calls('a'), user, calls('b', 'c'), result('b')];
  assert.deepEqual(repairToolHistory(rows, { preserveOpenToolTail: true }).messages, rows.slice(1));
});

test('whatever happened to a history, each call ends up with its result right behind it', () => {
  let seed = 7;
  const random = (below: number): number => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % below;
  };
  for (let round = 0; round < 2_000; round += 1) {
    const id = () => 'abcd'[random(4)]!;
    const rows: ChatMessage[] = Array.from(
      { length: random(12) },
      () => [user, calls(id(), id()), calls(id()), result(id())][random(4)]!,
    );
    const { messages } = repairToolHistory(rows);
    let open: string[] = [];
    for (const row of [...messages, user]) {
      if (row.role === 'tool_result') {
        assert.ok(open.includes(row.toolUseId), 'a result answers an open call');
        open = open.filter((waiting) => waiting !== row.toolUseId);
        continue;
      }
      assert.deepEqual(open, [], `calls left open in ${JSON.stringify(rows)}`);
      open = row.role === 'assistant' ? (row.toolCalls ?? []).map((call) => call.id) : [];
      assert.equal(new Set(open).size, open.length, 'no call stands twice');
    }
  }
});
