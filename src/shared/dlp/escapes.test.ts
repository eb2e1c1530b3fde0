import assert from 'node:assert/strict';
import { test } from 'node:test';
import { decodeQuotedKey, skipSeparatorSpace } from './escapes.ts';

for (const [body, quote, key] of [
  ['to\\u006Ben', '"', 'token'],
  ['a\\nb\\/\\\\', '"', 'a\nb/\\'],
  ['a\\"b', "'", 'a"b'],
  ["a\\'b", "'", "a'b"],
  ["a\\'b", '"', null],
  ['a\\u00zz', '"', null],
  ['a\\q', '"', null],
  ['a\\', '"', null],
] as const) {
  test(`key ${body} between ${quote}`, () => assert.equal(decodeQuotedKey(body, quote), key));
}

for (const [text, end] of [
  ['  x', 2],
  ['\\nx', 2],
  ['\\\\tx', 3],
  ['\\u0020\\\\u00A0x', 13],
  ['\\u0041x', 0],
  ['\\bx', 0],
  [' \\q', 1],
  ['\\', 0],
  ['\u00A0\uFEFF', 2],
] as const) {
  test(`separator space of ${JSON.stringify(text)}`, () => assert.equal(skipSeparatorSpace(text, 0), end));
}
