/*
 * Compares the counted length with Node's own encoder, which writes a lone surrogate as a
 * replacement of three bytes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { utf8Length } from './utf8-length.ts';

test('the length agrees with the encoder, lone surrogates included', () => {
  for (const text of ['', 'abc', 'é€한', '👍a👍', '\ud83d', '\udc4d\ud83d', '\ud83d\ud83d\udc4d']) {
    assert.equal(utf8Length(text), Buffer.byteLength(text), JSON.stringify(text));
  }
});
