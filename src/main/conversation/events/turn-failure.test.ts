/*
 * Checks how the cause of a failure becomes a category, and that a summary meant for others is
 * cleaned, bounded and stripped of extra fields.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { boundedSummaryText, resolveTurnFailureCategory, toSafeTurnFailureSummary } from './turn-failure.ts';

// The classifier wins over the notice, an unlisted classifier value falls through to the notice,
// and with neither the category is internal.
for (const [classifierCategory, systemNotice, category] of [
  ['api-key', undefined, 'auth'],
  ['unknown', 'context-error', 'provider'],
  [undefined, 'context-error', 'context'],
  ['something new', 'stream-error', 'provider'],
  [undefined, undefined, 'internal'],
] as const) {
  test(`a failure of "${classifierCategory}" with notice "${systemNotice}" is of category "${category}"`, () => {
    assert.equal(resolveTurnFailureCategory({ classifierCategory, systemNotice }), category);
  });
}

for (const [name, text, bounded] of [
  ['a long text', 'a'.repeat(300), 'a'.repeat(200)],
  ['a character that no longer fits', `${'a'.repeat(199)}😀b`, 'a'.repeat(199)],
  ['control characters', '\u0007a\u007f\nb', 'ab'],
  ['half a character', '\ud83da', 'a'],
  ['blanks around', '  word ', 'word'],
] as const) {
  test(`a summary for others is bounded: ${name}`, () => assert.equal(boundedSummaryText(text), bounded));
}

test('what is no summary does not travel', () => {
  for (const value of [
    null,
    { category: 'odd', summary: 'x' },
    { category: 'auth', summary: '\n' },
    { category: 'auth' },
  ]) {
    assert.equal(toSafeTurnFailureSummary(value), undefined);
  }
  assert.deepEqual(toSafeTurnFailureSummary({ category: 'auth', summary: 'x', key: 'secret' }), {
    category: 'auth',
    summary: 'x',
  });
});
