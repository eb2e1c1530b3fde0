/*
 * Runs a table of folder and path pairs through isPathWithin, one test per row, with siblings that
 * share a prefix, roots, backslashes and an empty folder.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isPathWithin } from './path-within.ts';

for (const [folder, path, within] of [
  ['/a/b', '/a/b', true],
  ['/a/b', '/a/b/c', true],
  ['/a/b', '/a/bc', false],
  ['/a/b', '/a', false],
  ['/a/b', '/a/b\\c', false],
  ['/', '/a', true],
  ['', '/a', false],
  ['c:\\a', 'c:\\a\\b', true],
  ['c:\\', 'c:\\a', true],
  ['c:/a', 'c:/ab', false],
] as const) {
  test(`${path} lies ${within ? 'in' : 'outside'} ${folder}`, () => assert.equal(isPathWithin(folder, path), within));
}
