/*
 * Exercises SandboxState on its own, without starting a sandbox: each test builds a fresh state
 * for a named platform, feeds it capabilities or a Windows substrate, and reads back plans,
 * generations and consent. The last test also passes the state to the reviewer functions, which
 * have to agree with the marks set on it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { formatSandboxCapabilityForPrompt, resolveReviewerSandboxCapability } from './reviewer-sandbox.ts';
import { SandboxState } from './sandbox-state.ts';

const confines = { filesystem: true, network: false, process: true };
const asrt = { kind: 'asrt', confidence: 'verified', platform: 'linux', reason: 'bubblewrap', confines } as const;

test('a plan stays the same record until something changes', () => {
  const state = new SandboxState('linux');
  state.setShellSandboxRequestedAtBoot(true);
  const missing = state.getHostShellExecutionPlan();
  // A sandbox was requested and none is active, so commands would run plain and need the user's
  // approval each time.
  assert.deepEqual([missing.mode, missing.requiresExplicitUserApproval], ['plain', true]);
  assert.equal(missing, state.getHostShellExecutionPlan());
  const generation = state.getSandboxGeneration();

  state.setActiveSandboxCapability(asrt);
  assert.notEqual(state.getSandboxGeneration(), generation);
  assert.equal(state.getHostShellExecutionPlan().mode, 'asrt');
  assert.equal(state.getHostShellExecutionPlan('host').mode, 'plain');
  // The replaced plan keeps the generation it was issued under, and its copy counts as never
  // issued because plans are known by object identity, not by content.
  assert.equal(state.getIssuedHostShellExecutionPlanGeneration(missing), generation);
  assert.ok(!state.isIssuedHostShellExecutionPlan({ ...missing }));
});

const substrate = {
  shells: 'mxc',
  extensions: 'none',
  shellEgressIdentity: 'kernel-channel',
  extensionEgressIdentity: 'shared',
  shellLocalNetworkAccess: true,
  mxc: { state: 'available' },
} as const;

test('consent on Windows has its own revision, which only a change raises', () => {
  const state = new SandboxState('win32');
  const generations = new Set([state.getSandboxGeneration()]);
  for (const shellLocalNetworkAccess of [true, true]) {
    state.setWindowsSandboxSubstrate({ ...substrate, shellLocalNetworkAccess }, asrt);
    generations.add(state.getSandboxGeneration());
  }
  // The start value and two publications make three generations, though the second publication
  // repeats the first. Consent went from false to true just once, so its revision stays at 1.
  assert.equal(generations.size, 3);
  assert.equal(state.getWindowsShellConsentRevision(), 1);
});

// Each row spoils one thing in an otherwise valid substrate, so the expected message shows which
// check stopped it.
for (const [change, capability, message] of [
  [{}, undefined, /no MXC shell capability was given/],
  [{ shells: 'none' }, asrt, /needs shells: "mxc"/],
  [{ shellLocalNetworkAccess: false }, asrt, /^Invalid Windows shell local-network consent$/],
  [{ shellEgressIdentity: 'shared' }, asrt, /invalid substrate or shell egress identity/],
  [{ extensions: 'mxc' }, asrt, /require dedicated ready request evidence/],
  [{ extensionEgressIdentity: 'kernel-channel' }, asrt, /extension egress identity contradicts/],
] as const) {
  test(`a substrate with ${JSON.stringify(change)} is not published`, () => {
    const state = new SandboxState('win32');
    const wrong = { ...substrate, ...change } as Parameters<SandboxState['setWindowsSandboxSubstrate']>[0];
    assert.throws(() => state.setWindowsSandboxSubstrate(wrong, capability), { message });
  });
}

test('a reviewer hears of a sandbox only for what really runs in it', () => {
  const state = new SandboxState('linux');
  state.setActiveSandboxCapability(asrt);
  state.setPluginWorkerConfinementRequestedAtBoot(true);
  const worker = { source: 'plugin', toolName: 'x', pluginId: 'p', workerId: 'w' } as const;
  const outside = resolveReviewerSandboxCapability(worker, state);
  assert.deepEqual([outside.wrapped, outside.capability.kind], [false, 'none']);

  const end = state.wrappedPluginWorkers.mark('p', 'w');
  const successor = state.wrappedPluginWorkers.mark('p', 'w');
  // Taking the first mark back twice must not touch the second one under the same key, so the
  // worker still counts as wrapped until successor() runs.
  end();
  end();
  const inside = resolveReviewerSandboxCapability(worker, state);
  assert.deepEqual([inside.wrapped, inside.substrate], [true, 'plugin-worker']);
  assert.equal(inside.capability.reason, "plugin worker 'p/w' ASRT-wrapped — bubblewrap");
  successor();
  assert.equal(resolveReviewerSandboxCapability(worker, state).wrapped, false);
  assert.equal(
    formatSandboxCapabilityForPrompt(asrt),
    'executionSandbox=asrt (verified, linux) confines[net:✗ fs:✓ proc:✓] — bubblewrap',
  );
});
