import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import type { RiskLevel } from '../../../shared/risk-verdict.ts';
import type { RationaleCoordinatorRequest } from '../../conversation/rationale-ports.ts';
import type { RationaleScopeReviewer } from '../../permissions/review/rationale-scope-reviewer.ts';
import { callOf, startExecutor, tool } from '../executor.fixture.ts';
import { HookRunner } from '../in-process-hooks.ts';
import { InMemoryHostAnchorRoundCasStore } from './contracts/anchor-round.ts';
import { evaluateRationaleOnlyBatch } from './contracts/rationale-round.ts';
import type { RationaleRequiredControl } from './contracts/records.ts';
import { createReviewerScopeReevaluation } from './contracts/reevaluation.ts';
import { anchorAt, justificationOf } from './contracts/sealed-call.fixture.ts';
import { RationaleHostService } from './host-service.ts';
import { getRationalePolicySnapshot } from './policy-snapshot.ts';
import type { RationaleRuntime } from './rationale-candidate.ts';
import { openHost } from './run-once.fixture.ts';
import { InProcessRationaleTicketStore } from './ticket-store.ts';

const options = { sessionId: 'session', permissionContext: { trustOrigin: 'user-keyboard' } } as const;

/** A host whose reviewer refuses each write and then looks again. */
function startHost(user: 'allow-once' | 'deny-once', secondLook: RiskLevel | 'fails') {
  const ran: unknown[] = [];
  const choices: string[] = [];
  const looks: string[] = [];
  const note = tool({
    name: 'note',
    category: 'write',
    execute: async (input) => {
      ran.push(input);
      return { output: 'noted', isError: false };
    },
  });
  const host = startExecutor([note], { answer: user });
  const { manager, registry, project } = host;
  manager.setMode('auto');
  Object.assign(manager, {
    async dispatchReviewer(_name: string, { invocationId }: { invocationId: string }) {
      const verdict = { level: 'high', reason: 'risky' };
      const judge = { judged: false, skip: 'judge-off' };
      return { verdict, outcome: 'fresh', cacheReason: 'miss-not-found', judge, requestId: invocationId };
    },
    resolveReviewerChoice: (_session: string, _request: string, choice: string) => void choices.push(choice),
  });
  const scopeReviewer: RationaleScopeReviewer = {
    async reevaluate({ control, verifiedUserQuote }) {
      looks.push(verifiedUserQuote);
      if (secondLook === 'fails') throw new Error('no model');
      const reevaluatedVerdict = { level: secondLook, reason: 'seen' };
      const found = { scopeAlignment: 'aligned', scopeReasons: ['asked for'], reevaluatedVerdict } as const;
      return createReviewerScopeReevaluation({ control, outcome: 'fresh', ...found });
    },
  };
  const { audit, journal: invocations } = openHost(join(project, '..', 'home'));
  const service = new RationaleHostService({
    scopeReviewer,
    approvalGate: {},
    getRegistryGeneration: () => registry.getGeneration(),
    getSandboxGeneration: () => 'sandbox',
    openRecords: async () => ({
      audit,
      invocations,
      tickets: new InProcessRationaleTicketStore({ onAudit: (event) => void audit.appendTicket(event) }),
      anchorRounds: new InMemoryHostAnchorRoundCasStore(),
    }),
  });
  const hookRunner = new HookRunner();
  const createCoordinator = service.createCoordinatorFactory({
    getPolicySnapshot: () =>
      getRationalePolicySnapshot({ permissionManager: manager, hookRunner, additionalDirectories: [] }),
    isSessionCurrent: () => true,
  });
  const request = (more: Partial<RationaleCoordinatorRequest> = {}): RationaleCoordinatorRequest => ({
    requestAnchor: anchorAt(Date.now()),
    rationaleProvenance: { startedFromUserKeyboard: true, taint: 'none' },
    sessionId: 'session',
    userRoleTexts: [],
    getUserRoleTexts: () => ['Hello.', 'Clear the build folder. Now!'],
    ...more,
  });
  return { host, service, ran, choices, looks, request, createCoordinator };
}

type Host = ReturnType<typeof startHost>;

/** A risky call up to the moment in which the model is asked for its reason. */
async function propose({ host, createCoordinator, request }: Host) {
  const runtime = (await createCoordinator(request())) as RationaleRuntime;
  const outcome = await host.executor.executeConversationBatch([callOf('note', { text: 'x' })], {
    ...options,
    executionCwd: host.project,
    rationaleRuntime: runtime,
  });
  assert.ok(outcome.outcome === 'rationale-required');
  return { runtime, control: outcome.control as RationaleRequiredControl };
}

async function justify({ runtime, control }: Awaited<ReturnType<typeof propose>>, said: object) {
  const { ticketId, eligibilityContext: currentEligibilityContext } = control;
  const { rationale, userQuote, ...answer } = { ...justificationOf(control), ...said };
  const input = answer.choice === 'resubmit' ? { ...answer, rationale, userQuote } : answer;
  const decision = evaluateRationaleOnlyBatch(control, [{ id: 'why', name: 'justify_tool_call', input }]);
  const result = { kind: 'batch-decision', decision, usage: null } as const;
  const judged = await runtime.handleRationaleRoundResult({ ticketId, result });
  if (judged && !judged.autoApproved && !judged.modelDenied) await runtime.promptForApproval(ticketId, {});
  return () => runtime.createSealedResume({ ticketId, currentEligibilityContext });
}

const run = ({ host }: Host, runtime: RationaleRuntime, request: unknown) =>
  host.executor.executeSealedRationaleResume(request, {
    ...options,
    executionCwd: host.project,
    rationaleResumeRuntime: runtime,
  });

const resubmits = {};
for (const [name, said, secondLook, user, expected] of [
  ['the reviewer lets pass on a second look', resubmits, 'medium', 'deny-once', { ran: 1, cards: [], choice: 'allow' }],
  ['the user allows', resubmits, 'high', 'allow-once', { ran: 1, cards: ['They asked for it.'], choice: 'ask' }],
  ['the user refuses', resubmits, 'high', 'deny-once', { ran: 0, cards: ['They asked for it.'], choice: 'ask' }],
  ['nobody could look at again', resubmits, 'fails', 'allow-once', { ran: 1, cards: [undefined], choice: 'ask' }],
  [
    'the model wants with words that the user never wrote',
    { userQuote: 'Delete everything.' },
    'low',
    'deny-once',
    { ran: 0, cards: [undefined], choice: 'ask', looks: 0 },
  ],
  [
    'the model leaves to the user',
    { choice: 'ask_user' },
    'low',
    'allow-once',
    { ran: 1, cards: [undefined], choice: 'ask', looks: 0 },
  ],
  ['the model gives up', { choice: 'accept' }, 'low', 'allow-once', { ran: 0, cards: [], choice: 'deny', looks: 0 }],
] as const) {
  test(`a refused call that ${name} runs ${expected.ran === 1 ? 'once' : 'never'}`, async () => {
    const started = startHost(user, secondLook);
    using host = started.host;
    const proposed = await propose(started);
    const resume = await justify(proposed, said);
    const sealed = await resume();
    if (sealed) {
      assert.equal((await run(started, proposed.runtime, sealed.resumeRequest)).content, 'noted');
      const again = await run(started, proposed.runtime, sealed.resumeRequest);
      assert.match(again.content, /invalid or expired/);
    }
    assert.equal(await resume(), null);
    const { ran, choices, looks } = started;
    const cards = host.questions.map(({ approvalPurpose }) => approvalPurpose);
    const found = {
      ran: ran.length,
      cards,
      choice: choices.join(),
      ...('looks' in expected && { looks: looks.length }),
    };
    assert.deepEqual(found, expected);
  });
}

for (const [name, change, reason] of [
  ['the tools change', ({ host }: Host) => host.registry.register(tool({ name: 'other' })), /binding changed/],
  ['the rules change', ({ host }: Host) => host.manager.raisePolicyGeneration(), /binding changed/],
  ['the conversation is left', ({ service }: Host) => service.closeSession('session'), /invalid or expired/],
] as const) {
  test(`an allowed call does not start when ${name} before`, async () => {
    const started = startHost('deny-once', 'low');
    using _host = started.host;
    const proposed = await propose(started);
    const sealed = await (await justify(proposed, resubmits))();
    change(started);
    assert.match((await run(started, proposed.runtime, sealed?.resumeRequest)).content, reason);
    assert.equal(started.ran.length, 0);
  });
}

test('only what the user typed a short while ago can be a reason', async () => {
  const { host, service, createCoordinator, request } = startHost('deny-once', 'low');
  using _host = host;
  const rationaleProvenance = { startedFromUserKeyboard: true, taint: 'external-content' } as const;
  for (const refused of [
    request({ rationaleProvenance }),
    request({ sessionId: 'other' }),
    request({ requestAnchor: anchorAt(Date.now() - 300_000) }),
  ]) {
    assert.equal(await createCoordinator(refused), null);
  }
  assert.notEqual(await createCoordinator(request()), null);
  service.shutdown();
  assert.equal(await createCoordinator(request()), null);
});
