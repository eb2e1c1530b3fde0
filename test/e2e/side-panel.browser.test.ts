/*
 * Has a scripted model read a file and render a page, then opens the side panel and looks at a
 * table, a document with a diagram, and the rendered page. The files must lie in the workspace
 * before the program starts, so the test makes the home directory itself and removes it
 * afterwards. The checks go through one panel in turn: the way back from the first file leads to
 * the list with the second, and a new tab leads to the rendered page.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { type Reply, startModelServer } from '../model-server/model-server.ts';
import { startQor } from './application.ts';

const call = (name: string, input: object): Reply => ({
  text: '',
  toolCalls: [{ name, arguments: JSON.stringify(input) }],
});
/**
 * The mermaid block is there for the check on the diagram frame, which looks for the word Monday.
 */
const plan = '# The plan\n\n```mermaid\ngraph LR\n A[Friday] --> B[Monday]\n```\n';

test('what the agent looked at and made is read beside the chat', async (t) => {
  const page = '<h1 id="made">A page</h1><script>document.title = "ran"</script>';
  const script = [
    call('read_file', { path: 'plan.md' }),
    call('render_html', { html: page, title: 'Made page' }),
    { text: 'Here it is.' },
  ];
  const server = await startModelServer({ script });
  t.after(() => server.close());
  const home = mkdtempSync(join(tmpdir(), 'qor-e2e-'));
  t.after(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));
  const workspace = join(home, 'qor', 'workspace');
  mkdirSync(workspace, { recursive: true, mode: 0o700 });
  writeFileSync(join(workspace, 'plan.md'), plan);
  writeFileSync(join(workspace, 'costs.csv'), 'Month,Cost\nMay,12\n');
  const ollama = { model: 'test-model', baseUrl: server.baseUrl('openai-chat') };
  const qor = await startQor(t, { home, settings: { llm: { provider: 'ollama', vendors: { ollama } } } });
  await qor.click('[data-testid=composer]');
  await qor.type('Show me the plan');
  await qor.press('Enter');
  await qor.waitFor(`document.querySelector('main')?.innerText.includes('Here it is.')`);

  await qor.click('[aria-label="Side panel"]');
  const panel = `document.querySelector('[data-testid=chat-side-panel]')`;
  // The panel slides open. A click during the movement could miss its target, so the wait is for
  // full width and no running animation.
  await qor.waitFor(`${panel}?.offsetWidth > 400 && ${panel}.getAnimations().length === 0`);
  await qor.click('[data-testid="chat-side-panel-launcher-file"]');
  await qor.click('[data-path$="costs.csv"]');
  // Cost is the second column of the file but has index 3 in the grid, so the grid puts one column
  // before the file's own.
  await qor.waitFor(`document.querySelector('[role=gridcell][aria-colindex="3"]')?.innerText === 'Cost'`);
  await qor.click('[data-testid="chat-side-panel-preview-back"]');
  await qor.click('[data-path$="plan.md"]');
  await qor.waitFor(`document.querySelector('[data-testid=chat-side-panel-markdown]')?.innerText.includes('The plan')`);
  await qor.waitFor(`document.querySelector('[data-testid=chat-side-panel-mermaid-frame]')?.srcdoc.includes('Monday')`);

  await qor.click('[data-testid="chat-side-panel-add-tab"]');
  await qor.click('[data-testid="chat-side-panel-launcher-menu-preview"]');
  // The page arrives as the frame's srcdoc, so its source can be checked from outside without
  // reaching into the frame.
  await qor.waitFor(`document.querySelector('[data-testid=chat-side-panel-browser-frame]')?.srcdoc.includes('A page')`);
  assert.notEqual(await qor.evaluate('document.title'), 'ran');
});
