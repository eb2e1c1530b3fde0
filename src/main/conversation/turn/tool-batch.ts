/*
 * Hands the calls of a model round to the executor and, when the executor stops at a call that
 * needs a rationale, takes that call through another model round, a judgement, an approval prompt
 * where needed and a sealed resume. A completed batch goes straight back with its results.
 * Otherwise justify yields a Road, which holds either the result of the resumed call or the text
 * of a refusal, and batchResults then lines up one result for each call. The runtime found at the
 * start goes to the executor and back to the caller, who can pass it in again with the next batch.
 */
import { isDeepStrictEqual } from 'node:util';
import { t } from '../../../i18n/runtime.ts';
import type { LlmProvider } from '../../models/provider.ts';
import type {
  RationaleContracts,
  RationaleCoordinatorPort,
  RationaleCoordinatorRequest,
  RationaleProvenance,
  RationaleRequiredControl,
  RationaleUsage,
  RequestAnchor,
  ToolExecuteOptions,
  ToolExecutorPort,
  ToolUse,
  ToolUseResult,
} from '../contracts.ts';
import { generateRationaleRound } from './rationale-round.ts';
import type { RoundRequestParams } from './round-request.ts';

/**
 * The batch goes to the executor even when contracts, requestAnchor or a usable runtime is
 * lacking. What is lost then is the way to a rationale: a call that needs one is refused as
 * unavailable.
 */
export interface BatchContext {
  toolUses: ToolUse[];
  executor: ToolExecutorPort;
  options: ToolExecuteOptions;
  provider: LlmProvider;
  params: RoundRequestParams;
  contracts?: RationaleContracts;
  requestAnchor: RequestAnchor | null;
  rationaleProvenance: RationaleProvenance;
  /** The one that the turn already holds, if any. */
  rationaleRuntime?: RationaleCoordinatorPort;
  coordinatorFactory?: (request: RationaleCoordinatorRequest) => Promise<RationaleCoordinatorPort | null>;
  sessionId: string;
  /**
   * A function and not a list, because the texts are read once for the coordinator and again for
   * the rationale round, each time as they stand at that moment.
   */
  getUserRoleTexts: () => string[];
  abortSignal: AbortSignal;
}

export interface BatchResult {
  results: ToolUseResult[];
  rationaleUsage: RationaleUsage | null;
  /**
   * True once justify has run, even if it ended in a refusal; false when there was no runtime or
   * no contracts to run it with.
   */
  rationaleAttempted: boolean;
  cancelledSiblingProposalGuards: unknown[];
  cancelledSiblingProposalGuardIncomplete: boolean;
  rationaleRuntime?: RationaleCoordinatorPort;
}

// Runs the calls of one model round. A risky one may stop the batch until the model has justified it; whatever goes
// wrong on that road ends in a refusal that the model reads, and the ticket is given up.
export async function executeBatchWithRationale(context: BatchContext): Promise<BatchResult> {
  const runtime = await rationaleRuntimeOf(context);
  const outcome = await context.executor.executeConversationBatch(context.toolUses, {
    ...context.options,
    ...(runtime && { rationaleRuntime: runtime }),
  });
  // The values of a batch that needed no rationale. The return at the end spreads them first and
  // overrides them, so the spread has to stay in front.
  const plain = {
    rationaleUsage: null,
    rationaleAttempted: false,
    cancelledSiblingProposalGuards: [],
    cancelledSiblingProposalGuardIncomplete: false,
    ...(runtime && { rationaleRuntime: runtime }),
  };
  if (outcome.outcome === 'completed') return { results: outcome.results, ...plain };

  const { control, completedResults } = outcome;
  const guards = siblingGuards(context, control, completedResults);
  // Without a runtime or contracts road stays undefined, which gives the unavailable text below, a
  // null usage and rationaleAttempted false.
  const road = runtime && context.contracts ? await justify(context, runtime, context.contracts, control) : undefined;
  const result = road?.result ?? refusalOf(control, road?.refusal ?? t('be_conversationLoop.rationaleUnavailable'));
  return {
    ...plain,
    results: batchResults(context.toolUses, [...completedResults, result]),
    rationaleUsage: road?.usage ?? null,
    rationaleAttempted: road !== undefined,
    ...guards,
  };
}

/** A runtime counts only for the very request and the very beginning that it was made for. */
async function rationaleRuntimeOf(context: BatchContext): Promise<RationaleCoordinatorPort | undefined> {
  const { requestAnchor, rationaleProvenance, rationaleRuntime, coordinatorFactory, getUserRoleTexts } = context;
  if (!requestAnchor) return undefined;
  // The anchor must be the same object, while the provenance need only have equal fields. Both
  // provenances are spread into plain objects first because isDeepStrictEqual also compares
  // prototypes.
  const isOurs = (runtime: RationaleCoordinatorPort | null | undefined) =>
    runtime?.requestAnchor === requestAnchor &&
    isDeepStrictEqual({ ...runtime.rationaleProvenance }, { ...rationaleProvenance });
  if (isOurs(rationaleRuntime)) return rationaleRuntime;
  // A factory that throws costs the batch its runtime, not its run: the caller goes on with
  // undefined.
  try {
    const made = await coordinatorFactory?.({
      requestAnchor,
      rationaleProvenance,
      sessionId: context.sessionId,
      userRoleTexts: getUserRoleTexts(),
      getUserRoleTexts,
    });
    // What the factory made passes the same test as a held runtime, so one for another anchor or
    // provenance is dropped.
    return made && isOurs(made) ? made : undefined;
  } catch {
    return undefined;
  }
}

/**
 * Makes a guard for each call that neither completed nor was the sealed one. With calls A, B, C
 * and D, where A completed and B was sealed, C and D are cancelled; if the guard for D throws, one
 * guard comes back and the incomplete flag is true.
 */
function siblingGuards(context: BatchContext, control: RationaleRequiredControl, completed: readonly ToolUseResult[]) {
  const { contracts, requestAnchor, toolUses } = context;
  const settled = new Set([control.sealedAction.toolUseId, ...completed.map((result) => result.tool_use_id)]);
  const cancelled = toolUses.filter(({ id }) => !settled.has(id));
  const cancelledSiblingProposalGuards: unknown[] = [];
  for (const { name, input } of cancelled) {
    // The try stands inside the loop so that one failing guard does not cost the others. It also
    // catches the access to absent contracts or a null anchor, in which case no guard is made and
    // the flag is true whenever a call was cancelled.
    try {
      const guard = contracts!.createCancelledSiblingProposalGuard({
        anchorId: requestAnchor!.anchorId,
        toolName: name,
        originalInput: input,
      });
      cancelledSiblingProposalGuards.push(guard);
    } catch {
      // counted below
    }
  }
  return {
    cancelledSiblingProposalGuards,
    cancelledSiblingProposalGuardIncomplete: cancelledSiblingProposalGuards.length < cancelled.length,
  };
}

/**
 * Exactly one of result and refusal is set. The optional undefined members let the caller read
 * both without first asking which kind it holds.
 */
type Road = { usage: RationaleUsage | null } & (
  | { result: ToolUseResult; refusal?: undefined }
  | { result?: undefined; refusal: string }
);

/**
 * Takes the ticket through its steps in a fixed order: rationale round, judgement, approval unless
 * it was given automatically, sealed resume. The signal is looked at again after the awaited
 * steps, because the turn may have been aborted during any of them, and the call must not start
 * after that.
 */
async function justify(
  context: BatchContext,
  runtime: RationaleCoordinatorPort,
  contracts: RationaleContracts,
  control: RationaleRequiredControl,
): Promise<Road> {
  const { abortSignal, executor, options, provider, params, getUserRoleTexts } = context;
  const { ticketId, eligibilityContext } = control;
  // Kept outside the try so that a refusal after the round still reports what the round used. It
  // stays null if the round itself throws.
  let usage: RationaleUsage | null = null;
  let resumed = false;
  const refuse = (refusal: string): Road => ({ usage, refusal });
  // The default text is worked out when abandon is called, before the ticket is aborted, so it
  // reflects resumed and the signal as they were at the failure.
  const abandon = async (refusal = unavailable()): Promise<Road> => {
    try {
      await runtime.abort(ticketId);
    } catch {
      // The ticket runs out by itself; its call will not run.
    }
    return refuse(refusal);
  };
  // resumed is asked first: once the resume has begun the call may have had its effect, so even an
  // aborted turn must report an unknown outcome and not a mere interruption.
  const unavailable = () => {
    if (resumed) return t('be_conversationLoop.rationaleOutcomeUnknown');
    return t(`be_conversationLoop.${abortSignal.aborted ? 'rationaleInterrupted' : 'rationaleUnavailable'}`);
  };

  try {
    const round = await generateRationaleRound({
      provider,
      params,
      contracts,
      control,
      userRoleTexts: getUserRoleTexts(),
      abortSignal,
    });
    usage = round.usage;
    if (round.kind === 'interrupted') return await abandon(t('be_conversationLoop.rationaleInterrupted'));
    const judged = await runtime.handleRationaleRoundResult({ ticketId, result: round, abortSignal });
    if (!judged || abortSignal.aborted) return await abandon();
    const noPerson = t('be_conversationLoop.rationaleHeadlessNote');
    if (judged.modelDenied) {
      return refuse(eligibilityContext.headless ? noPerson : t('be_conversationLoop.rationaleDenied'));
    }
    if (!judged.autoApproved) {
      const answer = await runtime.promptForApproval(ticketId, { abortSignal });
      // Nothing but 'allowed-once' goes on to the resume. An answer of 'timed-out' without a
      // reason gives the timeout text; no answer at all gives the failed text and, unless the host
      // is headless, also aborts the ticket.
      if (answer?.outcome !== 'allowed-once') {
        if (eligibilityContext.headless) return refuse(noPerson);
        const refusal = answer?.reason ?? approvalRefusal(answer?.outcome);
        return answer ? refuse(refusal) : await abandon(refusal);
      }
    }
    if (abortSignal.aborted) return await abandon();
    const sealed = await runtime.createSealedResume({ ticketId, currentEligibilityContext: eligibilityContext });
    if (!sealed || abortSignal.aborted) return await abandon();
    // Set before the executor is called, not after, because an exception from that call does not
    // tell whether the action ran.
    resumed = true;
    const result = await executor.executeSealedRationaleResume(sealed.resumeRequest, {
      ...options,
      rationaleResumeRuntime: runtime,
    });
    // An answer for another call says nothing of what this one did.
    return result.tool_use_id === control.sealedAction.toolUseId ? { usage, result } : await abandon();
  } catch {
    return abandon();
  }
}

/**
 * Any outcome other than 'denied' and 'timed-out', undefined included, counts as a failed
 * approval.
 */
function approvalRefusal(outcome: string | undefined): string {
  if (outcome === 'denied') return t('be_conversationLoop.rationaleDenied');
  return t(`be_conversationLoop.${outcome === 'timed-out' ? 'rationaleApprovalTimedOut' : 'rationaleApprovalFailed'}`);
}

/**
 * In a headless run the note is added once. justify may already have returned the note itself as
 * the refusal, and the includes test keeps it from appearing twice.
 */
function refusalOf({ sealedAction, eligibilityContext }: RationaleRequiredControl, text: string): ToolUseResult {
  const note = t('be_conversationLoop.rationaleHeadlessNote');
  const content = eligibilityContext.headless && !text.includes(note) ? `${text} ${note}` : text;
  return { tool_use_id: sealedAction.toolUseId, content, is_error: true, durationMs: 0 };
}

/** Every call gets its answer, in the order of the calls; what had to wait for the risky one did not run. */
function batchResults(toolUses: readonly ToolUse[], results: readonly ToolUseResult[]): ToolUseResult[] {
  return toolUses.map(
    ({ id }) =>
      results.find((result) => result.tool_use_id === id) ?? {
        tool_use_id: id,
        content: t('be_conversationLoop.rationaleSiblingCancelled'),
        is_error: true,
        durationMs: 0,
        cancelled: true,
      },
  );
}
