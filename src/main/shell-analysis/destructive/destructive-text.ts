// The destructive tests for a whole command line, with all commands that stand in it.
import type { ShellStatement, ShellWord } from '../syntax/command-model.ts';
import type { StaticArgv } from '../contracts.ts';
import { isDestructiveCommandArgv } from './destructive-commands.ts';
import { findEmbeddedPrograms } from '../programs/embedded-programs.ts';
import { analyseShellCommand } from '../prepared-command.ts';
import { ShellAnalysisError } from '../shell-analysis-error.ts';
import { wordStaticValue } from '../syntax/shell-words.ts';
import { nestedStatements } from '../syntax/nested-statements.ts';

/**
 * Counts programs embedded in other programs; substitutions and nested statements keep the depth
 * of the command around them.
 */
const MAX_DEPTH = 8;

export function isDestructiveCommandText(text: string, depth = 0): boolean {
  const { analysis } = analyseShellCommand(text, Infinity);
  if (analysis.ok) return destroys(analysis.program, depth);
  const words = text.split(/[\s;&|()<>`'"]+/).filter(Boolean);
  // Text that cannot be analysed is cut roughly and tried from each word on, so even quoted data
  // such as "rm -rf x" counts. The slice of 32 words bounds the work per start on long text.
  return words.some((_, index) => isDestructiveCommandArgv(words.slice(index, index + 32)));
}

function commandDestroys(words: readonly ShellWord[], depth: number): boolean {
  const argv: StaticArgv = words.map((word) => wordStaticValue(word));
  if (isDestructiveCommandArgv(argv)) return true;
  // At the limit a command counts as destructive without a look inside, which also ends the
  // recursion for programs nested in each other.
  if (depth >= MAX_DEPTH) return true;
  try {
    return findEmbeddedPrograms(argv, 'bash').some(({ text }) => isDestructiveCommandText(text, depth + 1));
  } catch (error) {
    if (error instanceof ShellAnalysisError) return false; // such a command is refused elsewhere
    throw error;
  }
}

/**
 * Looks for commands that run while a word is expanded, also inside the operand of a choice, as in
 * `${x:-$(rm -rf d)}`.
 */
const inWord = (word: ShellWord, depth: number): boolean =>
  word.parts.some((part) =>
    part.kind === 'substitution'
      ? destroys(part.body, depth)
      : part.kind === 'parameter-choice' && inWord(part.operand, depth),
  );

function destroys(statement: ShellStatement, depth: number): boolean {
  if (nestedStatements(statement).some((each) => destroys(each, depth))) return true;
  switch (statement.kind) {
    case 'command': {
      const assigned = statement.assignments.flatMap(({ value, elements = [] }) => [value, ...elements]);
      const redirected = statement.redirects.flatMap(({ target, data }) =>
        [target, data].filter((word) => word !== undefined),
      );
      // Assignments and redirects are searched for substitutions only, as in `x=$(rm -rf d)`. They
      // stay out of the argv, where their text could pass for a program or an operand.
      const words = [...statement.words, ...assigned, ...redirected];
      return commandDestroys(statement.words, depth) || words.some((word) => inWord(word, depth));
    }
    case 'for':
      return (statement.values ?? []).some((word) => inWord(word, depth));
    default:
      return false;
  }
}
