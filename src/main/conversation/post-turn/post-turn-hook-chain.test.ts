import assert from 'node:assert/strict';
import { homedir } from 'node:os';
import { test } from 'node:test';
import { attachLogTarget } from '../../logging/logger.ts';
import type { PostTurnInput } from '../contracts.ts';
import { PostTurnHookChain, type PostTurnNeeds } from './post-turn-hook-chain.ts';

attachLogTarget({ write: () => {} }); // steps fail here on purpose

const turnWith = (output: string, more: Partial<PostTurnInput> = {}): PostTurnInput => ({
  sessionId: 's1',
  messages: [
    { role: 'user', content: 'Hello' },
    { role: 'assistant', content: output, meta: { messageId: 'a1' } },
  ],
  output,
  input: 'Hello',
  toolCalls: [],
  toolExposure: {},
  route: 'general',
  ...more,
});

function recorder(more: Partial<PostTurnNeeds> = {}) {
  const calls: [string, ...unknown[]][] = [];
  const note =
    (name: string) =>
    (...values: unknown[]) =>
      void calls.push([name, ...values]);
  const needs = {
    memoryManager: {
      sessions: {
        saveSession: async (...values: unknown[]) => note('save')(...values),
        updateSessionMetadata: async (id: string, change: (metadata: object) => object) =>
          note('title')(id, change({ sessionKind: 'main' })),
      },
    },
    memoryCaptureService: { enqueueAutomatic: note('capture'), scheduleFallbackDrain: note('drain') },
    auditLogger: { logTurn: note('audit') },
    onCheckpointSuggested: note('checkpoint'),
    ...more,
  } satisfies PostTurnNeeds;
  const of = (name: string) => calls.filter(([called]) => called === name).map(([, ...values]) => values);
  return { chain: new PostTurnHookChain(needs), names: () => calls.map(([name]) => name), of };
}

test('marks for the host leave the saved answer; only they remain where there was nothing else', async () => {
  for (const [output, saved, title] of [
    ['Hi.\n\n\n[[title:A good title]]\n\n\nBye.', 'Hi.\n\nBye.', 'A good title'],
    ['[[checkpoint]]', '…', undefined],
    ['Plain', 'Plain', undefined],
  ] as const) {
    const { chain, of } = recorder();
    const { messagesForPersistence } = await chain.run(turnWith(output));
    assert.equal(messagesForPersistence.at(-1)?.content, saved);
    assert.deepEqual(of('save'), [['s1', messagesForPersistence]]);
    assert.deepEqual(of('title'), title ? [['s1', { sessionKind: 'main', title }]] : []);
    assert.deepEqual(of('checkpoint'), output === '[[checkpoint]]' ? [['s1', '']] : []);
  }
});

test('no failure stops what follows', async () => {
  const fail = () => {
    throw new Error('disk full');
  };
  const { chain, names } = recorder({
    memoryManager: { sessions: { saveSession: fail, updateSessionMetadata: fail } },
    onCheckpointSuggested: fail,
    memoryCaptureService: { enqueueAutomatic: fail, scheduleFallbackDrain: fail },
  });
  const turn = turnWith('Hi. [[title:A good title]][[checkpoint]]', { inputOrigin: 'user-keyboard' });
  const { messagesForPersistence } = await chain.run(turn);
  assert.equal(messagesForPersistence.at(-1)?.content, 'Hi.');
  assert.deepEqual(names(), ['audit']);
});

test('memory is offered what somebody said, and drained here only where nobody else does it', async () => {
  const idleScheduler = { signalConversation: () => {} };
  for (const [inputOrigin, more, expected] of [
    [undefined, {}, []],
    ['user-keyboard', {}, ['capture', 'drain']],
    ['user-keyboard', { idleScheduler }, ['capture']],
  ] as const) {
    const { chain, names } = recorder(more);
    await chain.run(turnWith('Hi', { inputOrigin }));
    assert.deepEqual(
      names().filter((name) => name === 'capture' || name === 'drain'),
      expected,
    );
  }
});

test('the audit row says what was spent where, without secrets and without the home folder', async () => {
  const { chain, of } = recorder();
  const secret = `sk-ant-api03-${'a1B2'.repeat(20)}`;
  const tokenUsage = { inputTokens: 100, outputTokens: 5, cacheReadTokens: 60 };
  await chain.run(
    turnWith('Done', {
      input: `Use ${secret} in ${homedir()}/work`,
      toolCalls: [
        { id: 't', name: 'write_file', input: { text: secret + 'x'.repeat(9_000) }, isError: false, durationMs: 1 },
      ],
      tokenUsage,
      vendorProvider: 'claude',
      vendorModel: 'm1',
    }),
  );
  const [[row]] = of('audit') as [[Record<string, unknown>]];
  assert.equal(row['route'], 'claude/m1');
  assert.deepEqual(row['tokenUsage'], { ...tokenUsage, inputTokens: 40 });
  const text = JSON.stringify(row);
  assert.ok(!text.includes(secret) && !text.includes(homedir()), text);
  assert.ok(text.length < 2_000);
});
