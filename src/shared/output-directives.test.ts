/*
 * Runs cleanAssistantText over a table of answers and compares the cleaned text, the title and the
 * checkpoint hint together.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cleanAssistantText } from './output-directives.ts';

// Titles need 10 characters and keep 20: "Nine char" has 9, so it is removed from the text yet not
// reported. Of two titles only the last is taken out.
for (const [name, text, cleanedText, newTitle, checkpointSuggested] of [
  ['a text without marks stays as it is', ' a\n\n\n\nb ', ' a\n\n\n\nb ', null, false],
  ['the gap that a mark leaves is closed', 'a\n\n[[checkpoint]]\n\n\nb', 'a\n\nb', null, true],
  ['a short title is dropped', 'a [[title: Nine char]]', 'a', null, false],
  ['a long title is cut', '[[TITLE: Ten chars and then some more]]a', 'a', 'Ten chars and then s', false],
  [
    'the last title counts',
    '[[title:The first title]] [[title:The second one]]',
    '[[title:The first title]]',
    'The second one',
    false,
  ],
] as [string, string, string, string | null, boolean][]) {
  test(`directives: ${name}`, () => {
    assert.deepEqual(cleanAssistantText(text), { cleanedText, newTitle, checkpointSuggested });
  });
}
