/*
 * Runs the reader against small tables of texts and against the byte entry point with its default
 * limits. Accepted texts must give the same value as JSON.parse, and refused ones must fail with
 * an exact reason and offset. Both tables share one set of options whose fail callback turns those
 * two facts into an error message.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseStrictJson, parseStrictJsonText, type StrictJsonOptions } from './strict-json.ts';

/**
 * Limits are this small so that a short text reaches them: the first accepted text has exactly 6
 * values, 2 members and 3 items.
 */
const options: StrictJsonOptions = {
  maxDepth: 3,
  maxNodes: 6,
  maxObjectMembers: 2,
  maxArrayItems: 3,
  forbiddenKeys: new Set(['no']),
  rejectNonFiniteNumbers: true,
  fail: (reason, offset) => {
    throw new Error(`${reason} @${offset}`);
  },
};

for (const text of [
  ' {"a": [1, -0, 2.5e-1], "b": "\\t\\u00e9\\ud800"} \n',
  '[[[[]]]]',
  '[true,false,null]',
  '{}',
  '"x"',
]) {
  test(`reads ${text.trim()}`, () => assert.deepEqual(parseStrictJsonText(text, options), JSON.parse(text)));
}

// In the second row the two arrays and their items count together, so the seventh value, at offset
// 10, exceeds maxNodes.
for (const [text, failure] of [
  ['[[[[1]]]]', 'nesting too deep @4'],
  ['[[1,1,1],[1,1]]', 'too many values @10'],
  ['[1,1,1,1]', 'too many array items @7'],
  ['{"a":1,"b":1,"c":1}', 'too many object members @13'],
  ['{"a":1,"\\u0061":2}', 'duplicate key "a" @7'],
  ['{"no":1}', 'the key no is not allowed @1'],
  ['{"a":1,}', 'expected a key @7'],
  ['{"a" 1}', "expected ':' @5"],
  ['{"a":1;', "expected ',' or '}' @6"],
  ['[1;', "expected ',' or ']' @2"],
  ['[1,]', 'unexpected token @3'],
  ['', 'unexpected token @0'],
  ['+1', 'unexpected token @0'],
  ['.5', 'unexpected token @0'],
  ['01', 'trailing content @1'],
  ['1.', 'trailing content @1'],
  ['truex', 'trailing content @4'],
  ['{} x', 'trailing content @3'],
  ['1e400', 'number out of range @0'],
  [' "\\q"', 'invalid string @1'],
  ['"a\tb"', 'control character in string @2'],
  ['"a\\"', 'unterminated string @0'],
] as const) {
  test(`refuses ${JSON.stringify(text)}`, () => {
    assert.throws(() => parseStrictJsonText(text, options), { message: failure });
  });
}

test('hostile text neither reaches the prototype nor exhausts the stack', () => {
  // No maxDepth is set here, so the reader's own cap has to stop the million brackets.
  const open: StrictJsonOptions = { forbiddenKeys: new Set(), fail: options.fail };
  const value = parseStrictJsonText('{"__proto__":{"admin":true}}', open) as { admin?: boolean };
  assert.equal(value.admin, undefined);
  assert.deepEqual(Object.keys(value), ['__proto__']);
  assert.throws(() => parseStrictJsonText('['.repeat(1e6), open), /nesting too deep/);
});

test('bytes are read under the limits of the trust boundary', () => {
  const parse = (text: string, maxBytes = 10_000) => parseStrictJson(Buffer.from(text), { maxBytes });
  // The byte order mark takes three bytes, so the text just fits in 6, and decoding drops it.
  assert.deepEqual(parse('\uFEFF[1]', 6), [1]);
  assert.equal(Object.getPrototypeOf(parse('{}')), null);
  assert.throws(() => parse(''), { message: 'strict-json-size-invalid' });
  assert.throws(() => parse('[1]', 2), { message: 'strict-json-size-invalid' });
  assert.throws(() => parseStrictJson(Buffer.from([0x22, 0xff, 0x22]), { maxBytes: 9 }), TypeError);
  const rejected = { message: 'strict-json-rejected' };
  // The outermost array has depth 0, so 33 nested arrays end at depth 32, the default limit.
  assert.ok(parse('['.repeat(33) + ']'.repeat(33)));
  assert.throws(() => parse('['.repeat(34) + ']'.repeat(34)), rejected);
  assert.throws(() => parse('{"constructor":1}'), rejected);
  assert.throws(() => parse(JSON.stringify(Array(1025).fill(0))), rejected);
});
