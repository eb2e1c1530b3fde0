/*
 * Runs the artifact files and the session store against a real temporary folder, from saving and
 * capturing to clean-up after a crash. The tests share one home and one SessionArtifactFiles,
 * which the store uses too, so captures started here are known when the store saves. They keep
 * apart by session id, except that s3 receives a copy from s2 and s9 is a link to it. Several
 * tests depend on the order of their steps, because saving a session or starting a capture is what
 * removes old files.
 */
import assert from 'node:assert/strict';
import {
  chmodSync,
  linkSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { ChatMessage, OutputCaptureMeta, ToolResultMessage } from '../../../shared/chat-message.ts';
import { TOOL_RESULT_BYTE_CAP } from '../../conversation/history/output-capture.ts';
import { SessionStore } from '../session-store.ts';
import { SessionFolders } from '../session-folders.ts';
import { CAPTURE_QUEUE_LIMIT } from './artifact-capture.ts';
import { SessionArtifactFiles } from './session-artifacts.ts';
import { SESSION_OUTPUT_LIMIT } from './tool-output-store.ts';

const home = mkdtempSync(join(tmpdir(), 'qor-artifacts-'));
after(() => rmSync(home, { recursive: true }));
const folders = new SessionFolders('main', home);
const artifacts = new SessionArtifactFiles(folders);
const store = new SessionStore({ home, artifacts });

/**
 * Marks a row as cut. The numbers are made up and do not describe the contents they are attached
 * to.
 */
const truncated = { originalLines: 1, originalTokens: 9_000, originalBytes: 36_000, trimmedAt: '2026-01-01' };
const question: ChatMessage = { role: 'user', content: 'go', meta: { messageId: 'u1' } };
/**
 * The messageId equals the toolUseId unless meta brings its own.
 */
const result = (toolUseId: string, content: string, meta: ToolResultMessage['meta']): ToolResultMessage => ({
  role: 'tool_result',
  toolUseId,
  toolName: 'bash',
  content,
  meta: { messageId: toolUseId, ...meta },
});
const outputFolder = (sessionId: string) => join(folders.folder(sessionId), 'tool-output');
const outputFiles = (sessionId: string) => readdirSync(outputFolder(sessionId)).sort();

/**
 * Ignores what append returns, which suits the few small chunks given here; the test of the size
 * limit waits for the queue instead.
 */
async function capture(sessionId: string, toolUseId: string, ...chunks: string[]): Promise<OutputCaptureMeta> {
  const handle = artifacts.startToolOutputCapture(sessionId, toolUseId);
  for (const chunk of chunks) handle.append(Buffer.from(chunk));
  return handle.finish();
}

test('a long result lies beside the transcript until neither it nor a snapshot names it', async () => {
  const long = `${'line of output 한\n'.repeat(3_000)}end`;
  // The two ids differ in case alone. Their files must not collide, even on a file system that
  // ignores case.
  const rows = [question, result('Call_1', long, { truncated }), result('call_1', 'x'.repeat(40_000), { truncated })];
  await store.saveSession('s1', rows);
  assert.equal(store.loadToolResultArtifact('s1', 'Call_1')?.content, long);
  // The two results are more than 91,000 characters long together, so a transcript this short
  // cannot contain them.
  assert.ok(readFileSync(folders.transcript('s1'), 'utf8').length < 10_000);
  const loaded = store.loadSession('s1')!;
  assert.equal(store.rehydrateToolResultArtifacts('s1', loaded)[1]!.content, long);

  // The snapshot has the question and Call_1. After the next save Call_1 is held by the snapshot
  // alone and call_1 by nothing, so just the second may go.
  await store.saveCheckpointSnapshot('s1', 1, rows.slice(0, 2));
  await store.saveSession('s1', [question]);
  assert.equal(store.loadToolResultArtifact('s1', 'Call_1')?.content, long);
  assert.equal(store.loadToolResultArtifact('s1', 'call_1'), null);

  const { contentPath } = artifactPaths('s1', 'Call_1');
  // The replacement has the same length, so the change can be noticed by content but not by size.
  writeFileSync(contentPath, long.replace('end', 'END'));
  assert.equal(store.loadToolResultArtifact('s1', 'Call_1'), null);
});

function artifactPaths(sessionId: string, toolUseId: string) {
  const base = join(folders.folder(sessionId), 'tool-results', artifacts.toolResultArtifactKey(toolUseId));
  return { contentPath: `${base}.txt` };
}

test('captured output is read back as long as a message refers to it', async () => {
  const text = '한글 output\n';
  const bytes = Buffer.from(text);
  const handle = artifacts.startToolOutputCapture('s2', 'call');
  // The first of the three bytes of 한. Waiting for the queue to drain keeps the two pieces from
  // being handled as one.
  handle.append(bytes.subarray(0, 1)); // a character in two pieces
  await handle.waitForDrain();
  handle.append(bytes.subarray(1));
  const info = await handle.finish();
  // A second finish returns the very same object, and a late "interrupted" no longer changes the
  // outcome.
  assert.equal(await handle.finish(true), info);
  assert.throws(() => handle.append(bytes), { message: 'tool-output-capture-finished' });
  assert.deepEqual([info.status, info.capturedBytes, info.capturedChars], ['complete', bytes.length, text.length]);
  assert.equal(artifacts.loadToolOutputArtifact('s2', 'call', info), text);
  // The capture is real but belongs to another tool use, so knowing its description is not enough
  // to read it.
  assert.equal(artifacts.loadToolOutputArtifact('s2', 'other', info), null);

  // No message ever refers to this one. It has to survive the saves below because it still counts
  // as unpublished.
  const other = await capture('s2', 'other', 'kept until it is saved');
  await store.saveSession('s2', [question, result('call', text, { outputArtifact: info })]);
  await store.copyToolOutputArtifacts('s2', 's3', store.loadSession('s2')!);
  // The saved conversation no longer names the first capture, so it is removed from s2, while the
  // copy in s3 has a life of its own.
  await store.saveSession('s2', [question]);
  assert.equal(artifacts.loadToolOutputArtifact('s2', 'call', info), null);
  assert.equal(artifacts.validateReference('s2', 'other', other), true);
  assert.equal(artifacts.loadToolOutputArtifact('s3', 'call', info), text);

  // The names are sorted, so the .bin file comes before its .json record.
  const [data] = outputFiles('s3');
  writeFileSync(join(outputFolder('s3'), data!), text.replace('output', 'OUTPUT'));
  // The size is unchanged, which is as far as validateReference looks. Reading compares the digest
  // and refuses.
  assert.equal(artifacts.validateReference('s3', 'call', info), true);
  assert.equal(artifacts.loadToolOutputArtifact('s3', 'call', info), null);
});

test('what exceeds a limit is counted, not kept', async () => {
  const tooFast = artifacts.startToolOutputCapture('s4', 'call');
  // One byte too many for the queue, so nothing is kept. append still returns true, as there is
  // nothing to wait for, and the count goes on: limit + 1 + 9 bytes.
  assert.equal(tooFast.append(Buffer.alloc(CAPTURE_QUEUE_LIMIT + 1)), true);
  tooFast.append(Buffer.alloc(9));
  const { status, reason, observedBytes } = await tooFast.finish();
  assert.deepEqual([status, reason, observedBytes], ['unavailable', 'queue-limit', CAPTURE_QUEUE_LIMIT + 10]);

  const tooLong = artifacts.startToolOutputCapture('s4', 'call');
  const chunk = Buffer.alloc(3 * 1024 * 1024, 'a');
  let sent = 0;
  for (; sent <= TOOL_RESULT_BYTE_CAP; sent += chunk.length) {
    // Without this wait the queue limit could end the capture before the limit on its size is
    // reached.
    if (!tooLong.append(chunk)) await tooLong.waitForDrain();
  }
  const info = await tooLong.finish();
  assert.deepEqual(
    [info.status, info.reason, info.capturedBytes, info.observedBytes],
    ['partial', 'artifact-limit', TOOL_RESULT_BYTE_CAP, sent],
  );
  // Each character is one byte here, so the length in characters equals the limit in bytes.
  assert.equal(artifacts.loadToolOutputArtifact('s4', 'call', info)?.length, TOOL_RESULT_BYTE_CAP);
});

test('an interrupted capture keeps what came, without half a character', async () => {
  const handle = artifacts.startToolOutputCapture('s5', 'call');
  // Three of five bytes: "ab" and the first byte of 한. That lone byte must not show up as a
  // replacement character.
  handle.append(Buffer.from('ab한').subarray(0, 3));
  const info = await handle.finish(true);
  assert.deepEqual([info.status, info.reason, info.capturedChars], ['partial', 'interrupted', 2]);
  assert.equal(artifacts.loadToolOutputArtifact('s5', 'call', info), 'ab');
});

test('running captures reserve their share of what a session may hold', async () => {
  // Eight captures, each counted at its largest possible size, use up the session's limit before a
  // byte has arrived.
  const running = Array.from({ length: SESSION_OUTPUT_LIMIT / TOOL_RESULT_BYTE_CAP }, (_, index) =>
    artifacts.startToolOutputCapture('s6', `call-${index}`),
  );
  assert.equal((await capture('s6', 'one-more', 'x')).reason, 'session-limit');
  for (const handle of running) {
    handle.append(Buffer.from('x'));
    assert.equal((await handle.finish()).status, 'complete');
    // Abandoning removes no file by itself. It ends the protection, and the clean-up at the next
    // start does the rest.
    handle.abandon();
  }
  await capture('s6', 'again', 'x');
  // The two files are the data and the record of "again".
  assert.deepEqual(outputFiles('s6').length, 2, 'abandoned output is gone with the next start');
});

test('what a crash left behind is gone with the next start', async () => {
  const info = await capture('s7', 'call', 'whole');
  const [data] = outputFiles('s7');
  const path = join(outputFolder('s7'), data!);
  linkSync(path, path.replace(/bin$/, 'part')); // published, but the first name was still there
  // Still a well-formed capture name, but of a capture that has no record.
  const orphan = data!.replace(info.captureId, info.captureId.replace(/^.{8}/, '00000000'));
  writeFileSync(join(outputFolder('s7'), orphan), 'bytes without a record');
  writeFileSync(join(outputFolder('s7'), orphan.replace(/bin$/, 'part')), 'half');
  // The start does the cleaning. Ended without any output, this capture leaves no files of its own
  // to disturb the count.
  await artifacts.startToolOutputCapture('s7', 'next').finish(true);
  assert.deepEqual(outputFiles('s7'), [data, data!.replace(/bin$/, 'json')]);
  assert.equal(artifacts.loadToolOutputArtifact('s7', 'call', info), 'whole');
});

test(
  'a folder that others can change takes no output, and a link is not followed',
  { skip: process.platform === 'win32' },
  async () => {
    const info = await capture('s8', 'call', 'x');
    // The session's folder is opened up, not the output folder in it: the parents are judged as
    // well.
    chmodSync(folders.folder('s8'), 0o777);
    assert.equal(artifacts.validateReference('s8', 'call', info), false);
    assert.equal((await capture('s8', 'other', 'x')).reason, 'write-failed');
    // The target is a proper session folder, so it is the link itself that gets refused.
    symlinkSync(folders.folder('s2'), folders.folder('s9'));
    assert.equal((await capture('s9', 'call', 'x')).reason, 'write-failed');
    // Invalid ids throw at once, whereas trouble with folders is reported by finish.
    assert.throws(() => artifacts.startToolOutputCapture('../s1', 'call'), {
      message: 'tool-output-session-id-invalid',
    });
    assert.throws(() => artifacts.startToolOutputCapture('s1', ''), { message: 'tool-output-tool-use-id-invalid' });
  },
);
