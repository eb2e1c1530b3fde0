/*
 * Checks that text is hashed as its UTF-8 bytes and that only 64 lowercase hex digits can match.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sha256Hex, timingSafeEqualHexDigest } from './digest.ts';

test('digests are compared in one spelling', () => {
  const digest = sha256Hex('é');
  assert.equal(digest, '4a99557e4033c3539de2eb65472017cad5f9557f7a0625a09f1c3f6e2ba69c4c');
  assert.equal(timingSafeEqualHexDigest(digest, sha256Hex(Buffer.from('é'))), true);
  // Uppercase, 63 digits and a missing value each fail the format checks and answer false, without
  // throwing.
  for (const other of [digest.toUpperCase(), digest.slice(1), sha256Hex(''), undefined]) {
    assert.equal(timingSafeEqualHexDigest(digest, other), false);
  }
});
