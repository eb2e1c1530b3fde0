/*
 * Checks that canonicalStringify ignores key order and writes fixed texts for values JSON cannot
 * hold, and that canonicalJsonEqual never calls two values equal when their texts lose something.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { canonicalJsonEqual, canonicalStringify } from './canonical-json.ts';

function nested(levels: number, innermost: unknown): unknown {
  return levels === 0 ? innermost : [nested(levels - 1, innermost)];
}

test('keys are sorted and nothing is left to chance', () => {
  // Used under two keys side by side: repetition is written out in full, and only an object inside
  // itself becomes circular.
  const shared = { z: Number.NaN };
  const value: Record<string, unknown> = {
    b: 1,
    a: [undefined, 2],
    gone: undefined,
    f: () => 1,
    shared,
    again: shared,
  };
  value['self'] = value;
  assert.equal(
    canonicalStringify(value),
    '{"a":[null,2],"again":{"z":null},"b":1,"f":null,"self":"[Circular]","shared":{"z":null}}',
  );
  assert.equal(canonicalStringify(undefined), 'null');
  assert.equal(canonicalStringify({ when: new Date(0) }), '{"when":{}}');
  // The innermost text sits at depth 100, the last one written; one level more gives the marker.
  assert.match(canonicalStringify(nested(100, 'x')), /"x"/);
  assert.match(canonicalStringify(nested(101, 'x')), /"\[MaxDepth\]"/);
});

for (const [name, a, b, equal] of [
  ['another order of keys', { a: 1, b: [{ c: 1, d: 2 }] }, { b: [{ d: 2, c: 1 }], a: 1 }, true],
  ['a member without a value', { a: 1, b: undefined }, { a: 1 }, true],
  ['another order of items', [1, 2], [2, 1], false],
  ['a difference below the depth that is written', nested(101, 'x'), nested(101, 'y'), false],
  ['two dates', new Date(0), new Date(1), false],
  ['two maps', { a: new Map([[1, 1]]) }, { a: new Map([[1, 2]]) }, false],
] as const) {
  test(`${name}: ${equal ? 'equal' : 'different'}`, () => assert.equal(canonicalJsonEqual(a, b), equal));
}
