import { hostIgnoresPathCase } from '../../../shared/host-process.ts';
import type { StaticArgv } from '../../shell-analysis/contracts.ts';
import type { LeadingOptionsMemo } from '../../shell-analysis/programs/leading-options.ts';
import { commandName } from '../../shell-analysis/programs/program-names.ts';
import {
  type ShellAnalysisWorkBudget,
  shellRuleInspectionChecks as checks,
} from '../../shell-analysis/rule-inspection.ts';

// Whether a rule that forbids or asks means a command. It finds its program behind others that only start it, and its
// words behind the program's own options.

export interface Restriction {
  /** What the words of the rule stand for. */
  readonly words: readonly string[];
  readonly wildcard: boolean;
}

/** Where a disk ignores case, "RM" runs rm. */
const fold = hostIgnoresPathCase() ? (word: string) => word.toLowerCase() : (word: string) => word;

export function restrictionRuleMatches(
  { words, wildcard }: Restriction,
  argv: StaticArgv,
  memo: LeadingOptionsMemo,
  budget: ShellAnalysisWorkBudget,
): boolean {
  const [program = '', ...tail] = words;
  const isTailAt = ruleTailMatchPositions(argv, tail, wildcard, budget);
  const candidates = checks.isCommandWrapper(argv[0] ?? '') ? argv.length : 1;
  for (let at = 0; at < candidates; at++) {
    budget.spend();
    const word = fold(argv[at] ?? '');
    if (word !== fold(program) && commandName(word) !== fold(program)) continue;
    if (isTailAt[at + 1] || isTailAt[checks.argumentStart(argv, at, memo)]) return true;
  }
  return false;
}

/** For each place in the argv, its end included, whether the words of a rule behind its program stand there. */
export function ruleTailMatchPositions(
  argv: StaticArgv,
  tail: readonly string[],
  wildcard: boolean,
  budget: ShellAnalysisWorkBudget,
): boolean[] {
  const positions = Array<boolean>(argv.length + 1).fill(tail.length === 0);
  if (tail.length === 0 || tail.length > argv.length) return positions;
  if (!wildcard) {
    const start = argv.length - tail.length;
    budget.spend(tail.length);
    positions[start] = tail.every((word, at) => argv[start + at] === word);
    return positions;
  }
  // Each word of the argv is looked at once, however often the tail repeats itself.
  const fallback = [0];
  const advance = (matched: number, word: string | undefined): number => {
    let length = matched;
    while (length > 0 && tail[length] !== word) {
      budget.spend();
      length = fallback[length - 1]!;
    }
    budget.spend();
    return tail[length] === word ? length + 1 : length;
  };
  for (let at = 1; at < tail.length; at++) fallback.push(advance(fallback[at - 1]!, tail[at]));
  let matched = 0;
  for (const [at, word] of argv.entries()) {
    matched = advance(matched, word);
    if (matched < tail.length) continue;
    positions[at + 1 - tail.length] = true;
    matched = fallback[matched - 1]!;
  }
  return positions;
}
