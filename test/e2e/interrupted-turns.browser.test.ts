/*
 * Leads one conversation against a scripted model server through a kill, a cut connection, a page
 * reload, the Escape key and an orderly quit. The script's replies are meant for the turns in the
 * order written, so a turn added or moved shifts what the later ones receive. Three programs run
 * one after the other in the same home directory, which is how transcript and draft reach the next
 * one. Each step starts from the state the step before it left behind.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TEST_IDS, testIdSelector } from '../../src/ui/renderer/kit/test-ids.ts';
import { type Reply, startModelServer } from '../model-server/model-server.ts';
import { type Application, startQor } from './application.ts';

const composer = testIdSelector(TEST_IDS.composer);
const transcript = '[data-testid=chat-transcript-log]';
/**
 * Gives source text for the page, not a result. JSON.stringify quotes the words, and an absent
 * transcript yields undefined, which counts as not shown.
 */
const says = (text: string) => `document.querySelector('${transcript}')?.innerText.includes(${JSON.stringify(text)})`;
const isIdle = `document.querySelector('[data-testid=composer-send-button]')`;
const decision = `document.querySelector('${testIdSelector(TEST_IDS.approveButton)}')`;

async function write(qor: Application, text: string): Promise<void> {
  await qor.click(composer);
  await qor.type(text);
  await qor.press('Enter');
}

test('what a turn said outlives a reload, a lost connection, and the death of the program', async (t) => {
  const script: Reply[] = [
    { text: 'I write it down.', toolCalls: [{ name: 'write_file', arguments: { path: 'a.txt', content: 'x' } }] },
    { text: ['Half of it ', 'and ', 'then'], ending: 'cut' },
    { reasoning: 'Hm', text: ['From the very beginning ', 'on', '.', '.'], ending: 'silence' },
    { text: 'I go on.' },
    { text: ['To the ', 'end', '.', '.'], ending: 'silence' },
  ];
  const server = await startModelServer({ models: ['small'], script });
  t.after(() => server.close());
  const ollama = { baseUrl: server.baseUrl('openai-chat'), model: 'small' };
  const first = await startQor(t, { settings: { llm: { provider: 'ollama', vendors: { ollama } } } });

  // The very first turn waits for a decision, and the user has begun to write, when the program dies.
  await write(first, 'Remember this');
  await first.waitFor(decision);
  await first.click(composer);
  await first.type('And now?');
  // One drawn frame after the typing is all the time the page gets: SIGKILL allows no orderly
  // shutdown, yet the next start has to show this draft.
  await first.evaluate('new Promise((resolve) => requestAnimationFrame(resolve))');
  await first.kill('SIGKILL');
  const second = await startQor(t, { home: first.home });
  await second.waitFor(`${says('Remember this')} && document.querySelector('[data-testid=interrupted-turn-banner]')`);

  await second.waitFor(`document.querySelector('${composer}').value === 'And now?'`);
  await second.click(composer);
  await second.press('Enter');
  await second.waitFor(`${says('Half of it and')} && ${isIdle}`);
  assert.ok(await second.evaluate(says('The connection to the model was lost in the middle of its answer.')));

  await second.click('[data-testid=interrupted-turn-continue]');
  await second.waitFor(says('From the very beginning on.'));
  await second.evaluate('void (window.isOld = true, location.reload())');
  // The old page shows the same words, so the text alone would prove nothing. The mark on window
  // is gone only once the new page has replaced it.
  await second.waitFor(`!window.isOld && ${says('From the very beginning on.')}`);
  await second.click(composer);
  await second.press('Escape');
  await second.waitFor(`${isIdle} && ${says('Stopped by user')}`);

  await write(second, 'Go on');
  await second.waitFor(`${says('I go on.')} && ${isIdle}`);
  const { messages } = server.requests.at(-1)!.body as { messages: { role: string }[] };
  // The roles fall into four turns: user, assistant and tool for the killed one, then user and
  // assistant for the cut one, the same pair for the continued one, and the last user message. The
  // tool entry is there although nobody decided on the call.
  assert.deepEqual(
    messages.filter(({ role }) => role !== 'system').map(({ role }) => role),
    ['user', 'assistant', 'tool', 'user', 'assistant', 'user', 'assistant', 'user'],
  );

  // Whoever closes the program did not stop the answer.
  await write(second, 'And further?');
  await second.waitFor(says('To the end'));
  await second.quit();
  const third = await startQor(t, { home: first.home });
  await third.waitFor(says('To the end'));
  const badges = await third.evaluate(
    `document.querySelector('${transcript}').innerText.match(/Stopped by user|Qor closed/g)`,
  );
  // In transcript order these are the kill, the Escape and the quit. The cut connection adds
  // neither badge.
  assert.deepEqual(badges, ['Qor closed', 'Stopped by user', 'Qor closed']);
});
