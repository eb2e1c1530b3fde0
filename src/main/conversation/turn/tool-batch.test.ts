/*
 * Drives a batch of three calls through the rationale path with fake collaborators, then tests the
 * rationale round by itself. In the batch 'done' has finished, 'risky' is held until it is
 * justified, and 'waiting' has no result yet; the table varies what the reviewer, the user and the
 * resumed call do. Whatever happens, the batch must give one result per call in the original
 * order. The second table feeds scripted provider streams to the round and compares the failures
 * it returns.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { test } from 'node:test';
import type { LlmProvider, ProviderStreamEvent } from '../../models/provider.ts';
import type { RationaleContracts, RationaleCoordinatorPort, RationaleRoundOutcome, ToolUse } from '../contracts.ts';
import { generateRationaleRound } from './rationale-round.ts';
import { refusingToolExecutor } from '../without-tools.ts';
import { executeBatchWithRationale } from './tool-batch.ts';

const toolUses: ToolUse[] = ['done', 'risky', 'waiting'].map((id) => ({ id, name: 'shell', input: {} }));
const control = {
  ticketId: 'ticket',
  sealedAction: { toolUseId: 'risky', toolName: 'shell' },
  eligibilityContext: { headless: false, forceModal: false, approvalReasonPrefix: null },
};
const requestAnchor = { anchorId: 'anchor', sessionId: 's', turnId: 't' };
const rationaleProvenance = { startedFromUserKeyboard: true, taint: 'none' } as const;
const contracts = {
  createRequestAnchor: () => requestAnchor,
  projectRationaleControlForModel: () => ({}),
  createRationaleOnlyRoundContract: () => ({ schemas: [] }),
  // Hands the calls straight back, so no real rule judges them; what the batch does next depends
  // on the fake coordinator.
  evaluateRationaleOnlyBatch: (_control, calls) => calls,
  createCancelledSiblingProposalGuard: ({ originalInput }) => originalInput,
} satisfies RationaleContracts;

const says = (...events: ProviderStreamEvent[]): LlmProvider => ({
  vendor: 'openai',
  async *streamTurn({ abortSignal }) {
    // Without events the stream hangs until its signal fires and then ends with no
    // message_complete, which is how the endless round is played.
    if (events.length === 0) await once(abortSignal!, 'abort');
    yield* events;
  },
});
/**
 * Carries no tool call at all. That is enough here, because handleRationaleRoundResult answers
 * from the case and ignores the round.
 */
const justified = says({ type: 'message_complete', stopReason: 'tool_use' });
const result = (id: string) => ({ tool_use_id: id, content: `${id} ran`, is_error: false, durationMs: 1 });

interface Case {
  judged?: { modelDenied?: boolean; autoApproved?: boolean } | null;
  approval?: { outcome: string; reason?: string } | null;
  resume?: () => Promise<ReturnType<typeof result>>;
  answer: RegExp;
  /**
   * True where the coordinator must have been aborted, exactly once.
   */
  abandoned: boolean;
}

/**
 * A refusal or a timeout is a regular answer and leaves the coordinator alone. It is aborted when
 * no judgement or approval can be had, or when the resumed call gives no usable result.
 */
const cases: Record<string, Case> = {
  'the reviewer allows it': { judged: { autoApproved: true }, answer: /risky ran/, abandoned: false },
  'the user allows it': { approval: { outcome: 'allowed-once' }, answer: /risky ran/, abandoned: false },
  'the model takes it back': { judged: { modelDenied: true }, answer: /refused/, abandoned: false },
  'the user refuses with a reason': {
    approval: { outcome: 'denied', reason: 'Too late.' },
    answer: /^Too late\.$/,
    abandoned: false,
  },
  'nobody answers in time': { approval: { outcome: 'timed-out' }, answer: /in time/, abandoned: false },
  'the approval cannot be asked for': { approval: null, answer: /could not be asked/, abandoned: true },
  'the justification cannot be judged': { judged: null, answer: /none could be judged/, abandoned: true },
  'it fails after it was started': {
    judged: { autoApproved: true },
    // The call had been handed over for execution, so it may or may not have taken effect; the
    // answer has to say so instead of claiming a plain failure.
    resume: () => Promise.reject(new Error('lost')),
    answer: /outcome is unknown/,
    abandoned: true,
  },
  'another call answers in its place': {
    judged: { autoApproved: true },
    // A result under another id says nothing about 'risky', so it must not be passed off as its
    // answer.
    resume: async () => result('other'),
    answer: /outcome is unknown/,
    abandoned: true,
  },
};

// A case without judged gets {}, neither approved nor denied, and so goes on to the user's
// approval. An explicit null is kept, since defaults replace only undefined, and stands for a
// failed judgement.
for (const [name, { judged = {}, approval, resume, answer, abandoned }] of Object.entries(cases)) {
  test(`a risky call has to be justified: ${name}`, async () => {
    let aborts = 0;
    const coordinator: RationaleCoordinatorPort = {
      requestAnchor,
      rationaleProvenance,
      handleRationaleRoundResult: async () => judged,
      promptForApproval: async () => approval ?? null,
      createSealedResume: async () => ({ resumeRequest: {} }),
      abort: () => (aborts += 1),
    };
    const batch = await executeBatchWithRationale({
      toolUses,
      executor: {
        ...refusingToolExecutor,
        executeConversationBatch: async () => ({
          outcome: 'rationale-required',
          completedResults: [result('done')],
          control,
        }),
        executeSealedRationaleResume: resume ?? (async () => result('risky')),
      },
      options: { sessionId: 's' },
      provider: justified,
      params: { model: 'm' },
      contracts,
      requestAnchor,
      rationaleProvenance,
      coordinatorFactory: async () => coordinator,
      sessionId: 's',
      getUserRoleTexts: () => [],
      abortSignal: new AbortController().signal,
    });
    assert.deepEqual(
      batch.results.map(({ tool_use_id }) => tool_use_id),
      ['done', 'risky', 'waiting'],
    );
    assert.match(batch.results[1]!.content, answer);
    // 'waiting' is not run even where 'risky' is allowed; its result must blame another call, and
    // it accounts for the single guard expected below.
    assert.match(batch.results[2]!.content, /another call/);
    assert.deepEqual([aborts, batch.rationaleAttempted], [abandoned ? 1 : 0, true]);
    assert.equal(batch.cancelledSiblingProposalGuards.length, 1);
  });
}

for (const [name, provider, expected] of [
  ['that never ends', says(), { generationOutcome: 'generation-timeout', streamKind: 'interrupted' }],
  [
    'whose provider is down',
    says({ type: 'error', error: 'x', classification: 'network' }),
    { generationOutcome: 'generation-unavailable', streamKind: 'stream_error' },
  ],
  [
    'that is too long',
    says({ type: 'error', error: 'x', classification: 'context-length' }),
    { generationOutcome: 'generation-error', streamKind: 'context_error' },
  ],
] as const) {
  test(`a round of justification ${name}`, async () => {
    // The 50 ms matter only to the stream that never ends; the other two report their error at
    // once.
    const context = { provider, params: { model: 'm' }, contracts, control, userRoleTexts: [], deadlineMs: 50 };
    const outcome: RationaleRoundOutcome = await generateRationaleRound(context);
    // A partial comparison: classification and usage are left unchecked.
    assert.partialDeepStrictEqual(outcome, { kind: 'generation-failure', ...expected });
  });
}
