/*
 * Checks on one text that the replacement, the counts and the audit row agree.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { initDlpAudit, redactForLLM } from './redact-for-llm.ts';

test('personal data is replaced and counted; the audit learns how much, not what', () => {
  const rows: object[] = [];
  initDlpAudit({ log: (row) => void rows.push(row) }, () => 's1');
  const text = 'Mail a@example.com or b@example.com, card 4111 1111 1111 1111, not 4111 1111 1111 1112.';
  // The second card number differs only in its last digit, which breaks the Luhn checksum, and is
  // expected to stay.
  assert.deepEqual(redactForLLM(text, 't1'), {
    redacted: 'Mail [REDACTED:EMAIL] or [REDACTED:EMAIL], card [REDACTED:CC], not 4111 1111 1111 1112.',
    counts: { EMAIL: 2, CREDIT_CARD: 1 },
    totalCount: 3,
  });
  // Nothing is replaced here, so the row count below stays at one.
  redactForLLM('nothing here');
  assert.equal(rows.length, 1);
  assert.match(JSON.stringify(rows[0]), /"sessionId":"s1","type":"dlp".*"totalRedactions":3,"turnId":"t1"/);
  assert.doesNotMatch(JSON.stringify(rows), /example\.com/);
});
