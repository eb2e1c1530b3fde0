import { allowsImplicitModelLimits, catalogModelFor } from './catalog-lookup.ts';
import type { ModelListCacheEntry } from './model-list.ts';
import { VENDOR_PRESETS } from './vendor-presets.ts';
import { isOpenAICompatiblePresetVendor, vendorHasCatalogProvider } from './vendors.ts';

// Whether a model can still be called: its maker's complete list no longer names it, or the catalogue
// marks it as withdrawn.

export type RetirementVerdict = 'unlisted' | 'catalog-deprecated';

const DAY_MS = 86_400_000;

export function resolveModelRetirement(query: {
  vendor: string;
  model: string;
  baseUrl?: string;
  listing?: ModelListCacheEntry;
}): RetirementVerdict | undefined {
  const model = query.model.trim();
  if (model === '') return undefined;
  const entry = catalogModelFor(query.vendor, model, undefined, query.baseUrl);
  if (!entry) return undefined;
  const { listing } = query;
  const isUnlisted =
    entry.match === 'exact' &&
    listing?.complete === true &&
    mayJudgeRetirement(query.vendor, query.baseUrl) &&
    !predatesRelease(listing.fetchedAt, entry.model.releaseDate) &&
    !listing.models.some((listed) => listed.toLowerCase() === model.toLowerCase());
  if (isUnlisted) return 'unlisted';
  return entry.model.status === 'deprecated' ? 'catalog-deprecated' : undefined;
}

function mayJudgeRetirement(vendor: string, baseUrl: string | undefined): boolean {
  if (!vendorHasCatalogProvider(vendor) || vendor === 'vertex-ai') return false;
  if (isOpenAICompatiblePresetVendor(vendor) && VENDOR_PRESETS[vendor].gateway) return false;
  return allowsImplicitModelLimits(vendor, baseUrl);
}

/** A list fetched before the model came out cannot name it. */
function predatesRelease(fetchedAt: string, releaseDate: string | undefined): boolean {
  const end = releaseDate === undefined ? undefined : releaseEnd(releaseDate);
  if (end === undefined) return false;
  const fetched = Date.parse(fetchedAt);
  return Number.isNaN(fetched) || fetched < end;
}

/** A date that names only a month or a year may mean its last day. */
function releaseEnd(releaseDate: string): number | undefined {
  const [, year, month] = /^(\d{4})(?:-(\d{2}))?$/.exec(releaseDate) ?? [];
  if (year !== undefined) return month === undefined ? Date.UTC(+year + 1, 0) : Date.UTC(+year, +month);
  const start = Date.parse(releaseDate);
  return Number.isNaN(start) ? undefined : start + DAY_MS;
}
