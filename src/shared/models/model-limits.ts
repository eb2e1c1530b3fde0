/*
 * Settles a model's context window and output limit from competing numbers and names the source of
 * each result. Configured, reported and catalogue numbers pass validTokenCount first, so an
 * unusable one counts as missing and the next source gets its turn. A window is found in any case,
 * because FALLBACK_CONTEXT_WINDOW comes last. An output ceiling may stay unknown, and then
 * resolveOutputTokenLimit leaves the request as it is.
 */
import { isPositiveSafeInteger } from '../safe-integer.ts';
import { catalogEntryName, governingEntry, type RouteModel } from './catalog-lookup.ts';
import type { RequestedOutputTokenLimit } from './token-limits.ts';

// How much a model reads and writes. The user's word comes first, then the endpoint's, then the catalogue's.

export const FALLBACK_CONTEXT_WINDOW = 128_000;

const HIGHEST_TOKEN_COUNT = 4_000_000;

export interface ModelContextWindow {
  contextWindow: number;
  source: 'vendor-setting' | 'provider-reported' | 'model-catalog' | 'fallback';
  catalogEntry?: string;
  /** Present where the model accepts less input than its window holds. */
  inputLimit?: number;
  inputLimitSource?: 'model-catalog';
}

/**
 * The ceiling and its source are present together or not at all. effectiveSource differs from
 * requestedSource only where the ceiling cut the request.
 */
export interface OutputTokenLimit {
  requested: number;
  requestedSource: RequestedOutputTokenLimit['source'];
  ceiling?: number;
  ceilingSource?: 'provider-reported' | 'model-catalog';
  effective: number;
  effectiveSource: RequestedOutputTokenLimit['source'] | 'provider-reported' | 'model-catalog';
}

/**
 * A count of 4_000_000 passes, while 4_000_001 becomes undefined instead of being cut down to the
 * maximum.
 */
export function validTokenCount(value: unknown): number | undefined {
  return isPositiveSafeInteger(value) && value <= HIGHEST_TOKEN_COUNT ? value : undefined;
}

export function resolveModelContextWindow(
  route: RouteModel & { configured?: number; reported?: number },
): ModelContextWindow {
  const configured = validTokenCount(route.configured);
  // This returns before the catalogue is consulted, so a configured window never carries an
  // inputLimit.
  if (configured !== undefined) return { contextWindow: configured, source: 'vendor-setting' };

  const entry = governingEntry(route);
  const reported = validTokenCount(route.reported);
  const listed = validTokenCount(entry?.model.limits.context);
  const window: ModelContextWindow =
    reported !== undefined
      ? { contextWindow: reported, source: 'provider-reported' }
      : entry && listed !== undefined
        ? { contextWindow: listed, source: 'model-catalog', catalogEntry: catalogEntryName(entry) }
        : { contextWindow: FALLBACK_CONTEXT_WINDOW, source: 'fallback' };

  const inputLimit = validTokenCount(entry?.model.limits.input);
  // An input limit is added only where it is the tighter bound: 272_000 within a window of 400_000
  // is, 400_000 is not. catalogEntry may therefore appear beside a window that the endpoint
  // reported, and then it explains the input limit.
  if (!entry || inputLimit === undefined || inputLimit >= window.contextWindow) return window;
  return { ...window, catalogEntry: catalogEntryName(entry), inputLimit, inputLimitSource: 'model-catalog' };
}

export function resolveOutputCeiling(
  route: RouteModel & { reported?: number },
): { ceiling: number; source: 'provider-reported' | 'model-catalog' } | undefined {
  const reported = validTokenCount(route.reported);
  if (reported !== undefined) return { ceiling: reported, source: 'provider-reported' };
  const listed = validTokenCount(governingEntry(route)?.model.limits.output);
  return listed === undefined ? undefined : { ceiling: listed, source: 'model-catalog' };
}

export function resolveOutputTokenLimit(
  route: RouteModel & { requested: RequestedOutputTokenLimit; reported?: number },
): OutputTokenLimit {
  const { value, source } = route.requested;
  const found = resolveOutputCeiling(route);
  // An equal ceiling does not count: a request of 8_000 under a ceiling of 8_000 keeps its own
  // source, while 10_000 is cut to 8_000 and takes the ceiling's source.
  const tooMuch = found && found.ceiling < value;
  return {
    requested: value,
    requestedSource: source,
    ...(found && { ceiling: found.ceiling, ceilingSource: found.source }),
    effective: tooMuch ? found.ceiling : value,
    effectiveSource: tooMuch ? found.source : source,
  };
}
