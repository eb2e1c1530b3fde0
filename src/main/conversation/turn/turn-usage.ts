/*
 * Adds up the tokens of a turn and turns them into its closing summary. Each recorded call goes
 * into the turn's total and the loop's running total, and, when its vendor and model are known,
 * into a list with the price resolved for that call. Subscription records are kept apart and
 * supply the token counts only when no call was recorded. The summary reads all of this together
 * with the loop's last context size, so it belongs after the last record.
 */
import { definedFields } from '../../../shared/defined-fields.ts';
import { resolveModelPricing } from '../../../shared/models/pricing.ts';
import { resolvePricingOverrides } from '../../../shared/models/pricing-overrides.ts';
import type { RouteModelFacts } from '../../../shared/models/route-facts.ts';
import type { ModelUsage, TokenUsage, TurnSummary } from '../../../shared/turn-summary.ts';
import type { RequestInputProjection } from '../../models/provider.ts';
import { createRoundUsageRecorder, sumSubscriptionUsage } from '../../models/usage.ts';
import type { ConversationLoop } from '../conversation-loop.ts';

const ADDED_COUNTS = ['inputTokens', 'outputTokens', 'cacheReadTokens', 'cacheWriteTokens', 'reasoningTokens'] as const;

/**
 * Returns a new object and leaves both arguments as they were. A count that the new usage lacks
 * keeps its old value, and one that neither side has stays absent instead of becoming zero: 10
 * input tokens plus 5 input and 3 reasoning tokens give 15 and 3, with no cache counts.
 */
function addUsage(total: TokenUsage, more: TokenUsage): TokenUsage {
  const sum = { ...total };
  for (const count of ADDED_COUNTS) {
    if (more[count] !== undefined) sum[count] = (total[count] ?? 0) + more[count];
  }
  return sum;
}

export interface ServedModel {
  vendor: string;
  model: string;
}

// What a turn takes, call by call: a price may depend on the length of a single prompt.
export class TurnUsage {
  readonly subscription = createRoundUsageRecorder();
  readonly byModel: ModelUsage[] = [];
  tokens: TokenUsage | undefined;
  served: ServedModel | undefined;
  toolCount = 0;
  toolMs = 0;
  /**
   * Taken from a monotonic clock when the object is built, so a change of the system time cannot
   * distort the turn's duration.
   */
  readonly #startedAt = performance.now();

  record(loop: ConversationLoop, served: ServedModel | undefined, usage: TokenUsage, route?: RouteModelFacts): void {
    this.tokens = this.tokens ? addUsage(this.tokens, usage) : { ...usage };
    loop.cumulativeUsage = addUsage(loop.cumulativeUsage, usage);
    // The totals are already updated here: a call without a known vendor and model still counts in
    // them, but gets no entry by model and leaves the last served model in place.
    if (!served?.vendor || !served.model) return;
    this.served = served;
    recordUsageByModel(this.byModel, loop, served, usage, route);
  }

  summary(loop: ConversationLoop, stopReason: string | undefined): TurnSummary {
    const records = this.subscription.values();
    const plan = records.length > 0 ? sumSubscriptionUsage(records) : undefined;
    // Input counts include what came from the cache: 1000 input tokens with 800 cache reads give
    // 200 fresh ones, and the result stops at zero if the reads exceed the input.
    const { inputTokens = 0, outputTokens = 0, cacheReadTokens, cacheWriteTokens } = this.tokens ?? plan ?? {};
    return definedFields<TurnSummary>({
      turnDurationMs: Math.round(performance.now() - this.#startedAt),
      toolCount: this.toolCount,
      cumulativeToolMs: this.toolMs,
      // How full the conversation is now; the windows count on from it.
      tokensIn: loop.lastContextInputTokens || inputTokens,
      freshInputTokens: Math.max(0, inputTokens - (cacheReadTokens ?? 0)),
      tokensOut: outputTokens,
      cacheReadTokens,
      cacheWriteTokens,
      vendorProvider: this.served?.vendor,
      vendorModel: this.served?.model,
      usageByModel: this.byModel.length > 0 ? this.byModel : undefined,
      subscriptionUsage: records.length > 0 ? records : undefined,
      breakdown: loop.lastRoundInputProjection ? breakdownOf(loop.lastRoundInputProjection) : undefined,
      endedByEndTurn: stopReason === 'end_turn' ? true : undefined,
      cutAtLengthLimit: stopReason === 'max_tokens' ? true : undefined,
    });
  }
}

const breakdownOf = ({ systemPromptTokens, messageTokens, toolSchemaTokens }: RequestInputProjection) => ({
  systemPromptTokens,
  messageTokens,
  toolSchemaTokens,
});

export function recordUsageByModel(
  list: ModelUsage[],
  { settingsService }: ConversationLoop,
  { vendor, model }: ServedModel,
  usage: TokenUsage,
  route?: RouteModelFacts,
): void {
  const llm = settingsService.get('llm');
  // What an endpoint reports of its prices holds for its own model, not for the one that stood in.
  const isOwn = route?.model === model && llm.provider === vendor;
  // Without a route isOwn is false, so no reported price or base URL is passed on.
  const pricing = resolveModelPricing(
    vendor,
    model,
    resolvePricingOverrides(llm.pricingOverrides),
    isOwn ? { reported: route.reportedPricing, baseUrl: route.baseUrl } : undefined,
  );
  list.push({ vendorProvider: vendor, vendorModel: model, pricing, tokenUsage: definedFields({ ...usage }) });
}
