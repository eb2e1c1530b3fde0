/*
 * Pins down strict Base64 decoding, the lenient clean-up of content parts and the attachment check
 * that throws. A twelve-byte PNG, its signature and four filler bytes, serves as the good image,
 * and "aGk=" (the text "hi") as the good file.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  checkSubscriptionAttachments,
  decodeStrictBase64,
  normalizeSubscriptionContentParts,
} from './subscription-attachments.ts';

const png = Buffer.from('\x89PNG\r\n\x1a\n0123', 'latin1').toString('base64');

// The last column says whether the text may pass. Node itself decodes "_-_-" and "aGl=" without
// complaint; they fail because encoding their bytes again gives "/+/+" and "aGk=".
for (const [name, text, valid] of [
  ['plain text', 'aGk=', true],
  ['one "=" too many', 'aGk==', false],
  ['the URL-safe alphabet', '_-_-', false],
  ['bits that no encoder leaves', 'aGl=', false],
  ['white space', 'aG k', false],
  ['nothing', '', false],
] as const) {
  test(`Base64 ${valid ? 'takes' : 'refuses'} ${name}`, () => assert.equal(decodeStrictBase64(text) !== null, valid));
}

test('parts are kept when they are what they say, and at most five of them with bytes', () => {
  const image = { type: 'image', image: `data:image/png;base64,${png}`, mimeType: 'image/png', width: 3 };
  const file = { type: 'file', data: 'aGk=', mimeType: 'text/plain' };
  const unreadable = {
    get type() {
      throw new Error('no');
    },
  };
  // Null, the throwing getter and the PNG named as JPEG drop out without using up a place. Image
  // and files share the limit of five, so one image and four of the six files stay: with the text,
  // six parts.
  const parts = normalizeSubscriptionContentParts([
    { type: 'text', text: 'hi' },
    null,
    unreadable,
    { ...image, image: png },
    { ...image, mimeType: 'image/jpeg', image: png },
    ...Array<unknown>(6).fill(file),
  ]);
  assert.deepEqual(parts?.slice(0, 2), [{ type: 'text', text: 'hi' }, image]);
  assert.equal(parts?.length, 6);
  assert.equal(normalizeSubscriptionContentParts([{ type: 'text', text: 'x'.repeat(1_000_001) }]), undefined);
});

test('attachments are refused by count, by size and by kind', () => {
  const limits = { maxCount: 2, maxBytesPerImage: 12, maxTotalBytes: 20 };
  const image = { data: png, mimeType: 'image/png' };
  assert.deepEqual(checkSubscriptionAttachments(undefined), []);
  assert.deepEqual(checkSubscriptionAttachments([image], limits), [image]);
  // Three images break the count, and two break the total with 2 × 12 = 24 bytes over 20. One
  // image of exactly 12 bytes still fits, as limits are inclusive.
  for (const [attachments, code] of [
    [[image, image, image], 'subscription-attachment-too-large'],
    [[image, image], 'subscription-attachment-too-large'],
    ['image', 'subscription-attachment-too-large'],
    [[{ data: 'aGk=', mimeType: 'image/png' }], 'subscription-attachment-not-supported'],
  ] as const) {
    assert.throws(() => checkSubscriptionAttachments(attachments, limits), { code });
  }
});
