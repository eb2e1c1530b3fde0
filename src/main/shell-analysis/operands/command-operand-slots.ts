// Chooses who reads the words of a command: an analyzer of its own for programs that hide paths and commands, the
// table of options for the others.
import { type CommandOptionSpec, commandOptionSpecs } from './command-option-specs.ts';
import type { OperandSlots } from '../contracts.ts';
import { findOperandSlots, findstrOperandSlots } from './find.ts';
import { gitOperandSlots } from './git.ts';
import {
  attachedPathOptionSlots,
  grepOperandSlots,
  hasAttachedPathOptions,
  hasSingleOperand,
  singleOperandSlots,
} from './option-tables.ts';
import { sedOperandSlots } from './sed.ts';
import { dataSlots, noFindings } from './slots.ts';
import { sqliteOperandSlots } from './sqlite.ts';
import { transferOperandSlots } from './transfer.ts';
import { uvRunOperandSlots } from './uv.ts';
import { readOptionValue } from '../programs/leading-options.ts';
import { aliasedProgramName, commandName } from '../programs/program-names.ts';
import { isShellProgram, readShellInvocation } from '../programs/shell-invocation.ts';
import { bindWrapperChain } from '../programs/wrapper-binding.ts';
import { isWrapperProgram } from '../programs/wrapper-specs.ts';

/** None of their words is a path, or none is opened. */
const DATA_PROGRAMS = new Set(
  (
    'echo true false : sleep seq expr kill pkill pgrep exit return break continue shift basename dirname type which ' +
    'whereis export readonly unset set shopt wait jobs disown alias unalias umask ulimit uname whoami id groups ' +
    'hostname tput clear history hash getopts read mapfile readarray local'
  ).split(' '),
);
/** Wrappers that open a file of their own for writing. */
const WRITING_WRAPPERS = new Set(['flock', 'script', 'strace', 'ltrace']);

/**
 * The order of the choices matters. Data programs, shells and wrappers are recognised by the plain
 * name before the alias is looked at, then come the analyzers, then the tables. A program that
 * nobody knows gets no findings, which is the cautious end: its unmarked words are still taken as
 * paths.
 */
export function commandOperandSlots(argv: readonly string[]): OperandSlots {
  const name = commandName(argv[0] ?? '');
  const program = aliasedProgramName(name);
  if (DATA_PROGRAMS.has(name)) return dataSlots(argv);
  if (isShellProgram(name)) return shellSlots(argv);
  if (isWrapperProgram(name)) return wrapperSlots(argv, name);
  switch (program) {
    case 'eval':
      // Every word behind `eval` is marked as program text: `eval a b` marks the indices 1 and 2.
      // None of them is a path.
      return { ...dataSlots(argv), programIndices: new Set([...argv.keys()].slice(1)) };
    case 'trap':
      return trapSlots(argv);
    case 'sed':
      return sedOperandSlots(argv);
    case 'sqlite3':
      return sqliteOperandSlots(argv);
    case 'git':
      return gitOperandSlots(argv);
    case 'find':
      return findOperandSlots(argv, 0);
    case 'findstr':
      return findstrOperandSlots(argv, 0);
    case 'grep':
      return grepOperandSlots(argv, 0);
    case 'curl':
    case 'wget':
      return transferOperandSlots(argv, program);
    case 'uv':
      // This function is handed over so that the command behind `uv run` can be read by the same
      // choice.
      return uvRunOperandSlots(argv, commandOperandSlots) ?? noFindings();
    default:
      break;
  }
  // Only word 0 is replaced, by the name under which the tables know the program, so the indices
  // found still fit `argv`.
  if (hasAttachedPathOptions(program)) return attachedPathOptionSlots([program, ...argv.slice(1)], 0);
  if (hasSingleOperand(program)) return singleOperandSlots([program, ...argv.slice(1)], 0);
  const spec = commandOptionSpecs.get(program);
  return spec ? specSlots(argv, spec) : noFindings();
}

/**
 * With program text, as in `bash -ce date`, everything from the text onward is no path. Without
 * it, as in `bash -x a.sh b`, only the options are marked, and `a.sh` and `b` stay paths to read.
 */
function shellSlots(argv: readonly string[]): OperandSlots {
  const { program, options } = readShellInvocation(argv);
  const slots: OperandSlots = { ...noFindings(), nonPathIndices: new Set(options), programIndices: new Set() };
  if (program !== undefined) {
    slots.programIndices!.add(program);
    // what follows are arguments of the text, and the text is looked into
    for (let index = program; index < argv.length; index++) slots.nonPathIndices.add(index);
  }
  return slots;
}

function trapSlots(argv: readonly string[]): OperandSlots {
  const slots: OperandSlots = { ...dataSlots(argv), programIndices: new Set() };
  // `trap 'rm x' EXIT` has its code at 1; a leading `--` moves it to 2. A signal must follow the
  // code, hence at least two words from there.
  const at = argv[1] === '--' ? 2 : 1;
  const code = argv[at];
  // with one word, or "-" in front, a trap is only taken back
  if (code === undefined || code.startsWith('-') || argv.length - at < 2) return slots;
  slots.programIndices!.add(at);
  slots.nestedCommands.push({ value: code, index: at });
  return slots;
}

/** Wrappers that leave their command as it stands: the words behind them are judged as that command. */
function wrapperSlots(argv: readonly string[], name: string): OperandSlots {
  const binding = bindWrapperChain(argv, 1);
  const slots: OperandSlots = { ...noFindings(), programIndices: new Set() };
  // Returned before any word is marked: the reason alone is reported, with no child and no nested
  // command.
  if (binding.ordinaryAsk) return { ...slots, dynamicExecution: binding.ordinaryAsk };
  // Behind `chroot` an absolute path names another file than it does here, so its words cannot be
  // judged as usual.
  if (name === 'chroot') return { ...slots, dynamicExecution: 'unsupported change of the root directory' };
  const { index, code } = binding;
  for (let i = 1; i < index; i++) {
    // Any word without a dash ahead of the command counts, the value of an option included. In
    // `flock /tmp/l -c date` the lock file becomes a write, and `-c` is only marked as no path.
    const isFile = WRITING_WRAPPERS.has(name) && !argv[i]!.startsWith('-');
    slots.nonPathIndices.add(i);
    if (isFile) slots.extraCandidates.push({ value: argv[i]!, index: i, effect: 'write' });
  }
  if (code) {
    slots.programIndices!.add(index);
    slots.nonPathIndices.add(index);
    // Code for a shell may span several words, which are joined with blanks; the end of its range
    // keeps later words out.
    slots.nestedCommands.push({ value: argv.slice(index, code.range.to).join(' '), index });
  } else if (index < argv.length) slots.childCommandIndex = index;
  return slots;
}

/**
 * One pass from left to right that marks what is no path and adds the paths held by options. Words
 * it leaves unmarked remain operands for the reader of the slots, so stopping early is a decision
 * about the rest as well.
 */
function specSlots(argv: readonly string[], spec: CommandOptionSpec): OperandSlots {
  const slots = noFindings();
  if (spec.unsupportedExecution) return { ...slots, dynamicExecution: 'nested shell dialect is not supported' };
  const paths = spec.pathValueOptions ?? new Set<string>();
  const valued = new Set([...paths, ...(spec.valueOptions ?? [])]);
  // If an option already supplies the text, the first operand is a file: in `grep -e x a` the `a`
  // is read, in `grep x a` the `x` is the pattern. All words are searched first, since such an
  // option may also stand behind the operands.
  const hasText = argv.some((word) => spec.programSuppliedBy?.has(word.split('=', 1)[0]!));
  const words = argv.map((word) => fullName(word, valued, spec));
  let awaitsText = Boolean(spec.firstPositionalIsProgram) && !hasText;
  for (let i = 1; i < argv.length; i++) {
    const word = argv[i]!;
    // What follows belongs to another command, so the table of this one must not be applied to it.
    // `gdb --args ./a b` ends here with the child at 2.
    if (spec.forwardingOptions?.has(word)) {
      slots.nonPathIndices.add(i);
      if (i + 1 < argv.length) slots.childCommandIndex = i + 1;
      return slots;
    }
    // Nothing behind this is an option. If the program text is still due, the next word is that
    // text; the others stay operands.
    if (word === '--') {
      slots.nonPathIndices.add(i);
      if (awaitsText && i + 1 < argv.length) slots.nonPathIndices.add(i + 1);
      return slots;
    }
    if (!word.startsWith('-') || word === '-') {
      if (awaitsText) slots.nonPathIndices.add(i);
      awaitsText = false;
      continue;
    }
    // The code letter must come last in the cluster, as only then is the next word its code: with
    // the letter `e`, `-pe` fits and `-ep` does not.
    const clustered = spec.clusteredCodeOption && new RegExp(`^-[A-Za-z\\d]*[${spec.clusteredCodeOption}]$`).test(word);
    const value = clustered
      ? { option: word, value: argv[i + 1] ?? '', consumedNext: i + 1 < argv.length }
      : readOptionValue(words, i, valued);
    if (!value) continue;
    // A value attached to its option, as in `-oout`, shares the index of the option; a separate
    // one has the next index.
    const at = value.consumedNext ? i + 1 : i;
    slots.nonPathIndices.add(i).add(at);
    if (paths.has(value.option)) {
      // Without a known write the effect is left out of the candidate instead of being set to a
      // read.
      const effect = spec.writePathValueOptions?.has(value.option) ? ('write' as const) : undefined;
      // For awk a leading `name=` is cut off, so `x=data.txt` gives `data.txt`. An empty rest adds
      // no path.
      const path = program(argv) === 'awk' ? value.value.replace(/^[A-Za-z_]\w*=/, '') : value.value;
      if (path) slots.extraCandidates.push({ value: path, index: at, ...(effect && { effect }) });
    }
    // Skips a separate value, which would otherwise be taken for an operand and use up the place
    // of the program text.
    i = at;
  }
  return slots;
}

const program = (argv: readonly string[]): string => commandName(argv[0] ?? '').replace(/^[gmn]awk$/, 'awk');

/**
 * Completes a shortened long option only if exactly one known name begins with it: with
 * `--target-directory` known, `--targ=dir` becomes `--target-directory=dir`. If several fit, or
 * none does, the word stays as given.
 */
function fullName(word: string, options: ReadonlySet<string>, spec: CommandOptionSpec): string {
  if (!spec.abbreviatedValueOptions || !word.startsWith('--')) return word;
  const [name = ''] = word.split('=', 1);
  const fitting = [...options].filter((option) => option.startsWith(name));
  return fitting.length === 1 ? fitting[0]! + word.slice(name.length) : word;
}
