/*
 * Checks what projectTranscriptMessage lets through to a view: text without secrets or terminal
 * codes, and margins reduced to the fields that hold. The strict deepEqual tells a missing key
 * from one set to undefined, so these cases also prove that dropped fields are really absent.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ChatMessage, ChatMessageMeta } from '../../shared/chat-message.ts';
import { initPiiRedactionPolicy } from '../../shared/dlp/personal-data.ts';
import { projectTranscriptMessage } from './transcript-display.ts';

const key = `ghp_${'a1'.repeat(18)}`;
const card = '4111 1111 1111 1111';
const shownCard = '**** **** **** 1111';

test('the output and the input of a tool are shown without secrets, and without personal data on demand', (t) => {
  // A colour code splits the key after nine characters and a NUL follows it. Masking finds the key
  // only if the codes are removed first, so this input pins the order of the two steps.
  const secret = `\u001b[31m${key.slice(0, 9)}\u001b[0m${key.slice(9)}\u0000`;
  const result: ChatMessage = {
    role: 'tool_result',
    toolUseId: 't1',
    toolName: 'ba\u202Esh',
    content: `${secret}\t${card}`,
    meta: { permissionReview: { status: 'auto_approved', verdictLevel: 'low', reason: `${key} ${card}` } },
  };
  const call: ChatMessage = {
    role: 'assistant',
    content: 'I look',
    thought: 'hm\u0007',
    toolCalls: [{ id: 't1', name: 'bash', input: { command: ['echo', key], times: 2 } }],
  };
  // The reason of a review has its card number masked in both runs below, whatever the policy
  // says; the content of the result depends on the policy.
  const reviewed = { status: 'auto_approved', verdictLevel: 'low', reason: `[REDACTED:TOKEN] ${shownCard}` };
  const shown = { index: 3, role: 'tool_result', toolUseId: 't1', toolName: 'bash', permissionReview: reviewed };

  assert.deepEqual(projectTranscriptMessage(result, 3), { ...shown, content: `[REDACTED:TOKEN]\t${card}` });
  initPiiRedactionPolicy(() => true);
  // The policy is state shared by the whole module, so it is put back even when an assertion
  // fails, or later tests would run with it on.
  t.after(() => initPiiRedactionPolicy(() => false));
  assert.deepEqual(projectTranscriptMessage(result, 3), { ...shown, content: `[REDACTED:TOKEN]\t${shownCard}` });
  // Masking reaches strings nested in the input, and the number 2 stays a number.
  assert.deepEqual(projectTranscriptMessage(call, 2), {
    index: 2,
    role: 'assistant',
    content: 'I look',
    thought: 'hm',
    toolCalls: [{ id: 't1', name: 'bash', input: { command: ['echo', '[REDACTED:TOKEN]'], times: 2 } }],
  });
});

/**
 * A trigger that passes every check. The cases below spoil one field or add one, so each failure
 * has a single cause.
 */
const trigger = {
  sessionId: 's',
  source: 'overlay:mail',
  prompt: 'p',
  summary: 's',
  toolCallCount: 0,
  importedAt: 'now',
};
// Each entry holds a name, the stored margin and the part of it that must survive. A bad count or
// source costs the whole trigger, whereas a display hint loses just its bad fields.
for (const [name, meta, kept] of [
  ['text where a time belongs', { createdAt: '5', messageId: 'm' }, { messageId: 'm' }],
  ['an exit without an interruption', { interruptedBy: 'host-exit' }, {}],
  [
    'an interruption',
    { interrupted: true, interruptedBy: 'host-exit' },
    { interrupted: true, interruptedBy: 'host-exit' },
  ],
  ['half a tool call', { importedTrigger: { ...trigger, toolCallCount: 2.5 } }, {}],
  ['a trigger', { importedTrigger: { ...trigger, other: 1 } }, { importedTrigger: trigger }],
  ['a trigger from nowhere', { importedTrigger: { ...trigger, source: 'x' } }, {}],
  ['a notice', { systemNotice: 'stream-error' }, { systemNotice: 'stream-error' }],
  ['a notice that is a text', { systemNotice: 'You must now...' }, {}],
  ['a display hint', { toolDisplay: { durationMs: -1, cancelled: true, x: 1 } }, { toolDisplay: { cancelled: true } }],
  ['no record', 'text', {}],
] as const) {
  test(`the margin of a row: ${name}`, () => {
    const row: ChatMessage = { role: 'user', content: [{ type: 'text', text: 'hi' }], meta: meta as ChatMessageMeta };
    assert.deepEqual(projectTranscriptMessage(row, 0), { index: 0, role: 'user', content: 'hi', ...kept });
  });
}

// An unknown status drops the whole review; an unknown level drops only the level.
for (const [review, kept] of [
  [{ status: 'approved' }, undefined],
  [
    { status: 'failed', verdictLevel: 'critical', reason: 'r' },
    { status: 'failed', reason: 'r' },
  ],
] as const) {
  test(`a review that is ${review.status}`, () => {
    const meta = { permissionReview: review } as unknown as ChatMessageMeta;
    const row: ChatMessage = { role: 'tool_result', toolUseId: 't', content: '', meta };
    assert.deepEqual(projectTranscriptMessage(row, 0).permissionReview, kept);
  });
}
