/*
 * Walks the syntax tree of a parsed line and returns the first reason to refuse it, or null.
 * Compound statements lead down to simple commands, whose words, assignments and redirects are
 * judged before the command's own name and arguments. Substitutions inside words lead back to the
 * statement check, so nested commands obey the same rules. Nothing is kept between calls, and the
 * order of the checks decides which reason is reported when several apply.
 */
import type {
  ShellCommandStatement,
  ShellRedirect,
  ShellStatement,
  ShellWord,
  WordPart,
} from '../../shell-analysis/syntax/command-model.ts';
import { wordStaticValue } from '../../shell-analysis/syntax/shell-words.ts';
import { parseTestCommand } from '../../shell-analysis/execution/test-command.ts';
import { checkPrintOptions, isSafePrintf } from './check-print.ts';
import {
  DECLARATION_COMMANDS,
  DIVERGENT_COMMANDS,
  INTROSPECTION_COMMANDS,
  INTROSPECTION_VARIABLE_NAMES,
  isProtectedAssignmentName,
  isProtectedName,
  NAME_OPERAND_COMMANDS,
  PREFIX_COMMANDS,
  STATE_COMMANDS,
  STATE_VARIABLE_NAMES,
  UNCHECKED_COMMANDS,
  VARIABLE_SETTING_COMMANDS,
} from './names.ts';
import type { CommandLineRefusal } from './refusals.ts';

type Verdict = CommandLineRefusal | null;

/** The first reason that one of the checks finds. Later ones don't run then. */
function first<T>(items: readonly T[], check: (item: T) => Verdict): Verdict {
  for (const item of items) {
    const refusal = check(item);
    if (refusal) return refusal;
  }
  return null;
}

/**
 * The body of a subshell or background job gets no milder treatment: "(exec ls)" is refused like
 * "exec ls".
 */
export function checkStatement(statement: ShellStatement): Verdict {
  switch (statement.kind) {
    case 'command':
      return checkCommand(statement);
    case 'function':
      return 'shell-state';
    case 'sequence':
      return first(statement.statements, checkStatement);
    // The last member is left out because no pipe follows it: "ls > a | cat" is refused here, "ls
    // | cat > a" is not.
    case 'pipeline':
      // zsh writes to the file and into the pipe, bash to the file alone.
      if (statement.statements.slice(0, -1).some(writesElsewhere)) return 'shell-divergent';
      return first(statement.statements, checkStatement);
    case 'and':
    case 'or':
      return first([statement.left, statement.right], checkStatement);
    case 'subshell':
    case 'background':
    case 'negate':
      return checkStatement(statement.body);
    case 'redirected': {
      const { body, redirects } = statement;
      // A redirect without a command, as in "> file", just opens the file in bash, while zsh runs
      // a default command with it.
      if ((body.kind === 'command' && body.words.length === 0) || areDivergent(redirects)) return 'shell-divergent';
      return checkStatement(body) ?? first(wordsOf(redirects), checkWord);
    }
    case 'for': {
      const { name, values, body } = statement;
      // The loop variable is set in the shell itself and keeps its last value after the loop, so
      // "for PATH in a" would damage the session.
      if (isProtectedName(name)) return 'shell-state';
      if (values?.some(isDivergentWord)) return 'shell-divergent';
      return first(values ?? [], checkWord) ?? checkStatement(body);
    }
    case 'if':
      return first([statement.condition, statement.consequent, statement.alternate], checkStatement);
    case 'while':
      return first([statement.condition, statement.body], checkStatement);
    case 'unsupported':
      return 'unchecked-construct';
  }
}

/**
 * A write without a number goes to descriptor 1, the one that the pipe carries. "2> err" therefore
 * doesn't count.
 */
const writesElsewhere = (statement: ShellStatement): boolean =>
  (statement.kind === 'command' || statement.kind === 'redirected') &&
  statement.redirects.some(
    ({ effect, descriptor, fileDescriptor = 1 }) => effect === 'write' && !descriptor && fileDescriptor === 1,
  );

const wordsOf = (redirects: readonly ShellRedirect[]): ShellWord[] =>
  redirects.flatMap(({ target, data }) => [target, data].filter((word) => word !== undefined));

/** zsh writes to all files that are named for one descriptor, bash to the last. */
function areDivergent(redirects: readonly ShellRedirect[]): boolean {
  // "ls > a > b" gives [1, 1], a set of one for two redirects, and is divergent. "< a > b" gives
  // [0, 1] and passes.
  const opened = redirects.map(({ effect, fileDescriptor }) => fileDescriptor ?? (effect === 'read' ? 0 : 1));
  return new Set(opened).size < opened.length || redirects.some(({ target }) => target && isDivergentWord(target));
}

// An unquoted variable is split into words by bash alone, and the two count the members of a list from different ends.
function isDivergentWord({ parts, source }: ShellWord): boolean {
  // "$?", "$#" and "$$" yield numbers without blanks to split at, so they may stand unquoted.
  const isPlainNumber = (name: string) => /^[?#$!]$/.test(name);
  // zsh replaces "=vi" by the path of vi. A lone "=" has nothing behind it and passes, as
  // comparisons need it.
  return (
    /^=./.test(source.raw) ||
    parts.some((part) => {
      // Quotes don't help an index: "${a[1]}" is the second member in bash and the first in zsh.
      // "@" means the whole list in both, but still has to be quoted.
      if (part.kind === 'parameter') {
        return (part.index !== undefined && part.index !== '@') || (!part.quoted && !isPlainNumber(part.name));
      }
      return part.kind === 'parameter-choice' && !part.quoted;
    })
  );
}

const checkWord = ({ parts }: ShellWord): Verdict => first(parts, checkPart);

/**
 * A substitution runs its body as commands, so 'echo "$(set +o)"' is refused for the "set" within
 * it.
 */
function checkPart(part: WordPart): Verdict {
  if (part.kind === 'substitution') return checkStatement(part.body);
  if (part.kind === 'parameter-choice') return checkWord(part.operand);
  if (part.kind !== 'unknown') return null;
  const isUnchecked = part.reason.endsWith('ExtGlob') || part.reason === 'Unsupported arithmetic effects';
  return isUnchecked ? 'unchecked-construct' : null;
}

function checkCommand(command: ShellCommandStatement): Verdict {
  const { words, assignments, redirects, testForm } = command;
  const values = words.map(wordStaticValue);
  // Values and list elements of assignments are checked like words, since they can hold
  // substitutions too.
  const assigned = assignments.flatMap(({ value, elements = [] }) => [value, ...elements]);
  const refusal = first([...words, ...assigned, ...wordsOf(redirects)], checkWord);
  if (refusal) return refusal;
  const hasOnlyRedirects = redirects.length > 0 && words.length === 0;
  if (hasOnlyRedirects || (!testForm && words.some(isDivergentWord)) || areDivergent(redirects)) {
    return 'shell-divergent';
  }
  // "PATH=/x ls" sets the variable for that one command, but "PATH=/x" alone or behind "export"
  // lasts. Names that show the shell's inside are refused in either case.
  const stays = command.assignmentScope === 'current' || /^(?:export|readonly)$/.test(values[0] ?? '');
  const changesState = assignments.some(
    ({ name }) => INTROSPECTION_VARIABLE_NAMES.test(name) || (stays && STATE_VARIABLE_NAMES.test(name)),
  );
  if (changesState) return 'shell-state';
  let start = 0;
  // Skips "command" and "builtin" with their options, to judge what they run. For "command export
  // -p" start becomes 1, and "export -p" is checked as if it stood alone.
  while (PREFIX_COMMANDS.has(values[start] ?? '')) {
    start += 1;
    while (values[start]?.startsWith('-')) start += 1;
  }
  // Nothing is left to run after a bare "command" or a line of mere assignments, which were judged
  // above.
  return start >= words.length ? null : checkSimpleCommand(command, start, words.slice(start), values.slice(start));
}

function checkSimpleCommand(
  { assignments, testForm }: ShellCommandStatement,
  prefixes: number,
  words: readonly ShellWord[],
  values: readonly (string | undefined)[],
): Verdict {
  const [name, ...args] = values;
  // A name that is known only at run time, such as "$CMD", could be any command.
  if (name === undefined) return 'unchecked-construct';
  if (name.startsWith('=') || DIVERGENT_COMMANDS.has(name) || (prefixes > 0 && /^\w+=/.test(name))) {
    return 'shell-divergent';
  }
  if (STATE_COMMANDS.has(name)) return 'shell-state';
  if (UNCHECKED_COMMANDS.has(name)) return 'unchecked-construct';
  if (name === 'print') return checkPrintOptions(words.slice(1), args);
  if (name === 'test' || name === '[') {
    const form = testForm ?? (name === '[' ? 'bracket' : 'test');
    return parseTestCommand(form, words, values, 'bash').ok ? null : 'unchecked-construct';
  }
  if ((name === 'mapfile' || name === 'readarray') && changesProtectedArray(args)) return 'shell-state';
  const options = args.filter((arg) => arg !== undefined && /^[-+]./.test(arg)) as string[];
  const hasOption = (letters: RegExp) => options.some((option) => letters.test(option));
  if (INTROSPECTION_COMMANDS.has(name) || (name === 'echo' && hasOption(/^-[A-Za-z]*[PzsS]/))) {
    return 'shell-introspection';
  }
  if (DECLARATION_COMMANDS.has(name)) {
    // Without an operand these commands list variables and their values. An argument of unknown
    // value counts as an operand here and is refused further down.
    const hasOperand = assignments.length > 0 || args.some((arg) => arg === undefined || !/^[-+]/.test(arg));
    if (!hasOperand || hasOption(/p/)) return 'shell-introspection';
  }
  const setsVariables = VARIABLE_SETTING_COMMANDS.has(name);
  const namesVariables = NAME_OPERAND_COMMANDS.has(name);
  if (name === 'printf') {
    // An unknown argument matters here in two places: first, where it could turn out to be "-v",
    // and right behind "-v", where it names the variable to set.
    const isOpen = args.some(
      (arg, index) => arg === undefined && (index === 0 || /^-\w*v$/.test(args[index - 1] ?? '')),
    );
    if (isOpen || !isSafePrintf(words.slice(1), args)) return 'shell-state';
  } else if ((setsVariables || namesVariables) && args.includes(undefined)) {
    return 'shell-state';
  }
  if (setsVariables) return assignedNames(name, args).some(isProtectedAssignmentName) ? 'shell-state' : null;
  if (!namesVariables) return null;
  // All values are known by now, for an unknown one was refused above. "PATH=/x" is cut to "PATH"
  // before the lookup, and an option with "f" concerns functions instead of variables.
  const operands = (args as string[]).filter((arg) => !/^[-+]/.test(arg));
  const isChange = operands.some((operand) => isProtectedName(operand.split('=', 1)[0]!)) || hasOption(/f/);
  return isChange ? 'shell-state' : null;
}

/**
 * Returns the names that a command would set. Unknown or absent names become empty strings, which
 * isProtectedAssignmentName refuses because they are no plain names.
 */
function assignedNames(name: string, args: readonly (string | undefined)[]): string[] {
  const known = args.map((arg) => arg ?? '');
  const behind = (option: string, end = known.length): string[] =>
    known.slice(0, end).flatMap((arg, index) => {
      if (arg === option) return [known[index + 1] ?? ''];
      return arg.startsWith(option) ? [arg.slice(option.length)] : [];
    });
  const operands = known.filter((arg) => !arg.startsWith('-'));
  switch (name) {
    case 'printf': {
      // For "-v PATH x" the format is found at 2, so the search covers the first two words and
      // yields "PATH".
      const end = known.indexOf('--');
      // Only before the format: behind it "-v" is text.
      const format = known.findIndex((arg, index) => !arg.startsWith('-v') && known[index - 1] !== '-v');
      return behind('-v', Math.min(...[end, format].filter((at) => at >= 0), known.length));
    }
    case 'getopts':
      return operands.slice(1);
    case 'wait':
      return behind('-p');
    case 'zparseopts':
      // Without "=" indexOf gives -1, and slicing from 0 keeps the whole operand.
      return operands.map((operand) => operand.slice(operand.indexOf('=') + 1));
    default: {
      // The texts and times behind options of "read" are no names.
      const isValue = (index: number) => /^-\w*[dinNptu]$/.test(known[index - 1] ?? '');
      // In 'read -r -p "Name: " NAME' the prompt is dropped for standing behind "-p", and "NAME"
      // remains. zsh also takes "NAME?prompt", hence the cut at "?".
      return known.filter((arg, index) => !arg.startsWith('-') && !isValue(index)).map((arg) => arg.split('?', 1)[0]!);
    }
  }
}

/** The last word names the list; "-C" runs a text as a command. */
function changesProtectedArray(args: readonly (string | undefined)[]): boolean {
  if (args.some((arg) => arg === undefined || /^-\w*C/.test(arg))) return true;
  const last = args.at(-1);
  // In "mapfile -n 5" the 5 belongs to "-n" and names no list.
  const isValue = /^-\w*[dnOsuc]$/.test(args.at(-2) ?? '');
  return last !== undefined && !last.startsWith('-') && !isValue && isProtectedAssignmentName(last);
}
