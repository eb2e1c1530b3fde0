/*
 * Pins down how a field name picks values out of a tool's input and how a path text becomes
 * absolute. The first table makes one test for each row; the later tests cover patches that fail
 * and paths with a tilde or `..`.
 */
import assert from 'node:assert/strict';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { resolveToolPathForPermission, selectDeclaredPathValues } from './declared-paths.ts';

const patch = ['*** Begin Patch', '*** Update File: a', '*** Move to: b', '*** Delete File: a', '*** End Patch'].join(
  '\n',
);

// A field that leads nowhere gives a list with undefined in it, not an empty one;
// `constructor.name` does so because inherited properties do not count.
for (const [field, input, values] of [
  ['a.b', { a: { b: 'x' } }, ['x']],
  ['a.b', { a: ['x'] }, [undefined]],
  ['a..b', { a: { b: 'x' } }, [undefined]],
  ['constructor.name', {}, [undefined]],
  ['paths', { paths: ['x', 3] }, ['x', 3]],
  ['patch#patch-envelope', { patch }, ['a', 'b']],
] as const) {
  test(`the field ${field} of ${JSON.stringify(input).slice(0, 30)} names its paths`, () => {
    assert.deepEqual(selectDeclaredPathValues(input, field), values);
  });
}

test('a patch that cannot be read names no paths', () => {
  const read = (value: unknown) => () => selectDeclaredPathValues({ patch: value }, 'patch#patch-envelope');
  assert.throws(read(7), /^Error: path field 'patch#patch-envelope' requires patch text$/);
  assert.throws(read('x'), /^Error: path field 'patch#patch-envelope': invalid patch: the first line must be/);
});

test('paths are absolute, whatever they are written like', () => {
  for (const [path, absolute] of [
    ['x', '/w/x'],
    ['/etc/../x', '/x'],
    ['~/x', join(homedir(), 'x')],
    ['~user/x', '/w/~user/x'],
  ] as const) {
    assert.equal(resolveToolPathForPermission(path, '/w'), absolute);
  }
});
