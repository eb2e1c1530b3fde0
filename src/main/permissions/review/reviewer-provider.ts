/*
 * Turns the event stream of a chat provider into the single completion that the risk reviewer
 * expects. Text pieces are joined in order until message_complete, which also brings the token
 * counts, and an error event or an abort throws away what was gathered.
 */
import type { LlmProvider } from '../../models/provider.ts';
import type { ReviewerCompletion, ReviewerCompletionProvider } from '../../shell-analysis/risk/contracts.ts';

/** One whole answer of a model, outside of any conversation and without tools. */
export class LlmReviewerProviderAdapter implements ReviewerCompletionProvider {
  readonly #provider: LlmProvider;

  constructor(provider: LlmProvider) {
    this.#provider = provider;
  }

  async complete({
    model,
    systemPrompt,
    userPrompt,
    abortSignal,
  }: Parameters<ReviewerCompletionProvider['complete']>[0]): Promise<ReviewerCompletion> {
    let text = '';
    let tokensIn = 0;
    let tokensOut = 0;
    const request = { model, systemPrompt, messages: [{ role: 'user' as const, content: userPrompt }], tools: [] };
    for await (const event of this.#provider.streamTurn({ ...request, ...(abortSignal && { abortSignal }) })) {
      // Checked at each event, so text that arrives after the abort is not used.
      if (abortSignal?.aborted) throw new Error('reviewer LLM call aborted');
      if (event.type === 'error') throw new Error(`reviewer provider error: ${event.error}`);
      if (event.type === 'text_delta') text += event.text;
      if (event.type !== 'message_complete') continue;
      // A provider that reports no usage leaves both counts at 0.
      tokensIn = event.usage?.inputTokens ?? 0;
      tokensOut = event.usage?.outputTokens ?? 0;
      break;
    }
    return { text, tokensIn, tokensOut, costUsd: 0 };
  }
}
