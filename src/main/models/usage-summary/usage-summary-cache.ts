/*
 * Keeps a limited number of summaries, with the insertion order of a Map as the order of use.
 * Reading an entry stores it again and so moves it to the end, which leaves the one to drop at the
 * front. The stored summary keeps its own generatedAt, while get and store answer with a shallow
 * copy that bears the time of the request.
 */
import type { UsageSummary } from '../../../shared/models/usage-summary.ts';
import { isPositiveSafeInteger } from '../../../shared/safe-integer.ts';

// Summaries of audit files that have not changed since, the latest used kept longest.

export interface UsageSummaryCache {
  get(key: string, now: number): UsageSummary | undefined;
  store(key: string, summary: UsageSummary, now: number): UsageSummary;
  getOrCompute(request: {
    key: string;
    now: number;
    compute: () => Promise<{ summary: UsageSummary; cacheable: boolean }>;
  }): Promise<UsageSummary>;
}

export function createUsageSummaryCache({ maxEntries }: { maxEntries: number }): UsageSummaryCache {
  if (!isPositiveSafeInteger(maxEntries)) {
    throw new Error('Usage summary cache maxEntries must be a positive integer');
  }
  const summaries = new Map<string, UsageSummary>(); // the least recently used one is first
  const asOf = (summary: UsageSummary, now: number) => ({ ...summary, generatedAt: new Date(now).toISOString() });

  const cache: UsageSummaryCache = {
    get(key, now) {
      const found = summaries.get(key);
      return found && cache.store(key, found, now);
    },
    store(key, summary, now) {
      // Setting a known key would leave it in its old place, and a summary just used could then be
      // dropped as the oldest.
      summaries.delete(key);
      summaries.set(key, summary);
      for (const oldest of summaries.keys()) {
        if (summaries.size <= maxEntries) break;
        summaries.delete(oldest);
      }
      return asOf(summary, now);
    },
    async getOrCompute({ key, now, compute }) {
      const found = cache.get(key, now);
      if (found) return found;
      // If this fails, the error reaches the caller and nothing is stored. A summary that is not
      // cacheable goes back with its own generatedAt.
      const { summary, cacheable } = await compute();
      return cacheable ? cache.store(key, summary, now) : summary;
    },
  };
  return cache;
}
