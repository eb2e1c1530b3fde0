/*
 * Feeds small schemas to readElicitationSchema, which must refuse a whole form for one bad part,
 * and then checks answers against the fields of an accepted form.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { fitsElicitationFields, readElicitationSchema } from './elicitation-schema.ts';

const form = (properties: object, more: object = {}) => ({ type: 'object', properties, ...more });
/**
 * One field more than the twelve that are allowed.
 */
const many = Object.fromEntries(Array.from({ length: 13 }, (_, index) => [`f${index}`, { type: 'string' }]));

for (const [name, schema] of [
  ['13 fields', form(many)],
  ['a required name that is no field', form({ a: { type: 'string' } }, { required: ['b'] })],
  ['a list', form({ a: { type: 'array' } })],
  ['a field of no kind', form({ a: {} })],
  ['a choice of another kind', form({ a: { type: 'string', enum: [1] } })],
  ['a strange name', form({ 'a b': { type: 'string' } })],
  ['no object', { type: 'string' }],
] as const) {
  test(`a form with ${name} is not asked`, () => assert.equal(readElicitationSchema(schema), undefined));
}

test('a form takes one fitting value for each field', () => {
  const fields = readElicitationSchema(
    form({ size: { enum: ['S', 'M'], title: 'Size' }, gift: { type: 'boolean' } }, { required: ['size'] }),
  )!;
  // Without enumNames the label is the value itself, and the key is its index as text.
  assert.deepEqual(fields[0]?.enumOptions?.[1], { key: '1', label: 'M', value: 'M' });
  // A missing gift passes because it is optional, a missing size does not, and card fails because
  // the form has no such field.
  for (const [content, fits] of [
    [{ size: 'M' }, true],
    [{ size: 'M', gift: false }, true],
    [{ size: 'L' }, false],
    [{ gift: true }, false],
    [{ size: 'S', card: '4111' }, false],
  ] as const) {
    assert.equal(fitsElicitationFields(fields, content), fits, JSON.stringify(content));
  }
});
