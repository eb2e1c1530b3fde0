import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { RationaleProvenance, RequestAnchor } from '../../conversation/rationale-ports.ts';
import { callOf, startExecutor, tool } from '../executor.fixture.ts';
import type {
  MaterializedControl,
  RationaleCandidate,
  RationaleRecords,
  RationaleRuntime,
  SealedResumes,
} from './rationale-candidate.ts';

const requestAnchor: RequestAnchor = { anchorId: 'anchor', sessionId: 'session', turnId: 'turn' };
const rationaleProvenance: RationaleProvenance = { startedFromUserKeyboard: true, taint: 'none' };
const records: RationaleRecords = {
  isRationaleEligible: ({ permission }) => permission.decision === 'ask',
  createTriggeringBatchDisposition: (batch) => ({ batchDigest: JSON.stringify(batch) }),
  isValidRationaleRequiredControl: () => true,
  noTargetSentinel: 'none',
};

function controlFor(candidate: RationaleCandidate): MaterializedControl {
  const { toolUseId, toolName, originalInput, finalInput, canonicalTargets, eligibilityContext } = candidate;
  const action = {
    ...candidate,
    anchorId: 'anchor',
    actionDigest: 'action',
    canonicalTargets: canonicalTargets.length > 0 ? canonicalTargets : ['none'],
  };
  const batch = { batchId: 'batch', ...candidate.triggeringBatchDisposition };
  const control = {
    ticketId: 'ticket',
    invocationDigest: 'invocation',
    anchor: requestAnchor,
    action,
    triggeringBatchDisposition: batch,
    anchorRoundReservation: { reservationId: 'round' },
    sealedAction: { toolUseId, toolName, originalInput, finalInput },
    eligibilityContext,
  };
  return {
    action,
    control,
    ticket: { ticketId: 'ticket', actionDigest: 'action', state: 'review_required' },
    executorControl: {
      channel: 'executor-control',
      outcome: 'rationale-required',
      control,
      triggeringBatchDisposition: batch,
      anchorRoundReservation: control.anchorRoundReservation,
      transcriptVisibility: 'hidden',
      ordinaryToolResult: null,
      executionAuthorized: false,
    },
  };
}

function runtimeOf(materialize: RationaleRuntime['materializeRationaleControl']) {
  const aborted: string[] = [];
  const runtime: RationaleRuntime = {
    requestAnchor,
    rationaleProvenance,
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

test('a risky call stops its batch until the model has given its reasons', async () => {
  const { runtime } = runtimeOf(async (candidate) => controlFor(candidate));
  using host = startExecutor(tools, { rationaleRecords: records });
  const calls = [callOf('look'), callOf('note', { text: 'x' }), callOf('look')];
  const options = { sessionId: 'session', executionCwd: host.project, permissionContext, rationaleRuntime: runtime };
  const outcome = await host.executor.executeConversationBatch(calls, options);
  assert.ok(outcome.outcome === 'rationale-required');
  assert.deepEqual(
    outcome.completedResults.map(({ tool_use_id }) => tool_use_id),
    [calls[0]!.id],
  );
  assert.equal(outcome.control.sealedAction.toolUseId, calls[1]!.id);
  assert.equal(host.questions.length, 0);
});

test('a call that cannot be sealed is put to the user; a seal for another call is thrown away', async () => {
  using host = startExecutor(tools, { rationaleRecords: records, answer: 'allow-once' });
  const run = (rationaleRuntime: RationaleRuntime) =>
    host.executor.executeConversationBatch([callOf('note', { text: 'x' })], {
      sessionId: 'session',
      executionCwd: host.project,
      permissionContext,
      rationaleRuntime,
    });
  const failing = runtimeOf(async () => {
    throw new TypeError('too many targets');
  });
  const outcome = await run(failing.runtime);
  assert.equal(outcome.outcome === 'completed' && outcome.results[0]?.content, 'note ran');
  assert.equal(host.questions.length, 1);

  const foreign = runtimeOf(async (candidate) => controlFor({ ...candidate, finalInput: { text: 'y' } }));
  const refused = await run(foreign.runtime);
  assert.match(
    refused.outcome === 'completed' ? refused.results[0]!.content : '',
    /not bound to the executor candidate/,
  );
  assert.deepEqual(foreign.aborted, ['ticket']);
});

for (const [name, start, content, log] of [
  ['runs as it was sealed', { ok: true, started: 'lease' }, 'note ran', ['finished true']],
  ['is refused when something changed', { ok: false, message: 'input changed' }, 'input changed', ['revoked']],
] as const) {
  test(`a justified call ${name}`, async () => {
    const events: string[] = [];
    const sealedResumes: SealedResumes = {
      isValidRequest: async () => true,
      start: async () => start,
      finish: async (_started, succeeded) => {
        events.push(`finished ${succeeded}`);
        return true;
      },
    };
    const { runtime } = runtimeOf(undefined);
    runtime.revokeUnstartedResume = () => void events.push('revoked');
    using host = startExecutor(tools, { sealedResumes });
    const sealedAction = { toolUseId: 'c', toolName: 'note', originalInput: { text: 'x' } };
    const request = { control: { sealedAction, triggeringBatchDisposition: { batchId: 'batch' } } };
    const options = { sessionId: 'session', executionCwd: host.project, permissionContext };
    const result = await host.executor.executeSealedRationaleResume(request, {
      ...options,
      rationaleResumeRuntime: runtime,
    });
    assert.deepEqual([result.tool_use_id, result.content, events], ['c', content, [...log]]);
    assert.equal(host.questions.length, 0);
  });
}

test('an expired resume runs nothing', async () => {
  const { runtime } = runtimeOf(undefined);
  using host = startExecutor(tools);
  const result = await host.executor.executeSealedRationaleResume({}, { rationaleResumeRuntime: runtime });
  assert.equal(result.tool_use_id, 'rationale-resume');
  assert.match(result.content, /invalid or expired/);
});
