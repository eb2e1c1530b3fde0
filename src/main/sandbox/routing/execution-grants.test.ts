/*
 * Exercises the router from planning to spending, against a real SandboxState and a made-up set of
 * containers. A shared setup builds the state, the router and small helpers that plan a call, turn
 * the plan into a grant and spend it. The tests then change one thing at a time: the call, the
 * sandbox generation, the route inputs, the lease or the life of the broker. Because refused
 * attempts leave a grant unspent, several of them can be tried on one grant before the one that
 * succeeds.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { SandboxState } from '../sandbox-state.ts';
import { noDisposables, type OperatorContainerCapability, type WorkloadBrokerCapability } from './contracts.ts';
import { ExecutionRouter } from './execution-grants.ts';

const confines = { filesystem: true, network: true, process: true };
/**
 * Used by reference throughout: the `live` set in `start` finds this very object, so an equal
 * literal written in a test would count as gone.
 */
const operator: OperatorContainerCapability = { id: 'c', generation: 'g', expiresAt: 1 };
const broker: WorkloadBrokerCapability = {
  workload: {
    id: 'w',
    generation: 'g',
    boundaryFingerprint: 'f',
    imageDigest: 'd',
    cwd: '/w',
    home: '/h',
    platform: 'linux',
  },
  expiresAt: 1,
};

/**
 * Each test gets a state, lease and router of its own, so a spent lease or a moved generation
 * can't leak into another test. With `isSandboxed` false nothing is set on the state, and the
 * plain call then lands on the host.
 */
function start(isSandboxed = true) {
  const state = new SandboxState('linux');
  if (isSandboxed) {
    state.setShellSandboxRequestedAtBoot(true);
    state.setActiveSandboxCapability({ kind: 'asrt', confidence: 'verified', platform: 'linux', reason: '', confines });
  }
  // There is just one lease, and `Set.delete` answers true only the first time, which gives the
  // stub the spend-once behaviour that `#admitDisposable` relies on.
  const leases = new Set(['lease']);
  const live = new Set<object>([operator, broker]);
  const router = new ExecutionRouter(state, {
    ...noDisposables,
    isCurrentOperatorContainer: (capability) => live.has(capability),
    isLiveWorkloadBroker: (capability) => live.has(capability),
    spendRevalidationLease: (_, lease) => leases.delete(lease as string),
    // The operation itself stands in as the correlation authority, so a test can read straight
    // from the result which broker operation was asked for.
    issueCorrelationAuthority: (_, { operation }) => operation,
  });
  // The same defaults feed planning and consumption. Without a `change` both sides digest the same
  // call; one changed field on the consuming side is enough to break the match.
  const call = { toolName: 'bash', command: 'ls', cwd: '/w', timeoutSeconds: 120, background: false };
  const route = (change: object = {}, mode: 'default' | 'host' = 'default') =>
    router.plans.buildHostShellExecutionRoute({
      legacyPlan: state.getHostShellExecutionPlan(mode),
      ...call,
      ...change,
    });
  const grantFor = (plan: ReturnType<typeof route>['plan']) =>
    router.issueExecutionGrant(plan, {
      toolUseId: 't1',
      toolName: 'bash',
      decidedPathPolicyRelaxations: router.plans.executionPlanPathPolicyRelaxations(plan),
    });
  // A new legacy plan is fetched for every attempt, so a grant has to match by the identity string
  // of that plan and not by the object it was planned from.
  const consume = (grant: unknown, change: object = {}) =>
    router.consumeExecutionGrantForShellInvocation({
      grant,
      legacyPlan: state.getHostShellExecutionPlan(),
      ...call,
      ...change,
    });
  return { state, router, route, grantFor, consume, live };
}

test('a grant is good once, and only for the very call that it was given for', () => {
  const { route, grantFor, consume, state } = start();
  const grant = grantFor(route().plan);
  for (const change of [
    { command: 'rm' },
    { cwd: '/' },
    { timeoutSeconds: 1 },
    { background: true },
    { toolName: 'x' },
  ]) {
    // Each refusal must leave the grant unspent, or the successful consumption further down would
    // fail too. A timeout of 1 instead of 120 changes the effect digest just as another command
    // does.
    assert.equal(consume(grant, change), null);
  }
  // The copy has equal fields, identity included, but it is no key in the router's map of grants.
  assert.equal(consume({ ...grant }), null);
  assert.equal(consume(grant)?.route, 'workspace-sandbox');
  assert.equal(consume(grant), null);

  const { plan } = route();
  const early = grantFor(plan);
  // This setting moves the sandbox generation. A grant from before the change is refused with
  // null, while a plan from before the change makes issuing throw.
  state.setPluginWorkerConfinementRequestedAtBoot(true);
  assert.equal(consume(early), null);
  assert.throws(() => grantFor(plan), { message: 'Execution capability generation is stale' });
});

const unresolved = { unresolvedRequirementKind: 'dynamic-path' };
const disposable = { disposableCapability: operator, disposableRevalidationLease: 'lease' };
// Columns are the name, whether a sandbox is active, the change to the request, the requested
// mode, and the expected decision and route. A null route means that nothing was chosen to run on.
for (const [name, isSandboxed, change, mode, decision, route] of [
  ['in the sandbox, whatever is unresolved', true, unresolved, 'default', 'selected', 'workspace-sandbox'],
  ['in the sandbox before a container', true, disposable, 'default', 'selected', 'workspace-sandbox'],
  ['in a container before the host', false, disposable, 'default', 'selected', 'disposable-container'],
  ['on the host', false, {}, 'default', 'selected', 'host'],
  ['nowhere without a sandbox while something is unresolved', false, unresolved, 'default', 'analysis-required', null],
  ['on the host when it asks for it', true, unresolved, 'host', 'approval-required', 'host'],
  [
    'in a broker’s container and nowhere else',
    true,
    { brokeredWorkloadCapability: broker },
    'default',
    'selected',
    'disposable-container',
  ],
] as const) {
  test(`a command runs ${name}`, () => {
    const { plan, audit } = start(isSandboxed).route(change, mode);
    assert.deepEqual([plan.decision, plan.route], [decision, route]);
    assert.equal(audit.identity, plan.identity);
  });
}

test('a container takes one grant for each time that it was looked at', () => {
  // No sandbox here, since with one the sandbox would win over the container and the lease would
  // never be needed.
  const { route, grantFor } = start(false);
  grantFor(route(disposable).plan);
  // Planning a second time still works, because building a route only carries the lease along.
  // Issuing the first grant took it out of the set, so the second grant fails.
  assert.throws(() => grantFor(route(disposable).plan), /no fresh revalidation lease/);
  assert.throws(() => route({ ...disposable, brokeredWorkloadCapability: broker }), /exactly one live substrate/);
});

test('built-in tools get grants for a broker’s container, and none when it is gone', () => {
  const { router, live, route, consume, grantFor } = start();
  const shell = consume(grantFor(route({ brokeredWorkloadCapability: broker }).plan));
  assert.deepEqual([shell?.disposableAuthority, shell?.workloadCorrelationAuthority], ['workload-broker', 'shell.run']);

  // `cwd` and `normalizedInput` are part of the digest, so spreading this one object into both
  // issue and consumption is what makes the two agree.
  const call = { toolName: 'read_file', cwd: '/w', normalizedInput: { path: 'a' } };
  const grant = router.issueBrokeredToolExecutionGrant({ capability: broker, toolUseId: 't', ...call });
  const spend = (change: object) => router.consumeExecutionGrantForBuiltinToolInvocation({ grant, ...call, ...change });
  assert.equal(spend({ normalizedInput: { path: 'b' } }), null);
  live.delete(broker);
  // A dead broker refuses the call without spending the grant, which is why the same grant
  // succeeds once the broker is back in `live`.
  assert.equal(spend({}), null);
  live.add(broker);
  assert.equal(spend({})?.brokeredWorkloadCapability, broker);
  assert.equal(router.getExecutionGrantCorrelationAuthority(grant), 'file.read');
  // `bash` is missing from the table of broker operations, since its grants come from a plan.
  assert.throws(
    () => router.issueBrokeredToolExecutionGrant({ capability: broker, toolUseId: 't', ...call, toolName: 'bash' }),
    { message: 'Brokered workload tool has no broker operation' },
  );
});
