import type { ToolSource, TrustLevel } from './contracts.ts';

const MINUTE_MS = 60_000;

const CALLS_PER_MINUTE: Readonly<Record<TrustLevel, number>> = { high: Infinity, medium: 60, low: 20 };

/** The host's own tools are trusted; those that others provide are kept from running away. */
export const trustLevelOf = (source: ToolSource): TrustLevel => (source === 'builtin' ? 'high' : 'medium');

export interface RateCheck {
  readonly allowed: boolean;
  readonly remaining: number;
}

/** A tool may run in a burst, then as often as its bucket fills again. */
export class RateLimiter {
  readonly #now: () => number;
  readonly #buckets = new Map<string, { tokens: number; lastRefill: number }>();

  /** The clock never goes back, unlike that of the computer. */
  constructor(now: () => number = () => performance.now()) {
    this.#now = now;
  }

  check(toolName: string, level: TrustLevel): RateCheck {
    const limit = CALLS_PER_MINUTE[level];
    if (limit === Infinity) return { allowed: true, remaining: Infinity };
    const key = `${level}:${toolName}`;
    const now = this.#now();
    const bucket = this.#buckets.get(key) ?? { tokens: limit, lastRefill: now };
    this.#buckets.set(key, bucket);
    bucket.tokens = Math.min(limit, bucket.tokens + (limit * (now - bucket.lastRefill)) / MINUTE_MS);
    bucket.lastRefill = now;
    if (bucket.tokens < 1) return { allowed: false, remaining: 0 };
    bucket.tokens -= 1;
    return { allowed: true, remaining: Math.floor(bucket.tokens) };
  }
}
