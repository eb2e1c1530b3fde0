/*
 * Runs sample texts through maskSensitiveData and compares both the masked text and the names of
 * what was found. A table sets number shapes beside near misses that must stay as they are.
 * Further tests cover the switch for personal data, the policy reader and the time taken on long
 * repetitive text. The policy test changes state held by the imported module and leaves its own
 * reader installed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { initPiiRedactionPolicy, isPiiRedactionEnabled, maskSensitiveData, PII_PATTERNS } from './personal-data.ts';

const phone = ['Phone number'];
const card = ['Card number'];
for (const [text, masked, detections] of [
  ['id 900101-1234567.', 'id ******-*******.', ['Resident registration number']],
  ['mail jo.e+x@mail.example.org now', 'mail ***@mail.example.org now', ['Email address']],
  ['a@b.org-c@d.org @e.org', '***@b.org***@d.org @e.org', ['Email address']],
  ['4111 1111 1111 1111', '**** **** **** 1111', card],
  ['4111 1111 1111 1112', '4111 1111 1111 1112', []],
  ['4111111111111111999', '4111111111111111999', []],
  ['010-1234-5678', '010-****-****', phone],
  ['x90101234567890', 'x9010********90', phone],
  ['(415) 555-0100 or 415.555.0100', '(***) ***-**** or ***.***.****', phone],
  ['+1 (415) 555-2671', '+* (***) ***-****', phone],
  ['+82 10-1234-5678, +82-2-123-4567', '+** **-****-****, +**-*-***-****', phone],
  ['+81 90 1234 5678', '+** ** **** ****', phone],
  ['+44 20 7946 0958', '+** ** **** ****', phone],
  ['+33.123.45.678', '+33.123.45.678', []],
  ['+33.612.34.5678', '+**.***.**.****', phone],
  ['x+82 10-1234-5678', 'x+82 10-1234-5678', []],
  ['+44 20 7946 0958-1', '+44 20 7946 0958-1', []],
] as const) {
  test(`personal data in "${text}"`, () => {
    assert.deepEqual(maskSensitiveData(text), { masked, detections });
    // A second pass must find nothing: stars are neither digits nor part of a mail name, and the
    // digits left readable are too few to match.
    assert.deepEqual(maskSensitiveData(masked), { masked, detections: [] });
  });
}

test('credentials are hidden in any case, personal data only when asked for', () => {
  const text = 'Bearer abc of jo@example.org';
  assert.deepEqual(maskSensitiveData(text).detections, ['Credential', 'Email address']);
  assert.deepEqual(maskSensitiveData(text, { pii: false }), {
    masked: 'Bearer [REDACTED:TOKEN] of jo@example.org',
    detections: ['Credential'],
  });
  // Before a reader is installed the answer is no. Afterwards the reader is asked each time, so
  // changing the variable is enough.
  assert.equal(isPiiRedactionEnabled(), false);
  let wanted = true;
  initPiiRedactionPolicy(() => wanted);
  assert.equal(isPiiRedactionEnabled(), true);
  wanted = false;
  assert.equal(isPiiRedactionEnabled(), false);
});

test('no text makes the search slow', () => {
  for (const piece of ['a', 'a.', '@a', '1', '1-', '+82', '+82 ', '(123) ', '010-']) {
    // About a million characters of near matches, where a pattern that retried from each position
    // would take far too long.
    const text = `${piece.repeat(1_000_000 / piece.length)} @`;
    const started = performance.now();
    maskSensitiveData(text);
    assert.ok(performance.now() - started < 10_000, `repeated ${JSON.stringify(piece)}`);
  }
  assert.equal(PII_PATTERNS.length, 6);
});
