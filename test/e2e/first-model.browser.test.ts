/*
 * Walks a home without settings from the first start to the first answer, using only the window.
 * The test leaves the tour, opens the settings, enters the address of a local model server and
 * picks the second of its two models. The choice is then checked in the request that the server
 * got and in the saved settings. Twice the composer must have the focus by itself, so the test
 * does not click it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TEST_IDS } from '../../src/ui/renderer/kit/test-ids.ts';
import { startModelServer } from '../model-server/model-server.ts';
import { startQor } from './application.ts';

const id = (testId: string) => `[data-testid="${testId}"]`;

test('a new user without any key connects to a model server, picks one of its models and gets an answer', async (t) => {
  const server = await startModelServer({ models: ['small', 'large'], script: { text: ['Wel', 'come.'] } });
  t.after(() => server.close());
  const qor = await startQor(t);

  await qor.waitFor(`document.querySelector('${id(TEST_IDS.spotlightTourCard)}')`); // who is new is shown around
  // The tour goes first, because click throws when something else covers its target.
  await qor.press('Escape');
  await qor.click(id('composer-api-key-chip'));
  await qor.click(id('composer-api-key-chip:settings'));

  await qor.click(`${id('connection-row:ollama')} button`);
  await qor.click(id('llm-address'));
  // Selects the address that may stand there, so that the typed one replaces it.
  await qor.press('Control+a');
  await qor.type(server.baseUrl('openai-chat'));
  await qor.press('Enter');
  // The value only has to contain the name of the model, so it may carry more than that.
  await qor.click(`${id('connection-row:ollama')} [role=option][data-value*=large]`);
  await qor.click(id('llm-start-chat'));

  await qor.waitFor(`document.activeElement.closest('${id(TEST_IDS.composer)}')`); // there is nothing left but to write
  await qor.type('Hello');
  await qor.press('Enter');
  await qor.waitFor(`document.querySelector('main')?.innerText.includes('Welcome.')`);
  assert.equal(server.requests.at(-1)?.model, 'large');
  // The page is asked for its settings, to see that the choice was stored and not just used once.
  const { llm } = await qor.evaluate('qorApi.getSettings()');
  assert.deepEqual([llm.provider, llm.vendors.ollama.model], ['ollama', 'large']);

  await qor.press('Control+,');
  await qor.waitFor(`document.querySelector('${id('connection-row:ollama')}')`);
  await qor.click(id('sidebar-launch-chat')); // from another view, too, the next thing is to write
  await qor.waitFor(`document.activeElement.closest('${id(TEST_IDS.composer)}')`);
});
