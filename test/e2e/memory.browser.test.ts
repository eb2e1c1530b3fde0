/*
 * Follows one note through its life: an approved tool call writes it, a second chat receives it,
 * the agent corrects it, and the user deletes it and brings it back in the library. The model
 * server plays the agent, first with a fixed list of replies and later with a function that reads
 * the tool results it is sent. Each approval click belongs to a memory_write call, which holds its
 * turn up until then.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TEST_IDS } from '../../src/ui/renderer/kit/test-ids.ts';
import { type ModelServerRequest, type Reply, startModelServer } from '../model-server/model-server.ts';
import { startQor } from './application.ts';

const APPROVE = `[data-testid="${TEST_IDS.approvalDock}"] [data-testid="${TEST_IDS.approveButton}"]`;

const call = (name: string, input: object): Reply => ({
  text: '',
  toolCalls: [{ name, arguments: JSON.stringify(input) }],
});
interface Message {
  role: string;
  content: unknown;
}
const messagesOf = ({ body }: ModelServerRequest) => body.messages as Message[];
/**
 * Gives the empty string when there is no tool message or its content is not text, so callers can
 * search the result without a check.
 */
const lastToolResult = (request: ModelServerRequest): string => {
  const content = messagesOf(request).findLast(({ role }) => role === 'tool')?.content;
  return typeof content === 'string' ? content : '';
};

test('what is remembered in one chat is known in the next; it is found, corrected and forgotten', async (t) => {
  const title = 'Coffee order';
  const server = await startModelServer({
    script: [call('memory_write', { title, content: 'Takes coffee black.' }), { text: 'I will keep that in mind.' }],
  });
  t.after(() => server.close());
  const ollama = { model: 'test-model', baseUrl: server.baseUrl('openai-chat') };
  const qor = await startQor(t, { settings: { llm: { provider: 'ollama', vendors: { ollama } } } });
  const say = async (text: string) => {
    await qor.click('[data-testid=composer]');
    await qor.type(text);
    await qor.press('Enter');
  };
  // The text goes unescaped between single quotes in page source, so it must not contain one
  // itself.
  const shows = (text: string) => qor.waitFor(`document.querySelector('main')?.innerText.includes('${text}')`);

  await say('Remember that I take my coffee black');
  await qor.click(APPROVE);
  await shows('I will keep that in mind.');
  await shows('Remembered: Coffee order');

  server.setScript({ text: 'Black, as always.' });
  await qor.waitFor(`document.querySelector('[data-testid=composer-send-button]')`); // the turn is over
  await qor.click('[data-testid=sidebar-launch-chat]');
  await shows('What should we work on?');
  await say('How do I take my coffee?');
  await shows('Black, as always.');
  // The message is compared as JSON, where a line break is a backslash and an n; hence the doubled
  // backslash in the pattern. The user's own message carries the note into the new chat.
  assert.match(JSON.stringify(messagesOf(server.requests.at(-1)!).at(-1)), /### Coffee order\\nTakes coffee black\./);

  // The user says what is wrong, and the agent looks for the note before it changes it.
  server.setScript((request) => {
    const result = lastToolResult(request);
    const id = /"id":"([\w-]+)"/.exec(result)?.[1];
    if (result.includes('"op":"updated"')) return { text: 'Corrected.' };
    return id
      ? call('memory_write', { id, title, content: 'Takes coffee with milk.' })
      : call('memory_search', { query: 'coffee' });
  });
  await qor.click('[data-testid=sidebar-group-library]');
  await qor.click('[data-testid=sidebar-view-memory]');
  await qor.click('[data-testid=memory-note-card]');
  await qor.click('[data-testid=memory-note-detail] header button');
  await qor.waitFor(`document.querySelector('[data-testid=memory-fix-card]')`);
  await say('I take it with milk now');
  await qor.click(APPROVE);
  await shows('Corrected.');

  await qor.click('[data-testid=sidebar-group-library]');
  await qor.click('[data-testid=sidebar-view-memory]');
  await shows('Takes coffee with milk.');
  // The last button in the note's header forgets it, while the first one, used above, opens the
  // correction.
  await qor.click('[data-testid=memory-note-detail] header button:last-of-type');
  await shows('Nothing is remembered here yet.');
  // The button in the notice takes the deletion back, so the card must appear again.
  await qor.click('[data-testid=memory-panel-notice] button');
  await qor.waitFor(`document.querySelector('[data-testid=memory-note-card]')?.innerText.includes('Coffee order')`);
});
