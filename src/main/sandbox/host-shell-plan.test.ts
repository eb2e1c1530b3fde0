/*
 * Checks the plan record case by case, then what is derived from it, and finally the parsing of
 * shell tool input. The plan tests start from one set of facts that gives a sandboxed Linux run
 * and override single fields, so each row shows what one change does to the ruling.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { SandboxCapability } from './contracts.ts';
import {
  buildHostShellExecutionPlan,
  hostShellExecutionPlanCacheKey,
  hostShellExecutionPlanProjection,
  isHostShellExecutionPlanProjection,
  type PlanFacts,
  unconfined,
} from './host-shell-plan.ts';
import { parseShellToolInput } from './shell-tool-input.ts';

const all = { filesystem: true, network: true, process: true };
const asrt = (confines = all, platform = 'linux'): SandboxCapability => ({
  kind: 'asrt',
  confidence: 'verified',
  platform,
  reason: 'bubblewrap',
  confines,
});
/**
 * Files and network stay confined here, but without process confinement it is not enough for a
 * shell.
 */
const partial = { ...all, process: false };
const facts: PlanFacts = { platform: 'linux', requestedSandbox: true, activeCapability: asrt() };
const ask = { unavailableSandboxRequiresAsk: true };
const none = unconfined('linux', 'none');

// After the name come the changed facts, then the expected mode, fallback reason and need for
// approval. The two partial rows differ only in platform: Linux blocks the command, while Windows
// runs it plainly once the user agrees.
for (const [name, change, mode, fallback, mustAsk] of [
  ['an active sandbox', {}, 'asrt', 'none', false],
  ['a request to leave it', { executionMode: 'host' }, 'plain', 'none', true],
  ['a sandbox that was turned off', { requestedSandbox: false }, 'plain', 'disabled-by-setting', false],
  ['a system without any', { requestedSandbox: false, platform: 'aix' }, 'plain', 'platform-unsupported', false],
  ['a missing sandbox', { activeCapability: none, ...ask }, 'plain', 'requested-sandbox-unavailable', true],
  ['half a sandbox', { activeCapability: asrt(partial) }, 'blocked', 'active-sandbox-not-shell-contained', false],
  [
    'half a sandbox on Windows',
    { activeCapability: asrt(partial), platform: 'win32' },
    'plain',
    'windows-partial-shell-acl-unsafe',
    true,
  ],
] as const) {
  test(`with ${name} commands run "${mode}"`, () => {
    const plan = buildHostShellExecutionPlan({ ...facts, ...change });
    assert.deepEqual(
      [plan.mode, plan.sandboxed, plan.fallbackReason, plan.requiresExplicitUserApproval],
      [mode, mode === 'asrt', fallback, mustAsk],
    );
  });
}

test('an answer for one way of running holds for no other, whatever the words of its reason', () => {
  const key = (change: Partial<PlanFacts>) =>
    hostShellExecutionPlanCacheKey(buildHostShellExecutionPlan({ ...facts, ...change }));
  // The reason is left out of the key, so rewording it keeps remembered answers valid.
  assert.equal(key({ activeCapability: { ...asrt(), reason: 'other words' } }), key({}));
  assert.notEqual(key({ activeCapability: { ...asrt(), confidence: 'assumed' } }), key({}));
  // Both plans run plainly for the same reason, but one has to be asked about: its identity ends
  // in `:ask` and its approval flag is set, so the keys differ.
  assert.notEqual(key({ activeCapability: none, ...ask }), key({ activeCapability: none }));
  // The facts say Linux, so building the plan throws before there is anything to hash.
  assert.throws(() => key({ shellSubstrate: 'mxc' }), { message: 'The MXC shell substrate exists only on Windows' });
});

test('only what the host showed of a plan counts as its projection', () => {
  const plan = buildHostShellExecutionPlan(facts);
  const shown = hostShellExecutionPlanProjection(plan);
  // The second call returns the very object of the first, as projections are kept per plan.
  assert.equal(shown, hostShellExecutionPlanProjection(plan));
  assert.ok(!('reason' in shown.capability));
  // A copy with equal fields is refused, because recognition goes by object identity.
  assert.ok(isHostShellExecutionPlanProjection(shown) && !isHostShellExecutionPlanProjection({ ...shown }));
});

const host = { command: 'ls', executionMode: 'host', justification: 'why' };
// An unknown field is tolerated, but a known one with a bad value refuses the whole input. A host
// request needs a justification that is not blank and cannot run in the background.
for (const [input, isAccepted] of [
  [{ command: 'ls', other: 1 }, true],
  [host, true],
  [{ ...host, justification: ' ' }, false],
  [{ ...host, run_in_background: true }, false],
  [{ command: '' }, false],
  [{ command: 'ls', cwd: 1 }, false],
  [{ command: 'ls', timeoutSeconds: 0 }, false],
  [{ command: 'ls', timeoutSeconds: 1.5 }, false],
  [{ command: 'ls', timeoutSeconds: '10' }, false],
  [{ command: 'ls', executionMode: 'root' }, false],
  [['ls'], false],
] as const) {
  test(`the input ${JSON.stringify(input)} is ${isAccepted ? 'accepted' : 'refused'}`, () => {
    const parsed = parseShellToolInput(input);
    assert.equal(parsed !== undefined, isAccepted);
    // No accepted row sets a timeout or asks for the background, so both values are the parser's
    // defaults.
    if (parsed) assert.deepEqual([parsed.timeoutSeconds, parsed.runInBackground], [120, false]);
  });
}
