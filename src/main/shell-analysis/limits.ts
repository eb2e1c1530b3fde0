// Every number that ends an analysis, and the words in which it ends. A limit never allows anything: the command is
// refused, or the user is asked.

import { EXPANSION_LIMIT_REASON, TOKEN_LIMIT_REASON } from '../../../resources/shell-parser/limits.ts';

export { TOKEN_LIMIT_REASON };

/** What one call of the parser may take in and give back. */
export const PARSER_LIMITS = {
  sourceBytes: 64 * 1024,
  outputBytes: 8 * 1024 * 1024,
  nodes: 20_000,
} as const;

/** One root text and every program nested in it share these. */
export const ANALYSIS_LIMITS = {
  /** Words of the text, for judgements that may say "proven". */
  tokens: 400,
  /** Words of the text when only its paths are checked: long scripts run too, after a question. */
  checkTokens: 4_000,
  depth: 16,
} as const;

export const WALK_LIMITS = {
  states: 64,
  steps: 5_000,
  depth: 16,
  loopRounds: 256,
  /** A longer value of a variable counts as unknown. */
  valueLength: 32 * 1024,
  /** Names that one pattern may stand for on disk. */
  globMatches: 1_000,
} as const;

export const SHELL_LITERAL_LIMITS = {
  /** Characters of a command line that a rule may allow. */
  commandLength: 8_000,
  /** Bytes of quoted here-documents that may come on top. */
  heredocDataBytes: 32 * 1024,
} as const;

export const LITERAL_LENGTH_REASON = 'literal command length limit exceeded';
export const RUNTIME_EVALUATION_REASON = 'Shell command requires runtime evaluation';

export const WALK_LIMIT_REASONS = {
  states: 'execution-state limit exceeded',
  steps: 'execution-step limit exceeded',
  depth: 'execution analysis depth exceeded',
  loop: 'loop expansion limit exceeded',
  loopStates: 'loop authority state does not converge within the execution-state limit',
} as const;

export const SOURCE_LIMIT_REASON = 'Shell analysis source limit exceeded';
export const WORK_LIMIT_REASON = 'Shell analysis work limit exceeded';

/** Where it does not matter which limit it was. */
export const ANALYSIS_LIMIT_REASON = 'Shell analysis limit exceeded';

export const ANALYSIS_LIMIT_REASONS: ReadonlySet<string> = new Set([
  ...Object.values(WALK_LIMIT_REASONS),
  TOKEN_LIMIT_REASON,
  SOURCE_LIMIT_REASON,
  EXPANSION_LIMIT_REASON,
  WORK_LIMIT_REASON,
  ANALYSIS_LIMIT_REASON,
]);
