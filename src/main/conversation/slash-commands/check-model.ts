import { type CatalogModelMatch, catalogModelFor } from '../../../shared/models/catalog-lookup.ts';
import { cachedModelList } from '../../../shared/models/model-list.ts';
import { resolveModelRetirement } from '../../../shared/models/model-retirement.ts';
import { turnsModelDiscoveryOff } from '../../../shared/models/provider-preset.ts';
import { llmRouteCatalogAddress } from '../../../shared/models/route-facts.ts';
import type { SubscriptionRuntimeSelection } from '../../../shared/subscription-runtimes.ts';
import { refreshRouteModelList } from '../../models/model-lists/refresh-route-list.ts';
import type { ConversationLoop } from '../conversation-loop.ts';

export type ModelCheck = 'verified' | 'deployment' | 'unknown' | 'retired' | 'unverifiable';

export type SubscriptionModelCheck = (
  selection: SubscriptionRuntimeSelection,
  model: string,
) => Promise<Exclude<ModelCheck, 'deployment'>>;

/** Their users name the models themselves. */
const DEPLOYMENT_VENDORS: ReadonlySet<string> = new Set(['azure-foundry']);
/** The last part of an id alone is no proof that the route has the model. */
const CONFIRMING_MATCHES: ReadonlySet<CatalogModelMatch['match']> = new Set([
  'exact',
  'version-tag',
  'canonical',
  'date-suffix',
  'folded',
]);

/** Whether the chat's route has a model of this name. A route is asked for its list when nothing else knows. */
export async function checkRouteModel(loop: ConversationLoop, model: string): Promise<ModelCheck> {
  const { settingsService, networkFetch } = loop;
  const presets = settingsService.get('marketplace').installedProviderPresets ?? [];
  const address = llmRouteCatalogAddress(settingsService.get('llm'), presets);
  const { vendor, baseUrl, credentialScope } = address;
  const preset = presets.find(({ providerId }) => providerId === credentialScope);
  const listing = () => cachedModelList(settingsService.get('llm').modelListCache, address);
  const isListed = () => listing()?.models.includes(model) || preset?.modelOptions?.includes(model) || false;

  const entry = catalogModelFor(vendor, model, undefined, baseUrl);
  const isInCatalog = entry !== undefined && CONFIRMING_MATCHES.has(entry.match);
  if (DEPLOYMENT_VENDORS.has(vendor) && !isListed()) return 'deployment';
  if (!isListed() && !isInCatalog) {
    await refreshRouteModelList({
      settingsService,
      address,
      fetchOptions: { fetchImpl: networkFetch },
      modelDiscoveryPolicy: preset?.modelDiscoveryPolicy,
    }).catch(() => false); // then the model cannot be verified, which is an answer too
  }
  if (isListed() || isInCatalog) {
    return resolveModelRetirement({ vendor, model, baseUrl, listing: listing() }) ? 'retired' : 'verified';
  }
  const listsModels = vendor !== 'vertex-ai' && !turnsModelDiscoveryOff(preset?.modelDiscoveryPolicy);
  return listing() || listsModels ? 'unknown' : 'unverifiable';
}
