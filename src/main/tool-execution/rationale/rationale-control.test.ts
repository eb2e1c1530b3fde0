import assert from 'node:assert/strict';
import { test } from 'node:test';
import { callOf, startExecutor, type TestExecutor, tool } from '../executor.fixture.ts';
import { createActionIdentity } from './contracts/action-identity.ts';
import { InMemoryHostAnchorRoundCasStore } from './contracts/anchor-round.ts';
import { NO_TARGET } from './contracts/fields.ts';
import type { SealedRationaleResumeRequest } from './contracts/records.ts';
import { createRationaleExecutorControlOutcome, createRationaleRequiredControl } from './contracts/required-control.ts';
import { anchorAt } from './contracts/sealed-call.fixture.ts';
import { createRationaleTicketStateRecord } from './contracts/ticket.ts';
import type {
  MaterializedControl,
  RationaleCandidate,
  RationaleRuntime,
  SealedResumes,
} from './rationale-candidate.ts';

function controlFor(candidate: RationaleCandidate): MaterializedControl {
  const { toolUseId, toolName, originalInput, finalInput, canonicalTargets, now } = candidate;
  const { requestAnchor: anchor, triggeringBatchDisposition } = candidate;
  // A candidate without targets is given `NO_TARGET`, so the identity is not built from an empty
  // list.
  const action = createActionIdentity({
    ...candidate,
    anchorId: anchor.anchorId,
    canonicalTargets: canonicalTargets.length > 0 ? canonicalTargets : [NO_TARGET],
    requestedEffects: ['write'],
    affectedResources: ['notes'],
    requiredAuthority: 'write',
    policyEpoch: '1',
    registryGeneration: '1',
    sandboxGeneration: '1',
  });
  // A new store for each control holds no earlier reservation, so round 1 is free and the result
  // of `tryReserve` can be taken as present.
  const hostAnchorRoundCas = new InMemoryHostAnchorRoundCasStore();
  // The reservation and the store that granted it are handed over together, along with the same
  // action and anchor that were reserved.
  const control = createRationaleRequiredControl({
    ...candidate,
    anchor,
    action,
    anchorRoundReservation: hostAnchorRoundCas.tryReserve({
      anchor,
      action,
      triggeringBatchDisposition,
      round: 1,
      now,
    })!,
    hostAnchorRoundCas,
    sealedAction: { toolUseId, toolName, originalInput, finalInput },
  });
  return {
    action,
    control,
    ticket: createRationaleTicketStateRecord(control, now),
    executorControl: createRationaleExecutorControlOutcome(control, now),
  };
}

/**
 * Given undefined, the runtime lacks the method altogether, which is how the resume tests use it.
 * The list of aborted tickets is returned as the same array, so a test can read it after the run.
 */
function runtimeOf(materialize: RationaleRuntime['materializeRationaleControl']) {
  const aborted: string[] = [];
  const runtime: RationaleRuntime = {
    requestAnchor: anchorAt(Date.now()),
    rationaleProvenance: { startedFromUserKeyboard: true, taint: 'none' },
    handleRationaleRoundResult: async () => null,
    promptForApproval: async () => null,
    createSealedResume: async () => null,
    abort: (ticketId) => void aborted.push(ticketId),
    ...(materialize && { materializeRationaleControl: materialize }),
  };
  return { runtime, aborted };
}

const tools = [tool({ name: 'look' }), tool({ name: 'note', category: 'write' })];
const permissionContext = { trustOrigin: 'user-keyboard' } as const;

/** Every call that needs a review is found too risky. */
function startReviewed(): TestExecutor {
  const host = startExecutor(tools, { answer: 'allow-once' });
  // The replaced `dispatchReviewer` stands for the automatic review, so the mode is set to `auto`
  // as well. A question that still reaches the user is answered with `allow-once`.
  host.manager.setMode('auto');
  Object.assign(host.manager, {
    async dispatchReviewer() {
      const judge = { judged: false, skip: 'judge-off' } as const;
      return { verdict: { level: 'high', reason: 'risky' }, outcome: 'fresh', cacheReason: 'miss-not-found', judge };
    },
  });
  return host;
}

test('a risky call stops its batch until the model has given its reasons', async () => {
  const { runtime } = runtimeOf(async (candidate) => controlFor(candidate));
  using host = startReviewed();
  // The risky call stands in the middle: the first `look` has a result, `note` stops the batch,
  // and the last `look` has none.
  const calls = [callOf('look'), callOf('note', { text: 'x' }), callOf('look')];
  const options = { sessionId: 'session', executionCwd: host.project, permissionContext, rationaleRuntime: runtime };
  const outcome = await host.executor.executeConversationBatch(calls, options);
  // `assert.ok` also narrows the type, so that `completedResults` and `control` can be read below.
  assert.ok(outcome.outcome === 'rationale-required');
  assert.deepEqual(
    outcome.completedResults.map(({ tool_use_id }) => tool_use_id),
    [calls[0]!.id],
  );
  assert.equal(outcome.control.sealedAction.toolUseId, calls[1]!.id);
  // The user has not been asked, as the model is to give its reasons first.
  assert.equal(host.questions.length, 0);
});

test('a call that cannot be sealed is put to the user; a seal for another call is thrown away', async () => {
  using host = startReviewed();
  const run = (rationaleRuntime: RationaleRuntime, text = 'x') =>
    host.executor.executeConversationBatch([callOf('note', { text })], {
      sessionId: 'session',
      executionCwd: host.project,
      permissionContext,
      rationaleRuntime,
    });
  // The text of 200,000 characters is what keeps this call from being sealed, although the runtime
  // offers a control. The user is asked once instead, and the tool runs.
  const outcome = await run(runtimeOf(async (candidate) => controlFor(candidate)).runtime, 'x'.repeat(200_000));
  assert.equal(outcome.outcome === 'completed' && outcome.results[0]?.content, 'note ran');
  assert.equal(host.questions.length, 1);

  let ticketId = '';
  const foreign = runtimeOf(async (candidate) => {
    // The executor offers a call with the text `x`, and the control is made for `y`. The ticket id
    // is kept to compare it with the aborted one.
    const made = controlFor({ ...candidate, finalInput: { text: 'y' } });
    ticketId = made.ticket.ticketId;
    return made;
  });
  const refused = await run(foreign.runtime);
  assert.match(
    refused.outcome === 'completed' ? refused.results[0]!.content : '',
    /not bound to the executor candidate/,
  );
  // The ticket of the refused control is given up, so it does not stay open for a call that will
  // not run.
  assert.deepEqual(foreign.aborted, [ticketId]);
});

// Each row gives the answer of `start`, the content expected in the result, and the calls that
// must follow. A started call is finished with its success; a refused one is revoked, and its
// message becomes the result.
for (const [name, start, content, log] of [
  ['runs as it was sealed', { ok: true, started: 'lease' }, 'note ran', ['finished true']],
  ['is refused when something changed', { ok: false, message: 'input changed' }, 'input changed', ['revoked']],
] as const) {
  test(`a justified call ${name}`, async () => {
    const events: string[] = [];
    const resumes: SealedResumes = {
      // Accepts any request, so the sparse one below is enough and the verdict rests on `start`.
      isValidRequest: (_request): _request is SealedRationaleResumeRequest => true,
      start: async () => start,
      finish: async (_started, succeeded) => {
        events.push(`finished ${succeeded}`);
        return true;
      },
      revoke: () => void events.push('revoked'),
    };
    const runtime = { ...runtimeOf(undefined).runtime, resumes };
    using host = startExecutor(tools);
    const sealedAction = { toolUseId: 'c', toolName: 'note', originalInput: { text: 'x' } };
    const request = { control: { sealedAction, triggeringBatchDisposition: { batchId: 'batch' } } };
    const options = { sessionId: 'session', executionCwd: host.project, permissionContext };
    const result = await host.executor.executeSealedRationaleResume(request, {
      ...options,
      rationaleResumeRuntime: runtime,
    });
    // The result carries the id `c` from the sealed action, so the answer belongs to the call that
    // was stopped.
    assert.deepEqual([result.tool_use_id, result.content, events], ['c', content, [...log]]);
    assert.equal(host.questions.length, 0);
  });
}

// The runtime has no `resumes` and the request is empty. There is no sealed action to take an id
// from, so the result carries a fixed one.
test('an expired resume runs nothing', async () => {
  const { runtime } = runtimeOf(undefined);
  using host = startExecutor(tools);
  const result = await host.executor.executeSealedRationaleResume({}, { rationaleResumeRuntime: runtime });
  assert.equal(result.tool_use_id, 'rationale-resume');
  assert.match(result.content, /invalid or expired/);
});
