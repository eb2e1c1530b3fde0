import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { configureHostResources } from '../../composition/host-resources.ts';
import { sha256Hex } from '../../files/digest.ts';
import { seedQorHomeDocs, type DocumentWrites } from './seed-home-docs.ts';
import { temporaryHome } from '../temporary-home.fixture.ts';
import { listHomeDocUpgradeMarkers, readHomeDocUpgradeMarker, settleHomeDocUpgradeMarker } from './upgrade-markers.ts';

const recorded: string[] = [];
const writes: DocumentWrites = {
  batch: (work) => work(),
  write(path, bytes, action) {
    recorded.push(`${path} ${sha256Hex(bytes)}`);
    action();
  },
};

// An application whose packaged documents change with its versions.
function packagedDocuments(t: TestContext): (files: Readonly<Record<string, string>>) => void {
  const resourcePath = mkdtempSync(join(tmpdir(), 'qor-resources-'));
  t.after(() => rmSync(resourcePath, { recursive: true, force: true }));
  configureHostResources({ resourcePath, isPackaged: true });
  // Files of an earlier release stay unless named again: after the release of "three", agents/a.md
  // still holds "two".
  return (files) => {
    for (const folder of ['agents', 'skills', 'prompts'])
      mkdirSync(join(resourcePath, 'home', folder), { recursive: true });
    // The digest list is emptied with each release that does not bring its own, so no older copy
    // counts as unedited by default.
    const all = { 'AGENTS.md.replaceable-sha256': '', ...files };
    for (const [name, text] of Object.entries(all)) writeFileSync(join(resourcePath, 'home', name), text);
  };
}

test('a fresh home gets every packaged document, each recorded as the application’s own', (t) => {
  const home = temporaryHome(t);
  configureHostResources({ resourcePath: join(import.meta.dirname, '../../../../resources'), isPackaged: false });
  const { seeded } = seedQorHomeDocs(writes);
  assert.ok(
    ['AGENTS.md', 'agents/researcher.md', 'skills/find-the-cause.md', 'prompts/brief.md'].every((name) =>
      seeded.includes(name),
    ),
  );
  for (const name of seeded) {
    const bytes = readFileSync(join(home, name));
    assert.ok(recorded.includes(`${join(home, name)} ${sha256Hex(bytes)}`), name);
    // The mask drops the file type bits and leaves the permissions: reading and writing for the
    // owner alone.
    assert.equal(statSync(join(home, name)).mode & 0o777, 0o600);
  }
  // The first run noted the packaged digest, so this edit is no reason to offer the same version
  // again.
  writeFileSync(join(home, 'AGENTS.md'), 'mine');
  assert.deepEqual(seedQorHomeDocs(writes), { seeded: [], upgraded: [] }, 'no new version, nothing to offer');
});

test('a new version lies beside an edited document until the user has decided, and is offered once', (t) => {
  const home = temporaryHome(t);
  const release = packagedDocuments(t);
  const agents = join(home, 'AGENTS.md');
  // README.MD shows that the ending is matched in any case; notes.txt is passed over.
  release({ 'AGENTS.md': 'one', 'agents/a.md': 'one', 'skills/README.MD': 'one', 'skills/notes.txt': 'one' });
  assert.deepEqual(seedQorHomeDocs(writes).seeded, ['AGENTS.md', 'agents/a.md', 'skills/README.MD']);
  writeFileSync(agents, 'mine');
  writeFileSync(join(home, 'agents/a.md'), 'mine');

  // The edited agents/a.md gets no marker, because that folder is seeded once and then left to the
  // user.
  release({ 'AGENTS.md': 'two', 'agents/a.md': 'two' });
  assert.deepEqual(seedQorHomeDocs(writes).upgraded, ['AGENTS.md']);
  // Here the waiting marker already holds the same bytes, which is enough to stop a second offer.
  assert.deepEqual(seedQorHomeDocs(writes).upgraded, []);
  release({ 'AGENTS.md': 'three' });
  seedQorHomeDocs(writes);
  // "two" is not listed as replaceable, so its marker stays. It has the plain name, which sorts
  // before the one with a time.
  const markers = listHomeDocUpgradeMarkers().map(({ markerPath }) => markerPath);
  assert.deepEqual(
    markers.map((marker) => readHomeDocUpgradeMarker(marker)),
    ['two', 'three'],
  );
  assert.match(markers[1]!, /AGENTS\.md\.new\.\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z$/);

  assert.equal(readHomeDocUpgradeMarker(agents), null, 'no other file of the home is read as a marker');
  assert.equal(settleHomeDocUpgradeMarker(join(home, 'agents/a.md')), false);
  // Settling notes the digest and removes the marker, so the next run has nothing to bring.
  assert.ok(markers.toReversed().every((marker) => settleHomeDocUpgradeMarker(marker)));
  assert.deepEqual(seedQorHomeDocs(writes), { seeded: [], upgraded: [] });
  assert.equal(readFileSync(agents, 'utf8'), 'mine');
  assert.deepEqual(readdirSync(join(home, 'agents')), ['a.md']);
});

test('a document that was never edited is replaced in place', (t) => {
  const home = temporaryHome(t);
  const release = packagedDocuments(t);
  release({ 'AGENTS.md': 'one' });
  seedQorHomeDocs(writes);
  // The heading is not a digest and is skipped; the digest of "one" marks the home's copy as
  // unedited.
  release({ 'AGENTS.md': 'two', 'AGENTS.md.replaceable-sha256': `# earlier\n${sha256Hex('one')}\n` });
  assert.deepEqual(seedQorHomeDocs(writes).upgraded, ['AGENTS.md']);
  assert.equal(readFileSync(join(home, 'AGENTS.md'), 'utf8'), 'two');
  assert.deepEqual(listHomeDocUpgradeMarkers(), []);
});
