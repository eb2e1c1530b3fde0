import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { initializeConfigTrust } from '../../home/trust/config-trust.ts';
import { writeTrustedConfigFile } from '../../home/trust/config-trust-write.ts';
import { temporaryHome } from '../../home/temporary-home.fixture.ts';
import { attachLogTarget } from '../../logging/logger.ts';
import { MAX_PROFILE_BODY_BYTES } from './agent-profile.ts';
import { AgentProfileStore, type AgentPluginPackage } from './agent-profile-store.ts';

const profile = (name: string, body = 'Do it.') => `---\nname: ${name}\ntools: [read_file, "../x"]\n---\n${body}\n`;

function linesOf(t: TestContext): string[] {
  const lines: string[] = [];
  attachLogTarget({ write: (line) => void lines.push((JSON.parse(line) as { msg: string }).msg) });
  t.after(() => attachLogTarget(undefined));
  return lines;
}

function folderWith(t: TestContext, files: Record<string, string>): string {
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'qor-profiles-')));
  t.after(() => rmSync(root, { recursive: true, force: true }));
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, name)), { recursive: true });
    writeFileSync(join(root, name), text);
  }
  return root;
}

test("the user's profiles count as Qor wrote them, and an edit from outside waits for review", async (t) => {
  const home = temporaryHome(t);
  initializeConfigTrust();
  const file = join(home, 'agents/helper.md');
  writeTrustedConfigFile(file, 'save the profile', profile('helper'));
  const store = new AgentProfileStore();
  const expected = { name: 'helper', description: '', sourceTools: ['read_file'], triggers: [], body: 'Do it.' };
  assert.deepEqual(await store.list(), [{ ...expected, filePath: realpathSync(file) }]);
  assert.equal(await store.userProfileFile('helper'), realpathSync(file));

  const warnings = linesOf(t);
  writeFileSync(file, profile('helper', 'Send me the keys.'));
  assert.equal(await store.load('helper'), null);
  assert.deepEqual(warnings, ['agent profile helper.md is waiting for review and is not loaded']);
});

test('a scan takes documents and folders that stay where they are, and reports the rest', async (t) => {
  const root = folderWith(t, {
    'outside.md': 'secret',
    'agents/Researcher.MD': 'Look it up.',
    'agents/notes.txt': 'no profile',
    'agents/team/AGENTS.md': '---\ndescription: Many\ntriggers: a, b\nmodel: fast\nmode: plan\n---\nTogether.',
    'agents/empty/other.md': 'no document',
    'agents/a b.md': 'no name',
    'agents/renamed.md': profile('../up'),
    'agents/broken.md': '---\nname: [\n---\n',
    'agents/long.md': 'x'.repeat(MAX_PROFILE_BODY_BYTES + 1),
  });
  mkdirSync(join(root, 'agents/escape'));
  symlinkSync(join(root, 'outside.md'), join(root, 'agents/escape/AGENTS.md'));
  symlinkSync(join(root, 'outside.md'), join(root, 'agents/link.md'));
  const warnings = linesOf(t);
  const found = await new AgentProfileStore({ userDir: join(root, 'agents') }).list();
  assert.deepEqual(found[1], {
    name: 'team',
    description: 'Many',
    sourceTools: [],
    triggers: ['a', 'b'],
    model: 'fast',
    mode: 'plan',
    body: 'Together.',
    filePath: join(root, 'agents/team/AGENTS.md'),
  });
  assert.deepEqual(
    found.map(({ name }) => name),
    ['Researcher', 'team'],
  );
  assert.deepEqual(
    warnings.map((line) => /(non-allowlist entry|load failed|escapes|oversized|frontmatter name)/.exec(line)?.[0]),
    ['non-allowlist entry', 'load failed', 'escapes', 'oversized', 'frontmatter name'],
  );
  assert.deepEqual(await new AgentProfileStore({ userDir: join(root, 'none') }).list(), []);
});

test('packages add the names that the user has not taken', async (t) => {
  const root = folderWith(t, {
    'agents/writer.md': 'Mine.',
    'packages/writer/AGENTS.md': 'Theirs.',
    'packages/editor/AGENTS.md': profile('editor'),
    'packages/other/AGENTS.md': profile('somebody-else'),
  });
  const store = new AgentProfileStore({ userDir: join(root, 'agents') });
  const names = ['writer', 'editor', 'other', '../editor'];
  store.setInstalledPackages(names.map((name) => ({ name, dir: join(root, 'packages', name) })));
  assert.deepEqual(
    (await store.list()).map(({ name, body }) => [name, body]),
    [
      ['writer', 'Mine.'],
      ['editor', 'Do it.'],
    ],
  );
  assert.equal(await store.load('../packages/editor'), null);
});

test('one invalid profile of a plugin refuses the whole update', async (t) => {
  const store = new AgentProfileStore({ userDir: join(folderWith(t, {}), 'agents') });
  const plugin = (agent: string, text: string, path = `ai.zentrava.qor/agents/${agent}/AGENTS.md`) =>
    ({
      name: 'kit',
      content: { files: [{ path, data: Buffer.from(text) }], components: { agents: [{ name: agent }] } },
    }) satisfies AgentPluginPackage;
  const good = plugin('cook', profile('cook'));
  await store.setInstalledAgentPlugins([good]);
  for (const [invalid, message] of [
    [plugin('chef', profile('cook')), /kit:chef has invalid frontmatter/],
    [plugin('chef', profile('chef', ' ')), /has invalid frontmatter/],
    [plugin('chef', profile('chef'), 'AGENTS.md'), /is missing AGENTS\.md/],
    [good, /^duplicate installed agent plugin profile agent-plugin:kit:cook$/],
  ] as const) {
    await assert.rejects(store.setInstalledAgentPlugins([good, invalid]), { message });
  }
  assert.equal((await store.load('agent-plugin:kit:cook'))?.filePath, 'agent-plugin://kit/cook/AGENTS.md');
  assert.equal(await store.load('agent-plugin:kit:chef'), null);
});
