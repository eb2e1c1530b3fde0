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

type Step = (seen: string) => [name: string, input: object] | string;

/** An agent that is played by the test: each of its steps sees what the one before has answered. */
async function startAgent(t: TestContext) {
  let steps: Step[] = [];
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
  const ask = async (text: string, ...next: Step[]) => {
    steps = next;
    await qor.click(`[data-testid=${TEST_IDS.composer}]`);
    await qor.type(text);
    await qor.press('Enter');
  };
  const allow = () => qor.click(`[data-testid="${TEST_IDS.approvalDock}"] [data-testid="${TEST_IDS.approveButton}"]`);
  const said = (text: string) =>
    qor.waitFor(`document.querySelector('main')?.innerText.match(/${text}.*|Done\\./)?.[0]`);
  return { qor, ask, allow, said, answers };
}

const refOf = (seen: string, role: string) => new RegExp(`${role}[^\\n]*?\\b(e\\d+)\\b`).exec(seen)?.[1];

test('an agent looks something up on a site that the user allows it, in a tab of its own', async (t) => {
  const url = await startSite(t);
  const { ask, allow, said, answers } = await startAgent(t);
  await ask(
    'Greet Ada',
    () => ['browser_tab_new', { url }],
    () => ['browser_snapshot', { tabId: 'tab-1' }],
    (seen) => ['browser_type', { tabId: 'tab-1', ref: refOf(seen, 'textbox'), text: 'Ada' }],
    () => ['browser_snapshot', { tabId: 'tab-1' }],
    (seen) => ['browser_click', { tabId: 'tab-1', ref: refOf(seen, 'button') }],
    () => ['browser_read_text', { tabId: 'tab-1' }],
    (seen) => `The page says: ${/Hello \w+/.exec(seen)?.[0]}`,
  );
  await allow();
  assert.equal(await said('The page says: '), 'The page says: Hello Ada', answers.join('\n---\n'));
});

test("who clicks into the agent's page has it alone, until they give it back", async (t) => {
  const url = await startSite(t);
  const { qor, ask, allow, said, answers } = await startAgent(t);
  await ask(
    'Wait there',
    () => ['browser_tab_new', { url }],
    () => ['browser_wait', { tabId: 'tab-1', text: 'never', timeMs: 30_000 }],
    (seen) => `I was told: ${/paused|false/.exec(seen)?.[0]}`,
  );
  await allow();
  await qor.click('[data-testid=agent-browser-pip-card] button');
  // The page is laid over its place in the panel a moment after the panel has opened.
  const page = await qor.waitFor(`(() => {
    const boxOf = (element) => element?.getBoundingClientRect() ?? {};
    const { x, y, width, height } = boxOf(document.querySelector('[data-testid=chat-side-panel-browser-native]'));
    const isThere = [...document.querySelectorAll('controlledframe')].some((frame) => {
      const box = boxOf(frame);
      return Math.abs(box.x - x) < 3 && Math.abs(box.width - width) < 3;
    });
    return isThere && { x: x + width / 2, y: y + height / 2 };
  })()`);
  for (const type of ['mousePressed', 'mouseReleased']) {
    await qor.command('Input.dispatchMouseEvent', { type, ...page, button: 'left', clickCount: 1 });
  }
  assert.equal(await said('I was told: '), 'I was told: paused', answers.join('\n---\n'));

  await qor.click('[data-testid=agent-browser-control-resume]');
  await ask(
    'Go on',
    () => ['browser_snapshot', { tabId: 'tab-1' }],
    (seen) => `Now I see: ${/Nobody yet/.exec(seen)?.[0]}`,
  );
  assert.equal(await said('Now I see: '), 'Now I see: Nobody yet', answers.join('\n---\n'));
});
