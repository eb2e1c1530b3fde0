/*
 * Has a model edit a note and then takes the edit back from the window. The home is prepared by
 * hand: settings, permission mode and the note itself are written before the program starts on it.
 * The script reads the file, replaces one word and ends with a text, after which the disk and the
 * summary of the turn are checked. Going back must restore both the file and the message in the
 * composer.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { configTrust } from '../../src/main/home/trust/config-trust-boot.ts';
import { commitPosixConfigurationDirectory } from '../../src/main/home/configuration/configuration-commit.ts';
import { permissionsFilePath, updatePermissionRulesFile } from '../../src/main/permissions/rules/user-rules-file.ts';
import { type Reply, startModelServer } from '../model-server/model-server.ts';
import { startQor } from './application.ts';

const call = (name: string, input: object): Reply => ({
  text: '',
  toolCalls: [{ name, arguments: JSON.stringify(input) }],
});

test('a change is asked for, made, looked at and taken back', async (t) => {
  // The word Friday stands once in the note, so the edit has a single place to go to.
  const script = [
    call('read_file', { path: 'notes.md' }),
    call('edit_file', { path: 'notes.md', oldText: 'Friday', newText: 'Monday' }),
    { text: 'It is on Monday now.' },
  ];
  const server = await startModelServer({ script });
  t.after(() => server.close());
  const home = mkdtempSync(join(tmpdir(), 'qor-e2e-'));
  t.after(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));
  const ollama = { model: 'test-model', baseUrl: server.baseUrl('openai-chat') };
  const manifest = configTrust.initialManifest({ hadLegacyConfiguration: false, hasCommittedSibling: false });
  const settings = JSON.stringify({ llm: { provider: 'ollama', vendors: { ollama } } });
  const notes = join(home, 'qor', 'workspace', 'notes.md');
  mkdirSync(join(home, 'qor', 'config'), { recursive: true, mode: 0o700 });
  // The parent was made on the line before, so this needs no recursive.
  mkdirSync(join(home, 'qor', 'workspace'), { mode: 0o700 });
  writeFileSync(notes, 'The meeting is on Friday.\n');
  commitPosixConfigurationDirectory(join(home, 'qor'), new Map([['settings.json', settings] as const]), manifest);
  // What can be taken back needs no question in this mode.
  process.env.QOR_HOME = join(home, 'qor');
  // permissionsFilePath gets no argument, so QOR_HOME must be set in this process before the call,
  // for the rules to land in the home of the test.
  await updatePermissionRulesFile(permissionsFilePath(), (file) => {
    file.mode = 'default';
  });

  // Without settings in the options startQor writes no configuration and leaves the committed one
  // as it is.
  const qor = await startQor(t, { home });
  await qor.click('[data-testid=composer]');
  await qor.type('Move the meeting');
  await qor.press('Enter');
  await qor.waitFor(`document.querySelector('main')?.innerText.includes('It is on Monday now.')`);
  assert.equal(readFileSync(notes, 'utf8'), 'The meeting is on Monday.\n');
  const summary = `document.querySelector('[data-testid=latest-turn-summary-file]')?.innerText`;
  // One changed line counts as one added and one removed. The minus here is the typographic sign,
  // not a hyphen.
  assert.match(await qor.waitFor(summary), /notes\.md\s+\+1\s*−1/);

  await qor.click('[aria-label="Return here"]');
  // The button is found by its place in the dialog, so another order of the buttons would choose
  // something else.
  await qor.click('[data-testid=code-rewind-dialog] button:nth-of-type(3)');
  // The file is read only after the message is back in the composer, as the click alone does not
  // wait for the rewind.
  await qor.waitFor(`document.querySelector('[data-testid=composer]')?.value === 'Move the meeting'`);
  assert.equal(readFileSync(notes, 'utf8'), 'The meeting is on Friday.\n');
  await qor.waitFor(`!document.querySelector('[data-testid=latest-turn-summary]')`);
});
