import { hostEnvironment, type Environment } from '../host-process.ts';
import { isRecord } from '../is-record.ts';

// The user's own prices, where the catalogue's are wrong or a contract says otherwise.

export interface PricingOverride {
  vendor: string;
  model: string;
  inputPer1M: number;
  outputPer1M: number;
  cacheReadPer1M?: number;
  cacheWritePer1M?: number;
}

export function isPricingOverrideRate(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value) && value >= 0;
}

/** Of several entries for one model the last one's prices hold, at the first one's place. */
export function normalizePricingOverrides(value: unknown): PricingOverride[] {
  if (!Array.isArray(value)) return [];
  const byModel = new Map<string, PricingOverride>();
  for (const entry of value as unknown[]) {
    const override = parseOverride(entry);
    if (override) byModel.set(JSON.stringify([override.vendor, override.model]), override);
  }
  return [...byModel.values()];
}

function parseOverride(value: unknown): PricingOverride | undefined {
  if (!isRecord(value)) return undefined;
  const { vendor, model, inputPer1M, outputPer1M, cacheReadPer1M, cacheWritePer1M } = value;
  if (typeof vendor !== 'string' || typeof model !== 'string' || !vendor.trim() || !model.trim()) return undefined;
  if (!isPricingOverrideRate(inputPer1M) || !isPricingOverrideRate(outputPer1M)) return undefined;
  return {
    vendor: vendor.trim(),
    model: model.trim(),
    inputPer1M,
    outputPer1M,
    ...(isPricingOverrideRate(cacheReadPer1M) && { cacheReadPer1M }),
    ...(isPricingOverrideRate(cacheWritePer1M) && { cacheWritePer1M }),
  };
}

/** The text of QOR_PRICING_OVERRIDE: a JSON list of overrides, or one alone. Anything else yields none. */
export function parsePricingOverrideEnv(text: string | undefined): PricingOverride[] {
  if (!text?.trim()) return [];
  try {
    const value: unknown = JSON.parse(text);
    return normalizePricingOverrides(Array.isArray(value) ? value : [value]);
  } catch {
    return [];
  }
}

export function resolvePricingOverrides(
  setting: readonly PricingOverride[] | undefined,
  env: Environment = hostEnvironment(),
): readonly PricingOverride[] {
  const forced = parsePricingOverrideEnv(env.QOR_PRICING_OVERRIDE);
  return forced.length > 0 ? forced : (setting ?? []);
}

/** Equal for two lists that hold the same entries in any order. */
export function pricingOverridesSignature(overrides: readonly PricingOverride[]): string {
  const rows = overrides.map((entry) => [
    entry.vendor,
    entry.model,
    entry.inputPer1M,
    entry.outputPer1M,
    entry.cacheReadPer1M ?? null,
    entry.cacheWritePer1M ?? null,
  ]);
  const keyed = rows.map((row) => ({ row, key: row.join(',') }));
  return JSON.stringify(keyed.toSorted((a, b) => (a.key < b.key ? -1 : a.key > b.key ? 1 : 0)).map(({ row }) => row));
}
