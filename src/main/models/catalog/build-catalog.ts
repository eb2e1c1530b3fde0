/*
 * Turns published model data into a catalog document: the providers with known ids are picked,
 * then normalized, and the result is wrapped with its license and provenance.
 */
import type { ModelCatalog, ModelCatalogProvenance } from '../../../shared/models/catalog.ts';
import { catalogProviderIds } from '../../../shared/models/vendors.ts';
import { sha256Hex } from '../../files/digest.ts';
import { canonicalCatalogJson, catalogContentHash, MODEL_CATALOG_SOURCE } from './catalog-document.ts';
import { normalizeCatalogProviders, pickUpstreamProviders, type CatalogDiagnostic } from './normalize-catalog.ts';

/** Makes a catalogue of the published model data, with the hashes by which it can be traced and checked. */
export function buildModelCatalog(
  published: unknown,
  license: ModelCatalog['license'],
  origin: Omit<ModelCatalogProvenance, 'source' | 'inputSha256' | 'schemaVersion'>,
): { document: ModelCatalog; diagnostics: CatalogDiagnostic[] } {
  const providerIds = catalogProviderIds();
  const picked = pickUpstreamProviders(published, providerIds);
  const { providers, diagnostics } = normalizeCatalogProviders(picked, providerIds);
  // inputSha256 covers the picked data before it is normalized, so a change in a provider that is
  // not picked leaves it the same.
  const content = {
    license,
    provenance: {
      ...origin,
      source: MODEL_CATALOG_SOURCE,
      inputSha256: sha256Hex(canonicalCatalogJson(picked)),
      schemaVersion: 1 as const,
    },
    providers,
    schemaVersion: 1 as const,
  };
  // The hash is taken before sha256 is added, as a document cannot contain its own hash.
  return { document: { ...content, sha256: catalogContentHash(content) }, diagnostics };
}
