/*
 * Exercises the rerun of a denied call from a stored conversation against a real executor and
 * project folder, and the strictness of the reference reader. Each row of the table changes one
 * circumstance of a call that would otherwise run, and names the answer expected for it. The
 * reference is made before the folder is moved, as at a denial.
 */
import assert from 'node:assert/strict';
import { mkdirSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { ChatMessage, ChatToolCall } from '../../../shared/chat-message.ts';
import type { ToolExecuteOptions } from '../../conversation/tool-ports.ts';
import type { ExecuteOptions } from '../contracts.ts';
import { startExecutor, tool } from '../executor.fixture.ts';
import { createReplayReference, readReplayReference } from './replay-reference.ts';
import { createSessionRerunHandler } from './session-rerun.ts';

const jsonSchema = { type: 'object', properties: { text: { type: 'string' } }, required: ['text'] };
const note = tool({ name: 'note', category: 'write', jsonSchema });
const call: ChatToolCall = { id: 'c1', name: 'note', input: { text: 'x' }, source: 'builtin', category: 'write' };
const replayOrigin = { trustOrigin: 'user-keyboard', otherPrincipal: false, remoteController: false } as const;

// stored is what the conversation holds, input is what the reference was made from. With 'y'
// stored and 'x' referenced the digests differ. In the schema case both are {}, so the digests
// agree and the missing required text is what stops the call.
for (const [name, change, expected] of [
  ['is asked about and run', {}, 'ok'],
  ['is refused again', { answer: 'deny-once' }, 'rerun-failed'],
  ['is not the one that was stored', { stored: { ...call, input: { text: 'y' } } }, 'rerun-unavailable'],
  ['stands there twice', { more: [call] }, 'rerun-unavailable'],
  ['came from another computer', { origin: { ...replayOrigin, remoteController: true } }, 'rerun-unavailable'],
  ['no longer fits its tool', { stored: { ...call, input: {} }, input: {} }, 'rerun-unavailable'],
  ['belongs to a project that was moved', { isMoved: true }, 'rerun-unavailable'],
] as const) {
  test(`a denied call of an earlier run ${name}: ${expected}`, async () => {
    // The row's change is spread last and so replaces these defaults; an empty change is the case
    // that succeeds.
    const { answer, stored, more, origin, input, isMoved } = {
      answer: 'allow-once',
      stored: call,
      more: [],
      origin: replayOrigin,
      input: call.input,
      isMoved: false,
      ...change,
    } as const;
    using host = startExecutor([note], { answer });
    const invocationRef = createReplayReference(input, { cwd: host.project, toolUseId: 'c1', replayOrigin: origin });
    assert.ok(invocationRef);
    if (isMoved) {
      // A new folder takes the old path, so the path still exists and only the identity of the
      // folder tells the two apart.
      renameSync(host.project, join(host.project, '../elsewhere'));
      mkdirSync(host.project);
    }
    const row: ChatMessage = { role: 'assistant', content: '', toolCalls: [stored, ...more] };
    const rerun = createSessionRerunHandler({
      memoryManager: {
        sessions: { loadSession: () => [row], loadSessionMetadata: () => ({ projectRoot: host.project }) },
      },
      toolRegistry: host.registry,
      // Passes the rerun to the host's own executor, so the permission question is really put and
      // 'deny-once' ends in rerun-failed, not rerun-unavailable.
      executeAll: (toolUses, options: ExecuteOptions) =>
        host.executor.executeAll(toolUses, options as ToolExecuteOptions),
    });
    const sessionId = '0b2f7f8e-4f0a-4b57-9d6a-1c2d3e4f5a6b';
    const result = await rerun({ invocationRef: { ...invocationRef }, sessionId, toolName: 'note', source: 'builtin' });
    assert.equal(result.ok ? 'ok' : result.error, expected);
  });
}

test('a reference is taken whole or not at all', () => {
  const digest = 'a'.repeat(64);
  const reference = { toolUseId: 'c', inputDigest: digest, rootDigest: digest, replayOrigin };
  // The unknown field is dropped without making the reference invalid.
  assert.deepEqual(readReplayReference({ ...reference, extra: 1 }), reference);
  for (const change of [
    { inputDigest: 'x' },
    { toolUseId: '' },
    { replayOrigin: { ...replayOrigin, trustOrigin: 'me' } },
  ]) {
    // Each change damages a single field, and the reader gives back nothing instead of the
    // remaining good ones.
    assert.equal(readReplayReference({ ...reference, ...change }), undefined);
  }
});
