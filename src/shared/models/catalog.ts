// What Qor knows of models, vendor by vendor. One catalogue is chosen when a process starts and holds
// for its life; the slot is global because bundled code may contain this module more than once.

export type CatalogEffort = 'none' | 'minimal' | 'low' | 'medium' | 'high' | 'xhigh' | 'max';

export interface CatalogReasoning {
  supported: boolean;
  toggle?: true;
  effort?: CatalogEffort[];
  budgetTokens?: { min?: number; max?: number };
}

export interface CatalogRates {
  input?: number;
  output?: number;
  cacheRead?: number;
  cacheWrite?: number;
}

/** Prices for a million tokens. A tier holds for prompts of more than `afterInputTokens`. */
export interface CatalogCost extends CatalogRates {
  reasoning?: number;
  tiers?: (CatalogRates & { afterInputTokens: number })[];
}

export interface CatalogModel {
  id: string;
  limits: { context?: number; input?: number; output?: number };
  name?: string;
  family?: string;
  canonicalId?: string;
  modalities?: { input: string[]; output: string[] };
  attachment?: boolean;
  toolCall?: boolean;
  structuredOutput?: boolean;
  temperature?: boolean;
  reasoning?: CatalogReasoning;
  interleaved?: true | { field: string };
  cost?: CatalogCost;
  status?: 'alpha' | 'beta' | 'deprecated';
  releaseDate?: string;
}

export interface ModelCatalogProvenance {
  source: string;
  url: string;
  fetchedAt: string;
  etag?: string;
  rawSha256: string;
  inputSha256: string;
  upstreamHeadAtFetch?: string;
  upstreamSchemaBlob?: string;
  /** The packages, with versions, that the built-in snapshot was made from. */
  packages?: string[];
  schemaVersion: 1;
}

export interface ModelCatalog {
  license: { spdx: 'MIT' };
  provenance: ModelCatalogProvenance;
  providers: Record<string, { models: Record<string, CatalogModel> }>;
  schemaVersion: 1;
  sha256: string;
}

interface ActiveCatalog {
  source?: ModelCatalog | (() => ModelCatalog);
  resolved?: ModelCatalog;
}

const ACTIVE = Symbol.for('qor.modelCatalog.active');

function activeRecord(): ActiveCatalog {
  const holder = globalThis as { [ACTIVE]?: ActiveCatalog };
  return (holder[ACTIVE] ??= {});
}

export function installModelCatalog(source: ModelCatalog | (() => ModelCatalog)): void {
  const record = activeRecord();
  record.source = source;
  record.resolved = typeof source === 'function' ? undefined : source;
}

export function activeModelCatalog(): ModelCatalog {
  const record = activeRecord();
  if (record.resolved) return record.resolved;
  if (!record.source) {
    throw new Error(
      'model catalog is not installed: the process entry must call installModelCatalog before resolving a model',
    );
  }
  return (record.resolved = typeof record.source === 'function' ? record.source() : record.source);
}

/** Own members only: a model may not be named "constructor" into existence. */
export function catalogProviderModels(
  catalog: ModelCatalog,
  provider: string,
): Record<string, CatalogModel> | undefined {
  return Object.hasOwn(catalog.providers, provider) ? catalog.providers[provider]?.models : undefined;
}

export function catalogModelOf(catalog: ModelCatalog, provider: string, id: string): CatalogModel | undefined {
  const models = catalogProviderModels(catalog, provider);
  return models && Object.hasOwn(models, id) ? models[id] : undefined;
}
