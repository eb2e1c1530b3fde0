/*
 * Pins estimateTokens to exact counts: five letters give ceil(5 / 4) + 1 = 3, and 40 characters
 * give 14 when 20 are Hangul (52 / 4 + 1) but 11 when only 19 are.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { estimateTokens } from './token-estimate.ts';

for (const [name, text, tokens] of [
  ['nothing', '', 1],
  ['four letters', 'abcd', 2],
  ['five letters', 'abcde', 3],
  ['a long text', 'a'.repeat(4000), 1001],
  ['eight Latin letters', 'a'.repeat(8), 3],
  ['eight Hangul syllables', '가'.repeat(8), 4],
  ['half Hangul, which weighs more', '힣'.repeat(20) + 'a'.repeat(20), 14],
  ['less than half Hangul', '힣'.repeat(19) + 'a'.repeat(21), 11],
  ['jamo, which are no syllables', 'ㄱ'.repeat(40), 11],
] as const) {
  test(`estimateTokens of ${name}`, () => assert.equal(estimateTokens(text), tokens));
}
