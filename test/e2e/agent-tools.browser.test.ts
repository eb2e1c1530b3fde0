/*
 * Plays one conversation between a user and a model that answers from a three-step script. The
 * first reply calls two tools, a task list and a question; the second asks for a picture and a
 * skill; the third is plain text and ends the turn. In between the test answers and approves in
 * the window, and each wait there lets the program reach the next step. At the end the last
 * request to the model server is searched for what the tools have put into the conversation.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import sharp from 'sharp';
import { TEST_IDS } from '../../src/ui/renderer/kit/test-ids.ts';
import { type Reply, startModelServer } from '../model-server/model-server.ts';
import { startQor } from './application.ts';

/**
 * One reply can carry several calls. The arguments travel as JSON text, so an input of { path:
 * 'wall.png' } becomes the string '{"path":"wall.png"}'.
 */
const calls = (...tools: [name: string, input: object][]): Reply => ({
  text: '',
  toolCalls: tools.map(([name, input]) => ({ name, arguments: JSON.stringify(input) })),
});

test('an agent plans, asks, looks at a picture and follows a skill, and the window shows all of it', async (t) => {
  const questions = [{ question: 'Which colour?', choices: ['Red', 'Blue'], recommendedIndex: 1 }];
  const script = [
    calls(['session_tasks', { action: 'create', steps: 'Ask, Paint' }], ['ask_user_question', { questions }]),
    calls(['view_image', { path: 'wall.png' }], ['skill_load', { skillName: 'compare-options' }]),
    { text: 'The wall will be blue.' },
  ];
  const server = await startModelServer({ script });
  t.after(() => server.close());
  const home = mkdtempSync(join(tmpdir(), 'qor-e2e-'));
  t.after(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));
  const ollama = { model: 'test-model', baseUrl: server.baseUrl('openai-chat') };
  // The folder has to exist before the start, because sharp does not create the folders of the
  // file it writes.
  const workspace = join(home, 'qor', 'workspace');
  mkdirSync(workspace, { recursive: true, mode: 0o700 });
  const wall = { width: 30, height: 20, channels: 3, background: 'white' } as const;
  await sharp({ create: wall }).png().toFile(join(workspace, 'wall.png'));

  const qor = await startQor(t, { home, settings: { llm: { provider: 'ollama', vendors: { ollama } } } });
  await qor.click('[data-testid=composer]');
  await qor.type('Paint the wall');
  await qor.press('Enter');

  await qor.click('[aria-label="Question response card"] [role=option]:nth-of-type(2)');
  // Two steps came in as 'Ask, Paint', so the list starts with 0/2. Enter follows only once the
  // list is there.
  await qor.waitFor(`/0\\/2\\s+1\\. Ask/.test(document.body.innerText)`);
  await qor.press('Enter');
  await qor.click(`[data-testid="${TEST_IDS.approvalDock}"] [data-testid="${TEST_IDS.approveButton}"]`);
  await qor.waitFor(`document.querySelector('main')?.innerText.includes('The wall will be blue.')`);
  assert.equal(await qor.evaluate(`document.querySelector('[aria-label="Question response card"]')`), null);

  const sent = JSON.stringify(server.requests.at(-1)!.body);
  // Only the end of the body goes into the failure message, since the whole picture is in it as
  // base64.
  for (const part of ['Blue', 'originalWidth', 'data:image/png;base64', '<qor-skill name=']) {
    assert.ok(sent.includes(part), `${part} is missing in ${sent.slice(-3000)}`);
  }
});
