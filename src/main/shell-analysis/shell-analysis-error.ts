// A state that could not be established without running the command. Whoever asked decides whether that ends the
// analysis.
import { ANALYSIS_LIMIT_REASONS } from './limits.ts';

export class ShellAnalysisError extends Error {
  /** The source text of the word that caused it. */
  readonly operand: string | undefined;

  constructor(message: string, operand?: string) {
    super(message);
    this.name = 'ShellAnalysisError';
    this.operand = operand;
  }
}

export const NESTED_PREFIX = 'nested command cannot be analyzed: ';

export function isAnalysisLimitError(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  let reason = error.message;
  while (reason.startsWith(NESTED_PREFIX)) reason = reason.slice(NESTED_PREFIX.length);
  return ANALYSIS_LIMIT_REASONS.has(reason);
}
