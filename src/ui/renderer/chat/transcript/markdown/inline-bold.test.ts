/*
 * Checks how leftover bold marks in plain text are split into text and bold nodes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { splitInlineBold } from './inline-bold.ts';

/**
 * Plain text becomes a string and bold text a list of one, so "one **two**" reads ['one ',
 * ['two']].
 */
const sketch = (text: string) =>
  splitInlineBold(text).map((node) => (node.type === 'text' ? node.value : [node.children[0]!.value]));

for (const [text, nodes] of [
  ['no marks', ['no marks']],
  ['one **two** three', ['one ', ['two'], ' three']],
  ['**굵게**는 이렇게', [['굵게'], '는 이렇게']],
  ['one ** two ** three', ['one ** two ** three']],
  ['**a**b**', [['a'], 'b**']],
  ['** a **b** c', ['**', ' a ', ['b'], ' c']],
  ['****', ['****']],
] as const) {
  test(`bold text in ${JSON.stringify(text)}`, () => assert.deepEqual(sketch(text), nodes));
}
