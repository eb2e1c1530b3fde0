/*
 * Fixes what canonical records, bounded lists and risk verdicts accept and refuse. Tables of
 * values and expected messages become one test for each row, and single tests cover the copy and
 * the verdict.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { assertCanonicalJson, canonicalCopy } from './canonical-record.ts';
import { boundedStringList, NO_TARGET } from './fields.ts';
import { normalizeRiskVerdict } from './risk-verdict.ts';

/**
 * Put under two keys of one value below. It is no cycle, but plain JSON text would not show that
 * both are the same object.
 */
const shared = { a: 1 };
const cyclic: Record<string, unknown> = {};
cyclic.self = cyclic;
/**
 * `nested(2)` is [[1]], so `nested(65)` is 65 arrays around a number.
 */
const nested = (depth: number): unknown => (depth === 0 ? 1 : [nested(depth - 1)]);
/**
 * `JSON.stringify` would leave `extra` out without a word.
 */
const withExtra = Object.assign([1], { extra: 1 });

// The messages are compared whole, with the path to the refused member. The last row shows that
// bytes are counted and not characters: 524,288 letters of two bytes each make 1,048,576 bytes
// before the quotes.
for (const [value, message] of [
  [{ a: [0, -0] }, 'v.a[1] must be a finite canonical JSON number'],
  [[Number.NaN], 'v[0] must be a finite canonical JSON number'],
  [{ a: undefined }, 'v.a is not canonical JSON'],
  [{ a: shared, b: shared }, 'v.b contains a cycle or shared object reference'],
  [cyclic, 'v.self contains a cycle or shared object reference'],
  [Object.assign([], { length: 2 }), 'v must be a dense JSON array without extra properties'],
  [withExtra, 'v must be a dense JSON array without extra properties'],
  [new (class extends Array {})(), 'v must use the intrinsic Array prototype'],
  [new Date(0), 'v must use a plain object prototype'],
  [{ [Symbol('s')]: 1 }, 'v must not contain symbol keys'],
  [
    {
      get a() {
        return 1;
      },
    },
    'v.a must be an enumerable data property',
  ],
  [nested(65), 'v exceeds canonical JSON depth limit'],
  [Array.from({ length: 100_000 }, () => 0), 'v exceeds canonical JSON node limit'],
  ['ä'.repeat(524_288), 'v exceeds canonical JSON byte limit'],
] as const) {
  test(`a record cannot hold what its text would hide: ${message}`, () => {
    assert.throws(() => assertCanonicalJson(value, 'v'), { name: 'TypeError', message });
  });
}

test('a copy shares nothing with its source, is frozen throughout and keeps odd keys', () => {
  // Parsed from text because `JSON.parse` makes `__proto__` an ordinary key, while an object
  // literal would set the prototype.
  const source = JSON.parse('{"__proto__": {"a": [1]}, "b": null}');
  const copy = canonicalCopy(source, 'v');
  source.b = 1;
  assert.equal(JSON.stringify(copy), '{"__proto__":{"a":[1]},"b":null}');
  // Read through the descriptor, which exists only if the copy has the key as its own.
  const inner = Object.getOwnPropertyDescriptor(copy, '__proto__')!.value;
  assert.ok(Object.isFrozen(copy) && Object.isFrozen(inner.a));
});

for (const [list, message] of [
  [['a', NO_TARGET], /unknown sentinel must be the sole value/],
  [['a', 'b', 'c'], /exceeds its bounded string-list contract/],
  [[' '], /exceeds its bounded string-list contract/],
  [[], /exceeds its bounded string-list contract/],
  [[NO_TARGET], undefined],
] as const) {
  test(`a list of targets ${message ? 'refuses' : 'accepts'} ${JSON.stringify(list)}`, () => {
    // At most 2 entries of at most 20 characters. The first row stays within that count, so its
    // refusal comes from the sentinel not being alone.
    const read = () => boundedStringList(list, 'targets', 2, 20);
    if (message) assert.throws(read, message);
    else assert.deepEqual(read(), list);
  });
}

test("a verdict's reason is bounded, and no verdict that demands a person passes", () => {
  const verdict = (reason: string) => normalizeRiskVerdict({ level: 'high', reason }, 'v').reason;
  assert.equal(verdict(' a\r\nb\rc '), 'a\nb\nc');
  // 1002 characters come in and 1000 remain, so the blanks are trimmed before the length is
  // checked.
  assert.equal(verdict(` ${'x'.repeat(1000)} `).length, 1000);
  assert.throws(() => verdict('x'.repeat(1001)), { message: 'v.reason exceeds its bounded text contract' });
  const explicit = { level: 'high', reason: 'x', requiresExplicitApproval: true };
  assert.throws(() => normalizeRiskVerdict(explicit, 'v'), /invalid RiskVerdict value/);
});
