// The flat view of a command line: each simple command with what stands around it, and whether it only reads.
import { analyzeShellSource } from './syntax/shell-parser.ts';
import type {
  ShellCommandStatement,
  ShellDialect,
  ShellRedirect,
  ShellStatement,
  ShellWord,
  WordPart,
} from './syntax/command-model.ts';
import { stripCommandWrappers } from './programs/command-wrappers.ts';
import type { EffectiveCommand } from './contracts.ts';
import { wordDisplayText } from './syntax/shell-words.ts';
import { nestedStatements } from './syntax/nested-statements.ts';

/**
 * One simple command without its nesting. `argv` holds the words left after wrappers are stripped,
 * and `argvHasExpandableDollar` runs parallel to it, index by index. The substitution and
 * expansion flags cover more: the wrappers' own words, the assignments and the redirects too.
 */
export interface LeafCommand {
  argv: string[];
  redirectTargets: string[];
  inputRedirectTargets: string[];
  hasOutputRedirect: boolean;
  hasInputRedirect: boolean;
  hasCommandSubstitution: boolean;
  hasProcessSubstitution: boolean;
  hasExpansion: boolean;
  /** For each word, whether it has a part that is only known at run time. */
  argvHasExpandableDollar: boolean[];
  strippedWrappers: string[];
  assignments: string[];
  raw: string;
}

const wordsOf = (redirects: readonly ShellRedirect[]): ShellWord[] =>
  redirects.flatMap(({ target, data }) => [target, data].filter((word) => word !== undefined));

/**
 * A choice stays in the list and the parts of its operand follow it, at any depth, so a
 * substitution hidden in an operand still sets the flags.
 */
const partsOf = (word: ShellWord): WordPart[] =>
  word.parts.flatMap((part) => (part.kind === 'parameter-choice' ? [part, ...partsOf(part.operand)] : [part]));

/**
 * A caller that has already stripped the wrappers hands the result over; otherwise it is worked
 * out here from the same words.
 */
export function summarizeLeafCommand(
  command: ShellCommandStatement,
  effective: EffectiveCommand = stripCommandWrappers(command.words, command.assignments),
): LeafCommand {
  const assignments = [...effective.assignments, ...effective.environment];
  // These are the words before stripping: a substitution in an argument of a wrapper also runs,
  // though `argv` no longer shows it.
  const words = [
    ...command.words,
    ...assignments.flatMap(({ value, elements = [] }) => [value, ...elements]),
    ...wordsOf(command.redirects),
  ];
  const parts = words.flatMap(partsOf);
  // A redirect without a target adds no name here but still sets hasOutputRedirect or
  // hasInputRedirect, so an empty list of targets does not mean that there is no redirect.
  const targets = (effect: 'read' | 'write') =>
    command.redirects.flatMap((redirect) =>
      redirect.effect === effect && redirect.target ? [wordDisplayText(redirect.target)] : [],
    );
  // Narrower than the test for `argvHasExpandableDollar`, where every part that is not literal
  // counts: a part of kind `unknown` marks its word there but does not set hasExpansion.
  const expanding = new Set(['parameter', 'parameter-choice', 'arithmetic-data', 'substitution']);
  return {
    argv: effective.words.map(wordDisplayText),
    redirectTargets: targets('write'),
    inputRedirectTargets: targets('read'),
    hasOutputRedirect: command.redirects.some(({ effect }) => effect === 'write'),
    hasInputRedirect: command.redirects.some(({ effect }) => effect === 'read'),
    hasCommandSubstitution: parts.some((part) => part.kind === 'substitution' && !part.process),
    hasProcessSubstitution: parts.some((part) => part.kind === 'substitution' && part.process),
    hasExpansion: parts.some(({ kind }) => expanding.has(kind)),
    argvHasExpandableDollar: effective.words.map((word) => word.parts.some(({ kind }) => kind !== 'literal')),
    strippedWrappers: effective.wrappers,
    assignments: assignments.map(({ name, value }) => `${name}=${wordDisplayText(value)}`),
    raw: command.source.raw,
  };
}

/** Thrown where a flat list would hide something. */
class Unlistable extends Error {}

/**
 * Walks the statement tree depth first and appends to `leaves` as it goes. When it throws,
 * `leaves` holds only the part reached so far and must be dropped, as listShellLeafCommands does.
 */
class LeafListing {
  readonly leaves: LeafCommand[] = [];

  statement(statement: ShellStatement): void {
    switch (statement.kind) {
      case 'command': {
        const effective = stripCommandWrappers(statement.words, statement.assignments);
        // Without a known command behind the wrapper the list would lack what really runs, so the
        // whole line is given up.
        if (effective.unsupported) throw new Unlistable();
        // Added before its words are walked, so a command comes ahead of those in its
        // substitutions: `cat $(pwd)` gives `cat`, then `pwd`.
        this.leaves.push(summarizeLeafCommand(statement, effective));
        const assigned = statement.assignments.flatMap(({ value, elements = [] }) => [value, ...elements]);
        for (const word of [...statement.words, ...assigned, ...wordsOf(statement.redirects)]) this.#word(word);
        return;
      }
      case 'redirected': {
        const { source, redirects, body } = statement;
        // The redirects of a group belong to none of its commands. An entry without words carries
        // them, so that the `y` of `{ rm x; } > y` is not lost; readers of the list must expect an
        // empty `argv`.
        const empty = {
          kind: 'command',
          words: [],
          assignments: [],
          assignmentScope: 'current',
          redirects,
          source,
        } as const;
        this.leaves.push(summarizeLeafCommand({ ...empty, words: [], assignments: [] }));
        for (const word of wordsOf(redirects)) this.#word(word);
        return this.statement(body);
      }
      case 'for':
        for (const word of statement.values ?? []) this.#word(word);
        return this.statement(statement.body);
      case 'sequence':
      case 'pipeline':
      case 'and':
      case 'or':
      case 'if':
      case 'while':
      case 'subshell':
      case 'background':
      case 'negate':
        // The structure is lost here: both sides of an `or` and the branches of an `if` are
        // listed, whether or not they would run.
        return nestedStatements(statement).forEach((each) => this.statement(each));
      case 'function':
      case 'unsupported':
        throw new Unlistable();
    }
  }

  /**
   * Calls back into `statement` for the body of a substitution, so commands nested in words are
   * listed like the others, and an unlistable one inside a word fails the whole line.
   */
  #word(word: ShellWord): void {
    for (const part of word.parts) {
      if (part.kind === 'substitution') this.statement(part.body);
      else if (part.kind === 'parameter-choice') this.#word(part.operand);
      else if (part.kind === 'unknown') throw new Unlistable();
    }
  }
}

/**
 * `parseError` is true both for text that does not parse and for text that parses but cannot be
 * listed. `leaves` is empty then, so look at `parseError` before taking an empty list to mean that
 * nothing runs.
 */
export function listShellLeafCommands(
  text: string,
  dialect?: ShellDialect,
): { leaves: LeafCommand[]; parseError: boolean } {
  const analysis = analyzeShellSource(text, dialect);
  if (!analysis.ok) return { leaves: [], parseError: true };
  const listing = new LeafListing();
  try {
    listing.statement(analysis.program);
  } catch (error) {
    // Only the refusal to list becomes a result; other errors pass through to the caller.
    if (!(error instanceof Unlistable)) throw error;
    return { leaves: [], parseError: true };
  }
  return { leaves: listing.leaves, parseError: false };
}
