// Counts the work of one analysis of PowerShell text and ends it when the text asks for too much.
export const POWERSHELL_ANALYSIS_LIMITS = Object.freeze({
  /** The longest text of one frame. */
  inputChars: 32 * 1024,
  depth: 16,
  frames: 256,
  stages: 4_000,
  lexes: 1_000,
  views: 20_000,
  values: 20_000,
  dataFacts: 20_000,
  embeddedCodeCalls: 1_000,
  obligationNodes: 20_000,
  obligationVisits: 20_000,
  obligationItems: 20_000,
  staticTokens: 100_000,
  staticArguments: 100_000,
  staticChars: 4_000_000,
  staticNodes: 20_000,
  grammarRecords: 100_000,
  recordScanChars: 4_000_000,
});

type Counter = Exclude<keyof typeof POWERSHELL_ANALYSIS_LIMITS, 'inputChars' | 'depth'>;

/**
 * The two left out are no running totals: enter compares them directly with the text and the
 * current depth.
 */
const COUNTERS = Object.keys(POWERSHELL_ANALYSIS_LIMITS).filter(
  (name): name is Counter => name !== 'inputChars' && name !== 'depth',
);

export class PowerShellLimitError extends Error {
  constructor() {
    super('PowerShell structural limit exceeded');
    this.name = 'PowerShellLimitError';
  }
}

export class PowerShellAnalysisContext {
  limited = false;
  frameDepth = 0;
  /**
   * These totals only grow. Leaving a frame lowers frameDepth but gives back none of the work
   * counted here.
   */
  readonly visits = Object.fromEntries(COUNTERS.map((name) => [name, 0])) as Record<Counter, number>;
  readonly facts = new Map<string, unknown>();

  /**
   * Each successful call needs one leave. When it throws, frameDepth has not been raised, so leave
   * must not follow.
   */
  enter(frameText: string): void {
    this.count('frames');
    const { inputChars, depth } = POWERSHELL_ANALYSIS_LIMITS;
    if (frameText.length > inputChars || this.frameDepth >= depth) this.exceed();
    this.frameDepth++;
  }

  count(what: Counter, by = 1): void {
    this.visits[what] += by;
    // The limit itself is still allowed: frame 256 passes and frame 257 throws.
    if (this.visits[what] > POWERSHELL_ANALYSIS_LIMITS[what]) this.exceed();
  }

  leave(): void {
    this.frameDepth--;
  }

  currentFrameDepth(): number {
    return this.frameDepth;
  }

  /**
   * Asks ahead without entering: at depth 14, a count of 2 passes and 3 throws.
   */
  requireAdditionalFrameDepth(count: number): void {
    if (this.frameDepth + count > POWERSHELL_ANALYSIS_LIMITS.depth) this.exceed();
  }

  exceed(): never {
    // Stays set even when the error is caught further up, so the result can still be marked as
    // limited.
    this.limited = true;
    throw new PowerShellLimitError();
  }
}
