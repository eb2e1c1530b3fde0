/*
 * Runs parseInterceptedDragData over a table of payloads, each with a name and whether the drag
 * may go on. An accepted payload has to come back with a usable mask, a refused one has to throw
 * the code invalid-drag-data.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseInterceptedDragData } from './intercepted-drag.ts';

const PAGE = 'https://a.test/page';
const plain = (data: string) => ({ mimeType: 'text/plain', data });
const links = (data: string) => ({ mimeType: 'text/uri-list', data });
/**
 * One allowed operation and no files, so a case spells out only what it is about.
 */
const drag = (items: object[], more: object = {}) => ({ items, files: [], dragOperationsMask: 1, ...more });

/**
 * 4 lies below the highest mask of 19 but is not one of its bits, while 20 is beyond it. Sizes
 * count as UTF-8: ü takes two bytes, so 32,768 of them are exactly 65,536 bytes and one more x is
 * too much.
 */
const cases: [string, object, boolean][] = [
  ['a text', drag([plain('x')]), true],
  ['any operation', drag([plain('x')], { dragOperationsMask: -1 }), true],
  ['an unknown operation', drag([plain('x')], { dragOperationsMask: 4 }), false],
  ['a mask that is too large', drag([plain('x')], { dragOperationsMask: 20 }), false],
  ['links of the page itself', drag([links('# a comment\r\nhttps://a.test/x\n\nhttps://A.test:443/y')]), true],
  ['a link to another site', drag([links('https://a.test/x\nhttps://b.test/')]), false],
  ["a link to the user's files", drag([links('file:///etc/passwd')]), false],
  ['a base of another site', drag([{ ...plain('x'), baseURL: 'https://b.test/' }]), false],
  ['files', drag([plain('x')], { files: ['/etc/passwd'] }), false],
  ['another kind of data', drag([{ mimeType: 'image/png', data: 'x' }]), false],
  ['an unknown field', drag([{ ...plain('x'), extra: 1 }]), false],
  ['a NUL character', drag([plain('a\0b')]), false],
  ['nothing', drag([]), false],
  ['as many as there may be', drag(Array.from({ length: 16 }, () => plain('x'))), true],
  ['one too many', drag(Array.from({ length: 17 }, () => plain('x'))), false],
  ['as much as there may be', drag([plain('ü'.repeat(32_768))]), true],
  ['a byte too much', drag([plain('ü'.repeat(32_768)), plain('x')]), false],
];
for (const [name, payload, accepted] of cases) {
  test(`a page ${accepted ? 'may' : 'may not'} have dragged: ${name}`, () => {
    const parse = () => parseInterceptedDragData(payload, PAGE);
    // A mask of -1 comes back as 19, and the other accepted cases keep their 1.
    if (accepted) assert.ok([1, 19].includes(parse().dragOperationsMask));
    else assert.throws(parse, { code: 'invalid-drag-data' });
  });
}
