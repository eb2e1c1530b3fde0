/*
 * Runs one extra model round in which the model can only answer for a tool call that is being held
 * back, and turns the end of that round into an outcome value. The request keeps the route
 * parameters but gets its own prompt, message and tools, and a deadline is joined to the caller's
 * abort signal. How the stream ends then picks the result: an interruption, a classified failure,
 * or the contract's decision on the calls received. Errors thrown inside the round come back as a
 * failure too.
 */
import { t } from '../../../i18n/runtime.ts';
import { TOOL_TIMEOUT_POLICY } from '../../../shared/tool-timeout-policy.ts';
import type { LlmProvider } from '../../models/provider.ts';
import type { RationaleContracts, RationaleRequiredControl, RationaleRoundOutcome } from '../contracts.ts';
import { type RoundFailure, streamModelRound } from './model-round.ts';
import type { RoundRequestParams } from './round-request.ts';

export interface RationaleRoundContext {
  provider: LlmProvider;
  params: RoundRequestParams;
  contracts: RationaleContracts;
  control: RationaleRequiredControl;
  userRoleTexts: readonly string[];
  abortSignal?: AbortSignal;
  deadlineMs?: number;
}

/** Asks the model why it wants the call. In this round it can do nothing but answer that. */
export async function generateRationaleRound(context: RationaleRoundContext): Promise<RationaleRoundOutcome> {
  const { provider, params, contracts, control, userRoleTexts, abortSignal } = context;
  // The clock starts before the prompt is built, so it covers the whole round. A deadline of 0 is
  // kept, since ?? falls back only on null or undefined.
  const deadline = AbortSignal.timeout(context.deadlineMs ?? TOOL_TIMEOUT_POLICY.rationaleGenerationMs);
  const failed = (failure: Omit<Extract<RationaleRoundOutcome, { kind: 'generation-failure' }>, 'kind' | 'usage'>) =>
    ({ kind: 'generation-failure', ...failure, usage: null }) as const;
  try {
    const prompt = { action: contracts.projectRationaleControlForModel(control), userMessages: userRoleTexts };
    const round = await streamModelRound(
      provider,
      {
        ...params,
        systemPrompt: t('be_conversationLoop.rationaleSystemPrompt'),
        messages: [{ role: 'user', content: JSON.stringify(prompt) }],
        tools: contracts.createRationaleOnlyRoundContract(control).schemas,
        abortSignal: AbortSignal.any([deadline, ...(abortSignal ? [abortSignal] : [])]),
      },
      {},
    );
    switch (round.end.kind) {
      case 'interrupted':
        // The caller's abort is tested first: when both signals have fired, the round counts as
        // interrupted and not as timed out.
        if (abortSignal?.aborted) return { kind: 'interrupted', usage: null };
        // This lands in the catch below, so such an end is reported as generation-error with
        // classification unknown.
        if (!deadline.aborted) throw new Error('Rationale stream interrupted without a deadline or caller abort');
        return failed({
          generationOutcome: 'generation-timeout',
          streamKind: 'interrupted',
          classification: 'timeout',
        });
      case 'failed':
        return failed(streamFailure(round.end.failure));
      case 'complete': {
        const calls = round.toolCalls.map(({ id, name, input }) => ({ id, name, input }));
        const decision = contracts.evaluateRationaleOnlyBatch(control, calls, Date.now());
        return { kind: 'batch-decision', decision, usage: round.usage ?? null };
      }
    }
  } catch {
    return failed({ generationOutcome: 'generation-error', streamKind: 'stream_error', classification: 'unknown' });
  }
}

const UNAVAILABLE = new Set(['api-key', 'rate-limit', 'model', 'network']);

function streamFailure({ category, providerError }: RoundFailure) {
  if (category === 'context-length') {
    return {
      generationOutcome: 'generation-error',
      streamKind: 'context_error',
      classification: 'context-length',
    } as const;
  }
  const { providerCode, providerType, messagePreview } = providerError ?? {};
  // Absent fields join as empty text. Wording goes before category: 'network' with the preview
  // "request timed out" gives generation-timeout, though UNAVAILABLE holds 'network'.
  const said = [category, providerCode, providerType, messagePreview].join(' ');
  const generationOutcome = /time[ds]?[ -]?out|deadline/i.test(said)
    ? 'generation-timeout'
    : UNAVAILABLE.has(category)
      ? 'generation-unavailable'
      : 'generation-error';
  return { generationOutcome, streamKind: 'stream_error', classification: category } as const;
}
