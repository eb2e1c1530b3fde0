/*
 * Runs a table of option objects through parseBrowserScreenshotOptions, one test for each row, and
 * expects an equal object back for an accepted row and null for a refused one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseBrowserScreenshotOptions } from './browser-capture.ts';

const clip = { x: 0, y: 0, width: 1, height: 1 };
/**
 * A fullPage of false asks for nothing, so it may stand beside a ref, while true may not.
 */
const cases: [object, boolean][] = [
  [{}, true],
  [{ clip }, true],
  [{ fullPage: false, ref: 'e3' }, true],
  [{ fullPage: true, ref: 'e3' }, false],
  [{ ref: 'e3', clip }, false],
  [{ ref: 'E3' }, false],
  [{ ref: 'e' }, false],
  [{ other: 1 }, false],
  [{ clip: { ...clip, scale: 1 } }, false],
  [{ clip: { ...clip, x: -1 } }, false],
  [{ clip: { ...clip, width: 0 } }, false],
  [{ clip: { ...clip, height: Number.MAX_SAFE_INTEGER, y: 1 } }, false],
];
for (const [options, accepted] of cases) {
  test(`a picture ${accepted ? 'may' : 'may not'} be asked for with ${JSON.stringify(options)}`, () => {
    assert.deepEqual(parseBrowserScreenshotOptions(options), accepted ? options : null);
  });
}
