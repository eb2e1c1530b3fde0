/*
 * Checks the plain-text buffer, the ledger of emulator replies and the decoding of report values.
 * The tests feed in literal characters and escape sequences and compare what comes out. The ledger
 * reads its time from a function, so the test can move the clock by hand.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { EmulatorReplyLedger } from './emulator-replies.ts';
import { decodeReportValue, decodeStrictReportValue } from './report-values.ts';
import { PlainTextBuffer } from './text-buffer.ts';

for (const [name, input, text] of [
  ['text after a carriage return takes the place of the line', 'abc\rxy\n', 'xy\n'],
  ['a backspace takes a character back', 'ab\b\bc', 'c'],
  ['a line that ends as on Windows stays whole', 'abc\r\ndef', 'abc\ndef'],
  ['other control characters are not text', 'a\x07b\x7fc', 'abc'],
] as const) {
  test(name, () => {
    const buffer = new PlainTextBuffer({ headChars: 100, tailChars: 100 });
    buffer.append(input);
    assert.equal(buffer.text, text);
  });
}

test('of long output the beginning, the end and the size of the gap are kept', () => {
  const buffer = new PlainTextBuffer({ headChars: 10, tailChars: 10 });
  for (let line = 0; line < 10; line += 1) buffer.append(`line-${line}...\n`);
  assert.equal(buffer.chars, 100);
  assert.equal(buffer.truncated, true);
  // Each line has 10 characters: the head holds the first, the kept tail the last, and 100 - 10 -
  // 10 = 80 lie in the gap.
  assert.equal(buffer.text, 'line-0...\n\n[… 80 characters omitted …]\nline-9...\n');
  const endless = new PlainTextBuffer({ headChars: 0, tailChars: 8 });
  endless.append('x'.repeat(100_000));
  // No newline comes, so text is committed in pieces as the line grows too long. The 8 characters
  // of the tail are therefore followed by the rest of the unfinished line.
  assert.match(endless.text, /^\n\[… \d+ characters omitted …\]\nx{8}x+$/);
});

test('what the view answers to a query is no typing, once for each query', () => {
  let now = 0;
  const ledger = new EmulatorReplyLedger(() => now);
  const replies = [
    ['', 'c', '\x1b[?1;2c'],
    ['>', 'c', '\x1b[>0;276;0c'],
    ['6', 'n', '\x1b[12;40R'],
    ['?2026$', 'p', '\x1b[?2026;2$y'],
  ] as const;
  for (const [params, final, reply] of replies) {
    assert.equal(ledger.isEmulatorReply(reply), false, `${reply} was not asked for`);
    ledger.noteQuery(params, final);
    // The first call uses the query up, so the same reply is refused the second time.
    assert.deepEqual([ledger.isEmulatorReply(reply), ledger.isEmulatorReply(reply)], [true, false]);
  }
  ledger.noteOscQuery('11;?');
  assert.equal(ledger.isEmulatorReply('\x1b]11;rgb:ffff/ffff/ffff\x1b\\'), true);
  assert.equal(ledger.isEmulatorReply('\x1b[I'), false);
  ledger.noteQuery('?1004;2004', 'h');
  assert.equal(ledger.isEmulatorReply('\x1b[I'), true);
  ledger.noteQuery('6', 'n');
  ledger.noteQuery('6', 'n');
  // Both queries were noted, yet two replies joined in one string are not accepted.
  assert.equal(ledger.isEmulatorReply('\x1b[1;1R\x1b[1;1R'), false, 'two at once');
  now = 60_000;
  assert.equal(ledger.isEmulatorReply('\x1b[1;1R'), false, 'too late');
});

test('values of reports are read back', () => {
  assert.equal(decodeReportValue('a%3Bb%E2%80%A6%zz한'), 'a;b…%zz한');
  assert.equal(decodeReportValue('%FF'), '\ufffd');
  assert.equal(decodeStrictReportValue('a%3Bé%0A'), 'a;é\n');
  // The strict decoder gives undefined for invalid UTF-8, a raw control character and a broken
  // escape, where the lenient one puts U+FFFD for bad bytes and leaves %zz as it is.
  assert.deepEqual(['%FF', 'a\x07', '%zz'].map(decodeStrictReportValue), [undefined, undefined, undefined]);
});
