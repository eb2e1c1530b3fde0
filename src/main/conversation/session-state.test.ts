/*
 * Runs conversations over fakes to check three things around a session: which source a stored tool
 * result is read back from, in what order a cleanup lets the host's holdings go, and which
 * authority a turn acts on. Each case starts its own conversation with `await using`, so it is
 * disposed when the case ends. The fakes record into local arrays and variables, which the
 * assertions read afterwards.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ChatMessageMeta } from '../../shared/chat-message.ts';
import type { ConversationLoopDeps, SessionStorePort } from './contracts.ts';
import { type FakeTool, fakeTools, startConversation } from './conversation.fixture.ts';
import { issueUnattendedTurnAuthority } from '../permissions/unattended-authority.ts';
import { currentInvocationAuthority, runWithInvocationAuthority } from './invocation-authority.ts';

const capture = {
  version: 1,
  captureId: '0'.repeat(32),
  status: 'complete',
  capturedBytes: 4,
  observedBytes: 4,
  capturedChars: 4,
  sha256: 'a'.repeat(64),
} as const;

// The row in the history says 'short', the output store 'captured' and the result store 'the whole
// text', so the content of the answer tells which source was used. A plain stub is answered from
// the result store; a stub marked as too large has to make do with the row's own 'short'.
for (const [name, meta, expected] of [
  ['a plain one', undefined, { content: 'short' }],
  ['one whose output was lost', { outputArtifactUnavailable: true }, { content: '', artifactReadUnavailable: true }],
  [
    'one with a capture that is no capture',
    { outputArtifact: { ...capture, status: 'odd' } },
    { content: '', artifactReadUnavailable: true },
  ],
  ['one that was stored as a stub', { serializedStub: true }, { content: 'the whole text' }],
  [
    'one that was too large to store',
    { serializedStub: true, artifactUnavailable: { reason: 'artifact-too-large', maxBytes: 1 } },
    { content: 'short' },
  ],
] as const) {
  test(`a tool result is read back with its whole text: ${name}`, async () => {
    const sessions = {
      saveSession: async () => undefined,
      loadToolOutputArtifact: () => 'captured',
      loadToolResultArtifact: () => ({ toolUseId: 't', content: 'the whole text' }),
    } as unknown as SessionStorePort;
    await using chat = await startConversation(
      { text: '' },
      { memoryManager: { sessions } as ConversationLoopDeps['memoryManager'] },
    );
    chat.loop.history.append({ role: 'tool_result', toolUseId: 't', content: 'short', meta: meta as ChatMessageMeta });
    assert.partialDeepStrictEqual(await chat.loop.readToolResultForChunk('t'), expected);
    // The fake store would give a text for any id, so the null shows that the history decides
    // whether a result exists.
    assert.equal(await chat.loop.readToolResultForChunk('other'), null);
  });
}

test('cleaning a session up ends all that the host holds for it, and tells when that is not proven', async () => {
  const done: string[] = [];
  // The fake broker reads this at each call, so changing it between the two cleanups changes the
  // second outcome.
  let state = 'complete';
  await using chat = await startConversation(
    { text: '' },
    {
      endSessionScopedPermissions: () => void done.push('permissions'),
      workloadBroker: { cleanupSession: async () => (done.push('broker'), { state }) },
      closeRationaleSession: () => {
        throw new Error('a ticket is open');
      },
      updateApprovalSurface: ({ kind }) => void done.push(kind),
    },
  );
  await chat.loop.cleanupSession();
  // 'attach' was pushed before the cleanup began. The closing that throws leaves no entry, and
  // 'release' after it shows that the cleanup went on.
  assert.deepEqual(done, ['attach', 'permissions', 'broker', 'release']);
  state = 'cleanup-unproven';
  await assert.rejects(chat.loop.cleanupSession(), { code: 'workload-broker:session-cleanup-unproven' });
  // The transition has to end after a rejected cleanup too.
  assert.equal(chat.loop.isSessionTransitioning(), false);
});

test('a turn acts on its own authority, and on no more than whoever started it', async () => {
  let seen: ReturnType<typeof currentInvocationAuthority>;
  const unattendedCalls: unknown[] = [];
  const look: FakeTool = async (_, { permissionContext }) => {
    unattendedCalls.push(permissionContext?.ownerUnattended);
    return {};
  };
  // One run uses up two replies, the tool call and the text after it, so two runs need the pair
  // twice.
  const replies = [{ toolCalls: [{ name: 'look', arguments: {} }] }, { text: 'Hi.' }];
  await using chat = await startConversation([...replies, ...replies], {
    headless: true,
    approvalSurface: 'unavailable',
    ...fakeTools({ look }),
  });
  const note = { onTextDelta: () => (seen = currentInvocationAuthority()) };
  // Both runs share this object, and with it the one issued authority.
  const options = { unattendedAuthority: issueUnattendedTurnAuthority(), approvalReasonPrefix: 'Scout' };
  const run = () =>
    runWithInvocationAuthority({ allowExternalHooks: false, ownerUnattended: true }, () =>
      chat.loop.runTurn('Hello', note, undefined, options),
    );
  await run();
  assert.partialDeepStrictEqual(seen, {
    headless: true,
    ownerUnattended: true,
    approvalSurface: 'unavailable',
    floor: { code: 'other-principal', reason: 'Scout' },
    allowExternalHooks: false,
  });
  await run();
  // The surrounding authority still says ownerUnattended in the second run, which is not enough
  // without an unspent one of the turn's own.
  assert.equal(seen?.ownerUnattended, undefined, 'the authority is spent');
  assert.deepEqual(unattendedCalls, [true, false]);
  assert.equal(currentInvocationAuthority(), undefined);
});
