/*
 * Checks the gate's decisions, the status shown for the shell's sandbox, the validity of a Windows
 * backend plan and the reach of a network grant. Most cases are rows of a table: each takes a
 * complete, consistent set of facts and changes a few, so a failing row points to the rule that
 * the change touches.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { decideSandboxGate, describeShellSandboxStatus, maxEgressGrantScope } from './sandbox-gate.ts';
import { assertSandboxWindowsExtensionPlan } from './windows-extension-plan.ts';

// The last two rows differ only in the setting and the platform: a sandbox asked for by the
// environment but not to be had aborts on Linux and degrades on Windows.
for (const [settingOn, explicitEnv, depsOk, platform, action] of [
  [false, false, true, 'linux', 'skip'],
  [true, false, true, 'linux', 'activate'],
  [true, false, false, 'linux', 'degrade'],
  [false, true, false, 'linux', 'abort'],
  [true, true, false, 'win32', 'degrade'],
] as const) {
  test(`setting ${settingOn}, environment ${explicitEnv}, there ${depsOk}, on ${platform}: ${action}`, () => {
    assert.equal(decideSandboxGate({ settingOn, explicitEnv, depsOk, platform }).action, action);
  });
}

const boot = { action: 'activate', reason: 'deps-present', causes: [] } as const;
const degraded = { action: 'degrade', reason: 'x', causes: ['deps-missing'] } as const;
/**
 * Unchanged, these give "on": wanted now, wanted at the start, activated, and the shell's plan
 * uses it.
 */
const facts = {
  platformSupported: true,
  setting: true,
  envForced: false,
  requestedAtBoot: true,
  boot,
  shellPlanMode: 'asrt',
  shellPlanFallback: 'none',
} as const;
/**
 * Mode and fallback change together, since a plan that has lost the sandbox also says why.
 */
const plain = { shellPlanMode: 'plain', shellPlanFallback: 'requested-sandbox-unavailable' } as const;

// Turning the setting off gives "pending-off" while the shell still runs in the sandbox, and "off"
// once its plan is plain. With the environment forcing it, the same change leaves it "on".
for (const [change, state, causes] of [
  [{}, 'on', []],
  [{ platformSupported: false }, 'unsupported', ['platform-unsupported']],
  [{ boot: null }, 'unknown', []],
  [{ requestedAtBoot: false, shellPlanMode: 'plain' }, 'pending-on', []],
  [{ setting: false }, 'pending-off', []],
  [{ setting: false, ...plain }, 'off', []],
  [{ setting: false, envForced: true }, 'on', []],
  [{ boot: degraded, ...plain }, 'unavailable', ['deps-missing']],
  [
    { shellPlanMode: 'blocked', shellPlanFallback: 'active-sandbox-not-shell-contained' },
    'unavailable',
    ['shell-not-contained'],
  ],
] as const) {
  test(`the sandbox is shown as "${state}" for ${JSON.stringify(change)}`, () => {
    const status = describeShellSandboxStatus({ ...facts, ...change });
    assert.deepEqual([status.state, status.causes], [state, causes]);
  });
}

test('facts that cannot come together are no status', () => {
  // The gate says activate while the plan is plain, and this fallback is not one that explains it,
  // so no state fits.
  assert.throws(() => describeShellSandboxStatus({ ...facts, ...plain }), /gate activate, but the shell plan is plain/);
  const withoutCause = { ...degraded, causes: [] };
  // A degraded start must name a cause; an empty list throws rather than showing "unavailable"
  // without a reason.
  assert.throws(() => describeShellSandboxStatus({ ...facts, ...plain, boot: withoutCause }), /recorded no cause$/);
});

const ready = {
  requestedBackend: 'mxc',
  selectedBackend: 'mxc',
  readiness: 'ready',
  reason: 'ready',
  fallbackVersion: null,
  uiPolicy: 'ui-enabled',
  egressIdentity: 'kernel-channel',
  proxyOwnerVerified: false,
  hostLoopback: 'bidirectional',
  inboundProtection: 'host-firewall',
  dnsProtection: 'host-resolver',
  ancestorAccess: 'query-enumerate-only',
  ancestorNameExposure: true,
};
const fallback = {
  ...ready,
  selectedBackend: 'srt-win',
  readiness: 'fallback',
  reason: 'probe-failed',
  fallbackVersion: '0.0.80',
  egressIdentity: 'shared',
};
/**
 * Built on the fallback, so the reason stays `probe-failed` and the identity shared; only the
 * backend, the readiness and the version differ.
 */
const unavailable = { ...fallback, selectedBackend: 'none', readiness: 'unavailable', fallbackVersion: null };

// A plan must fit as a whole: `probe-failed` goes with "unavailable" but not with "rejected". The
// name `constructor` is inherited by ordinary objects, so a careless lookup in a table would find
// it.
for (const [name, plan, isValid] of [
  ['ready', ready, true],
  ['a fallback', fallback, true],
  ['unavailable after a failed probe', unavailable, true],
  ['rejected after a failed probe', { ...unavailable, readiness: 'rejected' }, false],
  ['a fallback without its version', { ...fallback, fallbackVersion: null }, false],
  ['ready with a shared identity', { ...ready, egressIdentity: 'shared' }, false],
  ['one more field', { ...ready, more: 1 }, false],
  ['another policy', { ...ready, uiPolicy: 'none' }, false],
  ['a name of an object', { ...ready, readiness: 'constructor' }, false],
] as const) {
  test(`a Windows plan that says "${name}" is ${isValid ? 'valid' : 'refused'}`, () => {
    const check = () => assertSandboxWindowsExtensionPlan(plan);
    // A valid plan passes simply because the call doesn't throw.
    if (isValid) check();
    else assert.throws(check, { message: 'Invalid Windows extension backend plan' });
  });
}

test('who shares an identity gets nothing that outlives the conversation', () => {
  assert.deepEqual([maxEgressGrantScope('shared'), maxEgressGrantScope('kernel-channel')], ['session', 'always']);
});
