/*
 * Builds the list of models a picker can offer, from configured API connections and from connected
 * subscription plans. Both kinds end as the same option shape, keyed by a value that encodes
 * provider and model together. For an API model, the connection's route and its cached model list
 * are combined to find out about tools, reasoning and images. Plans instead report their own
 * models, or stand as a single default choice.
 */
import type { Translate } from '../../../../i18n/runtime.ts';
import {
  type ReasoningSupport,
  resolveInputModalities,
  resolveReasoningSupport,
  resolveToolCallSupport,
  type ToolCallSupport,
} from '../../../../shared/models/model-capabilities.ts';
import type { ModelListEntry } from '../../../../shared/models/model-list.ts';
import { getLlmVendorSettings, llmRouteImageInput } from '../../../../shared/models/vendor-settings.ts';
import { vendorHasCatalogProvider } from '../../../../shared/models/vendors.ts';
import type { SubscriptionRuntimeId } from '../../../../shared/subscription-runtimes.ts';
import { type ConnectionFacts, type LlmConnection, modelsOf } from './connections.ts';
import type { SubscriptionProvider } from './subscription-status.ts';

export type BillingRoute = { kind: 'api' } | { kind: 'subscription'; provider: SubscriptionRuntimeId };

/**
 * Optional fields are left out when nothing is known, so an absent flag does not mean that the
 * model lacks the ability.
 */
export interface ModelPickerOption {
  /** Of the provider and the model: `modelOptionValue`. */
  value: string;
  providerId: string;
  billingRoute: BillingRoute;
  providerLabel: string;
  vendorLabel: string;
  modelId: string;
  entry?: ModelListEntry;
  toolCall?: Pick<ToolCallSupport, 'supported'>;
  reasoning?: Pick<ReasoningSupport, 'supported'>;
  /** The vendor, where nobody says whether its model reasons. */
  reasoningUnstatedVendor?: string;
  vision?: true;
  /** In use, but no longer in the endpoint's list. */
  unlisted?: true;
  /**
   * Replaces the context and price text that would otherwise be worked out from the entry.
   */
  facts?: string;
  /**
   * Set when a plan names no models and does not demand a choice, so its one option stands for
   * whatever the provider picks.
   */
  fixed?: true;
}

/** An empty model is the provider's own default. */
export const modelOptionValue = (providerId: string, model: string): string => JSON.stringify([providerId, model]);

/**
 * Reverses modelOptionValue. JSON keeps the two parts apart whatever characters they contain, but
 * the cast checks nothing: text that is not JSON throws, and another shape passes through
 * unnoticed.
 */
export function parseModelOptionValue(value: string): { providerId: string; model: string } {
  const [providerId, model] = JSON.parse(value) as [string, string];
  return { providerId, model };
}

/** What is known of one model on the route of its connection. */
export function modelFactsOf(
  connection: LlmConnection,
  modelId: string,
  { settings, lists }: Pick<ConnectionFacts, 'settings' | 'lists'>,
): Pick<ModelPickerOption, 'entry' | 'toolCall' | 'reasoning' | 'reasoningUnstatedVendor' | 'vision'> {
  const { apiVendorId: vendor, presetId, baseUrl, modelListKey } = connection;
  // Without a vendor there is no route to resolve abilities for, so nothing is claimed.
  if (!vendor) return {};
  const listing = modelListKey ? lists[modelListKey]?.entries : undefined;
  // A model missing from the cached list has no entry. The resolvers below still run, just without
  // reported data.
  const entry = listing?.find(({ id }) => id === modelId);
  // An empty or missing address leaves the key out entirely instead of passing it on as a blank
  // value.
  const route = { vendor, model: modelId, ...(baseUrl && { baseUrl }) };
  const toolCall = resolveToolCallSupport({
    ...route,
    ...(entry?.supportedParameters && { reported: entry.supportedParameters }),
  });
  const reasoning = resolveReasoningSupport({ ...route, ...(entry && { reported: entry }) });
  // The image setting is looked up per vendor, model and preset. It is passed on whenever it is
  // not undefined, so an explicit false also reaches the resolver.
  const imageInput = llmRouteImageInput(getLlmVendorSettings(settings.llm.vendors, vendor), modelId, presetId);
  const modalities = resolveInputModalities({
    ...route,
    ...(imageInput !== undefined && { imageInput }),
    ...(entry?.inputModalities && { reported: entry.inputModalities }),
  });
  // The unstated-vendor hint appears only when reasoning could not be resolved, the connection has
  // no preset and the vendor has a catalog provider. Reasoning that resolved to unsupported counts
  // as stated.
  return {
    ...(entry && { entry }),
    ...(toolCall && { toolCall }),
    ...(reasoning
      ? { reasoning }
      : !presetId && vendorHasCatalogProvider(vendor) && { reasoningUnstatedVendor: connection.label }),
    ...(modalities?.input.includes('image') && { vision: true as const }),
  };
}

interface PickerQuery extends Pick<ConnectionFacts, 'settings' | 'lists' | 'subscriptions'> {
  connections: readonly LlmConnection[];
  t: Translate;
}

/** Every model that could answer the chat now. */
export function buildModelPickerOptions({ connections, t, ...facts }: PickerQuery): ModelPickerOption[] {
  // Connections that are not configured are dropped before their models are read.
  const apis = connections
    .filter(({ apiConfigured }) => apiConfigured)
    .flatMap((connection) => modelsOf(connection, facts).map((modelId) => apiOption(connection, modelId, facts, t)));
  const plans = facts.subscriptions
    .filter(({ status }) => status?.connection === 'connected')
    .flatMap((provider) => planOptions(provider, t));
  // Options sharing a value collapse into one. The Map keeps the position of the first and the
  // content of the last, and API options come before those of plans.
  return [...new Map([...apis, ...plans].map((option) => [option.value, option])).values()];
}

function apiOption(
  connection: LlmConnection,
  modelId: string,
  facts: Pick<ConnectionFacts, 'settings' | 'lists'>,
  t: Translate,
): ModelPickerOption {
  const { id, label, apiVendorId, presetId, modelListKey } = connection;
  const known = modelFactsOf(connection, modelId, facts);
  // Only a plain connection takes its vendor label from the entry. Presets, custom endpoints and
  // entries that name no provider or owner use the connection's own label.
  const isPlain = !presetId && apiVendorId !== 'openai-compatible';
  const listed = modelListKey ? facts.lists[modelListKey]?.options : undefined;
  // An absent or empty list proves nothing, so a model is marked only when the list has names and
  // lacks this one: with "small" and " " listed, "gone" is unlisted.
  const isUnlisted = Boolean(listed?.length) && !listed!.includes(modelId);
  return {
    value: modelOptionValue(id, modelId),
    providerId: id,
    billingRoute: { kind: 'api' },
    providerLabel: label,
    vendorLabel: (isPlain && (known.entry?.provider ?? known.entry?.ownedBy)) || label,
    modelId,
    ...known,
    ...(isUnlisted && { unlisted: true, facts: t('llmTab.modelUnlisted') }),
  };
}

export function planOptions({ descriptor, status }: SubscriptionProvider, t: Translate): ModelPickerOption[] {
  const { id, planName, label } = descriptor;
  const option = (model: string, modelId: string, more: Partial<ModelPickerOption> = {}): ModelPickerOption => ({
    value: modelOptionValue(id, model),
    providerId: id,
    billingRoute: { kind: 'subscription', provider: id },
    providerLabel: label,
    vendorLabel: planName,
    modelId,
    ...more,
  });
  // Blank ids go first, because an empty model already means the provider's default and would
  // clash with that option.
  const models = (status?.models ?? []).filter((model) => model.id.trim() !== '');
  // With no usable model, a plan that requires a choice offers nothing, while any other plan
  // offers one fixed default.
  if (models.length === 0) {
    if (descriptor.requiresModelSelection) return [];
    return [option('', t('llmTab.providerDefaultModel'), { fixed: true, facts: t('llmTab.modelFixedByProvider') })];
  }
  const vendor = descriptor.imageInputFollowsModelOf;
  // The runtime must report image support in any case. If the descriptor names a vendor whose
  // models decide, the model itself must also resolve to image input; an unresolved one counts as
  // no.
  const takesImages = (model: string) =>
    status?.capabilities?.images === true &&
    (!vendor || Boolean(resolveInputModalities({ vendor, model })?.input.includes('image')));
  // The CLI default, where offered, comes before the named models and carries the empty model, so
  // it can be told from each of them.
  return [
    ...(descriptor.offersCliDefaultModel ? [option('', t('llmTab.cliDefaultModel'))] : []),
    ...models.map((model) =>
      option(model.id, model.displayName || model.id, takesImages(model.id) ? { vision: true } : {}),
    ),
  ];
}
