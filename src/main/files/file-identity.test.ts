/*
 * Compares this test file with itself and with its folder, to show that equality needs bigint
 * device and inode numbers.
 */
import assert from 'node:assert/strict';
import { statSync } from 'node:fs';
import { test } from 'node:test';
import { fileIdentityKey, sameFileIdentity } from './file-identity.ts';

test('only full-width numbers identify a file', () => {
  const exact = statSync(import.meta.filename, { bigint: true });
  const narrowed = statSync(import.meta.filename);
  assert.equal(sameFileIdentity(exact, statSync(import.meta.filename, { bigint: true })), true);
  assert.equal(sameFileIdentity(exact, statSync(import.meta.dirname, { bigint: true })), false);
  // Even one and the same object is refused here, because a plain `statSync` gives numbers where
  // bigints are required.
  assert.equal(sameFileIdentity(narrowed, narrowed), false);
  assert.equal(fileIdentityKey({ dev: 2049n, ino: 131n }), '2049:131');
  assert.throws(() => fileIdentityKey(narrowed), TypeError);
});
