/*
 * Checks that the block with the proposed reply stays out of the shown text, both while chunks
 * arrive and when a finished answer is stripped. The streaming cases feed a filter chunk by chunk,
 * then call finish once for the held text and the reply. The remaining cases cover the choice of
 * the reply line and the removal of blocks from whole texts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createStreamingFilter, parseSuggestedReply, stripSuggestedReplies } from './suggested-replies.ts';

const block = (...lines: string[]) => ['<suggested_replies>', ...lines, '</suggested_replies>'].join('\n');

// The third entry lists what each feed returns, plus the trailing text if finish gives any.
for (const [name, chunks, shown, suggestedReply] of [
  [
    'a tag cut in two',
    ['Done. <sugg', 'ested_replies>\n', '• Go on\n</suggested_replies>'],
    ['Done. ', '', ''],
    'Go on',
  ],
  ['blanks in the tag', ['Done.\n\n< suggested_replies', ' >- Go on</ suggested_replies>'], ['Done.\n\n', ''], 'Go on'],
  ['text behind the block', [`Done.\n\n${block('- Go on')}\nMore`, 'and more'], ['Done.', ''], 'Go on'],
  ['an unclosed block', ['Done.<suggested_replies>', '- Go on'], ['Done.', ''], null],
  ['no block', ['1 < 2 and a <b', '>bold</b> word <'], ['1 < 2 and a <b', '>bold</b> word ', '<'], null],
  ['a sign that begins nothing', ['a <', ' b'], ['a ', '< b'], null],
] as const) {
  test(`while it streams: ${name}`, () => {
    const filter = createStreamingFilter();
    const released = chunks.map((chunk) => filter.feed(chunk));
    const end = filter.finish();
    assert.deepEqual(end.trailing ? [...released, end.trailing] : released, shown);
    assert.equal(end.suggestedReply, suggestedReply);
  });
}

test('however an answer is cut into chunks, its text comes out the same', () => {
  const answer = `Compare <a> with < s, or <suggested>.\n\n${block('- {next reply}', '- Show both')}`;
  // Size 1 cuts the tag at every possible place.
  for (let size = 1; size < answer.length; size += 1) {
    const filter = createStreamingFilter();
    let text = '';
    for (let at = 0; at < answer.length; at += size) text += filter.feed(answer.slice(at, at + size));
    const { trailing, suggestedReply } = filter.finish();
    // Line feeds before the tag may be released before the tag is recognised, so the end is
    // trimmed before comparing.
    assert.equal((text + trailing).trimEnd(), 'Compare <a> with < s, or <suggested>.', `chunks of ${size}`);
    assert.equal(suggestedReply, 'Show both');
  }
});

test('a reply is the first line that says something short', () => {
  // Three placeholders and a line of 81 characters, one over the limit, leave nothing to offer.
  assert.equal(parseSuggestedReply(block('- <reply>', '- ...', '…', `- ${'x'.repeat(81)}`)), null);
  assert.equal(parseSuggestedReply(block('', '* - Yes', '- No')), 'Yes');
});

for (const [text, stripped] of [
  [`Answer\n\n${block('- a')}  `, 'Answer'],
  [`One\n${block('- a')}\n\n${block('- b')}`, 'One'],
  ['Answer\n\n<suggested_replies>\n- a', 'Answer'],
  ['Answer with <b>', 'Answer with <b>'],
] as const) {
  test(`stripped: ${JSON.stringify(text)}`, () => assert.equal(stripSuggestedReplies(text), stripped));
}
