/*
 * Checks that an item number survives the trip into a session id and back, and that near misses
 * give null.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseWorkBoardOriginSessionId, workBoardOriginSessionId } from './session-ids.ts';

// 9007199254740993 fits the pattern's sixteen digits, so only the safe integer check refuses it.
for (const [value, itemId] of [
  [workBoardOriginSessionId(42), 42],
  ['work-board:9007199254740991', 9007199254740991],
  ['work-board:9007199254740993', null],
  ['work-board:042', null],
  ['work-board:', null],
  ['work-board:1\n', null],
  [undefined, null],
] as const) {
  test(`${JSON.stringify(value)} names item ${itemId}`, () =>
    assert.equal(parseWorkBoardOriginSessionId(value), itemId));
}
