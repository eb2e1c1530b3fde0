/*
 * Sends partial judge settings through the patch serializer and compares each result with its
 * expected wire form, one test per table row.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type JudgeSettings, serializePermissionJudgeSettingsPatch } from './permission-judge-settings.ts';

/**
 * Used in both the input and the expected output of the routed row, so that one object can be
 * compared by value and then by identity.
 */
const route = { provider: 'gateway' };

for (const [name, patch, wire] of [
  ['one field stays one field', { mode: 'shadow' }, { mode: 'shadow' }],
  ['no model is sent as such', { model: undefined }, { model: null }],
  ['a plain model is its name', { model: { vendor: 'openai', model: 'gpt-4o' } }, { model: 'openai/gpt-4o' }],
  [
    'a routed model keeps its route',
    { model: { vendor: 'openai', model: 'gpt-4o', route } },
    { model: { vendor: 'openai', model: 'gpt-4o', route } },
  ],
  [
    'a stage has only what it was given',
    {
      chain: [
        { provider: 'builtin-llm', id: 'a', model: undefined },
        { provider: 'external', id: 'b', escalateBelow: 0, external: { url: 'https://judge.example' } },
      ],
    },
    {
      chain: [
        { provider: 'builtin-llm', id: 'a' },
        { provider: 'external', id: 'b', escalateBelow: 0, external: { url: 'https://judge.example' } },
      ],
    },
  ],
] as const) {
  test(`judge settings: ${name}`, () => {
    // The rows are deeply readonly through `as const`, which the mutable arrays of JudgeSettings
    // do not accept without a cast.
    const sent = serializePermissionJudgeSettingsPatch(patch as unknown as Partial<JudgeSettings>);
    assert.deepEqual(sent, wire);
    // deepEqual would also pass if the serializer handed back the caller's own route, so this
    // checks that it was copied.
    if (typeof sent.model === 'object' && sent.model) assert.notEqual(sent.model.route, route);
  });
}
