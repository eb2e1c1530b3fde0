import { randomBytes } from 'node:crypto';

interface Pending<T> {
  value: T;
  senderId: number;
  expires: number;
}

export type Redeemed<T> = { status: 'redeemed'; value: T } | { status: 'unknown' | 'expired' };

const LIFETIME_MS = 5 * 60_000; // long enough to read a warning and think about it

/** Proofs that a page was offered something. Each serves once, and only the page that received it. */
export class OneShotTokens<T> {
  readonly #pending = new Map<string, Pending<T>>();
  readonly #now: () => number;

  constructor(now: () => number = Date.now) {
    this.#now = now;
  }

  mint(senderId: number, value: T): string {
    const now = this.#now();
    for (const [token, { expires }] of this.#pending) if (now > expires) this.#pending.delete(token);
    const token = randomBytes(32).toString('base64url');
    this.#pending.set(token, { value, senderId, expires: now + LIFETIME_MS });
    return token;
  }

  /** Gone afterwards, whatever the answer. */
  redeem(senderId: number, token: string): Redeemed<T> {
    const pending = this.#pending.get(token);
    this.#pending.delete(token);
    if (pending?.senderId !== senderId) return { status: 'unknown' };
    return this.#now() > pending.expires ? { status: 'expired' } : { status: 'redeemed', value: pending.value };
  }
}
