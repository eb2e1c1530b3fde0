/*
 * Starts the headless host twice against a model server with a fixed script. It checks what the
 * tools answered to the model, what the host printed, and what was left on disk.
 */
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { type Reply, startModelServer } from '../../../test/model-server/model-server.ts';
import { headlessHome, startHeadless } from '../headless/headless-process.fixture.ts';

// The tools as an agent has them: offered to a model, judged, run and answered by the whole host.

const call = (name: string, input: object): Reply => ({
  text: '',
  toolCalls: [{ name, arguments: JSON.stringify(input) }],
});

test('asked about a folder, the agent looks into it, says what it found and changes what it may', async (t) => {
  const home = headlessHome(t);
  const notes = join(home.workspace, 'notes.md');
  writeFileSync(notes, 'The meeting is on Friday.\n');
  // One script serves both runs: the first four replies belong to the question about the meeting,
  // the last three to the request to move it.
  const server = await startModelServer({
    script: [
      call('list_files', {}),
      call('grep_files', { pattern: 'MEETING', outputMode: 'content' }),
      call('read_file', { path: 'notes.md' }),
      { text: 'On Friday.' },
      call('read_file', { path: 'notes.md' }),
      call('edit_file', { path: 'notes.md', oldText: 'Friday', newText: 'Monday' }),
      { text: 'Moved.' },
    ],
  });
  t.after(() => server.close());
  home.setModel(server);
  const ask = async (...args: string[]) => {
    const { code, stdout } = await startHeadless(home, [...args, '--exec-output=json']).ended;
    assert.equal(code, 0);
    return (JSON.parse(stdout) as { text: string }).text;
  };

  assert.equal(await ask('--exec=When is the meeting?'), 'On Friday.');
  // The last request of the first run carries the conversation so far, so its tool messages are
  // the three answers in the order of the calls.
  const { messages } = server.requests.at(-1)!.body as { messages: { role: string; content: string }[] };
  const [listed, found, read] = messages.filter(({ role }) => role === 'tool').map(({ content }) => content);
  assert.match(listed!, /"relativePath":"notes\.md"/);
  // The pattern was written in capitals, so this match also shows that the search ignores case.
  assert.match(found!, / {2}1: The meeting is on Friday\./);
  assert.match(read!, /\n1\tThe meeting is on Friday\.$/);

  // The run that edits a file is started with approval given in advance, as nobody is there to be
  // asked.
  assert.equal(await ask('--exec=Move it to Monday', '--exec-approve=allow'), 'Moved.');
  assert.equal(readFileSync(notes, 'utf8'), 'The meeting is on Monday.\n');
});
