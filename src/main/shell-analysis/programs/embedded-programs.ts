// Finds the program text that a command carries in its words or reads from standard input.
import type { ShellDialect } from '../syntax/command-model.ts';
import { commandOperandSlots } from '../operands/command-operand-slots.ts';
import type { EmbeddedProgram, StaticArgv } from '../contracts.ts';
import { isPowerShellExecutable } from '../powershell/invocation.ts';
import { commandName, normalizedProgramName } from './program-names.ts';
import { isShellProgram, readShellInvocation } from './shell-invocation.ts';
import { bindWrapperChain } from './wrapper-binding.ts';

/** PowerShell words may hold more than text. */
export type ProgramArgument =
  | string
  | undefined
  | readonly string[]
  | { readonly kind: 'parenthesized'; readonly values: readonly string[] }
  | { readonly kind: 'expression'; readonly argv: readonly ProgramArgument[] }
  | { readonly kind: 'scriptblock'; readonly text: string };

/**
 * PowerShell takes the en dash, the em dash and the horizontal bar for a hyphen in front of a
 * parameter. The first hyphen in the class is literal.
 */
const DASH = '[-\u2013-\u2015]';
const isText = (value: ProgramArgument): value is string => typeof value === 'string';
/**
 * A plain array is an object too but has no `kind`, so it gives undefined like text does.
 */
const kindOf = (value: ProgramArgument) => (value && typeof value === 'object' && 'kind' in value ? value : undefined);

/**
 * Answers each program with the index of the word that holds it or, where it spans several, the
 * first of them. Names that run other text, such as eval and exec, are settled before the general
 * operand lookup, and interpreters come last.
 */
export function findEmbeddedPrograms(
  argv: readonly ProgramArgument[],
  dialect: ShellDialect | 'powershell',
  rawTexts: StaticArgv = [],
  stdinProgram?: string,
): EmbeddedProgram[] {
  const [first] = argv;
  if (!isText(first)) return [];
  if (dialect === 'powershell') {
    const found = findInPowerShell(argv, rawTexts);
    // An empty list is a final answer here; undefined means that the PowerShell rules had nothing
    // to say and the general ones go on.
    if (found) return found;
  }
  // Case is folded for PowerShell and on Windows. Elsewhere Bash and bash are different programs,
  // so just the .exe ending goes.
  const name =
    dialect === 'powershell' || process.platform === 'win32'
      ? normalizedProgramName(first)
      : commandName(first).replace(/\.exe$/i, '');
  // One word that is not text rules out the operand lookup and the reading behind exec, which both
  // need the complete words.
  const texts = argv.every(isText) ? argv : undefined;
  if (dialect !== 'powershell') {
    if (name === 'eval') return evalProgram(argv, dialect);
    if (name === 'exec' && texts) return behindExec(texts, dialect, rawTexts, stdinProgram);
  }
  if (texts && !isShellProgram(name)) {
    const { nestedCommands } = commandOperandSlots(texts);
    if (nestedCommands.length > 0) {
      // what a trap runs, this shell runs
      const runner = name === 'trap' && dialect !== 'powershell' ? dialect : 'posix';
      return nestedCommands.map(({ value, index }) => ({ text: value, dialect: runner, index }));
    }
  }
  return findInInterpreter(argv, name, stdinProgram);
}

function evalProgram(argv: readonly ProgramArgument[], dialect: ShellDialect): EmbeddedProgram[] {
  // `eval -- echo hi` gives the text "echo hi" at index 2. A single word that is not text empties
  // the result, since the joined program would be incomplete.
  const index = argv[1] === '--' ? 2 : 1;
  const words = argv.slice(index);
  const text = words.every(isText) ? words.join(' ') : '';
  return text ? [{ text, dialect, index }] : [];
}

function behindExec(argv: readonly string[], dialect: ShellDialect, rawTexts: StaticArgv, stdin?: string) {
  const { index, ordinaryAsk, runtimeArgv, code } = bindWrapperChain(argv, argv.length);
  // Index 0 means that no wrapper was taken off; going on would call findEmbeddedPrograms with the
  // same words without end. In `exec nice bash -c P` the index is 2, and P, found at 2 in the
  // rest, is reported at 4.
  if (ordinaryAsk || runtimeArgv || code || index === 0 || index >= argv.length) return [];
  const programs = findEmbeddedPrograms(argv.slice(index), dialect, rawTexts.slice(index), stdin);
  return programs.map((program) => ({ ...program, index: program.index + index }));
}

function findInInterpreter(argv: readonly ProgramArgument[], name: string, stdin?: string): EmbeddedProgram[] {
  if (isShellProgram(name)) {
    const invocation = readShellInvocation(argv.map((word) => (isText(word) ? word : undefined)));
    const dialect = name === 'bash' ? 'bash' : 'posix';
    const text = invocation.program === undefined ? undefined : argv[invocation.program];
    // The program word can still be unknown, for example directly behind "--", so it is tested
    // again before it is used.
    if (isText(text)) return [{ text, dialect, index: invocation.program! }];
    return invocation.readsInput && stdin !== undefined ? [{ text: stdin, dialect, index: argv.length }] : [];
  }
  const isPowerShell = isPowerShellExecutable(name);
  if (!isPowerShell && name !== 'cmd') return [];
  const option = isPowerShell ? /^[-/](?:c|command)$/i : /^\/[ck]$/i;
  for (const [index, word] of argv.entries()) {
    if (index === 0 || !isText(word)) continue;
    // a script or an encoded program takes all words behind it
    if (isPowerShell && /^[-/](?:f|file|e|ec|en\w*)$/i.test(word)) return [];
    if (!option.test(word)) continue;
    // Words that are not text are left out of the joined program. What cmd runs is labelled
    // powershell as well.
    const text = argv
      .slice(index + 1)
      .filter(isText)
      .join(' ');
    return text ? [{ text, dialect: 'powershell', index: index + 1 }] : [];
  }
  return [];
}

function findInPowerShell(argv: readonly ProgramArgument[], rawTexts: StaticArgv): EmbeddedProgram[] | undefined {
  const isCall = argv[0] === '&' || argv[0] === '.';
  const only = isCall && argv.length === 2 ? kindOf(argv[1]) : undefined;
  // The call operator stays in front of the unfolded words, so the next round again looks for the
  // invoker at index 1.
  if (only?.kind === 'expression') return findEmbeddedPrograms([argv[0], ...only.argv], 'powershell', rawTexts);
  const at = isCall ? 1 : 0;
  const isInvoker = /^(?:\$ExecutionContext\.InvokeCommand\.InvokeScript|\[scriptblock\]::Create)$/i;
  const payload = kindOf(argv[at + 1]);
  const makesScript = isText(argv[at]) && isInvoker.test(argv[at]);
  // Accepts exactly one value in parentheses with nothing behind it; several values or further
  // words fall through to the lookup by name.
  if (makesScript && payload?.kind === 'parenthesized' && payload.values.length === 1 && argv.length === at + 2) {
    return [{ text: payload.values[0]!, dialect: 'powershell', index: at + 1 }];
  }
  const name = normalizedProgramName(argv[0] as string);
  const texts = argv.map((word) => (isText(word) ? word.toLowerCase() : undefined));
  const last = argv.at(-1);
  switch (name) {
    case 'foreach-object':
    case '%': {
      // Looks at the last four words, so the script must be the final one. In `% -MemberName
      // InvokeScript -ArgumentList ls` it is at index 4.
      const [member, script, list] = texts.slice(-4);
      const invokes = member === '-membername' && script === 'invokescript' && list === '-argumentlist';
      return invokes && isText(last) ? [{ text: last, dialect: 'powershell', index: argv.length - 1 }] : undefined;
    }
    case 'invoke-command': {
      // indexOf answers -1 for a missing parameter, which becomes 0 here and is then ruled out.
      const index = texts.indexOf('-scriptblock') + 1;
      const block = index > 0 ? kindOf(argv[index]) : undefined;
      return block?.kind === 'scriptblock' ? [{ text: block.text, dialect: 'powershell', index }] : undefined;
    }
    case 'iex':
    case 'invoke-expression': {
      const index = texts[1] === '-command' ? 2 : 1;
      const text = argv[index];
      return isText(text) && argv.length === index + 1 ? [{ text, dialect: 'powershell', index }] : [];
    }
    case 'start-process':
    case 'start':
      return startedProcess(argv, rawTexts);
    default:
      return undefined;
  }
}

/** The words of a parameter, up to the next one. */
function parameterValues(argv: readonly ProgramArgument[], rawTexts: StaticArgv, name: string) {
  // A word quoted in the source is a value even if it looks like a parameter. Without its raw text
  // a word counts as unquoted.
  const isQuoted = (index: number) => /^['"]/.test(rawTexts[index] ?? '');
  const pattern = new RegExp(`^${DASH}${name}(?::([^]*))?$`, 'i');
  const at = argv.findIndex((word, i) => i > 0 && isText(word) && !isQuoted(i) && pattern.test(word));
  if (at < 0) return undefined;
  const attached = pattern.exec(argv[at] as string)![1];
  const values = attached ? [attached] : [];
  let end = at + 1;
  for (; end < argv.length; end++) {
    const word = argv[end];
    // A dash needs a letter behind it to end the values, so -1 still belongs to them. Array
    // elements are not tested, which keeps the -c of ['-c', 'ls'].
    if (isText(word) && !isQuoted(end) && new RegExp(`^${DASH}[A-Za-z]`).test(word)) break;
    const words = isText(word) ? [word] : Array.isArray(word) ? (word as readonly string[]) : [];
    values.push(...words.filter((each) => each !== ','));
  }
  return { at, end, values, index: attached ? at : at + 1 };
}

function startedProcess(argv: readonly ProgramArgument[], rawTexts: StaticArgv): EmbeddedProgram[] {
  const named = parameterValues(argv, rawTexts, 'filepath');
  const list = parameterValues(argv, rawTexts, 'argumentlist');
  // The first plain word outside the argument list is the file, unless -FilePath names one.
  const positional = argv.find(
    (word, i) => i > 0 && isText(word) && !new RegExp(`^${DASH}`).test(word) && !(list && i > list.at && i < list.end),
  );
  const file = named?.values[0] ?? positional;
  if (!isText(file) || !list) return [];
  const inner = findEmbeddedPrograms([file, ...list.values], 'powershell');
  // The inner indexes count in the list built above, not in argv, so they are replaced by the
  // place where the arguments begin.
  if (inner.length > 0) return inner.map((program) => ({ ...program, index: list.index }));
  // A path with blanks or quotes needs the call operator and a quoted string, with each quote in
  // it doubled: a 'b becomes & 'a ''b'.
  const called = /[\s'"]/.test(file) ? `& '${file.replaceAll("'", "''")}'` : file;
  return [{ text: `${called} ${list.values.join(' ')}`, dialect: 'powershell', index: list.index }];
}
