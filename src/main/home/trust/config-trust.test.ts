/*
 * Exercises the trust of configuration against real files in temporary homes. Most tests write
 * through the trust code or plant files behind its back, call `initializeConfigTrust` again to
 * stand for a restart, and then compare verdicts. The trust state is shared by the whole process
 * but bound to one home path, so the first call in a new home boots it afresh. The last test
 * replaces the Windows backend instead and looks at the withdrawals directly.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { collectConfigTrustDaclEvidence } from './config-trust-evidence.ts';
import { digestOf } from './config-trust-content.ts';
import { listConfigTrustItems } from './config-trust-items.ts';
import { initialConfigTrustManifest, parseConfigTrustManifest } from './config-trust-manifest.ts';
import {
  configFileVersion,
  initializeConfigTrust,
  readTrustedConfigEntry,
  readTrustedConfigFile,
} from './config-trust.ts';
import {
  assertConfigWriteTrusted,
  batchConfigTrustWrites,
  forgetTrustedConfigItem,
  recordConfigTrustWrite,
  runTrustedConfigWrite,
  writeTrustedConfigFile,
} from './config-trust-write.ts';
import { setQorHomeConfigurationRefusedAtBoot } from '../home-refusal.ts';
import { temporaryHome } from '../temporary-home.fixture.ts';
import { setWindowsHomeBackend, type WindowsAccessList, type WindowsHomeBackend } from '../windows-backend.ts';

const RULES = '{"mode":"strict","rules":[]}';

/**
 * Writes past the trust code, so no digest is recorded and the content looks as if somebody else
 * had put it there.
 */
function plant(home: string, name: string, text = 'planted'): string {
  const path = join(home, name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
  return path;
}

const write = (path: string, text: string) => writeTrustedConfigFile(path, 'save the rules', text);

/**
 * Folds the answer into one word: the reason when untrusted, otherwise 'trusted' or 'absent'.
 */
function verdict(path: string) {
  const file = readTrustedConfigFile(path);
  return file.status === 'untrusted' ? file.reason : file.status;
}

test('what Qor writes is trusted from then on; what changes behind its back waits and is not overwritten', (t) => {
  const home = temporaryHome(t);
  assert.deepEqual(initializeConfigTrust(), { pending: false, state: 'fresh' });
  const path = join(home, 'permissions.json');
  writeFileSync(path, ''); // as taking its lock does
  assert.equal(verdict(path), 'absent');
  write(path, RULES);
  assert.equal(verdict(path), 'trusted');
  // The second boot reads the manifest back from the disk, which shows that the trust was saved
  // and did not live in memory alone.
  assert.equal(initializeConfigTrust().pending, false);
  assert.equal(verdict(path), 'trusted');

  const before = configFileVersion(path);
  // Spaces and key order differ, yet the canonical JSON is the same, so only `contentsDigest` is
  // compared.
  assert.equal(configFileVersion(path, '{ "rules": [], "mode": "strict" }').contentsDigest, before.contentsDigest);
  writeFileSync(path, '{"mode":"allow"}');
  const changed = readTrustedConfigFile(path);
  assert.ok(changed.status === 'untrusted' && changed.reason === 'changed');
  // Untrusted bytes are still handed out with their reason. A reader must therefore look at the
  // status first.
  assert.equal(changed.bytes.toString(), '{"mode":"allow"}');
  assert.equal(configFileVersion(path).isTrusted, false);
  assert.throws(() => write(path, RULES), { name: 'QorHomeConfigurationRefusedWriteError', reason: 'pending' });
  // The state stays 'fresh' because the manifest is loaded and not made anew. Only the pending
  // answer changes.
  assert.deepEqual(initializeConfigTrust(), { pending: true, state: 'fresh' });
  assert.equal(readFileSync(path, 'utf8'), '{"mode":"allow"}');
});

// The two rows leave the two possible disks after an announcement: 'old' matches `current`, 'new'
// matches `pendingWrite`.
for (const [name, end] of [
  ['before the file was replaced', () => {}],
  ['after the file was replaced', (path: string) => writeFileSync(path, 'new')],
] as const) {
  test(`a process that ends ${name} leaves no write of its own to review`, (t) => {
    const path = join(temporaryHome(t), 'mcp/servers.json');
    write(path, 'old');
    // Neither `committed` nor `failed` is called, which is just what a process leaves when it ends
    // in between.
    recordConfigTrustWrite(assertConfigWriteTrusted(path, 'save the servers')!, digestOf('file', Buffer.from('new')));
    end(path);
    // The boot settles the entry to the digest of 'old' or of 'new', whichever is on the disk. It
    // also starts with an empty `writing` set; with the old one the next write would be refused as
    // already running.
    assert.equal(initializeConfigTrust().pending, false);
    assert.equal(verdict(path), 'trusted');
    write(path, 'newer');
    assert.equal(verdict(path), 'trusted');
  });
}

test('a write that failed counts only if its content is in place', (t) => {
  const path = join(temporaryHome(t), 'plugins/registry.json');
  write(path, 'old');
  // The action does its part and then throws, so the record ends through `failed`, which compares
  // the disk with the announced digest.
  const attempt = (action: () => void) =>
    assert.throws(() =>
      runTrustedConfigWrite(path, 'install', Buffer.from('new'), () => {
        action();
        throw new Error('failed');
      }),
    );
  // The disk still holds 'old', so the record falls back to the digest it had before.
  attempt(() => {});
  assert.equal(verdict(path), 'trusted');
  // Here 'new' has landed before the throw. Its digest becomes the current one, and the file is
  // not mistaken for a foreign change.
  attempt(() => writeFileSync(path, 'new'));
  assert.equal(verdict(path), 'trusted');
  // A declined commit makes the action answer false. That also ends in `failed`, and the record
  // stays at 'new'.
  assert.equal(writeTrustedConfigFile(path, 'install', 'newer', { shouldCommit: () => false }), false);
  assert.equal(verdict(path), 'trusted');
  rmSync(path);
  // Must follow the removal, since nothing is forgotten while the path exists. Without it the
  // recorded digest of 'new' would make the planted file trusted again.
  forgetTrustedConfigItem(path);
  writeFileSync(path, 'new');
  assert.equal(verdict(path), 'new');
});

test('no spelling of a path skips the check', (t) => {
  const home = temporaryHome(t);
  plant(home, 'permissions.json', RULES);
  mkdirSync(join(home, 'skills'));
  symlinkSync(home, `${home}-link`);
  t.after(() => rmSync(`${home}-link`));
  // Built as plain strings because `join` would tidy up the very spellings under test.
  for (const path of [`${home}/skills/../permissions.json`, `${home}//permissions.json`]) {
    assert.equal(verdict(path), 'new', path);
  }
  // The home itself is now named through a link. Resolving a path does not follow links, so this
  // counts as another home and is booted again, and both spellings must still lead to the same
  // item.
  process.env.QOR_HOME = `${home}-link`;
  assert.equal(verdict(`${home}/permissions.json`), 'new');
  assert.equal(verdict(`${home}-link/permissions.json`), 'new');
});

test('a skill is trusted as a whole, also after Qor wrote a file of it', (t) => {
  const home = temporaryHome(t);
  const skill = join(home, 'skills/review');
  // Each write updates the record in memory when it ends, so the second file of the skill finds
  // the skill trusted although the closing save waits for the end of the batch.
  batchConfigTrustWrites(() => {
    write(join(skill, 'SKILL.md'), 'text');
    write(join(skill, 'lib/run.sh'), 'echo');
    write(join(home, 'agents/helper.md'), 'profile');
  });
  // Reading the manifest back shows that the one save at the end of the batch covered all three
  // files.
  assert.equal(initializeConfigTrust().pending, false);
  const entry = readTrustedConfigEntry(skill);
  assert.ok(entry.status === 'trusted' && entry.kind === 'tree');
  assert.deepEqual([...entry.files.keys()], ['SKILL.md', 'lib/run.sh']);
  assert.equal(verdict(join(home, 'agents/helper.md')), 'trusted');

  plant(home, 'skills/review/more.sh');
  // SKILL.md itself is untouched, but the extra file changes the digest of the folder, and that
  // digest decides for each file in it.
  assert.equal(verdict(join(skill, 'SKILL.md')), 'changed');
  assert.throws(() => write(join(skill, 'SKILL.md'), 'text'), { reason: 'pending' });
  rmSync(join(skill, 'more.sh'));
  // Taking the extra file away restores the recorded digest, so no new approval is needed.
  assert.equal(verdict(join(skill, 'SKILL.md')), 'trusted');
  symlinkSync('/etc', join(skill, 'etc'));
  assert.equal(verdict(join(skill, 'SKILL.md')), 'link');
  // The bytes reached through the link are the recorded ones. A link in place of the parent folder
  // is reported all the same.
  renameSync(join(home, 'agents'), join(home, 'aside'));
  symlinkSync(join(home, 'aside'), join(home, 'agents'));
  assert.equal(verdict(join(home, 'agents/helper.md')), 'link');
});

test('content of an old home waits, and a damaged record is made anew', (t) => {
  const home = temporaryHome(t);
  // Planted before the first boot, so there is content but no manifest yet.
  const path = plant(home, 'permissions.json');
  assert.deepEqual(initializeConfigTrust(), { pending: true, state: 'bootstrapped:false' });
  assert.equal(verdict(path), 'new');
  const manifest = join(home, '.qor-trust-manifest.json');
  const read = () => parseConfigTrustManifest(readFileSync(manifest, 'utf8'));
  // A missing manifest leaves `oneByOne` unset, unlike the damaged ones below.
  assert.equal(read()?.oneByOne, undefined);
  const digest = 'a'.repeat(64);
  // Each text is wrong in its own way: cut off, another version, a false `oneByOne`, a digest in
  // capitals. None may be repaired or half used, so each is replaced as a whole.
  for (const text of [
    '{"version":1',
    '{"version":2,"state":"fresh","entries":{}}',
    '{"version":1,"state":"fresh","oneByOne":false,"entries":{}}',
    `{"version":1,"state":"fresh","entries":{"k":{"current":"${digest.toUpperCase()}"}}}`,
  ]) {
    writeFileSync(manifest, text);
    assert.deepEqual(initializeConfigTrust(), { pending: true, state: 'bootstrapped:false' });
    assert.equal(read()?.oneByOne, true, text);
  }
});

test('the first record of a home says how much is known of its past', () => {
  // Columns: the two facts about the past, then the expected state and `oneByOne`. Either fact
  // rules out 'fresh', but only the sibling asks for `oneByOne`.
  for (const [hadLegacyConfiguration, hasCommittedSibling, state, oneByOne] of [
    [false, false, 'fresh', undefined],
    [true, false, 'bootstrapped:false', undefined],
    [false, true, 'bootstrapped:false', true],
  ] as const) {
    const text = initialConfigTrustManifest({ hadLegacyConfiguration, hasCommittedSibling });
    const manifest = parseConfigTrustManifest(text);
    assert.deepEqual([manifest?.state, manifest?.oneByOne], [state, oneByOne]);
  }
});

test('a home that others can change grants nothing and takes no write', (t) => {
  const home = temporaryHome(t);
  const path = join(home, 'permissions.json');
  // Written while the home is still accepted, so the later refusal cannot come from the content.
  write(path, RULES);
  setQorHomeConfigurationRefusedAtBoot(home);
  // The boot has to run again because the refusal is read once and then kept in the state.
  assert.deepEqual(initializeConfigTrust(), { pending: true, unavailable: 'permissions' });
  assert.equal(verdict(path), 'home-refused');
  assert.equal(verdict(plant(home, 'notes.txt')), 'home-refused');
  assert.throws(() => write(path, RULES), { reason: 'permissions' });
  // A path within a skill takes a branch of its own in the check, and that branch must refuse too.
  assert.throws(() => assertConfigWriteTrusted(join(home, 'skills/a/b'), 'x'), { reason: 'permissions' });
});

test('on Windows an item that other accounts own or can change is withdrawn', (t: TestContext) => {
  const home = temporaryHome(t);
  const own: WindowsAccessList = {
    owner: 'S-1-5-21-1',
    protected: false,
    nullDacl: false,
    aces: ['S-1-5-21-1', 'S-1-5-18'].map((sid) => ({ type: 0, flags: 0, mask: 1, sid })),
  };
  const foreign = { type: 0, flags: 0, mask: 1, sid: 'S-1-1-0' };
  // One item with the plain list, one with another owner, one with an additional account, and one
  // where that account appears with type 1. Only the two in the middle are expected to be
  // withdrawn.
  const lists = new Map<string, WindowsAccessList | null>([
    [plant(home, 'permissions.json'), own],
    [plant(home, 'mcp/servers.json'), { ...own, owner: 'S-1-5-21-2' }],
    [plant(home, 'skills/review/lib/run.sh'), { ...own, aces: [...own.aces, foreign] }],
    [plant(home, 'agents/helper.md'), { ...own, aces: [{ ...foreign, type: 1 }] }],
  ]);
  // Paths that were not planted, such as folders on the way, get the harmless list and so add no
  // evidence.
  const readAccessFacts: WindowsHomeBackend['readAccessFacts'] = (paths) =>
    paths.map((path) => ({ exists: true, currentUserSid: 'S-1-5-21-1', dacl: lists.get(path) ?? own }));
  setWindowsHomeBackend({ readAccessFacts } as WindowsHomeBackend);
  // The backend is shared by the process and would otherwise leak into later tests.
  t.after(() => setWindowsHomeBackend(undefined));
  const { withdrawn, clean } = collectConfigTrustDaclEvidence(home, listConfigTrustItems(home));
  // The list belongs to lib/run.sh, but the withdrawal names the whole skill, since that is the
  // unit of trust.
  assert.deepEqual(Object.fromEntries(withdrawn), {
    'mcp/servers.json': 'foreign-owner',
    'skills/review': 'foreign-access',
  });
  assert.equal(clean, false);
});
