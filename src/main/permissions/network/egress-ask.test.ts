/*
 * Tests the callback that decides about each outgoing connection, wired to the real requester,
 * shell evaluator and invocation registry; the approval gate, the worker's list and a few switches
 * are made up here. Each test calls `start` for a fresh callback, and counts the questions that
 * reached the gate beside the decisions that came back. Answers given for good go to a grants file
 * under a temporary home, which the calls of `start` in a test share, while session answers stay
 * in the store of one `start`.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, beforeEach, test } from 'node:test';
import type { EgressScope } from '../../../shared/approval.ts';
import type { DestinationClass } from '../../sandbox/egress/egress-proxy.ts';
import type { ApprovalRequest } from '../contracts.ts';
import { managerOf } from '../permission-manager.fixture.ts';
import { createEgressAskCallback } from './egress-ask.ts';
import { EGRESS_DENY_REASONS } from './egress-decision.ts';
import { EgressGrantStore } from './egress-grant-store.ts';
import { egressInvocationOwner, type EgressOwner, openEgressInvocation } from './egress-invocations.ts';
import { createApprovalGateEgressRequester } from './egress-requester.ts';
import { createShellNetworkPermissionEvaluator } from './shell-network-permission.ts';

const home = mkdtempSync(join(tmpdir(), 'qor-egress-'));
process.env.QOR_HOME = home;
after(() => rmSync(home, { recursive: true }));
beforeEach(() => rmSync(join(home, 'permissions'), { recursive: true, force: true }));

const shell = (change: Partial<Extract<EgressOwner, { kind: 'shell' }>['context']> = {}): EgressOwner => ({
  kind: 'shell',
  toolName: 'bash',
  context: { sessionId: 's', workspaceRoot: home, approvalSurface: 'interactive', ...change },
});

interface Setting {
  answer?: EgressScope | 'deny';
  owner?: EgressOwner;
  asks?: boolean;
}

/**
 * `answer` is what the gate says to each question: a refusal, or the scope of an allowance.
 * `owner` is who connects unless `connect` is told otherwise.
 */
function start({ answer = 'session', owner = shell(), asks = true }: Setting = {}) {
  const questions: ApprovalRequest[] = [];
  const manager = managerOf();
  const gate = {
    async requestAndWait(request: ApprovalRequest) {
      questions.push(request);
      // Answers one turn of the event loop later, so that a question stays open long enough for a
      // burst to queue behind it or for the policy to change.
      await new Promise(setImmediate);
      const { id: requestId } = request;
      return answer === 'deny'
        ? ({ requestId, choice: 'deny-once' } as const)
        : ({ requestId, choice: 'allow-once', egressScope: answer } as const);
    },
  };
  const requester = createApprovalGateEgressRequester(gate, manager);
  const grants = new EgressGrantStore();
  const callback = createEgressAskCallback({
    identityStrength: 'kernel-channel',
    ownerOf: egressInvocationOwner,
    abortSignalOf: () => undefined,
    workerAllowedDomains: () => ['*.example.com', 'api.test:443'],
    grants: () => grants,
    evaluateShellPermission: createShellNetworkPermissionEvaluator(manager),
    shellAskEnabled: () => asks,
    requester: () => requester,
    audit: () => undefined,
  });
  // Opens a new invocation, and so a new token, for each connection. Session grants reach across
  // tokens, but a remembered refusal holds for one token, so the test of refusals calls `callback`
  // itself.
  const connect = (host = 'a.test', network: DestinationClass = 'unresolved', as: EgressOwner = owner) =>
    callback(openEgressInvocation(as).token, { host, port: 443 }, network);
  return { questions, connect, callback, grants, manager };
}

// The first of the five asks and records a session grant for 's'; the other four wait in the queue
// and then find it. Session 'other' is not covered, hence the second question.
test('a burst of connections is one question, and its answer holds as far as the user said', async () => {
  const { connect, questions } = start();
  const burst = await Promise.all(Array.from({ length: 5 }, () => connect()));
  assert.ok(burst.every(({ allow, provisional }) => allow && provisional));
  assert.equal(questions.length, 1);
  assert.deepEqual(questions[0]?.egressHost?.scopes, ['once', 'session', 'project', 'always']);
  await connect('a.test', 'unresolved', shell({ sessionId: 'other' }));
  assert.equal(questions.length, 2);
});

// The unresolved name is filed as 'public', so its session grant does not cover the 'local' class
// that an internal address gets. The second question stops at 'session', since lasting scopes are
// offered for public destinations alone.
test('a name that leads inside is asked about as such, and never for good', async () => {
  const { connect, questions } = start();
  await connect();
  await connect('a.test', 'internal');
  assert.deepEqual(
    questions.map(({ egressHost }) => [egressHost?.network, egressHost?.scopes.at(-1)]),
    [
      ['public', 'always'],
      ['local', 'session'],
    ],
  );
});

// The second `start` has an empty memory, so it can know the grant from the file alone. Its
// revocation yields one token, that of the later connection, because a store remembers only the
// users it has seen itself.
test('what was allowed for good holds in later conversations until it is revoked', async () => {
  const { connect, questions, grants } = start({ answer: 'always' });
  await connect();
  const later = start();
  assert.equal((await later.connect('a.test', 'unresolved', shell({ sessionId: 'other' }))).scope, 'always');
  assert.deepEqual([questions.length, later.questions.length], [1, 0]);
  const revoked = await later.grants.revoke({ scope: 'always', origin: 'shell', host: 'a.test', port: 443 });
  assert.deepEqual([revoked.removed, revoked.tokens.length, await grants.listPersistent()], [true, 1, []]);
});

// One token for all three tries, because refusals are kept by token. The second and third are
// answered from the remembered refusal, with the same reason.
test('a program that was refused is not asked about again and again', async () => {
  const { callback, questions } = start({ answer: 'deny' });
  const { token } = openEgressInvocation(shell());
  for (let tries = 0; tries < 3; tries += 1) {
    const { allow, reason } = await callback(token, { host: 'a.test', port: 443 }, 'unresolved');
    assert.deepEqual([allow, reason], [false, 'denied by the user']);
  }
  assert.equal(questions.length, 1);
});

const worker: EgressOwner = { kind: 'worker', role: 'worker', pluginId: 'p' };
// Decisions that must come without a question; a null reason stands for allowed. `*.example.com`
// covers b.example.com but not example.com itself.
for (const [name, setting, host, network, reason] of [
  ['the metadata of a cloud', {}, '169.254.169.254', 'metadata', EGRESS_DENY_REASONS.reserved],
  ['this computer', {}, '127.0.0.1', 'this-computer', EGRESS_DENY_REASONS.loopback],
  ['another spelling of a host', {}, 'A.test', 'unresolved', EGRESS_DENY_REASONS.malformed],
  ['a host without asks', { asks: false }, 'a.test', 'unresolved', EGRESS_DENY_REASONS.askOff],
  [
    'a host without anybody',
    { owner: shell({ approvalSurface: 'unavailable' }) },
    'a.test',
    'unresolved',
    EGRESS_DENY_REASONS.headless,
  ],
  ['a host off the list', { owner: worker }, 'a.test', 'unresolved', EGRESS_DENY_REASONS.workerOffList],
  ['a host on the list', { owner: worker }, 'b.example.com', 'unresolved', null],
  [
    'the name that a wildcard stands below',
    { owner: worker },
    'example.com',
    'unresolved',
    EGRESS_DENY_REASONS.workerOffList,
  ],
] as const) {
  test(`${name}: ${reason ?? 'allowed'}, without a question`, async () => {
    const { connect, questions } = start(setting);
    const decision = await connect(host, network);
    assert.deepEqual([decision.allow, decision.reason, questions.length], [reason === null, reason, 0]);
  });
}

// The policy generation rises while the question is open, so the gate's 'allow-once' no longer
// counts and the connection is refused.
test('who is unknown gets nowhere, and a changed policy voids the answer', async () => {
  const { callback, manager, connect } = start();
  const unknown = await callback('token', { host: 'a.test', port: 443 }, 'unresolved');
  assert.equal(unknown.reason, EGRESS_DENY_REASONS.unattributed);
  const asked = connect();
  await new Promise(setImmediate);
  manager.raisePolicyGeneration();
  assert.equal((await asked).reason, 'Permission policy changed during network approval.');
});
