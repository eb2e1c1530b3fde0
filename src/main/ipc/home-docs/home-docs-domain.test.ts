/*
 * Runs the handlers for the home documents against real files in a temporary home, with a canned
 * reply in place of the model that merges. A test opens its own domain with the documents it
 * needs, sends requests through the test windows, then compares the answers with what lies on
 * disk. The reply object is shared between a test and the merge service, so changing it between
 * two requests changes the next merge.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { CHANNELS } from '../../../contract/channels.ts';
import { configureHostResources } from '../../composition/host-resources.ts';
import { AgentsDocMergeService } from '../../conversation/prompt/agents-doc-merge.ts';
import { temporaryHome } from '../../home/temporary-home.fixture.ts';
import { openTestWindows } from '../window-requests.fixture.ts';
import { registerHomeDocsIpc } from './register-home-docs-ipc.ts';

const { homeDocs } = CHANNELS;
const resourcePath = join(import.meta.dirname, '../../../../resources');
configureHostResources({ resourcePath, isPackaged: false });
/**
 * The same text that ships as the agents document, so the "untouched" case below can show that it
 * is not taken for the user's own.
 */
const packaged = readFileSync(join(resourcePath, 'home/AGENTS.md'), 'utf8');

function openDomain(t: TestContext, documents: Record<string, string>, keepLatest = true) {
  const home = temporaryHome(t);
  // Has to exist before the loop, because some tests name documents such as 'skills/a.md'.
  mkdirSync(join(home, 'skills'));
  for (const [name, text] of Object.entries(documents)) writeFileSync(join(home, name), text);
  const reply = { text: '# Merged', isCut: false };
  // Hands out the one `reply` object by reference: a test that sets `isCut` on it later is seen by
  // the next merge.
  const memoryReviewer = { reviewWithEnd: async () => reply };
  const agentsDocMergeService = new AgentsDocMergeService({ memoryManager: { getDir: () => home }, memoryReviewer });
  const windows = openTestWindows();
  const settingsService = { get: () => ({ keepLatest }) };
  registerHomeDocsIpc({ ...windows.context, settingsService, agentsDocMergeService });
  const at = (name: string) => join(home, name);
  const read = (name: string) => readFileSync(at(name), 'utf8');
  return { ...windows, at, read, reply };
}

const marker = { 'AGENTS.md.new': 'Version 2' };

// `moved` is the expected `movedToCustom`, `customAfter` the custom document afterwards. In the
// second case 'My rule 1\n' loses its line end and gets a blank line before 'My rule 2'; in the
// third the rule is already contained, so nothing is added.
for (const [name, documents, keepLatest, moved, customAfter] of [
  ['an edited document', { 'AGENTS.md': 'My rule 2' }, true, true, 'My rule 2'],
  [
    'rules that were kept aside before',
    { 'AGENTS.md': 'My rule 2', 'AGENTS.custom.md': 'My rule 1\n' },
    true,
    true,
    'My rule 1\n\nMy rule 2',
  ],
  [
    'rules that are there already',
    { 'AGENTS.md': 'My rule 2', 'AGENTS.custom.md': 'My rule 2\nand 3' },
    true,
    true,
    'My rule 2\nand 3',
  ],
  ['an untouched document', { 'AGENTS.md': packaged, 'AGENTS.custom.md': 'Mine' }, true, false, 'Mine'],
  ['an empty document', { 'AGENTS.md': ' ', 'AGENTS.custom.md': 'Mine' }, true, false, 'Mine'],
  ['a user who keeps one document', { 'AGENTS.md': 'My rule', 'AGENTS.custom.md': 'Mine' }, false, false, 'Mine'],
] as const) {
  test(`a new version takes the place of ${name}, and what the user wrote beside it stays`, async (t) => {
    const { ask, at, read } = openDomain(t, { ...documents, ...marker }, keepLatest);
    const path = at('AGENTS.md.new');
    assert.deepEqual(await ask(homeDocs.packagedApply, path), { ok: true, movedToCustom: moved });
    assert.deepEqual([read('AGENTS.md'), read('AGENTS.custom.md')], ['Version 2', customAfter]);
    // The first apply settled the marker, so the same path is unknown the second time.
    assert.deepEqual(await ask(homeDocs.packagedApply, path), { ok: false, error: 'unknown-upgrade-marker' });
  });
}

test('markers are listed with what can be done; only they can be read, applied or dismissed', async (t) => {
  const { ask, askRaw, at, audit } = openDomain(t, {
    'AGENTS.md': 'Mine',
    'skills/a.md': 'mine',
    'skills/a.md.new': 'new',
    'settings.json.new': '{}',
    ...marker,
  });
  // 'settings.json.new' is in the home too but is not listed, and of the two that are, the one
  // beside AGENTS.md alone can be applied.
  const list = await ask(homeDocs.upgradeMarkersList);
  assert.ok('markers' in list);
  assert.deepEqual(
    list.markers.map(({ markerPath, actionable }) => [markerPath, actionable]),
    [
      [at('AGENTS.md.new'), true],
      [at('skills/a.md.new'), false],
    ],
  );
  assert.deepEqual(await ask(homeDocs.markerRead, at('skills/a.md.new')), { ok: true, content: 'new', live: 'mine' });
  // The skill's marker is a known one, yet applying it and merging from it are refused with
  // different errors. `askRaw` lets a number through where the channel's type wants a string.
  for (const [channel, path, error] of [
    [homeDocs.markerRead, 7, 'invalid-marker-path'],
    [homeDocs.markerRead, '/etc/hostname', 'unknown-upgrade-marker'],
    [homeDocs.packagedApply, at('settings.json.new'), 'unknown-upgrade-marker'],
    [homeDocs.packagedApply, at('skills/a.md.new'), 'unsupported-upgrade-target'],
    [homeDocs.mergeRun, at('skills/a.md.new'), 'unknown-upgrade-marker'],
    [homeDocs.markerKeepMine, at('skills/a.md'), 'unknown-upgrade-marker'],
  ] as const) {
    assert.deepEqual(await askRaw(channel, [path]), { ok: false, error }, `${channel} ${path}`);
  }
  assert.deepEqual(await ask(homeDocs.markerKeepMine, at('skills/a.md.new')), { ok: true });
  // Neither the reading nor the refused requests above left an audit row.
  assert.deepEqual(
    audit.map(({ input }) => JSON.parse(input).action),
    ['keep-mine'],
  );
});

test('a merge replaces only what the user has seen, and half a merge nothing', async (t) => {
  const { ask, reply, read } = openDomain(t, { 'AGENTS.md': 'Theirs', 'AGENTS.custom.md': 'Mine' });
  // A reply that was cut off counts as a failed merge and leaves no merged text behind, which is
  // why the apply that follows finds none.
  reply.isCut = true;
  assert.deepEqual(await ask(homeDocs.mergeRun), { ok: false, error: 'agents-doc-merge-failed' });
  assert.deepEqual(await ask(homeDocs.mergeApply, 'Mine'), { ok: false, error: 'no-merge-artifact' });
  reply.isCut = false;
  const merged = await ask(homeDocs.mergeRun);
  assert.equal('content' in merged && merged.content, '# Merged\n');
  // An edit between merge and apply: 'Mine' no longer matches the file, so it is refused, and the
  // merged text survives for the second try with 'Mine, edited'.
  await ask(homeDocs.customUpdate, 'Mine, edited');
  assert.deepEqual(await ask(homeDocs.mergeApply, 'Mine'), { ok: false, error: 'agents-doc-changed' });
  assert.deepEqual(await ask(homeDocs.mergeApply, 'Mine, edited'), { ok: true });
  assert.deepEqual([read('AGENTS.md'), read('AGENTS.custom.md')], ['Theirs', '# Merged\n']);
  // Both documents now hold the same text.
  await ask(homeDocs.customUpdate, 'Theirs');
  assert.deepEqual(await ask(homeDocs.mergeRun), { ok: false, error: 'nothing-to-merge' });
});
