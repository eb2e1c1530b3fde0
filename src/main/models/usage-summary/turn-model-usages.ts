/*
 * Turns a line of the audit log into a row, and a row into one usage for each model it names.
 * Parsing checks only a few fields, so the later steps test what they read and fall back to a
 * default where it does not fit. Entries by model go before the row's own counts, and both paths
 * end in the same builder, which settles the vendor and cleans the numbers.
 */
import { isRecord } from '../../../shared/is-record.ts';
import type { ModelRates } from '../../../shared/models/pricing.ts';
import { parseResolvedModelPricing } from '../../../shared/models/stored-pricing.ts';
import { isLLMVendor, type LLMVendor } from '../../../shared/models/vendors.ts';
import type { TokenUsage } from '../../../shared/turn-summary.ts';

// What one finished turn used of which model, from its row in the audit log. Rows come from files of any age.

export interface TurnAuditRow {
  type: 'turn';
  timestamp: string;
  sessionId: string;
  input?: string;
  /** Vendor and model, with a slash between them. */
  route?: string;
  /**
   * Not checked when the line is parsed, so a reader has to narrow it first.
   */
  tokenUsage?: unknown;
  usageByModel?: unknown;
  subscriptionUsage?: unknown;
  modelSettings?: unknown;
}

export interface TurnModelUsage {
  vendor: LLMVendor | 'unknown';
  model: string;
  tokenUsage: TokenUsage;
  /** The prices that held when the turn ran. */
  pricing?: ModelRates;
}

/**
 * Vouches for type, timestamp and sessionId alone, and for the timestamp only that it is a string.
 * Rows of another type give undefined, just as broken lines do.
 */
export function parseTurnAuditRow(line: string): TurnAuditRow | undefined {
  let row: unknown;
  try {
    row = JSON.parse(line);
  } catch {
    return undefined; // cut off by a crash
  }
  const isTurn =
    isRecord(row) && row.type === 'turn' && typeof row.timestamp === 'string' && typeof row.sessionId === 'string';
  return isTurn ? (row as unknown as TurnAuditRow) : undefined;
}

export function turnModelUsages(row: TurnAuditRow): TurnModelUsage[] {
  const route = typeof row.route === 'string' ? row.route : '';
  // Only the first slash divides, so a model name may hold more of them: a/b/c gives vendor a and
  // model b/c.
  const slash = route.indexOf('/');
  const routeVendor = slash < 0 ? route : route.slice(0, slash);
  const routeModel = slash < 0 ? '' : route.slice(slash + 1);
  const rowPricing = parseResolvedModelPricing(isRecord(row.modelSettings) ? row.modelSettings.pricing : undefined);

  // A list with entries rules out the row's own tokenUsage, even if none of them is a record. An
  // empty list counts as absent.
  if (Array.isArray(row.usageByModel) && row.usageByModel.length > 0) {
    return (row.usageByModel as unknown[]).filter(isRecord).map((entry) => {
      const model = textOr(entry.vendorModel, 'unknown');
      const isRouteModel = entry.vendorProvider === routeVendor && entry.vendorModel === routeModel;
      // The row's price belongs to the model of its route, so it is lent only to the entry with
      // the same vendor and model.
      const pricing = parseResolvedModelPricing(entry.pricing) ?? (isRouteModel ? rowPricing : undefined);
      return modelUsage(entry.vendorProvider, model, entry.tokenUsage, pricing);
    });
  }
  // The writer took Claude's cached tokens out of the input already: doing it again would lose input.
  return isRecord(row.tokenUsage)
    ? [modelUsage(routeVendor, textOr(routeModel, 'unknown'), row.tokenUsage, rowPricing)]
    : [];
}

function modelUsage(
  vendor: unknown,
  model: string,
  tokenUsage: unknown,
  pricing: ModelRates | undefined,
): TurnModelUsage {
  const usage = parseTokenUsage(tokenUsage);
  // An unknown vendor moves into the model's name, which keeps two such vendors apart: vendor x
  // with model m becomes x/m under unknown, without a price.
  return isLLMVendor(vendor)
    ? { vendor, model, tokenUsage: usage, ...(pricing && { pricing }) }
    : { vendor: 'unknown', model: `${textOr(vendor, 'unknown')}/${model}`, tokenUsage: usage };
}

function parseTokenUsage(value: unknown): TokenUsage {
  const stored = isRecord(value) ? value : {};
  // One negative, infinite or missing count becomes 0 here, so it cannot spoil the sums it is
  // later added to.
  const count = (key: string) => {
    const tokens = stored[key];
    return typeof tokens === 'number' && Number.isFinite(tokens) && tokens > 0 ? tokens : 0;
  };
  return {
    inputTokens: count('inputTokens'),
    outputTokens: count('outputTokens'),
    cacheReadTokens: count('cacheReadTokens'),
    cacheWriteTokens: count('cacheWriteTokens'),
    reasoningTokens: count('reasoningTokens'),
  };
}

const textOr = (value: unknown, otherwise: string) => (typeof value === 'string' && value !== '' ? value : otherwise);
