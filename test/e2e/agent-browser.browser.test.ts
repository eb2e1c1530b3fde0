import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test, type TestContext } from 'node:test';
import { TEST_IDS } from '../../src/ui/renderer/kit/test-ids.ts';
import { type ModelServerRequest, startModelServer } from '../model-server/model-server.ts';
import { startQor } from './application.ts';

const PAGE = `<!doctype html><title>Greeter</title><main><h1>Greeter</h1>
<label>Name <input id="name"></label>
<button onclick="document.querySelector('#out').textContent = 'Hello ' + document.querySelector('#name').value">Greet</button>
<p id="out">Nobody yet</p></main>`;

async function startSite(t: TestContext): Promise<string> {
  const site = createServer((_request, response) => {
    response.setHeader('content-type', 'text/html').setHeader('connection', 'close').end(PAGE);
  }).listen(0, '127.0.0.1');
  await once(site, 'listening');
  t.after(() => site.close());
  return `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;
}

test('an agent looks something up on a site that the user allows it, in a tab of its own', async (t) => {
  const url = await startSite(t);
  const refOf = (seen: string, role: string) => new RegExp(`${role}[^\\n]*?\\b(e\\d+)\\b`).exec(seen)?.[1];
  // Each step sees what the one before has answered.
  const steps: ((seen: string) => [name: string, input: object] | string)[] = [
    () => ['browser_tab_new', { url }],
    () => ['browser_snapshot', { tabId: 'tab-1' }],
    (seen) => ['browser_type', { tabId: 'tab-1', ref: refOf(seen, 'textbox'), text: 'Ada' }],
    () => ['browser_snapshot', { tabId: 'tab-1' }],
    (seen) => ['browser_click', { tabId: 'tab-1', ref: refOf(seen, 'button') }],
    () => ['browser_read_text', { tabId: 'tab-1' }],
    (seen) => `The page says: ${/Hello \w+/.exec(seen)?.[0]}`,
  ];
  const answers: string[] = [];
  const script = ({ body }: ModelServerRequest) => {
    if (!body['tools']) return { text: 'Nothing.' };
    const messages = body['messages'] as { role: string; content: unknown }[];
    const seen = String(messages.findLast(({ role }) => role === 'tool')?.content);
    answers.push(seen);
    const step = steps.shift()?.(seen) ?? 'Done.';
    if (typeof step === 'string') return { text: step };
    return { toolCalls: [{ name: step[0], arguments: JSON.stringify(step[1]) }] };
  };
  const server = await startModelServer({ models: ['small'], script });
  t.after(() => server.close());
  const ollama = { baseUrl: server.baseUrl('openai-chat'), model: 'small' };
  const qor = await startQor(t, { settings: { llm: { provider: 'ollama', vendors: { ollama } } } });
  await qor.click(`[data-testid=${TEST_IDS.composer}]`);
  await qor.type('Greet Ada');
  await qor.press('Enter');
  await qor.click(`[data-testid="${TEST_IDS.approvalDock}"] [data-testid="${TEST_IDS.approveButton}"]`);
  const said = `document.querySelector('main')?.innerText.match(/The page says: .*|Done\\./)?.[0]`;
  assert.equal(await qor.waitFor(said), 'The page says: Hello Ada', answers.join('\n---\n'));
});
