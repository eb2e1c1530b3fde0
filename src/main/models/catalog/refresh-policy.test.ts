import assert from 'node:assert/strict';
import { mkdtemp, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { readDeploymentPolicy, resolveCatalogRefreshDecision } from './refresh-policy.ts';

const url = 'https://models.example.org';

for (const [name, policyText, setting, address, expected] of [
  ['nothing speaks against it', undefined, 'auto', url, { enabled: true, decidedBy: 'setting' }],
  ['the policy is silent', '{"other":1}', 'auto', url, { enabled: true, decidedBy: 'setting' }],
  ['the user switched it off', undefined, 'off', url, { enabled: false, decidedBy: 'setting' }],
  ['there is no address', undefined, 'auto', '', { enabled: false, decidedBy: 'no address' }],
  [
    'the policy forbids it',
    '{"modelCatalogRefresh":"off"}',
    'auto',
    url,
    { enabled: false, decidedBy: 'deployment policy' },
  ],
  ['the policy cannot be read', '{', 'auto', url, { enabled: false, decidedBy: 'deployment policy' }],
] as const) {
  test(`model data is ${expected.enabled ? '' : 'not '}refreshed when ${name}`, async () => {
    const path = join(await mkdtemp(join(tmpdir(), 'qor-policy-')), 'policy.json');
    if (policyText !== undefined) await writeFile(path, policyText);
    const policy = await readDeploymentPolicy(path);
    assert.deepEqual(resolveCatalogRefreshDecision({ setting, policy, url: address }), expected);
  });
}
