// When the automatic reviewer keeps refusing, the agent is probably on a wrong way, and a person should look. The counts
// belong to a whole family of conversations, and a turn that the user starts begins anew.
export type JudgePause = 'consecutive' | 'total';

export interface JudgeBreakerLimits {
  readonly consecutive: number;
  readonly total: number;
}

export const JUDGE_BREAKER_LIMITS: JudgeBreakerLimits = Object.freeze({ consecutive: 3, total: 20 });

/**
 * The state of one key. The two sets remember invocation ids, so that a call reported again
 * neither adds a block nor ends a streak for a second time.
 */
interface Counts {
  consecutive: number;
  total: number;
  readonly blockedInvocations: Set<string>;
  readonly allowedInvocations: Set<string>;
  pauseReason?: JudgePause;
}

export class JudgeCircuitBreaker {
  readonly #counts = new Map<string, Counts>();

  constructor(limits: JudgeBreakerLimits = JUDGE_BREAKER_LIMITS) {
    this.setLimits(limits);
  }

  setLimits({ consecutive, total }: JudgeBreakerLimits): void {
    // Nothing is stored from the limits: `record` reads the constant, and other values are turned
    // away here.
    if (consecutive !== JUDGE_BREAKER_LIMITS.consecutive || total !== JUDGE_BREAKER_LIMITS.total) {
      throw new Error('Judge block thresholds must be 3 consecutive or 20 total');
    }
  }

  /** True when this very call opened the pause. */
  record(key: string, decision: string, invocationId: string): boolean {
    if (decision !== 'allow' && decision !== 'ask' && decision !== 'deny') {
      throw new Error('Judge block counter requires allow, ask or deny');
    }
    // A blank id would make unrelated calls look like one and the same, and all but the first
    // block would go uncounted.
    if (!invocationId?.trim()) throw new Error('Judge block counter requires an invocation id');
    const counts = this.#of(key);
    // While paused nothing is counted, so the reason and the numbers stay as they were at the
    // opening until the key is deleted.
    if (counts.pauseReason) return false;
    if (decision === 'allow') {
      // Only the first allowance of an invocation ends the streak. With two blocks since then, a
      // repeat of it leaves the count at 2, and the next block still pauses.
      if (!counts.allowedInvocations.has(invocationId)) counts.consecutive = 0;
      counts.allowedInvocations.add(invocationId);
      return false;
    }
    if (counts.blockedInvocations.has(invocationId)) return false;
    counts.blockedInvocations.add(invocationId);
    counts.consecutive += 1;
    counts.total += 1;
    // The total is tested first: if the twentieth block is also the third in a row, the reason is
    // 'total'.
    if (counts.total >= JUDGE_BREAKER_LIMITS.total) counts.pauseReason = 'total';
    else if (counts.consecutive >= JUDGE_BREAKER_LIMITS.consecutive) counts.pauseReason = 'consecutive';
    return counts.pauseReason !== undefined;
  }

  pauseReason(key: string): JudgePause | undefined {
    return this.#counts.get(key)?.pauseReason;
  }

  isOpen(key: string): boolean {
    return this.pauseReason(key) !== undefined;
  }

  snapshot(key: string): { consecutive: number; total: number; open: boolean } {
    // An unknown key reads as zeros and is not created by asking.
    const { consecutive = 0, total = 0 } = this.#counts.get(key) ?? {};
    return { consecutive, total, open: this.isOpen(key) };
  }

  /** The user speaks again. */
  beginTurn(key: string): void {
    // The remembered ids go with the counts, so an invocation seen before would count again.
    this.#counts.delete(key);
  }

  forget(key: string): void {
    this.#counts.delete(key);
  }

  #of(key: string): Counts {
    const counts = this.#counts.get(key) ?? {
      consecutive: 0,
      total: 0,
      blockedInvocations: new Set(),
      allowedInvocations: new Set(),
    };
    this.#counts.set(key, counts);
    return counts;
  }
}
