/*
 * Checks that the accumulator masks every kind of text it is fed, and that retry notices come and
 * go without staying in the transcript. The tests play the turn callbacks by hand in the order of
 * a run and look at the snapshots.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { SubAgentTranscriptAccumulator } from './sub-agent-transcript.ts';

/**
 * This mask finds only the whole word, so a word cut in two passes it unless the pieces are joined
 * first.
 */
const accumulator = () => new SubAgentTranscriptAccumulator((text) => text.replaceAll('secret', '***'));
const meta = { groupId: 'g', toolUseId: 't', displayOrder: 0 };
const round = { text: 'found the secret', stopReason: 'end_turn', hasToolCalls: false };

test('no secret gets into the transcript, not even in pieces', () => {
  const transcript = accumulator();
  transcript.onReasoningDelta('the sec');
  transcript.onReasoningDelta('ret is');
  // Looking in the middle of the stream masks the joined text "the secret is", which neither delta
  // could have matched alone.
  assert.equal(JSON.stringify(transcript.snapshot()).match(/the \*\*\* is/)?.length, 1);
  transcript.onReasoningDelta(' secret');
  // The round brings no thought of its own, so the collected reasoning is masked and finalized;
  // its tool calls make the text "work" and not "final".
  transcript.onAssistantRound({ ...round, hasToolCalls: true });
  transcript.onPermissionReview({ ...meta, status: 'reviewing', toolName: 'shell', reason: 'secret' });
  transcript.onToolStart('shell', { command: ['echo secret'], times: 2 }, meta);
  const plan = { command: 'echo secret' };
  transcript.onToolEnd('shell', 'secret', false, { ...meta, executionPlan: plan }, { title: 'secret' }, 5);
  transcript.onAssistantRound({ ...round, thought: 'secret' });

  const entries = transcript.snapshot();
  assert.doesNotMatch(JSON.stringify(entries), /secret/);
  assert.deepEqual(
    entries.map((entry) => [entry.kind, 'phase' in entry ? entry.phase : 'text' in entry && entry.text]),
    [
      ['reasoning', 'the *** is ***'],
      ['assistant', 'work'],
      ['permission_review', false],
      ['tool_group', false],
      ['reasoning', '***'],
      ['assistant', 'final'],
    ],
  );
  const tools = entries[3]!.kind === 'tool_group' ? entries[3].tools : [];
  assert.deepEqual(tools[0]!.input, { command: ['echo ***'], times: 2 });
});

test('a retry shows while nothing else does, and leaves no trace', () => {
  const transcript = accumulator();
  const retry = { phase: 'retry', attempt: 1, maxAttempts: 3 } as const;
  // Attempt 4 of 3 adds nothing, and the same status given twice changes nothing the second time.
  assert.equal(transcript.onLlmStatus({ ...retry, attempt: 4 }), false);
  assert.equal(transcript.onLlmStatus(retry), true);
  assert.equal(transcript.onLlmStatus(retry), false);
  assert.equal(transcript.onLlmStatus({ phase: 'fallback', from: 'a/b', to: 'c/d', reason: '' }), true);
  assert.match(JSON.stringify(transcript.snapshot()), /\(c\/d\)/);
  assert.equal(transcript.finish(), true);
  assert.deepEqual(transcript.snapshot(), []);
  transcript.onAssistantRound(round);
  // Once an answer stands in the transcript, a retry no longer shows, so finish has nothing to
  // remove.
  assert.equal(transcript.onLlmStatus(retry), false);
  assert.equal(transcript.finish(), false);
});
