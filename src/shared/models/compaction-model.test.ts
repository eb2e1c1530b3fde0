/*
 * Runs compactionModelSelection over a table of settings that hold the choice in its older form,
 * with no presets installed, and compares the whole result, so a choice that cannot be carried
 * over must come back as a null model together with its label.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { compactionModelSelection } from './compaction-model.ts';

/**
 * The padded ' m ' is expected back as 'm', since the text is trimmed before it serves as model id
 * or label. The route is the JSON text of its four strings.
 */
const older = (...route: string[]) => ({
  vendors: {},
  compactionModel: ' m ',
  compactionModelRoute: JSON.stringify(route),
});

for (const [name, llm, expected] of [
  ['none', { vendors: {}, compactionModel: ' ' }, { model: null }],
  [
    'an older choice',
    older('api', 'openai\nhttps://x\n', '', ''),
    {
      model: {
        vendor: 'openai',
        model: 'm',
        route: { vendor: 'openai', baseUrl: 'https://x', credentialScope: 'llm.apiKey.openai' },
      },
    },
  ],
  [
    'an older choice on another custom endpoint',
    older('api', 'openai-compatible\nhttps://x\n', '', ''),
    {
      model: {
        vendor: 'openai-compatible',
        model: 'm',
        route: { vendor: 'openai-compatible', baseUrl: 'https://x', credentialScope: 'llm.apiKey.openai-compatible' },
      },
    },
  ],
  [
    'a preset of a vendor that has none',
    older('api', 'openai\n\nacme', '', ''),
    { model: null, unavailableLabel: 'm' },
  ],
  ['a key of four lines', older('api', 'openai\n\n\n', '', ''), { model: null, unavailableLabel: 'm' }],
  ['a route that is no JSON', { vendors: {}, compactionModel: 'm' }, { model: null, unavailableLabel: 'm' }],
] as const) {
  test(`the compaction model of ${name}`, () => {
    assert.deepEqual(compactionModelSelection(llm, []), expected);
  });
}
