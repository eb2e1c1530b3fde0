import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ChatMessageMeta, OutputCaptureMeta, ToolResultMessage } from '../../shared/chat-message.ts';
import type { SessionArtifacts, ToolResultArtifact } from './contracts.ts';
import { prepareSessionMessagesForDisk, rehydrateToolResultArtifacts } from './transcript-rows.ts';

const truncated = { originalLines: 1, originalTokens: 9_000, originalBytes: 30_000, trimmedAt: 'now' };
/**
 * Five characters 6,000 times make 30,000, which matches originalBytes above and the length
 * expected in the note of an old result.
 */
const long = 'word '.repeat(6_000);
const capture: OutputCaptureMeta = {
  version: 1,
  captureId: '01234567-89ab-cdef-0123-456789abcdef',
  status: 'complete',
  capturedBytes: 3,
  observedBytes: 3,
  capturedChars: 3,
  sha256: 'a'.repeat(64),
};
/**
 * The image is there to show that it does not reach the disk. The margin is added only when given,
 * so that strict comparisons meet no key set to undefined.
 */
const result = (content: string, meta?: ChatMessageMeta): ToolResultMessage => ({
  role: 'tool_result',
  toolUseId: 't1',
  toolName: 'shell',
  content,
  image: { data: 'AAAA', mimeType: 'image/png' },
  ...(meta && { meta }),
});

/** Keeps texts up to a size, and captures of any name but one. */
function artifactsUpTo(chars: number): SessionArtifacts {
  const kept = new Map<string, ToolResultArtifact>();
  return {
    writeToolResultArtifact(_sessionId, { toolUseId, toolName, content }, truncation) {
      // False is how a store says that it did not keep the text; prepareSessionMessagesForDisk
      // turns it into the artifact-too-large mark.
      if (content.length > chars) return false;
      kept.set(toolUseId, { toolUseId, toolName, content, truncated: truncation, sha256: '', createdAt: '' });
      return true;
    },
    loadToolResultArtifact: (_sessionId, toolUseId) => kept.get(toolUseId) ?? null,
    toolResultArtifactKey: (toolUseId) => `key-${toolUseId}`,
    cleanupToolResultArtifacts: () => undefined,
    // Preparing rows must not start a capture, so a call here fails the test.
    startToolOutputCapture: () => assert.fail('nothing runs here'),
    validateReference: (_sessionId, toolUseId) => toolUseId !== 'lost',
    loadToolOutputArtifact: () => null,
    cleanupToolOutputArtifacts: () => undefined,
    copyToolOutputArtifacts: () => undefined,
    markCapturesPublished: () => undefined,
  };
}

test('a long result goes beside the transcript, stays there at the next save, and comes back whole', () => {
  const artifacts = artifactsUpTo(100_000);
  const first = prepareSessionMessagesForDisk('s', [result(long, { truncated })], artifacts);
  const [row] = first.messages;
  assert.match(row?.content as string, /^\[tool_result truncated by host/);
  assert.equal('image' in row!, false);
  assert.deepEqual([...first.keepArtifactKeys], ['key-t1']);

  // The round trip through JSON stands for the file. The rows are now stubs, so this pass loads
  // the artifact and builds the same stub from it.
  const again = prepareSessionMessagesForDisk('s', JSON.parse(JSON.stringify(first.messages)), artifacts);
  // The kept keys are compared too: if the second save forgot key-t1, the text would no longer be
  // listed as needed.
  assert.deepEqual(again, first);
  const [back] = rehydrateToolResultArtifacts('s', first.messages, artifacts);
  // The mark of a serialized stub is gone after the return, while truncated stays, so the next
  // save shortens the row again.
  assert.deepEqual([back?.content, back?.meta], [long, { truncated }]);
});

test('a result that nothing can keep says so, and goes on saying it', () => {
  // The limit of 10 characters is far below the 30,000 of the text, so the write is refused.
  const artifacts = artifactsUpTo(10);
  const { messages, keepArtifactKeys } = prepareSessionMessagesForDisk('s', [result(long, { truncated })], artifacts);
  assert.equal(messages[0]?.meta?.artifactUnavailable?.reason, 'artifact-too-large');
  assert.match(messages[0]?.content as string, /not retained/);
  assert.equal(keepArtifactKeys.size, 0);
  assert.deepEqual(prepareSessionMessagesForDisk('s', messages, artifacts).messages, messages);
  // A strict equal on arrays compares identity: with nothing to put back, the caller gets its own
  // list.
  assert.equal(rehydrateToolResultArtifacts('s', messages, artifacts), messages);
});

test('an old result becomes a note of its length, once', () => {
  const { messages } = prepareSessionMessagesForDisk('s', [result(long, { compactedAt: 'now' })], artifactsUpTo(10));
  assert.match(messages[0]?.content as string, /originalChars=30000/);
  // A second note would give the length of the first note instead of 30,000.
  assert.deepEqual(prepareSessionMessagesForDisk('s', messages, artifactsUpTo(10)).messages, messages);
});

test('a row points to captured output only while that is there', () => {
  // The first row has a capture that still exists and a truncation mark, the second a capture that
  // the store does not know. The capture wins over the mark, which is why truncated is missing
  // from the expected margins.
  const rows = [
    result(long, { outputArtifact: capture, truncated }),
    { ...result(long, { outputArtifact: capture }), toolUseId: 'lost' },
  ];
  const { messages, keepCaptureIds } = prepareSessionMessagesForDisk('s', rows, artifactsUpTo(10));
  assert.deepEqual(
    messages.map(({ meta }) => meta),
    [{ outputArtifact: capture }, { outputArtifactUnavailable: true }],
  );
  // Both rows keep just the head of their text, the lost one too.
  assert.equal(
    messages.every(({ content }) => content.length < long.length),
    true,
  );
  assert.deepEqual([...keepCaptureIds], [capture.captureId]);
});

test('without a place beside it the transcript keeps the whole text', () => {
  const { messages } = prepareSessionMessagesForDisk('s', [result(long, { truncated })]);
  // A stub would be the only trace of the text here, so the row keeps all of it despite its
  // truncation mark.
  assert.equal(messages[0]?.content, long);
});
