import {
  activeModelCatalog,
  catalogModelOf,
  catalogProviderModels,
  type CatalogModel,
  type ModelCatalog,
} from './catalog.ts';
import { officialBaseUrl } from './vendor-presets.ts';
import { vendorCatalogProviders } from './vendors.ts';

// Endpoints name models in their own ways: with a date, a version tag, a leading path. These rules find
// the catalogue's entry, and say when the catalogue may speak for an endpoint at all.

export interface CatalogModelMatch {
  provider: string;
  id: string;
  match: 'exact' | 'version-tag' | 'canonical' | 'date-suffix' | 'folded' | 'unprefixed' | 'named';
  model: CatalogModel;
}

export const catalogEntryName = (match: CatalogModelMatch) => `${match.provider}/${match.id}`;

const withoutVersionTag = (id: string) => id.replace(/@(?:default|\d{8})$/, '');
const withoutDate = (id: string) =>
  id.replace(/-(?:\d{8}|\d{4}-\d{2}-\d{2}|(?:0[1-9]|1[0-2])(?:0[1-9]|[12]\d|3[01]))$/, '');
const folded = (id: string) => id.toLowerCase().replaceAll('.', '-');
const foldedLastPart = (id: string) => folded(id.slice(id.lastIndexOf('/') + 1));

export function resolveCatalogKey(catalog: ModelCatalog, vendor: string, id: string): CatalogModelMatch | undefined {
  const providers = vendorCatalogProviders(vendor);
  if (providers.length === 0 || id === '') return undefined;

  const byKey = (key: string, match: CatalogModelMatch['match']): CatalogModelMatch | undefined => {
    for (const provider of providers) {
      const model = catalogModelOf(catalog, provider, key);
      if (model) return { provider, id: key, match, model };
    }
    return undefined;
  };

  // The first provider with any candidate decides; two candidates are a doubt, and a doubt finds nothing.
  const only = (
    match: CatalogModelMatch['match'],
    isCandidate: (key: string, model: CatalogModel) => boolean,
  ): CatalogModelMatch | undefined => {
    for (const provider of providers) {
      const candidates = Object.entries(catalogProviderModels(catalog, provider) ?? {}).filter(([key, model]) =>
        isCandidate(key, model),
      );
      const [first] = candidates;
      if (first) return candidates.length === 1 ? { provider, id: first[0], match, model: first[1] } : undefined;
    }
    return undefined;
  };

  const untagged = withoutVersionTag(id);
  const undated = withoutDate(id);
  const fold = folded(id);
  const lastPart = foldedLastPart(id);
  return (
    byKey(id, 'exact') ??
    only('version-tag', (key) => key !== id && withoutVersionTag(key) === untagged) ??
    only('canonical', (_key, model) => model.canonicalId === id) ??
    (undated === id ? undefined : byKey(undated, 'date-suffix')) ??
    only('folded', (key) => folded(key) === fold) ??
    only('unprefixed', (key) => foldedLastPart(key) === lastPart)
  );
}

/** The entry that a reference of the form "provider/model" names. */
export function lookupCatalogModel(catalog: ModelCatalog, reference: string): CatalogModelMatch | undefined {
  const slash = reference.indexOf('/');
  if (slash < 1) return undefined;
  const provider = reference.slice(0, slash);
  const id = reference.slice(slash + 1);
  const model = catalogModelOf(catalog, provider, id);
  return model && { provider, id, match: 'named', model };
}

/** Whether this address is the vendor's own, where its models have the limits that the catalogue states. */
export function allowsImplicitModelLimits(vendor: string, baseUrl?: string): boolean {
  if (vendor === 'azure-foundry') return false; // a deployment's name says nothing of its model
  if (vendorCatalogProviders(vendor).length === 0 || !baseUrl?.trim()) return true;
  const url = URL.parse(baseUrl.trim());
  if (!url || url.protocol !== 'https:' || url.port !== '') return false;
  if (vendor === 'vertex-ai') return /^(?:[a-z0-9-]+-)?aiplatform\.googleapis\.com$/.test(url.hostname);
  // Regions and mutual TLS have hosts of their own below this one.
  if (vendor === 'openai') return /^(?:[a-z0-9-]+\.)*api\.openai\.com$/.test(url.hostname);
  const official = URL.parse(officialBaseUrl(vendor) ?? '');
  if (!official || official.origin !== url.origin) return false;
  // The two plans share a host and differ in their path alone.
  return !vendor.startsWith('zai') || trimSlashes(official.pathname) === trimSlashes(url.pathname);
}

const trimSlashes = (path: string) => path.replace(/\/+$/, '');

/** A model on its route. `catalogModel` is the entry that the user named for it. */
export interface RouteModel {
  vendor: string;
  model: string;
  catalogModel?: string;
  baseUrl?: string;
}

/** The catalogue entry that governs a route's model. A self-hosted endpoint has one only when the user named it. */
export function catalogModelFor(
  vendor: string,
  model: string,
  catalogModel?: string,
  baseUrl?: string,
): CatalogModelMatch | undefined {
  const catalog = activeModelCatalog();
  if (catalogModel) return lookupCatalogModel(catalog, catalogModel);
  return allowsImplicitModelLimits(vendor, baseUrl) ? resolveCatalogKey(catalog, vendor, model) : undefined;
}

export const governingEntry = (route: RouteModel) =>
  catalogModelFor(route.vendor, route.model, route.catalogModel, route.baseUrl);
