/*
 * Works out at how many tokens a conversation is compacted, and from which fact that number comes.
 * resolveCompactionPreflightBudget picks one of two paths: a subscription runtime is judged by the
 * catalog and the window that its provider last reported, any other route by its settings, presets
 * and model facts. Both paths end in thresholdOf, which turns a window and an input limit into a
 * threshold. The budget is answered at once from what is known now; when an API route has only the
 * fallback, a probe of the endpoint's model list starts beside it.
 */
import { getUsableContext } from '../../../shared/models/context-window.ts';
import type { LlmSettings } from '../../../shared/models/llm-settings.ts';
import {
  FALLBACK_CONTEXT_WINDOW,
  resolveModelContextWindow,
  validTokenCount,
  type ModelContextWindow,
} from '../../../shared/models/model-limits.ts';
import type { InstalledProviderPreset } from '../../../shared/models/provider-preset.ts';
import {
  llmRouteCatalogAddress,
  resolveContextWindowForRoute,
  type RouteModelFacts,
} from '../../../shared/models/route-facts.ts';
import { activeProviderPresetId } from '../../../shared/models/vendor-settings.ts';
import type { SubscriptionRuntimeSelection } from '../../../shared/subscription-runtimes.ts';
import { createLogger } from '../../logging/logger.ts';
import type { FetchFunction } from '../../permissions/network/safe-fetch.ts';
import { refreshRouteModelList, type RouteListRefresh } from '../model-lists/refresh-route-list.ts';
import type { LlmProvider } from '../provider.ts';
import type { ContextUsageState } from '../usage.ts';
import { preflightThresholdInForce } from './dev-preflight-override.ts';

// How full a conversation may get before its history is compacted, on the route that answers it now.

const log = createLogger('context-budget');

/** What the budget reads of a conversation. */
export interface BudgetedConversation extends Pick<ContextUsageState, 'lastReportedSubscriptionContextWindow'> {
  provider: Pick<LlmProvider, 'subscriptionRuntime'> | null;
  settingsService: RouteListRefresh['settingsService'];
  modelOverride?: string;
  networkFetch?: FetchFunction;
}

type ThresholdSource = 'context-window' | 'input-limit' | 'reported-context-window' | 'subscription-fallback';

interface Threshold {
  /** Compaction starts at this many tokens; 0 when no threshold is known. */
  preflight: number;
  usableContext: number;
  thresholdSource: ThresholdSource;
}

export interface RouteContextBudget
  extends Threshold, Partial<Omit<RouteModelFacts, 'source' | 'model' | 'unresolvedCatalogModel' | 'maxOutputTokens'>> {
  model: string;
  identity: string;
  contextWindowSource: ModelContextWindow['source'] | 'subscription-fallback';
}

function thresholdOf({
  contextWindow,
  inputLimit,
}: Pick<ModelContextWindow, 'contextWindow' | 'inputLimit'>): Threshold {
  // The input limit is named as the source only if it leaves less room than the window alone.
  // Without a development override, a window of 400,000 with an input limit of 100,000 gives
  // input-limit and a threshold of 80,000; without that limit the threshold is 288,000.
  const usableContext = getUsableContext(contextWindow, inputLimit);
  return {
    preflight: preflightThresholdInForce(contextWindow, inputLimit),
    usableContext,
    thresholdSource: usableContext < getUsableContext(contextWindow) ? 'input-limit' : 'context-window',
  };
}

export function resolveCompactionPreflightBudget(conversation: BudgetedConversation): RouteContextBudget {
  const runtime = conversation.provider?.subscriptionRuntime;
  return runtime ? subscriptionBudget(runtime, conversation) : apiBudget(conversation);
}

function subscriptionBudget(
  { provider, model = 'default' }: SubscriptionRuntimeSelection,
  { lastReportedSubscriptionContextWindow: last }: BudgetedConversation,
): RouteContextBudget {
  const identity = `subscription:${provider}/${model}`;
  // A report made for another provider or model is dropped, as after a change of model.
  const reported =
    last?.provider === provider && last.model === model ? validTokenCount(last.contextWindow) : undefined;
  // Only a Codex runtime with a named model is looked up, as a model of openai; for the others the
  // window stays undefined and the fallback budget applies.
  const window =
    provider === 'codex' && model !== 'default' ? resolveModelContextWindow({ vendor: 'openai', model }) : undefined;
  // An unknown model with a valid report goes on, since the report may still lower the assumed
  // window.
  if (!window || (window.source === 'fallback' && reported === undefined)) {
    const { preflight, usableContext } = thresholdOf({ contextWindow: FALLBACK_CONTEXT_WINDOW });
    const source = 'subscription-fallback';
    return { model, identity, preflight, usableContext, thresholdSource: source, contextWindowSource: source };
  }

  const { catalogEntry, inputLimit, inputLimitSource } = window;
  const known = thresholdOf(window);
  const told = reported === undefined ? undefined : thresholdOf({ contextWindow: reported });
  // The lower threshold wins, so a report can tighten the budget but not widen it. Against a known
  // threshold of 288,000, a reported window of 100,000 gives 64,000 and takes over both sources;
  // one of 900,000 changes nothing. Equal thresholds, as under a development override, keep the
  // known sources.
  const isToldLower = told !== undefined && told.preflight < known.preflight;
  return {
    model,
    identity,
    preflight: isToldLower ? told.preflight : known.preflight,
    usableContext: Math.min(known.usableContext, told?.usableContext ?? Number.POSITIVE_INFINITY),
    thresholdSource: isToldLower ? 'reported-context-window' : known.thresholdSource,
    contextWindowSource: isToldLower ? 'provider-reported' : window.source,
    ...(catalogEntry && { catalogEntry }),
    ...(inputLimit && { inputLimit, inputLimitSource }),
  };
}

const warned = new Set<string>();

function warnOnce(identity: string, message: string, ...values: string[]): void {
  // The key holds the message before its values are filled in, so another value for the same
  // identity is not warned about again.
  const key = `${identity} ${message}`;
  if (warned.has(key)) return;
  warned.add(key);
  log.warn(message, identity, ...values);
}

function apiBudget(conversation: BudgetedConversation): RouteContextBudget {
  const { settingsService, modelOverride } = conversation;
  const llm = settingsService.get('llm');
  const presets = activeProviderPresetId(llm) ? settingsService.get('marketplace').installedProviderPresets : [];
  const facts = resolveContextWindowForRoute(llm, presets, modelOverride);
  // These are taken out because the budget calls its source contextWindowSource and has no field
  // for the other two.
  const { source, unresolvedCatalogModel, maxOutputTokens: _maximum, ...known } = facts;
  const identity = `${llm.provider}/${facts.model}`;
  if (unresolvedCatalogModel) {
    warnOnce(identity, 'context budget: %s names the catalog entry %s, which does not exist', unresolvedCatalogModel);
  }
  if (source === 'fallback') {
    warnOnce(
      identity,
      `context budget: no context window is known for %s; ${FALLBACK_CONTEXT_WINDOW} tokens are assumed`,
    );
    // Runs beside the budget, which still answers with the fallback window. The warning comes
    // once, the probe with each such budget.
    probeRouteModelList(conversation, llm, presets);
  }
  return { ...known, ...thresholdOf(facts), identity, contextWindowSource: source };
}

/** Asks the endpoint in the background, so that a later budget knows more. */
export function probeRouteModelList(
  { settingsService, networkFetch }: Pick<BudgetedConversation, 'settingsService' | 'networkFetch'>,
  llm: LlmSettings,
  presets: readonly InstalledProviderPreset[],
): void {
  const address = llmRouteCatalogAddress(llm, presets);
  const preset = presets.find((candidate) => candidate.providerId === address.credentialScope);
  refreshRouteModelList({
    settingsService,
    fetchOptions: { fetchImpl: networkFetch },
    address,
    modelDiscoveryPolicy: preset?.modelDiscoveryPolicy,
  }).catch((error: unknown) => {
    log.debug('model list probe failed: %s', error instanceof Error ? error.message : String(error));
  });
}
