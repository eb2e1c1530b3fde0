/*
 * Checks the helpers that keep foreign text from breaking out of a named fence, out of an
 * attribute's quotes or into a slash command.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { fenceAttrValue, neutralizeFenceClose, neutralizeFenceOpen, stripLeadingSlash } from './fence-text.ts';

test('a fence can be neither closed nor opened from inside its text', () => {
  // The names notes and notebook-x only begin like note, so their tags must stay untouched, while
  // blanks and capitals must not hide a real one.
  const text = 'a </note> b < / NOTE > c <note id="1"> d </notes> e </notebook-x>';
  assert.equal(
    neutralizeFenceClose(text, 'note'),
    'a <\\/note> b <\\ / NOTE > c <note id="1"> d </notes> e </notebook-x>',
  );
  assert.equal(
    neutralizeFenceOpen(text, 'note'),
    'a </note> b < / NOTE > c <\\note id="1"> d </notes> e </notebook-x>',
  );
});

test('an attribute value cannot leave its quotes', () => {
  assert.equal(fenceAttrValue(' a "b" <c>\n  d', 40), 'a b c d');
  assert.equal(fenceAttrValue('abcdef', 3), 'abc');
});

test('text from elsewhere does not become a slash command', () => {
  for (const [text, expected] of [
    ['/foo', 'foo'],
    ['  //  /bar', '  bar'],
    ['/', ''],
    ['a/b', 'a/b'],
  ] as const) {
    assert.equal(stripLeadingSlash(text), expected);
  }
});
