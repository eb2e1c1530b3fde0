import assert from 'node:assert/strict';
import { test } from 'node:test';
import { llmModelListCacheKey } from '../../src/shared/models/model-list.ts';
import { TEST_IDS } from '../../src/ui/renderer/kit/test-ids.ts';
import { startModelServer } from '../model-server/model-server.ts';
import { startQor } from './application.ts';

test('a new user without any key connects to a model server, picks one of its models and gets an answer', async (t) => {
  const server = await startModelServer({ models: ['small', 'large'], script: { text: ['Wel', 'come.'] } });
  t.after(() => server.close());
  const baseUrl = server.baseUrl('openai-chat');
  const qor = await startQor(t);
  const ask = (call: string) => qor.evaluate(`qorApi.${call}`);

  await qor.waitFor(`document.querySelector('[data-testid="${TEST_IDS.spotlightTourCard}"]')`); // who is new is shown around
  assert.equal(await ask('hasApiKey()'), false);
  const listing = await ask(`listLlmModels(${JSON.stringify({ vendor: 'ollama', baseUrl })})`);
  assert.deepEqual([listing.ok, listing.models], [true, ['small', 'large']]);
  const { ok: _ok, ...entry } = listing;
  const modelListCache = { [llmModelListCacheKey('ollama', baseUrl)]: { ...entry, baseUrl } };
  const choice = { provider: 'ollama', vendors: { ollama: { baseUrl, model: listing.models[1] } } };
  await ask(`updateSettings(${JSON.stringify({ llm: { modelListCache } })})`);
  const { llm } = await ask(`updateSettings(${JSON.stringify({ llm: choice })})`);
  assert.deepEqual([llm.provider, Object.values(llm.modelListCache).length], ['ollama', 1]);
  assert.equal(await ask('hasApiKey()'), true);

  await qor.press('Escape');
  await qor.click('[data-testid=composer]');
  await qor.type('Hello');
  await qor.press('Enter');
  await qor.waitFor(`document.querySelector('main')?.innerText.includes('Welcome.')`);
  assert.equal(server.requests.at(-1)?.model, 'large');
});
