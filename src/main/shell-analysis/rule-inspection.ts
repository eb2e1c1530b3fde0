// What the matching of rules asks about a command line: where programs stand in it, and what of it no rule can see.
import type { ShellCommandStatement, ShellRedirect, ShellWord } from './syntax/command-model.ts';
import { commandOperandSlots } from './operands/command-operand-slots.ts';
import { stripCommandWrappers } from './programs/command-wrappers.ts';
import type { PreparedShellCommand, StaticArgv, WrapperBinding } from './contracts.ts';
import { isDestructiveCommandText } from './destructive/destructive-text.ts';
import { findEmbeddedPrograms } from './programs/embedded-programs.ts';
import { type LeadingOptionsMemo, skipLeadingOptions } from './programs/leading-options.ts';
import { WORK_LIMIT_REASON } from './limits.ts';
import { checkPowerShellArguments } from './powershell/invocation.ts';
import { normalizedProgramName } from './programs/program-names.ts';
import { ShellAnalysisError } from './shell-analysis-error.ts';
import { isOtherShell, isShellProgram } from './programs/shell-invocation.ts';
import { wordStaticValue } from './syntax/shell-words.ts';
import { bashStaticFloor } from './floor/static-floor.ts';
import { bindWrapperChain } from './programs/wrapper-binding.ts';
import { isWrapperProgram } from './programs/wrapper-specs.ts';

/** Programs that only read what stands in a here-document. */
const DATA_READERS = new Set(
  'cat tac head tail wc sort uniq cut tr nl grep egrep fgrep jq base64 base32 md5sum sha1sum sha256sum sha512sum tee'.split(
    ' ',
  ),
);
const PRIVILEGED = new Set(['sudo', 'su', 'doas', 'pkexec', 'runuser']);

/** Why a command runs something that its words do not show. */
function hiddenReason(command: ShellCommandStatement): string | undefined {
  const effective = stripCommandWrappers(command.words, command.assignments);
  const argv = effective.words.map((word) => wordStaticValue(word));
  const [program] = argv;
  if (effective.unsupported && program !== undefined) return effective.unsupported;
  // a rule can name an evaluation by all its words
  if (program === undefined || program === 'eval') return undefined;
  try {
    if (argv.every((word) => word !== undefined)) {
      const { dynamicExecution } = commandOperandSlots(argv);
      if (dynamicExecution) return dynamicExecution;
    }
    const runsText = findEmbeddedPrograms(argv, 'bash', [], '').length > 0 || isOtherShell(program);
    const mayRunText = isShellProgram(program) && argv.includes(undefined);
    return runsText || mayRunText ? 'embedded program' : undefined;
  } catch (error) {
    if (error instanceof ShellAnalysisError) return error.message;
    throw error;
  }
}

const analyseWrappers = (argv: StaticArgv): WrapperBinding => bindWrapperChain(argv, Math.max(argv.length, 1));

export const shellRuleInspectionChecks = {
  hiddenReason,
  analyseWrappers,
  /** Why one command needs an ordinary question, whatever rules allow. */
  argvAskReason: (argv: StaticArgv): string | undefined => checkPowerShellArguments(argv) ?? undefined,
  /** Where the program stands behind its wrappers. */
  programIndex: (argv: StaticArgv): number => analyseWrappers(argv).index,
  /** The same over all commands of a line: one may carry what another runs. */
  crossCommandBlocker: (argvs: readonly StaticArgv[], rawWords: readonly StaticArgv[]): string | undefined =>
    checkPowerShellArguments(argvs.flat(), rawWords.flat()) ?? undefined,
  lineAskReason: (command: PreparedShellCommand, cwd: string): string | undefined =>
    bashStaticFloor(command, cwd).ordinaryAsk,
  /** Why the line is not proven to be nothing but its literal words. */
  literalProofFailure(command: PreparedShellCommand, cwd: string): string | undefined {
    const { outcome, exactLiteralEvaluation, ordinaryAsk, sensitive, exfiltration } = bashStaticFloor(command, cwd);
    if (outcome === 'static-complete' || exactLiteralEvaluation) return undefined;
    return exfiltration ?? sensitive ?? ordinaryAsk;
  },
  isCommandWrapper: (word: string): boolean => {
    const name = normalizedProgramName(word);
    return isWrapperProgram(name) || name === 'eval';
  },
  /** Where the operands of the program at `index` begin, behind its own options. */
  argumentStart: (argv: StaticArgv, index: number, memo?: LeadingOptionsMemo): number =>
    skipLeadingOptions(argv, index, memo),
  readsHeredocData: (program: string): boolean => DATA_READERS.has(normalizedProgramName(program)),
} as const;

export const shellFloorChecks = {
  isDestructiveText: (text: string): boolean => isDestructiveCommandText(text),
  /** Why no allow rule covers a command. */
  argvFloor: (argv: StaticArgv): string | undefined => {
    const { index } = analyseWrappers(argv);
    const heads = argv.slice(0, index + 1).map((word) => normalizedProgramName(word ?? ''));
    return heads.some((name) => PRIVILEGED.has(name)) ? 'command with the rights of another user' : undefined;
  },
} as const;

export const shellWordValues = {
  /** Only when the word is literal throughout. */
  literalValue: (word: ShellWord): string | undefined =>
    word.parts.every(({ kind }) => kind === 'literal') ? wordStaticValue(word) : undefined,
  staticValue: wordStaticValue,
  isLiteralData: ({ data }: ShellRedirect): boolean => !data || data.parts.every(({ kind }) => kind === 'literal'),
} as const;

const WORK_LIMIT = 500_000;

/** Counts the steps of matching, so that a long line with many rules ends in a refusal and not in a standstill. */
export class ShellAnalysisWorkBudget {
  #left: number;

  constructor(limit = WORK_LIMIT) {
    this.#left = limit;
  }

  spend(steps = 1): void {
    this.#left -= steps;
    if (this.#left < 0) throw new ShellAnalysisError(WORK_LIMIT_REASON);
  }
}

export const shellAnalysisWorkBudget = (limit?: number): ShellAnalysisWorkBudget => new ShellAnalysisWorkBudget(limit);
