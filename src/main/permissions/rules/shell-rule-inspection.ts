/*
 * Walks the parsed statements of a Bash line and collects its simple commands, including those in
 * loops, function bodies and command substitutions, so that rules can be compared with each of
 * them. One Inspection holds the state: the visits to statements, commands, redirections and words
 * call one another recursively and append to shared lists, so its result may only be taken after
 * the walk. Objections go to the array that is passed down, which belongs either to one command or
 * to the whole line. A parser error, a failed analysis or too many tokens end the inspection
 * before the walk.
 */
import type {
  ShellCommandStatement,
  ShellRedirect,
  ShellStatement,
  ShellWord,
} from '../../shell-analysis/syntax/command-model.ts';
import type { PreparedShellCommand, StaticArgv } from '../../shell-analysis/contracts.ts';
import { ANALYSIS_LIMITS, TOKEN_LIMIT_REASON } from '../../shell-analysis/limits.ts';
import { shellRuleInspectionChecks as checks, shellWordValues as words } from '../../shell-analysis/rule-inspection.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { nestedStatements } from '../../shell-analysis/syntax/nested-statements.ts';

// Takes a Bash line apart into the commands that rules are compared with, and notes what of it no rule can see.

export interface InspectedCommand {
  /** Words whose value is only known when the line runs are absent. */
  readonly argv: StaticArgv;
  /** As written; absent where a word is more than its letters. */
  readonly rawWords: StaticArgv;
  readonly raw: string;
  /** Why no rule may allow the command. */
  readonly allowBlockers: readonly string[];
}

export type ShellRuleInspection =
  | { readonly ok: false; readonly reason: string }
  | {
      readonly ok: true;
      readonly commands: readonly InspectedCommand[];
      /** Why there may be commands that nobody sees here. */
      readonly hidden: readonly string[];
      /** Why it takes the running shell to know what the line does. */
      readonly ordinaryAsk?: string;
      /** Why no rule may allow the line. */
      readonly allowBlockers: readonly string[];
    };

const REDIRECTED = 'redirection is outside literal argv identity';

export function inspectShellCommandForRules(command: PreparedShellCommand, cwd: string): ShellRuleInspection {
  const { analysis, parserError } = command;
  if (parserError !== undefined) return { ok: false, reason: `shell parser failed: ${errorMessageOf(parserError)}` };
  if (!analysis.ok) return analysis;
  // A line with exactly the permitted number of tokens is still inspected.
  if (analysis.totalTokens > ANALYSIS_LIMITS.tokens) return { ok: false, reason: TOKEN_LIMIT_REASON };
  const inspection = new Inspection();
  inspection.statement(analysis.program);
  return inspection.result(command, cwd);
}

class Inspection {
  readonly #commands: InspectedCommand[] = [];
  readonly #hidden: string[] = [];
  readonly #lineBlockers: string[] = [];
  #ordinaryAsk: string | undefined;

  /**
   * Call it once, after the walk: the cross-command check compares all collected commands with
   * each other, and a second call would add its blocker again. A reason found during the walk
   * takes precedence over the one that is asked for the line as a whole.
   */
  result(command: PreparedShellCommand, cwd: string): ShellRuleInspection {
    const commands = this.#commands;
    const blocker = checks.crossCommandBlocker(
      commands.map(({ argv }) => argv),
      commands.map(({ rawWords }) => rawWords),
    );
    if (blocker !== undefined) this.#lineBlockers.push(blocker);
    const ordinaryAsk = this.#ordinaryAsk ?? checks.lineAskReason(command, cwd);
    return { ok: true, commands, hidden: this.#hidden, ordinaryAsk, allowBlockers: this.#lineBlockers };
  }

  statement(statement: ShellStatement): void {
    switch (statement.kind) {
      case 'command':
        return this.#command(statement);
      case 'for':
        // The values of a loop belong to no single command, so what is wrong with them counts
        // against the line.
        for (const value of statement.values ?? []) this.#word(value, this.#lineBlockers);
        return this.statement(statement.body);
      case 'function':
        this.#lineBlockers.push('function definition');
        return this.statement(statement.body);
      case 'redirected':
        return this.#redirected(statement);
      case 'unsupported':
        // The reason is noted as hidden, but a redirected body that comes with the statement is
        // still walked, so that deny and ask rules get to see the commands in it.
        this.#hide(statement.reason, this.#lineBlockers);
        return statement.redirected && this.#redirected(statement.redirected);
      case 'sequence':
      case 'pipeline':
      case 'and':
      case 'or':
      case 'if':
      case 'while':
      case 'subshell':
      case 'background':
      case 'negate':
        return nestedStatements(statement).forEach((each) => this.statement(each));
    }
  }

  #redirected({ body, redirects }: { body: ShellStatement; redirects: readonly ShellRedirect[] }): void {
    // These redirections hold for everything in the body, which may be several commands, hence the
    // line carries the objection.
    this.#redirects(redirects, this.#lineBlockers);
    this.statement(body);
  }

  #command(command: ShellCommandStatement): void {
    const { assignments, source } = command;
    // "A=1 make" has a program and keeps its objections to itself; "A=1" alone has none, so they
    // go to the line and no command is collected.
    const isProgram = command.words.length > 0;
    // What has no program is no command that could carry its own objections.
    const blockers = isProgram ? [] : this.#lineBlockers;
    if (assignments.length > 0) {
      blockers.push(isProgram ? 'command-scoped environment assignment' : 'environment assignment');
    }
    this.#redirects(command.redirects, blockers);
    for (const word of command.words) this.#word(word, blockers);
    for (const { value, elements = [] } of assignments)
      for (const word of [value, ...elements]) this.#word(word, blockers);
    if (!isProgram) return;

    // Unknown words stay in the array as undefined, so that positions in argv, rawWords and
    // command.words agree.
    const argv = command.words.map(words.staticValue);
    const hidden = checks.hiddenReason(command);
    if (hidden !== undefined) this.#hide(hidden, blockers);
    // Only the first reason of the line is kept; once there is one, later commands are not even
    // asked. Within a command, the wrappers speak before the arguments.
    this.#ordinaryAsk ??= checks.analyseWrappers(argv).ordinaryAsk ?? checks.argvAskReason(argv);
    const program = checks.programIndex(argv);
    // With "$X a" nobody knows which program runs, so the command counts as hidden too. An index
    // equal to the length of argv means that no program word was found behind the wrappers, and
    // that is not reported as a dynamic name.
    if (argv[0] === undefined) this.#hide('dynamic program name', blockers);
    else if (program < argv.length && argv[program] === undefined) {
      this.#hide('dynamic program name behind a wrapper', blockers);
    }
    const rawWords = command.words.map((word) =>
      words.literalValue(word) === undefined ? undefined : word.source.raw,
    );
    // Commands inside a substitution were collected while the words were visited, so for "echo
    // $(date)" the list holds date before echo.
    this.#commands.push({ argv, rawWords, raw: source.raw, allowBlockers: blockers });
  }

  #redirects(redirects: readonly ShellRedirect[], blockers: string[]): void {
    if (redirects.length > 0) blockers.push(REDIRECTED);
    for (const redirect of redirects) {
      const { target, data, effect, descriptor } = redirect;
      if (target) this.#word(target, blockers);
      if (data && !words.isLiteralData(redirect)) this.#word(data, blockers);
      // A write to /dev/null, or one with a descriptor, gets no second objection; the general one
      // for redirection has already been noted.
      const isDiscarded = target !== undefined && words.staticValue(target) === '/dev/null';
      if (effect === 'write' && !descriptor && !isDiscarded) blockers.push('write redirection');
    }
  }

  /**
   * Looks for whatever keeps a word from being plain text. In "echo $(rm x)" echo gets the
   * objection about substitution, while "rm x" is walked as a statement and becomes a command of
   * its own, with its own blockers. An unknown part goes against the line instead, as commands may
   * be concealed in it that belong to no collected one.
   */
  #word(word: ShellWord, blockers: string[]): void {
    if (words.literalValue(word) === undefined) blockers.push('non-literal argument');
    for (const part of word.parts) {
      if (part.kind === 'parameter-choice') this.#word(part.operand, blockers);
      else if (part.kind === 'unknown') this.#hide(part.reason, this.#lineBlockers);
      else if (part.kind === 'substitution') {
        blockers.push('command substitution');
        this.statement(part.body);
      }
    }
  }

  /**
   * Records a reason in three places: as hidden, as a blocker of the command or line, and as the
   * ask reason unless an earlier one stands.
   */
  #hide(reason: string, blockers: string[]): void {
    this.#hidden.push(reason);
    blockers.push(reason);
    this.#ordinaryAsk ??= reason;
  }
}
