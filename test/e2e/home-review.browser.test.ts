/*
 * Starts the program once and ends it, writes a skill into its home, and starts it again on that
 * home. The description of the skill serves as the mark: it must be missing from the requests to
 * the model until the user trusts the skill in the settings, and be there afterwards. Two scripted
 * answers, 'Before.' and 'After.', tell the two questions apart.
 */
import assert from 'node:assert/strict';
import { mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { test } from 'node:test';
import { startModelServer } from '../model-server/model-server.ts';
import { startQor } from './application.ts';

test('a skill that was planted while Qor was closed is used only once the user trusts it', async (t) => {
  const server = await startModelServer({ script: [{ text: 'Before.' }, { text: 'After.' }] });
  t.after(() => server.close());
  const ollama = { model: 'test-model', baseUrl: server.baseUrl('openai-chat') };
  const first = await startQor(t, { settings: { llm: { provider: 'ollama', vendors: { ollama } } } });
  // This waits until the process has ended, so the skill is written while nothing runs.
  await first.quit();
  const skill = path.join(first.home, 'qor/skills/water-plants');
  await mkdir(skill, { recursive: true, mode: 0o700 });
  const document = '---\nname: water-plants\ndescription: Waters the plants of the office.\n---\nWater them.\n';
  await writeFile(path.join(skill, 'SKILL.md'), document, { mode: 0o600 });

  const qor = await startQor(t, { home: first.home });
  // Searches all requests so far and not just the last one. A false therefore covers the whole
  // time before, and a later true can come only from requests made since.
  const isOffered = async (answer: string) => {
    await qor.click('[data-testid=composer]');
    await qor.type('What can you do?');
    await qor.press('Enter');
    // By the time the answer is on the page, the request behind it has reached the server.
    await qor.waitFor(`document.querySelector('main')?.innerText.includes('${answer}')`);
    return server.requests.some(({ body }) => JSON.stringify(body).includes('Waters the plants of the office.'));
  };
  assert.equal(await isOffered('Before.'), false);

  const notice = `document.querySelector('[data-testid=status-toast]')`;
  await qor.waitFor(`${notice}?.innerText.includes('They are not used until you review them')`);
  await qor.click('[data-testid=status-toast] button');
  await qor.waitFor(`document.querySelector('[data-settings-section=permissions-home-trust]')`);
  // The button is reached by focus and Enter, as from the keyboard. The section was waited for
  // above because evaluate would not wait.
  await qor.evaluate(`document.querySelector('[aria-label="Trust skills/water-plants"]').focus()`);
  await qor.press('Enter');
  // The next question must not be asked before the decision is in effect.
  await qor.waitFor(`document.body.innerText.includes('Nothing is waiting any more.')`);

  await qor.click('[data-testid=sidebar-launch-chat]');
  assert.equal(await isOffered('After.'), true);
});
