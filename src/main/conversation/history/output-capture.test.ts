/*
 * Checks which capture references parseOutputCaptureMeta accepts. Three valid shapes, one for each
 * status, serve as the base, and most refused cases change one of them just enough to break a rule
 * between its fields.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseOutputCaptureMeta, TOOL_RESULT_BYTE_CAP } from './output-capture.ts';

const complete = {
  version: 1,
  captureId: '0b9d6c1e-1111-4222-8333-444455556666',
  status: 'complete',
  capturedBytes: 10,
  observedBytes: 10,
  capturedChars: 9,
  sha256: 'a'.repeat(64),
};
/**
 * Keeps 10 captured bytes of 20 observed, and the digest, which a partial capture must still have.
 */
const partial = { ...complete, status: 'partial', reason: 'artifact-limit', observedBytes: 20 };
/**
 * The key is taken out, not set to undefined: the parser omits an absent digest, and the strict
 * deepEqual below tells the two apart.
 */
const { sha256: _digest, ...undigested } = complete;
const unavailable = {
  ...undigested,
  status: 'unavailable',
  reason: 'write-failed',
  capturedBytes: 0,
  capturedChars: 0,
};
/**
 * Object.keys in the parser runs this trap, so the throw comes from reading the value and has to
 * end as undefined.
 */
const unreadable = new Proxy(complete, {
  ownKeys: () => {
    throw new Error('no');
  },
});

for (const [name, value, valid] of [
  ['a complete capture', complete, true],
  ['a partial one', partial, true],
  ['an unavailable one', unavailable, true],
  ['a complete one that missed bytes', { ...complete, observedBytes: 11 }, false],
  ['a complete one with a reason', { ...complete, reason: 'interrupted' }, false],
  ['an empty partial one', { ...partial, capturedBytes: 0, capturedChars: 0 }, false],
  ['a partial one for an unknown reason', { ...partial, reason: 'bored' }, false],
  ['an unavailable one with a digest', { ...unavailable, sha256: 'a'.repeat(64) }, false],
  ['more characters than bytes', { ...complete, capturedChars: 11 }, false],
  [
    'more than the store keeps',
    { ...complete, capturedBytes: TOOL_RESULT_BYTE_CAP + 1, observedBytes: 2 ** 40 },
    false,
  ],
  ['an unknown key', { ...complete, path: '/etc/passwd' }, false],
  ['an id that is a path', { ...complete, captureId: '../../secret' }, false],
  ['a value that cannot be read', unreadable, false],
  ['a list', [complete], false],
] as const) {
  test(`a capture reference ${valid ? 'holds' : 'is refused'} for ${name}`, () => {
    // An accepted value comes back as a new object, hence a comparison by content and not by
    // identity.
    assert.deepEqual(parseOutputCaptureMeta(value), valid ? value : undefined);
  });
}
