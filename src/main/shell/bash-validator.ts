/*
 * Judges the shell text in a tool's input and answers allow, warn or deny. Each command text found
 * in the input is walked as bash, and the walk calls back with words and commands. A check that is
 * content returns nothing; one that isn't throws a Refusal, which validate turns into the verdict.
 * Nothing is kept between calls but the mode.
 */
import { resolve } from 'node:path';
import { isPathWithin } from '../../shared/path-within.ts';
import { t } from '../../i18n/runtime.ts';
import type { ShellStatement, ShellWord } from '../shell-analysis/syntax/command-model.ts';
import { shellCommandTextsOf } from '../shell-analysis/command-texts.ts';
import type { ShellCommandContext } from '../shell-analysis/contracts.ts';
import { walkShellExecution } from '../shell-analysis/execution/execution-walker.ts';
import { canonicalizePolicyPath, resolveShellOperandPath } from '../shell-analysis/paths/canonical.ts';
import { policyHomeAnchors } from '../shell-analysis/paths/homes.ts';
import { commandName } from '../shell-analysis/programs/program-names.ts';
import { ShellAnalysisError } from '../shell-analysis/shell-analysis-error.ts';
import { wordDisplayText } from '../shell-analysis/syntax/shell-words.ts';

// The last look at a command: a few patterns that are never run, whoever agreed to them.

export interface ShellVerdict {
  readonly decision: 'allow' | 'warn' | 'deny';
  readonly reason?: string;
  readonly patternId?: string;
  readonly operand?: string;
}

const MESSAGES = {
  'ifs-command-injection': 'be_bashAstValidator.ifsInjection',
  'brace-expansion-exec': 'be_bashAstValidator.braceExpansion',
  'sudo-escalation': 'be_bashAstValidator.sudoEscalation',
  'eval-untrusted': 'be_bashAstValidator.evalUntrusted',
  'rm-rf-root': 'be_bashAstValidator.rmRfRoot',
  'rm-rf-compound': 'be_bashAstValidator.rmRfRoot',
  'variable-expansion-exec': 'be_bashAstValidator.rmRfRoot',
  'backtick-command-substitution': 'be_bashAstValidator.rmRfRoot',
  'curl-pipe-sh': 'be_bashAstValidator.curlPipeSh',
  'subst-pipe-shell': 'be_bashAstValidator.curlPipeSh',
} as const;

class Refusal extends Error {
  readonly patternId: string;
  readonly operand: string | undefined;

  /**
   * `fork-bomb` and `tty-injection` have no entry in MESSAGES, so whoever throws them has to bring
   * the text along.
   */
  constructor(patternId: string, operand: ShellWord | string | undefined, message?: string) {
    super(message ?? t(MESSAGES[patternId as keyof typeof MESSAGES]));
    this.patternId = patternId;
    this.operand = typeof operand === 'object' ? operand.source.raw : operand;
  }
}

/**
 * Matches the beginning of the name in either case: `terminal_run` is looked at, `read_file` is
 * allowed without its input being read.
 */
const COMMAND_TOOLS = /^(?:bash|shell|exec|run_command|terminal)/i;
const SHELLS = new Set(['sh', 'bash', 'dash', 'zsh', 'ksh', 'fish']);
const LOADERS = new Set(['curl', 'wget', 'fetch']);

type Environment = Readonly<Record<string, string | undefined>>;

export class BashAstValidator {
  readonly #isWarning: boolean;

  constructor({ mode }: { readonly mode?: 'warn' | 'deny' } = {}) {
    this.#isWarning = mode === 'warn';
  }

  validate(
    toolName: string,
    input: Readonly<Record<string, unknown>>,
    { cwd = process.cwd(), environment = process.env }: { cwd?: string; environment?: Environment } = {},
  ): ShellVerdict {
    if (!COMMAND_TOOLS.test(toolName)) return { decision: 'allow' };
    // A relative cwd in the input counts from the caller's folder, an absolute one replaces it.
    const folder = resolve(cwd, typeof input['cwd'] === 'string' ? input['cwd'] : '.');
    try {
      for (const text of shellCommandTextsOf(input)) checkText(text, folder, environment);
      return { decision: 'allow' };
    } catch (error) {
      // A text that the analysis gives up on is refused like a bad pattern, under the id
      // `shell-analysis`. Other errors are no verdict and go on to the caller.
      if (!(error instanceof Refusal) && !(error instanceof ShellAnalysisError)) throw error;
      const { message: reason, operand } = error;
      return {
        decision: this.#isWarning ? 'warn' : 'deny',
        reason,
        patternId: error instanceof Refusal ? error.patternId : 'shell-analysis',
        ...(operand !== undefined && { operand }),
      };
    }
  }
}

function checkText(text: string, cwd: string, environment: Environment): void {
  const options = { dialect: 'bash', environment } as const;
  walkShellExecution(text, cwd, options, {
    word: checkWord,
    command: (context) => checkCommand(context, cwd),
    // What can't be told from the words, others judge.
    unresolvedState: () => true,
    unresolvedWord: () => true,
    unresolvedPath: () => true,
  });
}

function checkWord(word: ShellWord): void {
  for (const part of word.parts) {
    if (part.kind === 'parameter' && part.name === 'IFS') throw new Refusal('ifs-command-injection', word);
    // Told by the wording of the reason, so this string has to stay equal to the one the analysis
    // gives.
    if (part.kind === 'unknown' && part.reason === 'Unsupported brace expansion') {
      throw new Refusal('brace-expansion-exec', word);
    }
  }
}

function checkCommand(context: ShellCommandContext, cwd: string): void {
  const { argv, functionCall, recursiveFunction, effective } = context;
  const first = argv[0];
  if (argv.length === 0) return;
  // Has to come before the return for function calls, which would otherwise let a recursive one go
  // by.
  if (recursiveFunction) {
    throw new Refusal('fork-bomb', first, 'Recursive shell function execution is unsupported');
  }
  if (functionCall || first === undefined) return;
  const name = commandName(first);
  if (['sudo', 'su', 'doas'].includes(name)) throw new Refusal('sudo-escalation', first);
  if (name === 'eval') throw new Refusal('eval-untrusted', first);
  if (name === 'rm') checkRemoval(context, cwd);
  if (name === 'echo') checkEcho(argv.slice(1));
  // With `-c`, also inside a cluster such as `-lc`, the shell takes its program from the arguments
  // and the pipe is mere data. So `echo ls | bash -c cat` passes and `cat a | bash` doesn't.
  const hasProgram = argv.slice(1).some((argument) => argument !== undefined && /^-[a-zA-Z]*c/.test(argument));
  if (context.fromPipe && SHELLS.has(name) && !hasProgram) {
    // Looks at the whole pipeline, not just the neighbour: `curl x | tee f | bash` is still
    // `curl-pipe-sh`. Only the id depends on it; the refusal comes either way.
    const isLoaded = (context.pipeline ?? []).some((member) => LOADERS.has(programOf(member)));
    throw new Refusal(isLoaded ? 'curl-pipe-sh' : 'subst-pipe-shell', effective.words[0]);
  }
}

const programOf = (member: ShellStatement): string =>
  member.kind === 'command' && member.words[0] ? commandName(wordDisplayText(member.words[0])) : '';

function checkEcho(args: readonly (string | undefined)[]): void {
  const isEscaping = args.some((argument) => argument !== undefined && /^-[ne]+$/.test(argument));
  const escape = args.find((argument) => argument?.includes('\\033') || argument?.includes('\u001B'));
  if (isEscaping && escape !== undefined) throw new Refusal('tty-injection', escape, 'TTY escape injection');
}

/** Of everything, or of a whole home. */
function checkRemoval(context: ShellCommandContext, walkCwd: string): void {
  const { effective, argv, environment, backquote, original } = context;
  // Words and values are read by the same index below, so both lose their first element, the
  // program.
  const words = effective.words.slice(1);
  const values = argv.slice(1);
  const end = values.indexOf('--');
  const isOption = (at: number) => (end === -1 || at < end) && values[at]?.startsWith('-') === true;
  const options = values.filter((value, at) => isOption(at) && value !== undefined) as string[];
  // A long option must not be searched for letters: the `r` in `--force` would make `rm --force /`
  // count as recursive. Clusters such as `-fr` answer both questions.
  const has = (long: string, letters: RegExp) =>
    options.some((option) => option === long || (!option.startsWith('--') && letters.test(option)));
  if (!has('--recursive', /[rR]/) || !has('--force', /f/)) return;
  // Asked only once both options are there, so that other uses of rm don't fail when no home can
  // be resolved.
  const homes = homesOrRefuse();
  // Asked of the words as they were typed: the files that a "*" stands for today have taken its place in the others.
  const patterns = new Set(
    original.words
      .filter(({ parts }) => parts.some((part) => part.kind === 'pattern' && part.value === '*'))
      .map(({ source }) => source),
  );
  // Without a HOME in the environment there is no path to compare, so the mere mention of `$HOME`
  // counts as a home.
  const hasHome = environment.get('HOME') !== undefined;
  const isHomeVariable = (word: ShellWord) =>
    !hasHome && word.parts.some((part) => part.kind === 'parameter' && part.name === 'HOME');
  const isWhole = (word: ShellWord, at: number) => {
    const value = values[at];
    // The set finds a source by identity, so an expanded word has to carry the same source object
    // as the word that was typed. This and the next question come before the one for the value,
    // since they need none.
    if (patterns.has(word.source)) return true;
    if (isHomeVariable(word)) return true;
    if (value === undefined) return false;
    if (/^\/+$/.test(value)) return true;
    const path = resolveOr(value, context.cwd ?? walkCwd);
    // Within each other both ways means the same folder. A folder below the home lies within it
    // but not the other way round, so removing it passes.
    return homes.some((home) => isPathWithin(path, home) && isPathWithin(home, path));
  };
  const target =
    words.find((word, at) => at !== end && !isOption(at) && isWhole(word, at)) ?? original.words.find(isHomeVariable);
  // Inside backticks a forced recursive rm is refused whatever it removes, as in `rm -rf a`.
  if (!target && !backquote) return;
  const isExpanded = original.words[0]?.parts.some(({ kind }) => kind === 'parameter') === true;
  // Position 0 in the text means that nothing stands before the command: `rm -rf /` gives
  // `rm-rf-root`, `cd / && rm -rf /` gives `rm-rf-compound`.
  const isFirst = original.source.start === 0;
  const patternId = backquote
    ? 'backtick-command-substitution'
    : isExpanded
      ? 'variable-expansion-exec'
      : isFirst
        ? 'rm-rf-root'
        : 'rm-rf-compound';
  throw new Refusal(patternId, target ?? effective.words[0]);
}

function homesOrRefuse(): string[] {
  try {
    return policyHomeAnchors().map(canonicalizePolicyPath);
  } catch {
    // Without the homes nobody can tell whether an operand is one of them, so the command is
    // refused.
    throw new Refusal('rm-rf-root', undefined, 'Cannot resolve home for path policy');
  }
}

function resolveOr(path: string, cwd: string): string {
  try {
    return resolveShellOperandPath(path, cwd);
  } catch {
    // A path that can't be resolved the strict way is still compared, by its text alone.
    return resolve(cwd, path);
  }
}
