/*
 * Builds the settings a round's request starts from and leaves the prompt, messages, tools and
 * abort signal to the caller. A provider with a subscription runtime gets just a model name and
 * the smoothing setting. For others the route is resolved from the settings and the override, and
 * the catalog entry that governs it, if there is one, supplies the catalog name and decides
 * whether capabilities are sent along.
 */
import { definedFields } from '../../../shared/defined-fields.ts';
import { catalogEntryName, governingEntry } from '../../../shared/models/catalog-lookup.ts';
import { normalizeLlmThinkingBudgetTokens, reasoningEffortForBudget } from '../../../shared/models/reasoning-levels.ts';
import { resolveContextWindowForRoute, type RouteModelFacts } from '../../../shared/models/route-facts.ts';
import { getLlmVendorSettings } from '../../../shared/models/vendor-settings.ts';
import type { ModelTurnRequest } from '../../models/provider.ts';
import type { ConversationLoop } from '../conversation-loop.ts';

export type RoundRequestParams = Omit<ModelTurnRequest, 'systemPrompt' | 'messages' | 'tools' | 'abortSignal'>;

/** How this route's model is to be asked: read anew for each round, for the user may have changed it. */
export function buildRoundRequestParams({ settingsService, modelOverride, provider }: ConversationLoop): {
  params: RoundRequestParams;
  route?: RouteModelFacts;
} {
  const llm = settingsService.get('llm');
  const { streamSmoothing } = llm;
  // Returns before a route is resolved, so callers have to cope with a result that has none.
  if (provider?.subscriptionRuntime) {
    return { params: { model: provider.subscriptionRuntime.model ?? 'default', streamSmoothing } };
  }
  const route = resolveContextWindowForRoute(
    llm,
    settingsService.get('marketplace').installedProviderPresets ?? [],
    modelOverride,
  );
  const { model, baseUrl, output, inputModalities, toolCall, reasoning } = route;
  // The budget goes out twice, as the settings hold it and normalized against the effective output
  // limit; the effort is derived from the first.
  const { enableThinking, thinkingBudgetTokens } = getLlmVendorSettings(llm.vendors, llm.provider);
  const entry = governingEntry({ vendor: llm.provider, model, catalogModel: route.catalogModel, baseUrl });
  // The entry's own name takes precedence over the one the route brought.
  const catalogModel = entry ? catalogEntryName(entry) : route.catalogModel;
  return {
    route,
    params: {
      model,
      ...(catalogModel && { catalogModel }),
      outputTokenLimit: output.effective,
      requestedOutputTokenLimit: output.requested,
      outputCeiling: output.ceiling ?? null,
      ...(output.ceilingSource && { outputCeilingSource: output.ceilingSource }),
      enableThinking,
      requestedThinkingBudgetTokens: thinkingBudgetTokens,
      reasoningEffort: reasoningEffortForBudget(thinkingBudgetTokens),
      thinkingBudgetTokens: normalizeLlmThinkingBudgetTokens(thinkingBudgetTokens, output.effective),
      ...(entry && {
        modelCapabilities: definedFields({ inputModalities, toolCall, reasoning }),
      }),
      streamSmoothing,
    },
  };
}
