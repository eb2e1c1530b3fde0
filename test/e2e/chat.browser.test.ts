/*
 * Follows a conversation from the keyboard to the transcript on disk and through a restart. The
 * first run gets one complete answer and one that the user breaks off with Escape; after it has
 * quit, the saved rows are compared with what was said. The second run, on the same home, must
 * show the old messages and send them along with a new question.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { AppSettingsPatch } from '../../src/shared/app-settings.ts';
import { type Reply, startModelServer } from '../model-server/model-server.ts';
import { type Application, startQor } from './application.ts';

const composer = '[data-testid=composer]';
/**
 * JSON.stringify turns the text into a quoted literal, so quotes in it cannot break the
 * expression.
 */
const shows = (text: string) => `document.querySelector('main')?.innerText.includes(${JSON.stringify(text)})`;

async function write(qor: Application, text: string): Promise<void> {
  // The click gives the composer the focus, which the text and the key then go to.
  await qor.click(composer);
  await qor.type(text);
  await qor.press('Enter');
}

test('a message goes from the keyboard to the saved conversation, and on from there after a restart', async (t) => {
  // The second reply falls silent after its last piece, so the turn is still open when Escape is
  // pressed.
  const script: Reply[] = [
    { text: ['Good ', 'morning.'] },
    { text: ['I begin', ' and go', ' on for', ' ever'], ending: 'silence' },
    { text: 'As I said: good morning.' },
  ];
  const server = await startModelServer({ script });
  t.after(() => server.close());
  const ollama = { model: 'test-model', baseUrl: server.baseUrl('openai-chat') };
  const settings = { llm: { provider: 'ollama', vendors: { ollama } } } as AppSettingsPatch;

  const first = await startQor(t, { settings });
  await write(first, 'Hello there');
  await first.waitFor(shows('Good morning.'));
  await write(first, 'Tell me everything');
  await first.waitFor(shows('I begin and go on for ever'));
  await first.press('Escape');
  // The send button is back once the turn is over; only then does the program quit.
  await first.waitFor(`document.querySelector('[data-testid=composer-send-button]')`);
  await first.quit();

  const folder = join(first.home, 'qor', 'sessions');
  const [transcript, ...others] = readdirSync(folder).filter((name) => name.endsWith('.jsonl'));
  assert.deepEqual(others, []);
  // One JSON object per line. The last line break is trimmed, as an empty row could not be parsed.
  const rows = readFileSync(join(folder, transcript!), 'utf8').trim().split('\n');
  // Eighteen characters hold 'Tell me everything' in full and cut the broken answer after 'I begin
  // and go on '.
  const said = rows.map((row) => JSON.parse(row)).map(({ role, content }) => `${role}: ${content.slice(0, 18)}`);
  assert.deepEqual(said, [
    'user: Hello there',
    'assistant: Good morning.',
    'user: Tell me everything',
    'assistant: I begin and go on ',
  ]);

  // No settings are given: the model server comes from what the home already holds.
  const second = await startQor(t, { home: first.home });
  await second.waitFor(`${shows('Hello there')} && ${shows('Good morning.')} && ${shows('I begin and go')}`);
  await write(second, 'What did you say?');
  await second.waitFor(shows('As I said: good morning.'));
  const { messages } = server.requests.at(-1)!.body as { messages: { role: string }[] };
  // Four saved messages and the new question make five; the answer that was broken off counts as
  // one of them.
  assert.deepEqual(
    messages.filter(({ role }) => role !== 'system').map(({ role }) => role),
    ['user', 'assistant', 'user', 'assistant', 'user'],
  );
  // Matches any line of either log whose second word is error or fatal.
  assert.doesNotMatch(first.logs + second.logs, /^\S+ (error|fatal) /m);
});
