// Answers whether the words of one command mean nothing beyond what a grammar allows. Runs for every simple command of
// every analysed line, so it works on the words alone and counts what it reads.
import { UNPROVEN_ARGV, type VerifiedArgvProof } from './argv-proof.ts';
import { type CommandGrammar, posixCommandGrammars, powerShellCmdletGrammars } from './command-grammars.ts';
import type { StaticArgv } from '../contracts.ts';
import { mayHideFileAddress } from '../operands/operand-paths.ts';
import { checkPowerShellArguments } from '../powershell/invocation.ts';
import { canonicalPowerShellName, isNativePowerShellProgram } from '../powershell/catalogue.ts';
import { shellBuiltins } from '../syntax/shell-builtins.ts';

/**
 * Updated in place on the caller's object, so the work of many commands adds up. Repeated looks at
 * the same word are counted again.
 */
export interface ArgvVisits {
  staticTokens: number;
  staticChars: number;
}

/**
 * How the current word would be looked up. It starts from the dialect and turns into
 * `native-executable` behind `env` or `exec`, which start a file and not a shell builtin.
 */
type Mode = 'bash-command' | 'powershell-command' | 'native-executable';

/**
 * Words that run the command named after them; `#resolveAt` steps over them to reach it.
 */
const REDIRECTING = new Set(['env', 'command', 'exec', 'builtin']);
/**
 * The whole format must match. `%s%%%5.2f` splits into `%s`, `%%` and `%5.2f`, while `%n` has no
 * listed letter and `5%` ends in an unfinished directive.
 */
const FORMAT = /^(?:[^%]|%%|%[-#+ '.\d]*[sqbdiouxXeEfFgGc])*$/;
const isWholeNumber = (text: string) => /^-?\d+$/.test(text);
/**
 * One frozen object serves all printing commands, so a caller cannot alter the proof of another.
 */
const STATIC_DATA: VerifiedArgvProof = Object.freeze({ kind: 'static-complete', changesState: false, dataOnly: true });

class ArgvResolver {
  readonly #argv: StaticArgv;
  readonly #rawWords: StaticArgv;
  readonly #visits: ArgvVisits;

  constructor(argv: StaticArgv, rawWords: StaticArgv = [], visits: ArgvVisits = { staticTokens: 0, staticChars: 0 }) {
    this.#argv = argv;
    this.#rawWords = rawWords;
    this.#visits = visits;
  }

  resolve(dialect: string): VerifiedArgvProof {
    // One open word is enough to refuse, as it might become an option or several words.
    if (this.#argv.length === 0 || this.#argv.includes(undefined)) return UNPROVEN_ARGV;
    if (checkPowerShellArguments(this.#argv, this.#rawWords)) return UNPROVEN_ARGV;
    return this.#resolveAt(0, dialect === 'bash' ? 'bash-command' : 'powershell-command') ?? UNPROVEN_ARGV;
  }

  #read(index: number): string | undefined {
    const word = this.#argv[index];
    this.#visits.staticTokens++;
    this.#visits.staticChars += word?.length ?? 0;
    return word;
  }

  /**
   * Without raw words nothing counts as quoted, which is the stricter reading for PowerShell,
   * where a quoted `-x` is an operand and a bare one a parameter.
   */
  #isQuoted(index: number): boolean {
    return /^['"]/.test(this.#rawWords[index] ?? '');
  }

  /**
   * PowerShell accepts other dashes than the hyphen before a parameter, so the whole Unicode class
   * is tested.
   */
  #isParameterLike(index: number): boolean {
    return !this.#isQuoted(index) && /^\p{Pd}/u.test(this.#argv[index] ?? '');
  }

  #resolveAt(start: number, startMode: Mode): VerifiedArgvProof | undefined {
    let mode = startMode;
    // Each turn steps over one redirecting word. In `env -- cat a`, the `--` moves the index from
    // 0 to 2, the mode becomes native, and the next turn judges `cat`.
    for (let index = start; ;) {
      const word = this.#read(index);
      if (word === undefined) return undefined;
      const program = programName(word);
      // On Windows `Echo.exe` is reduced to `echo`, but it starts a file and not the builtin of
      // that name. On other systems the name equals the word, so this is false.
      const isShadowed =
        program !== undefined && program !== word && (shellBuiltins.has(program) || REDIRECTING.has(program));
      if (mode === 'bash-command' && isShadowed) return undefined;
      if (mode === 'powershell-command') {
        const canonical = canonicalPowerShellName(word);
        if (isCmdletWord(word)) {
          if (canonical === 'invoke-expression') return this.#expression(index);
          const grammar = powerShellCmdletGrammars[canonical];
          if (grammar) return this.#cmdlet(index, canonical, program, grammar);
        }
        if (canonical !== program && !isNativePowerShellProgram(canonical)) return undefined;
      }
      if (program === undefined) return undefined;
      if (!REDIRECTING.has(program)) return this.#command(index, program, mode);
      // Outside Bash mode only `env` is stepped over, since the other three are words of the shell
      // itself. `env exec ls` is therefore refused as well.
      if (mode !== 'bash-command' && program !== 'env') return undefined;
      index += this.#read(index + 1) === '--' ? 2 : 1;
      const next = this.#read(index);
      // Options and assignments in front of the command can change what it does, so `env A=1 ls`
      // stays unproven.
      if (next === undefined || next.startsWith('-') || /^[A-Za-z_]\w*=/.test(next)) return undefined;
      if (program === 'builtin' && !shellBuiltins.has(next)) return undefined;
      if (program === 'env' || program === 'exec') mode = 'native-executable';
    }
  }

  #expression(index: number): VerifiedArgvProof | undefined {
    // The named form needs exactly three words, as in `-Command` with one payload; otherwise the
    // payload must be the single word after the cmdlet.
    const isNamed = this.#argv[index + 1]?.toLowerCase() === '-command' && this.#argv.length === index + 3;
    const payload = isNamed ? index + 2 : index + 1;
    if (this.#argv.length !== payload + 1 || this.#isParameterLike(payload)) return undefined;
    return { kind: 'literal-evaluation', payloadIndexes: [payload], changesState: false };
  }

  #cmdlet(index: number, canonical: string, program: string | undefined, grammar: CommandGrammar) {
    let changesState = grammar.changesState ?? false;
    const alias = program?.toLowerCase();
    if (alias !== undefined && alias !== canonical) {
      // the same word may start a program of the system: it must be harmless either way
      const posix = posixCommandGrammars[alias];
      if (posix || isNativePowerShellProgram(`${alias}.exe`)) {
        // The arguments must fit both grammars, and a change of state in either one counts.
        if (!posix || !this.matchesOptions(index + 1, posix, false)) return undefined;
        changesState ||= posix.changesState ?? false;
      }
    }
    if (!this.matchesOptions(index + 1, grammar, true)) return undefined;
    const isWeb = canonical === 'invoke-webrequest' || canonical === 'invoke-restmethod';
    // A web request only reads until `-OutFile` makes it write. Testing the full name is enough,
    // because the grammar has already refused shortened parameters.
    changesState ||= isWeb && this.#argv.some((word) => /^-outfile(?::|$)/i.test(word ?? ''));
    return { kind: 'static-complete', changesState } as const;
  }

  #command(index: number, program: string, mode: Mode): VerifiedArgvProof | undefined {
    if (program === 'printf') {
      // A `--` before the format is stepped over. A format starting with a hyphen is refused,
      // since `printf -v x` would set a variable and not print.
      const format = this.#read(this.#read(index + 1) === '--' ? index + 2 : index + 1);
      return format !== undefined && !format.startsWith('-') && FORMAT.test(format) ? STATIC_DATA : undefined;
    }
    if (program === 'echo') return this.#hasPlainEchoOptions(index + 1) ? STATIC_DATA : undefined;
    // `cd` and `:` have their meaning inside the shell, so behind `env` or in PowerShell they are
    // not taken for those builtins.
    if ((program === 'cd' || program === ':') && mode !== 'bash-command') return undefined;
    const next = this.#read(index + 1);
    // `cd -` goes back to the previous directory, which the words do not tell.
    if (program === 'cd' && next === '-') return undefined;
    if (program === 'eval') {
      if (mode !== 'bash-command' || next === undefined || next.startsWith('-')) return undefined;
      // All words after `eval` form its payload, because the shell joins them before running:
      // `eval ls -l` gives 1 and 2.
      const payloadIndexes = [...this.#argv.keys()].slice(index + 1);
      return { kind: 'literal-evaluation', payloadIndexes, changesState: false };
    }
    if (program === 'curl' && this.#argv.some((word) => mayHideFileAddress(word ?? ''))) return undefined;
    const grammar = posixCommandGrammars[program];
    if (!grammar || !this.matchesOptions(index + 1, grammar, false)) return undefined;
    return { kind: 'static-complete', changesState: grammar.changesState ?? false };
  }

  #hasPlainEchoOptions(start: number): boolean {
    for (let index = start; index < this.#argv.length; index++) {
      const word = this.#read(index)!;
      // The first word that is no option ends the check, as everything after it is printed: `-n -e
      // x -y` passes, while a leading `-x` fails.
      if (!word.startsWith('-')) return true;
      if (!/^-[neE]*$/.test(word)) return false;
    }
    return true;
  }

  /** Whether the words from `start` on fit the grammar. */
  matchesOptions(start: number, grammar: CommandGrammar, powerShell: boolean): boolean {
    const { configuration, minimum = 0, maximum = Infinity, required = [] } = grammar;
    // A program that reads a configuration file may do more than its words say. It passes only
    // when its first argument switches that off, as `-q` does for curl.
    if (configuration && !configuration.disabledByFirstArgument.includes(this.#read(start) ?? '')) return false;
    const seen = new Set<string>();
    let operands = 0;
    let hasDashes = false;
    for (let index = start; index < this.#argv.length; index++) {
      const word = this.#read(index);
      if (word === undefined) return false;
      // A parameter written with another dash would slip past the tests for a hyphen below and be
      // counted as an operand, so it is refused.
      if (powerShell && this.#isParameterLike(index) && !word.startsWith('-')) return false;
      if (!powerShell && !hasDashes && word === '--') {
        hasDashes = true;
        continue;
      }
      if (hasDashes || word === '-' || !word.startsWith('-') || (powerShell && this.#isQuoted(index))) {
        // Operands are recorded as `#0`, `#1` and so on beside the option names, so a required
        // group can be met by a position or by a name.
        seen.add(`#${operands++}`);
        continue;
      }
      const last = powerShell ? this.#parameter(index, word, grammar, seen) : this.#option(index, word, grammar, seen);
      if (last === undefined) return false;
      // The helper may have used the next word as a value; moving the index there keeps it from
      // being read twice.
      index = last;
    }
    const hasRequired = required.every((group) => group.some((name) => seen.has(name)));
    return operands >= minimum && operands <= maximum && hasRequired;
  }

  /** Answers the index of the last word that belongs to the parameter, or nothing when it does not fit. */
  #parameter(index: number, word: string, grammar: CommandGrammar, seen: Set<string>): number | undefined {
    const [, given, attached] = /^-([A-Za-z][A-Za-z\d]*)(?::([^]*))?$/.exec(word) ?? [];
    const name = given?.toLowerCase();
    if (name === undefined) return undefined;
    // A switch may carry a literal truth value: `-Force:$false` fits, `-Force:x` does not.
    if (grammar.flags?.includes(name))
      return attached === undefined || /^\$(?:true|false)$/.test(attached) ? index : undefined;
    if (!grammar.values?.includes(name)) return undefined;
    seen.add(name);
    // An empty attachment, as in `-Value:`, falls through to the next word.
    const value = attached || this.#read(index + 1);
    if (value === undefined) return undefined;
    // The next word is a value only if it does not look like a parameter. A negative number such
    // as `-5` is let through.
    if (!attached && this.#isParameterLike(index + 1) && !isWholeNumber(value)) return undefined;
    if (grammar.numeric?.includes(name) && !isWholeNumber(value)) return undefined;
    const literals = grammar.literals?.[name];
    if (literals && !literals.includes(value.toLowerCase())) return undefined;
    return attached ? index : index + 1;
  }

  #option(index: number, word: string, grammar: CommandGrammar, seen: Set<string>): number | undefined {
    const { flags = [], values = [], optionalValues = [] } = grammar;
    const equals = word.indexOf('=');
    const name = equals < 0 ? word : word.slice(0, equals);
    const nextValue = () => (this.#read(index + 1) === undefined ? undefined : index + 1);
    const isListed = [flags, values, optionalValues].some((names) => names.includes(name));
    if (isListed) {
      seen.add(name);
      // A flag takes no value, so one with an equals sign does not fit.
      if (flags.includes(name)) return equals < 0 ? index : undefined;
      // An optional value must be attached, so the next word is left to be read on its own; a
      // required one is taken from there and must exist.
      return optionalValues.includes(name) || equals >= 0 ? index : nextValue();
    }
    if (word.startsWith('--')) return undefined;
    // Reads joined letters until one takes a value. `-in` is two flags, and in `-ex` the `x` is
    // the value of `-e`. A value letter at the end takes the next word, and an unlisted letter
    // refuses the whole word.
    for (let at = 1; at < word.length; at++) {
      const letter = `-${word[at]}`;
      seen.add(letter);
      if (optionalValues.includes(letter)) return index;
      if (values.includes(letter)) return at + 1 < word.length ? index : nextValue();
      if (!flags.includes(letter)) return undefined;
    }
    return index;
  }
}

/** A word with a path names no known program: the file could be anything. */
function programName(word: string): string | undefined {
  if (/[/\\]/.test(word)) return undefined;
  // Windows ignores case and allows the `.exe` ending to be left out, so both are levelled there;
  // elsewhere `LS` and `ls` remain different programs.
  return process.platform === 'win32' ? word.toLowerCase().replace(/\.exe$/, '') : word;
}

/**
 * A backslash is accepted only behind one of the two named module prefixes; any other path could
 * lead to a script or a program.
 */
const isCmdletWord = (word: string) =>
  !word.includes('/') && (!word.includes('\\') || /^Microsoft\.PowerShell\.(?:Utility|Management)\\/i.test(word));

export const resolveVerifiedArgv = (
  argv: StaticArgv,
  dialect: string,
  rawWords?: StaticArgv,
  visits?: ArgvVisits,
): VerifiedArgvProof => new ArgvResolver(argv, rawWords, visits).resolve(dialect);

/**
 * Tests arguments alone, from a position the caller chooses. The program name is not examined, and
 * the visit counts are dropped with the resolver.
 */
export const matchesOptions = (
  argv: StaticArgv,
  start: number,
  grammar: CommandGrammar,
  powerShell: boolean,
  rawWords?: StaticArgv,
): boolean => new ArgvResolver(argv, rawWords).matchesOptions(start, grammar, powerShell);
