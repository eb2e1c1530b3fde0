/*
 * Drives the role channels through their registered handlers with a PersonaPromptStore over real
 * files, and checks the answers, the folder and the announcements. openDomain gives each test its
 * own home, windows and store, so no test sees the roles of another. The resource path is set
 * once, before any store is made.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { CHANNELS } from '../../../contract/channels.ts';
import { configureHostResources } from '../../composition/host-resources.ts';
import { temporaryHome } from '../../home/temporary-home.fixture.ts';
import { PersonaPromptStore } from '../../prompts/persona-prompt-store.ts';
import { openTestWindows } from '../window-requests.fixture.ts';
import { registerPromptsIpc } from './register-prompts-ipc.ts';

const { prompts } = CHANNELS;
const resourcePath = join(import.meta.dirname, '../../../../resources');
configureHostResources({ resourcePath, isPackaged: false });

function openDomain(t: TestContext) {
  const folder = join(temporaryHome(t), 'prompts');
  mkdirSync(folder);
  const windows = openTestWindows();
  registerPromptsIpc({ ...windows.context, personaPromptStore: new PersonaPromptStore() });
  // An answer without prompts counts as an empty list, so a failed listing shows up as missing
  // names.
  const names = async () => {
    const answer = await windows.ask(prompts.listSummaries);
    return 'prompts' in answer ? answer.prompts.map(({ name }) => name) : [];
  };
  // Counts what reached the second window, which shows that an announcement goes further than the
  // main one.
  const heard = () => windows.second.heard.length;
  return { ...windows, folder, names, heard };
}

/**
 * The blanks around the text are deliberate: the handler trims only the name, so the trimmed text
 * expected below is the work of the store.
 */
const save = { name: '번역가: 한국어', systemPromptAdd: ' Translate what I write.\n\nKeep the tone. ' };

test('a role is saved, changed with all that its document says besides, and deleted; every composer hears of it', async (t) => {
  const { ask, folder, heard, names } = openDomain(t);
  // Derived from the name: the colon and the space after it become one hyphen.
  const id = '번역가-한국어';
  const systemPromptAdd = 'Translate what I write.\n\nKeep the tone.';
  assert.deepEqual(await ask(prompts.save, save), { ok: true, prompt: { id, name: save.name, systemPromptAdd } });
  const path = join(folder, `${id}.md`);
  // Adds a field that no request carries, as a user might by hand. With a text as its pattern,
  // replace changes only the first marker.
  writeFileSync(path, readFileSync(path, 'utf8').replace('---\n', '---\ndescription: Mine\n'));
  // Both saves run at once. The one with an id renames the existing role; the one without must
  // create a second role, although its name leads to an id that is already taken.
  await Promise.all([ask(prompts.save, { ...save, id, name: 'Translator' }), ask(prompts.save, save)]);
  assert.match(readFileSync(path, 'utf8'), /^---\ndescription: Mine\nname: Translator\n---\n/);
  // Three saves, three announcements.
  assert.deepEqual([await names(), heard()], [['Translator', save.name], 3]);
  assert.deepEqual(await ask(prompts.delete, id), { ok: true, deleted: true });
  // Deleting again is no failure, but nothing changed, so the count below rises by one and not by
  // two.
  assert.deepEqual(await ask(prompts.delete, id), { ok: true, deleted: false });
  assert.deepEqual([await names(), heard()], [[save.name], 4]);
});

test('a packaged role that was deleted does not come back; links and documents without a text are no roles', async (t) => {
  const { ask, folder, names } = openDomain(t);
  for (const name of readdirSync(join(resourcePath, 'home/prompts'))) {
    writeFileSync(join(folder, name), readFileSync(join(resourcePath, 'home/prompts', name)));
  }
  // Front matter that does not parse, a role without a text and a link: the list leaves out all
  // three and still shows the rest.
  writeFileSync(join(folder, 'broken.md'), '---\nname: [\n---\ntext');
  writeFileSync(join(folder, 'empty.md'), '---\nname: Empty\n---\n');
  symlinkSync('/etc/hostname', join(folder, 'link.md'));
  assert.deepEqual(await names(), ['Brief', 'Critic', 'Teacher']);
  await ask(prompts.delete, 'critic');
  // The role is gone from the list while its file name stays in the folder, so a missing file is
  // not the sign of a deleted role.
  assert.deepEqual([await names(), readdirSync(folder).includes('critic.md')], [['Brief', 'Teacher'], true]);
});

// In turn: no record, a blank name, a blank text, a line break in the name, an id that leads out
// of the folder, and a text that is too long. All get the same error.
for (const prompt of [
  null,
  { name: ' ', systemPromptAdd: 'x' },
  { name: 'x', systemPromptAdd: '\n' },
  { name: 'a\nb', systemPromptAdd: 'x' },
  { ...save, id: '../agents/x' },
  { ...save, systemPromptAdd: 'x'.repeat(64 * 1024) },
]) {
  test(`${JSON.stringify(prompt).slice(0, 60)} is no role`, async (t) => {
    const { askRaw, folder } = openDomain(t);
    assert.deepEqual(await askRaw(prompts.save, [prompt]), { ok: false, error: 'invalid-persona-prompt' });
    // openDomain creates the folder empty, so any entry would come from the refused save.
    assert.deepEqual(readdirSync(folder), []);
  });
}

test('an id that is a path deletes nothing', async (t) => {
  const { ask } = openDomain(t);
  assert.deepEqual(await ask(prompts.delete, '../settings'), { ok: false, error: 'invalid-persona-prompt-id' });
});
