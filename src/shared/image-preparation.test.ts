/*
 * Runs values at and just beyond the limits through the schemas for options, jobs and the prepared
 * image. The samples are valid as they stand; a refused case spreads one of them and changes a
 * single field, or is a small object of its own.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  ImagePreparationLimits,
  imagePreparationOptions,
  imagePreparationPathJob,
  imagePreparationStdinJob,
  preparedImage,
} from './image-preparation.ts';

const options = { maxBytes: 5_242_880, maxDimension: 2048 };
const scope = { cwd: '/work', extraAllowedDirectories: ['/more'], blockReadsOutsideWorkingDirectories: true };
const pathJob = { path: 'a.png', options, scope };
const stdinJob = { source: 'stdin', inputBytes: ImagePreparationLimits.maxInputBytes, options };
/**
 * Several fields sit right at their maximum: 5,242,880 bytes need 4 × ceil(5,242,880 / 3) =
 * 6,990,508 characters of base64, and 16,777,216 is the limit for input pixels.
 */
const image = {
  data: 'A'.repeat(6_990_508),
  mimeType: 'image/png',
  bytes: 5_242_880,
  width: 1,
  height: 4096,
  originalWidth: 16_777_216,
  originalHeight: 1,
  originalFormat: 'jpeg',
  inputBytes: 1,
  frame: 0,
  frameCount: 1,
  orientationApplied: false,
  resized: true,
};

test('options that are not given take the defaults', () => {
  assert.deepEqual(imagePreparationOptions.parse({}), options);
});

// The overlong data has four characters more, not one, so that its length stays a multiple of four
// and the maximum alone refuses it. `A-_=` has a proper length and fails on its alphabet.
for (const [name, schema, value, accepted] of [
  ['no bytes', imagePreparationOptions, { maxBytes: 0 }, false],
  ['an unknown option', imagePreparationOptions, { quality: 80 }, false],
  ['a side over the limit', imagePreparationOptions, { maxDimension: 4097 }, false],
  ['a file', imagePreparationPathJob, pathJob, true],
  ['a file without a name', imagePreparationPathJob, { ...pathJob, path: '' }, false],
  ['a file outside any scope', imagePreparationPathJob, { path: 'a.png', options }, false],
  ['bytes on standard input', imagePreparationStdinJob, stdinJob, true],
  ['too many bytes', imagePreparationStdinJob, { ...stdinJob, inputBytes: 26_214_401 }, false],
  ['the largest image', preparedImage, image, true],
  ['an image one character too long', preparedImage, { ...image, data: 'A'.repeat(6_990_512) }, false],
  ['data that is no base64', preparedImage, { ...image, data: 'A-_=' }, false],
  ['a later frame', preparedImage, { ...image, frame: 1 }, false],
  ['another type', preparedImage, { ...image, mimeType: 'image/jpeg' }, false],
  ['a format that is not decoded', preparedImage, { ...image, originalFormat: 'bmp' }, false],
  ['an unknown field', preparedImage, { ...image, path: '/etc' }, false],
] as const) {
  test(`${accepted ? 'accepted' : 'refused'}: ${name}`, () => {
    assert.equal(schema.safeParse(value).success, accepted);
  });
}
