// A Bash text is parsed once, and every later question about it uses that parse and what others found out.
import type { ShellWord } from './syntax/command-model.ts';
import type { PreparedShellCommand } from './contracts.ts';
import {
  ANALYSIS_LIMIT_REASON,
  ANALYSIS_LIMITS,
  LITERAL_LENGTH_REASON,
  SHELL_LITERAL_LIMITS,
  TOKEN_LIMIT_REASON,
} from './limits.ts';
import { ShellAnalysisError } from './shell-analysis-error.ts';
import { analyzeShellSource } from './syntax/shell-parser.ts';

interface StrippedData {
  characters: number;
  words: readonly ShellWord[];
}

const STRIPPED = 'stripped-literal-data';

const lengthOf = (command: string | PreparedShellCommand): number => {
  if (typeof command === 'string') return command.length;
  const data = command.facts.get(STRIPPED) as StrippedData | undefined;
  return command.command.length - (data?.characters ?? 0);
};

/** Without the data of here-documents that was found to be nothing but data. */
export const isOverLongCommand = (
  command: string | PreparedShellCommand,
  maximum: number = SHELL_LITERAL_LIMITS.commandLength,
): boolean => lengthOf(command) > maximum;

/** Never throws: what cannot be parsed is a failure with its reason. */
export function analyseShellCommand(
  command: string | PreparedShellCommand,
  maximum: number = SHELL_LITERAL_LIMITS.commandLength,
): PreparedShellCommand {
  if (typeof command !== 'string') {
    const { analysis } = command;
    if (analysis.ok || analysis.reason !== LITERAL_LENGTH_REASON) return command;
  }
  const text = typeof command === 'string' ? command : command.command;
  const facts = new Map<string, unknown>();
  if (isOverLongCommand(command, maximum)) {
    return { command: text, analysis: { ok: false, reason: LITERAL_LENGTH_REASON }, facts };
  }
  try {
    const analysis = analyzeShellSource(text, 'bash', { totalTokens: ANALYSIS_LIMITS.tokens });
    return { command: text, analysis, facts };
  } catch (parserError) {
    return { command: text, analysis: { ok: false, reason: 'shell parser failed' }, facts, parserError };
  }
}

/** The same for a judgement that may say "proven": a text over a limit is thrown out. */
export function prepareFloorCommand(
  command: string | PreparedShellCommand,
  maximum: number = SHELL_LITERAL_LIMITS.commandLength,
): PreparedShellCommand {
  if (isOverLongCommand(command, maximum)) throw new ShellAnalysisError(ANALYSIS_LIMIT_REASON);
  const prepared = analyseShellCommand(command, maximum);
  if (prepared.analysis.ok && prepared.analysis.totalTokens > ANALYSIS_LIMITS.tokens) {
    throw new ShellAnalysisError(TOKEN_LIMIT_REASON);
  }
  return prepared;
}

/** Lets a text be longer by what its here-documents hold. */
export const heredocLiteralSupport = {
  parse: (command: string): PreparedShellCommand =>
    analyseShellCommand(command, SHELL_LITERAL_LIMITS.commandLength + SHELL_LITERAL_LIMITS.heredocDataBytes),
  markStripped(prepared: PreparedShellCommand, characters: number, words: readonly ShellWord[]): void {
    prepared.facts.set(STRIPPED, { characters, words } satisfies StrippedData);
  },
  strippedWords: (prepared: PreparedShellCommand): readonly ShellWord[] =>
    (prepared.facts.get(STRIPPED) as StrippedData | undefined)?.words ?? [],
};
