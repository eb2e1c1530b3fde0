// Shell words that run text where nobody looks for it: in the value of an option, or in the subscript of a name.
import type { ShellWord } from '../syntax/command-model.ts';
import type { StaticArgv } from '../contracts.ts';
import { sqliteOperandSlots, sqliteReadsInput } from '../operands/sqlite.ts';
import { commandName } from '../programs/program-names.ts';
import { ShellAnalysisError } from '../shell-analysis-error.ts';
import { bashOnlyBuiltins, shellBuiltins } from '../syntax/shell-builtins.ts';
import { isOtherShell } from '../programs/shell-invocation.ts';

/**
 * The pattern is anchored at both ends, so only whole names count: LD_PRELOAD and BASH_FUNC_x
 * match, while MY_LD_X and ENVIRONMENT do not.
 */
const CHANGES_EXECUTION = /^(?:BASH_ENV|ENV|PS4|SHELLOPTS|BASHOPTS|IFS|CDPATH|(?:LD|DYLD)_.*|BASH_FUNC_.*)$/;

/** The variable changes what the shell runs or how it reads the line. */
export const refusedEnvironmentName = (name: string): boolean => CHANGES_EXECUTION.test(name);

interface NameRule {
  /** Options that take the next word. */
  values: string;
  /** Of these options the value is a name. */
  names: string;
  /** These operands are names. */
  operandsFrom: number;
  /**
   * The last operand, itself included, that is a name; without it all operands from operandsFrom
   * on are names. For getopts both bounds are 1, so in `getopts ab: opt x` only `opt` is checked.
   */
  operandsTo?: number;
}

/** Builtins that set or look up variables. Any other one that could run text is refused. */
const nameRules: Readonly<Record<string, NameRule>> = {
  read: { values: 'adinNptu', names: 'a', operandsFrom: 0 },
  mapfile: { values: 'dnOstu', names: '', operandsFrom: 0 },
  readarray: { values: 'dnOstu', names: '', operandsFrom: 0 },
  printf: { values: 'v', names: 'v', operandsFrom: Infinity },
  getopts: { values: '', names: '', operandsFrom: 1, operandsTo: 1 },
  unset: { values: '', names: '', operandsFrom: 0 },
  wait: { values: 'p', names: 'p', operandsFrom: Infinity },
};
/**
 * A builtin that is neither here nor in nameRules is refused, as `compgen` is. `eval` can stand
 * here because the walker follows its text itself.
 */
const HARMLESS = new Set(
  (
    '. : [ alias break builtin cd command continue dirs disown echo eval exec exit export false fg bg help history jobs kill ' +
    'local logout popd pushd pwd readonly return set shift shopt source suspend test times trap true type ulimit umask ' +
    'unalias hash'
  ).split(' '),
);
/** Options with which a harmless builtin runs text or loads code. */
const REFUSED_OPTIONS: Readonly<Record<string, RegExp>> = { jobs: /^-\w*x/, hash: /^-\w*p/ };

/**
 * argv and words run in parallel, and argv holds undefined where a word is not known.
 */
interface ProgramExecution {
  argv: StaticArgv;
  words: readonly ShellWord[];
  isBuiltin: boolean;
  fromPipe: boolean;
  data: ShellWord | undefined;
  /**
   * Undefined both without data and with data whose text is not known, so a check has to look at
   * data as well.
   */
  input: string | undefined;
}

export function checkProgramExecution(execution: ProgramExecution): void {
  const name = commandName(execution.argv[0] ?? '');
  if (name === 'sqlite3') checkSqlite(execution);
  else if (isOtherShell(name)) checkOtherShell(execution, name);
  else if (execution.isBuiltin && shellBuiltins.has(name)) checkBuiltin(execution, name);
}

function checkSqlite({ argv, words, fromPipe, data, input }: ProgramExecution): void {
  // Input matters only if this call reads it and a pipe or inline text delivers it.
  if (!sqliteReadsInput(argv) || (!fromPipe && !data)) return;
  // A pipe without inline text ends here too, because what it will deliver cannot be read
  // beforehand.
  if (input === undefined) throw new ShellAnalysisError('unresolved sqlite3 program', (data ?? words[0])?.source.raw);
  // The input is examined as if it were an operand of a bare sqlite3, so `.shell id` is found in
  // the same way in both places.
  const { nestedCommands, dynamicExecution } = sqliteOperandSlots(['sqlite3'], input);
  const reason = dynamicExecution ?? (nestedCommands.length > 0 ? 'sqlite3 runs shell commands from its input' : null);
  if (reason) throw new ShellAnalysisError(reason, data?.source.raw);
}

/**
 * Only a known script file with nothing on standard input passes: `fish x.fish` does, while
 * `fish`, `fish -c id` and `fish $x` are refused.
 */
function checkOtherShell({ argv, words, fromPipe, data }: ProgramExecution, name: string): void {
  const hasScript = argv[1] !== undefined && !argv[1].startsWith('-');
  if (hasScript && !fromPipe && !data) return;
  throw new ShellAnalysisError('unresolved embedded program', words[0]?.source.raw ?? name);
}

function checkBuiltin({ argv, words }: ProgramExecution, name: string): void {
  const refuse = (index: number): never => {
    throw new ShellAnalysisError(`unsupported use of ${name}`, words[index]?.source.raw);
  };
  const rule = Object.hasOwn(nameRules, name) ? nameRules[name] : undefined;
  if (!rule) {
    if (!HARMLESS.has(name)) refuse(0);
    const option = REFUSED_OPTIONS[name];
    // A word that is not known counts as the refused option, since it could turn out to be one:
    // `jobs $x` is refused like `jobs -x`.
    if (option && argv.some((word) => word === undefined || option.test(word))) refuse(0);
    return;
  }
  const checkName = (index: number) => {
    // A missing or unknown word becomes the empty text and fails as well. `a` passes; `a[1]` does
    // not, because its subscript would be evaluated.
    if (!/^[A-Za-z_]\w*$/.test(argv[index] ?? '')) refuse(index);
  };
  let readsOptions = true;
  let operand = 0;
  for (let i = 1; i < argv.length; i++) {
    const word = argv[i];
    // A lone `-` and a word that is not known are operands, not options.
    if (readsOptions && word?.startsWith('-') && word.length > 1) {
      if (word === '--') {
        readsOptions = false;
        continue;
      }
      // The first letter that takes a value ends the cluster. In `read -ra "a[1]"` the word `-ra`
      // gives position 2, which is its last letter, so the value is the next word and is refused
      // as a name.
      const at = word.split('').findIndex((letter, index) => index > 0 && rule.values.includes(letter));
      if (/^-\w*C/.test(word) && name !== 'printf') refuse(i);
      if (at < 0) continue;
      const isLast = at === word.length - 1;
      if (rule.names.includes(word[at]!)) {
        if (isLast) checkName(i + 1);
        else if (!/^[A-Za-z_]\w*$/.test(word.slice(at + 1))) refuse(i);
      }
      // Steps over the value, which would otherwise count as an operand and shift the positions of
      // those behind it.
      if (isLast) i++;
      continue;
    }
    readsOptions = false;
    if (operand >= rule.operandsFrom && operand <= (rule.operandsTo ?? Infinity)) checkName(i);
    operand++;
  }
}

/**
 * Outside bash a name that only bash has built in is an ordinary program.
 */
export const isBuiltinOf = (name: string, dialect: string): boolean =>
  shellBuiltins.has(name) && (dialect === 'bash' || !bashOnlyBuiltins.has(name));
