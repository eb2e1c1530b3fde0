/*
 * Covers both halves of the life of a governed plugin operation: an app asking for a grant, and
 * the operation running. One plugin tool with three operations serves all tests, and stubs stand
 * in for the grant coordinator and the generation access. The stubs write to one shared list of
 * events, so a test can check the order of steps across them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { HookChainResult, OperationPolicy } from '../contracts.ts';
import { startExecutor, tool } from '../executor.fixture.ts';
import type { OperationGrants } from './operation-grants.ts';
import type { GenerationAccess } from '../ports.ts';

/**
 * Each operation has its part: 'list' is a read and so gets no grant, 'send' is a write that
 * depends on a recent 'list', and 'purge' is a write that apps can't see.
 */
const operationPolicy: OperationPolicy = {
  discriminant: 'operation',
  operations: {
    list: { kind: 'read', appVisible: true, minimumRisk: 'read' },
    send: {
      kind: 'write',
      appVisible: true,
      minimumRisk: 'write',
      requiresRead: { tool: 'mail', operations: ['list'], maxAgeMs: 1000 },
    },
    purge: { kind: 'write', appVisible: false, minimumRisk: 'write' },
  },
};
const pluginGeneration = { pluginId: 'post', generationId: 'g1' };
const mail = tool({
  name: 'mail',
  source: 'plugin',
  pluginId: 'post',
  category: 'write',
  pluginGeneration,
  operationPolicy,
});
const noHooks: HookChainResult = { decision: 'allow', reason: '', results: [] };
const principal = { ownerPluginId: 'post', generationId: 'g1' };

/**
 * Without a revision the coordinator knows of no earlier read, so 'send' is refused; with an
 * active generation other than g1 the principal counts as outdated.
 */
function start({ active = 'g1', revision }: { active?: string; revision?: string }) {
  const events: unknown[] = [];
  const grants: OperationGrants = {
    latestRequiredRead: () => revision,
    issue: (grant) => {
      // Only the expiry is kept, as the one field of the grant that the tests look into.
      events.push(grant['expiresAt']);
      return { token: 'token', grantId: 'grant' };
    },
    assertExecutionAuthorized: (_principal, domain) => void events.push(domain),
    revokeGeneration: () => undefined,
    revokeSession: () => undefined,
    revokeAccount: () => undefined,
  };
  const access: GenerationAccess = {
    acquireExact: () => ({ run: (work) => work(), release: () => void events.push('released') }),
    activeGenerationId: () => active,
  };
  const host = startExecutor([mail], {
    answer: 'allow-once',
    pluginOperationGrants: grants,
    operationDomainKey: () => 'domain',
    pluginOperationIdentity: () => ({ generationId: 'g1' }),
    pluginGenerationAccess: () => access,
    scriptHooks: { runToolHooks: async () => noHooks, runLifecycleEvent: async () => noHooks },
  });
  return { host, events };
}

// The rows follow different checks of the inspection, and the message proves which one stopped the
// request. No row supplies a read revision, yet only the last fails for it, since the others are
// stopped earlier. 'constructor' is inherited by plain objects, so a lookup that did not insist on
// own properties would find it.
for (const [name, facts, change, message] of [
  ['an unknown tool', {}, { toolName: 'look' }, /governed plugin tool 'look' not found/],
  ["another's tool", {}, { principal: { ...principal, ownerPluginId: 'x' } }, /owner mismatch/],
  ['an old generation', { active: 'g2' }, {}, /principal generation is not active/],
  ['a read', {}, { input: { operation: 'list' } }, /only writes receive app grants/],
  ['what apps may not do', {}, { input: { operation: 'purge' } }, /operation 'purge' is not app-visible/],
  ['a name that every object has', {}, { input: { operation: 'constructor' } }, /unknown operation/],
  ['a write before its read', {}, {}, /required read is missing or stale/],
] as const) {
  test(`an app gets no grant for ${name}`, () => {
    const { host: started } = start(facts);
    using host = started;
    const request = { toolName: 'mail', principal, input: { operation: 'send' }, ...change };
    assert.throws(() => host.executor.inspectPluginOperationGrant(request), message);
  });
}

test('a grant lasts for a while that the host bounds', () => {
  const { host: started, events } = start({ revision: 'r1' });
  using host = started;
  const issued = host.executor.issuePluginOperationGrant({
    toolName: 'mail',
    principal,
    input: { operation: 'send' },
    ttlMs: 10_000_000,
  });
  assert.deepEqual(issued, { token: 'token', grantId: 'grant', readRevision: 'r1' });
  // The ten million milliseconds asked for are cut to 300,000. The expiry was reckoned from an
  // earlier clock reading than the one here, so the bound holds however slowly the test runs.
  assert.ok((events[0] as number) <= Date.now() + 300_000);
});

test("a plugin's operation runs under a lease, is authorised last, and keeps its contents to itself", async () => {
  const { host: started, events } = start({ revision: 'r1' });
  using host = started;
  const result = await host.run('mail', { operation: 'send', text: 'private words' });
  assert.equal(result.content, 'mail ran');
  // The authorisation comes while the lease is still held, and the lease is given back at the end.
  // No expiry is in the list, so this run issued no grant.
  assert.deepEqual(events, ['domain', 'released']);
  // The caller does get the tool's output, but neither it nor the input's text may show up in the
  // recorded rows.
  assert.doesNotMatch(JSON.stringify([host.rows, host.permissionRows]), /private words|mail ran/);
  assert.match(JSON.stringify(host.rows), /governed operation completed/);
});
