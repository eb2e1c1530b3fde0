import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { approveConfigTrustReview, listConfigTrustReview, removeConfigTrustReviewItem } from './config-trust-review.ts';
import { summarizeConfigTrustItem } from './config-trust-summary.ts';
import { initializeConfigTrust, readTrustedConfigFile } from './config-trust.ts';
import { setQorHomeConfigurationRefusedAtBoot } from '../home-refusal.ts';
import { temporaryHome } from '../temporary-home.fixture.ts';

function plant(home: string, name: string, text = 'planted'): string {
  const path = join(home, name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
  return path;
}

test('an old home is approved at once, with the content that was shown', (t) => {
  const home = temporaryHome(t);
  const rules = plant(home, 'permissions.json', '{"mode":"auto","rules":[{"action":"allow","pattern":"Bash(ls)"}]}');
  const skill = plant(home, 'skills/Review/SKILL.md');
  initializeConfigTrust();
  const older = listConfigTrustReview()!;
  const review = listConfigTrustReview()!;
  assert.equal(review.approveAllOffered, true);
  assert.deepEqual(
    review.rows.map(({ key, reason, summary }) => [key, reason, summary]),
    [
      ['permissions.json', 'new', 'mode auto; allow Bash(ls)'],
      ['skills/Review', 'new', 'SKILL.md'],
    ],
  );
  assert.throws(() => approveConfigTrustReview(older.snapshotId), { code: 'stale' });
  writeFileSync(rules, '{"mode":"allow"}');
  assert.equal(approveConfigTrustReview(review.snapshotId), 2);
  assert.throws(() => approveConfigTrustReview(review.snapshotId), { code: 'stale' });
  assert.equal(readTrustedConfigFile(skill).status, 'trusted');
  assert.equal(readTrustedConfigFile(rules).status, 'untrusted');
  assert.deepEqual(initializeConfigTrust(), { pending: true, state: 'bootstrapped:true' });
});

test('after a damaged record items are approved one by one, and links only removed', (t) => {
  const home = temporaryHome(t);
  plant(home, '.qor-trust-manifest.json', 'damaged');
  const target = plant(home, 'workspace/kept.txt');
  const agent = plant(home, 'agents/helper.md');
  plant(home, 'skills/review/SKILL.md');
  symlinkSync(dirname(target), join(home, 'skills/review/link'));
  initializeConfigTrust();
  const { snapshotId, rows, approveAllOffered } = listConfigTrustReview()!;
  assert.equal(approveAllOffered, false);
  assert.deepEqual(
    rows.map(({ key, approvable }) => [key, approvable]),
    [
      ['agents/helper.md', true],
      ['skills/review', false],
    ],
  );
  assert.throws(() => approveConfigTrustReview(snapshotId), { code: 'not-offered' });
  assert.throws(() => approveConfigTrustReview(snapshotId, ['elsewhere']), { code: 'stale' });
  assert.throws(() => approveConfigTrustReview(snapshotId, ['agents/helper.md', 'skills/review']), {
    code: 'not-approvable',
  });
  assert.equal(readTrustedConfigFile(agent).status, 'untrusted');
  removeConfigTrustReviewItem(snapshotId, 'skills/review');
  assert.deepEqual(readdirSync(join(home, 'skills')), []);
  assert.ok(existsSync(target));
  assert.equal(approveConfigTrustReview(snapshotId, ['agents/helper.md']), 1);
  assert.equal(readTrustedConfigFile(agent).status, 'trusted');
});

test('a home that must be repaired first shows no rows', (t) => {
  const home = temporaryHome(t);
  plant(home, 'permissions.json');
  setQorHomeConfigurationRefusedAtBoot(home, 'recovery');
  initializeConfigTrust();
  const review = listConfigTrustReview()!;
  assert.deepEqual([review.unavailable, review.configurationFolder], ['recovery', join(home, 'config')]);
  assert.deepEqual(review.rows, []);
  assert.throws(() => approveConfigTrustReview(review.snapshotId), { code: 'unavailable', message: /Move it aside/ });
});

const server = { name: 'files', command: 'npx', args: ['files-server', '--token', 'hunter2'] };
for (const [key, value, scrub, summary] of [
  ['mcp/servers.json', { servers: [server] }, undefined, 'files: npx …'],
  [
    'mcp/servers.json',
    { servers: [server] },
    (text: string) => text.replace('hunter2', '[REDACTED]'),
    'files: npx files-server --token [REDACTED]',
  ],
  [
    'mcp/servers.json.bak',
    { servers: [{ url: 'https://me:hunter2@a.test/mcp?key=1' }, 7] },
    undefined,
    '?: https://a.test/mcp, ?: ?',
  ],
  ['plugins/registry.json', { plugins: [{ id: 'a\n\u202eb' }, {}] }, undefined, 'a b, ?'],
  ['plugins/.cache/a/install-receipt.json', { pluginId: 'a', version: '1.0.0' }, undefined, 'a@1.0.0'],
  ['permissions.json', {}, undefined, 'mode ?; allow none'],
  ['packages/ledger.json', {}, undefined, undefined],
] as const) {
  test(`the summary of ${key} says "${summary}"`, () => {
    const content = { kind: 'file', bytes: Buffer.from(JSON.stringify(value)), owners: new Set<bigint>() } as const;
    assert.equal(summarizeConfigTrustItem({ key }, content, scrub), summary);
  });
}
