/*
 * Checks that image formats are told by their first bytes, and that lookups by extension and MIME
 * type match exactly.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  composerImageFormatForMimeType,
  isComposerImageExtension,
  MAX_COMPOSER_IMAGE_BASE64_CHARS,
  sniffComposerImageFormat,
} from './composer-image-formats.ts';

/**
 * In latin1 each character up to \xff is one byte; UTF-8 would turn \x89 into two and spoil the
 * signatures.
 */
const bytes = (text: string) => Buffer.from(text, 'latin1');

for (const [name, data, extension] of [
  ['PNG', bytes('\x89PNG\r\n\x1a\nrest'), 'png'],
  ['a PNG without its last byte', bytes('\x89PNG\r\n\x1a'), undefined],
  ['JPEG', bytes('\xff\xd8\xff\xe0'), 'jpg'],
  ['the older GIF', bytes('GIF87a'), 'gif'],
  ['a GIF of no version', bytes('GIF88a'), undefined],
  ['WebP', bytes('RIFF\0\x01\x02\x03WEBPVP8'), 'webp'],
  ['a sound in the same container', bytes('RIFF\0\x01\x02\x03WAVEfmt '), undefined],
  ['BMP', bytes('BM'), 'bmp'],
  ['one byte', bytes('B'), undefined],
] as const) {
  // The sniffer answers null for no match; the optional chaining makes that the undefined of the
  // table.
  test(`first bytes: ${name}`, () => assert.equal(sniffComposerImageFormat(data)?.extension, extension));
}

test('names and types of the formats', () => {
  const extensions = ['png', 'jpg', 'jpeg', 'gif', 'webp', 'bmp'];
  assert.deepEqual(extensions.filter(isComposerImageExtension), extensions);
  assert.deepEqual(['PNG', '.png', 'svg', ''].filter(isComposerImageExtension), []);
  assert.deepEqual(composerImageFormatForMimeType('image/jpeg'), { extension: 'jpg', mimeType: 'image/jpeg' });
  assert.equal(composerImageFormatForMimeType('image/jpg'), undefined);
  // 26,214,400 bytes make 8,738,134 groups of three, the last one padded, at four characters each.
  assert.equal(MAX_COMPOSER_IMAGE_BASE64_CHARS, 34_952_536);
});
