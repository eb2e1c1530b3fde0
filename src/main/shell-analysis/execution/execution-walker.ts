// Follows a command line statement by statement, with a working directory and variables, and shows every command, word
// and path on the way. Where the text leaves open how it goes on, every way is followed. What cannot be established is
// an unresolved state: the visitor decides whether the walk goes on behind it.
import { comparisonArithmetic } from './arithmetic-evaluation.ts';
import type {
  ShellCommandAnalysis,
  ShellCommandStatement,
  ShellDialect,
  ShellRedirect,
  ShellStatement,
  ShellWord,
} from '../syntax/command-model.ts';
import { stripCommandWrappers } from '../programs/command-wrappers.ts';
import type { ProjectedState, ShellCommandContext, ShellExecutionVisitor, ShellWalkOptions } from '../contracts.ts';
import { isBuiltinOf, refusedEnvironmentName } from './execution-rules.ts';
import { ShellState } from './shell-state.ts';
import { type ExpansionHost, PROCESS_STREAM, WordExpansion } from './word-expansion.ts';
import { CommandEffects, SETTING_BUILTINS } from './command-effects.ts';
import { resolveShellExecutionState } from './execution-state.ts';
import { afterEach, mergeOutcomes, opposite, type Outcome, type Status, statusOf, withoutJump } from './outcomes.ts';
import { WalkEnded, WalkReport } from './walk-report.ts';
import { TOKEN_LIMIT_REASON, WALK_LIMIT_REASONS, WALK_LIMITS } from '../limits.ts';
import { hasPathSeparator } from '../programs/program-names.ts';
import { ShellAnalysisError } from '../shell-analysis-error.ts';
import { analyzeShellSource } from '../syntax/shell-parser.ts';
import { literalWord, wordStaticValue } from '../syntax/shell-words.ts';

/** How a command stands among others. */
interface Surroundings {
  /**
   * True for every stage of a pipeline but the first, and for all that stands inside such a stage.
   */
  fromPipe: boolean;
  pipeline?: readonly ShellStatement[];
  inputRedirect?: ShellRedirect | undefined;
}

/**
 * Used for a whole text and for the body of a substitution, neither of which takes over the pipe
 * or the input of what surrounds it.
 */
const ALONE: Surroundings = { fromPipe: false };

/** Shared by a text and everything nested in it. */
interface Work {
  /**
   * These counts only go up, and nested texts add to the same ones, so splitting work over many
   * nested shells does not get round a limit.
   */
  steps: number;
  tokens: number;
  loopRounds: number;
  /** Folders that the text makes: a later `cd` finds them. */
  madeFolders: Set<string>;
}

/**
 * A root text that was parsed before. Its analysis is used instead of parsing again, but its
 * tokens are counted all the same.
 */
export interface ParsedRoot {
  readonly command: string;
  readonly analysis: ShellCommandAnalysis;
}

/**
 * Follows one text. A statement takes a state and gives a list of outcomes, one for each way it
 * may have ended, each with its state, its status and possibly a jump. Statements that branch work
 * on copies, so one way does not see the changes of another. An `eval` or a nested shell gets an
 * ExecutionWalk of its own that shares the work counts and lies one level deeper.
 */
class ExecutionWalk {
  readonly #visitor: ShellExecutionVisitor;
  readonly #options: ShellWalkOptions;
  readonly #tokenLimit: number | undefined;
  readonly #work: Work;
  readonly #depth: number;
  readonly #report: WalkReport;
  readonly #effects: CommandEffects;
  /**
   * Names of the functions being walked at the moment, outermost first; a name met again here is a
   * recursion.
   */
  readonly #calls: string[] = [];
  /**
   * Set while the body of a backquote substitution is walked, and handed on to the walks inside
   * it.
   */
  #isBackquoted = false;

  constructor(
    visitor: ShellExecutionVisitor,
    options: ShellWalkOptions,
    tokenLimit: number | undefined,
    work: Work = { steps: 0, tokens: 0, loopRounds: 0, madeFolders: new Set() },
    depth = 0,
  ) {
    this.#visitor = visitor;
    this.#options = options;
    this.#tokenLimit = tokenLimit;
    this.#work = work;
    this.#depth = depth;
    this.#report = new WalkReport(visitor, depth);
    this.#effects = new CommandEffects(this.#report, work.madeFolders);
  }

  walkText(text: string, state: ShellState, parsedRoot?: ParsedRoot): Outcome[] {
    // Checked before parsing, so text nested too deep costs nothing more.
    if (this.#depth >= WALK_LIMITS.depth) throw new ShellAnalysisError(WALK_LIMIT_REASONS.depth);
    const analysis = parsedRoot?.analysis ?? this.#parse(text, state.dialect);
    if (!analysis.ok) {
      // If the visitor lets the walk go on, the text counts as run with an unknown status and
      // leaves the state as it was.
      this.#report.unresolved(new ShellAnalysisError(analysis.reason));
      return [{ state, status: 'unknown' }];
    }
    this.#visitor.analysisTokens?.(analysis.totalTokens);
    // Adds up over all texts of the walk, so many small nested texts reach the limit just as one
    // large text does.
    this.#work.tokens += analysis.totalTokens;
    if (this.#work.tokens > (this.#tokenLimit ?? Infinity)) throw new ShellAnalysisError(TOKEN_LIMIT_REASON);
    return this.#run(analysis.program, state, ALONE);
  }

  #parse(text: string, dialect: ShellDialect): ShellCommandAnalysis {
    try {
      return analyzeShellSource(
        text,
        dialect,
        this.#tokenLimit === undefined ? undefined : { totalTokens: this.#tokenLimit },
      );
    } catch {
      // An exception of the parser becomes a failed analysis, which walkText reports in the same
      // way as text that the parser rejects.
      return { ok: false, reason: 'shell parser failed' };
    }
  }

  #run(statement: ShellStatement, state: ShellState, around: Surroundings): Outcome[] {
    // Counts every statement, also one that is walked again for another state, and so bounds the
    // growth that many outcomes cause.
    if (++this.#work.steps > WALK_LIMITS.steps) throw new ShellAnalysisError(WALK_LIMIT_REASONS.steps);
    switch (statement.kind) {
      case 'command':
        return this.#command(statement, state, around);
      case 'sequence': {
        // The first outcome stands for an empty sequence, which succeeds and changes nothing.
        let outcomes: Outcome[] = [{ state, status: 'success' }];
        for (const each of statement.statements) {
          outcomes = afterEach(outcomes, (outcome) => this.#run(each, outcome.state, around));
        }
        return outcomes;
      }
      case 'pipeline': {
        let status: Status = 'unknown';
        for (const [index, stage] of statement.statements.entries()) {
          // Each stage runs on a copy and the state from before is given back, so `echo a | read
          // x` leaves x alone. The status is that of the last stage.
          const inner = { ...around, fromPipe: index > 0 || around.fromPipe, pipeline: statement.statements };
          status = statusOf(this.#run(stage, state.copy(), inner));
        }
        return [{ state, status }];
      }
      case 'and':
      case 'or': {
        // For `a && b` a failed `a` skips `b`, a successful one leaves only the outcomes of `b`,
        // and an unknown one gives both: those of `b` and a failure with the state after `a`. For
        // `||` success and failure change places.
        const goesOn = statement.kind === 'and' ? 'success' : 'failure';
        return afterEach(this.#run(statement.left, state, around), (left) => {
          const right = left.status === opposite[goesOn] ? [] : this.#run(statement.right, left.state.copy(), around);
          return left.status === goesOn ? right : [...right, { state: left.state, status: opposite[goesOn] }];
        });
      }
      case 'subshell':
      case 'background': {
        const inner = this.#run(statement.body, state.copy(), around);
        // A subshell cannot change the state around it. A command sent to the background counts as
        // a success at once, however it may end.
        return [{ state, status: statement.kind === 'background' ? 'success' : statusOf(inner) }];
      }
      case 'negate':
        return this.#run(statement.body, state, around).map((outcome) => ({
          ...outcome,
          status: opposite[outcome.status],
        }));
      case 'if':
        // A condition of unknown status leads into both branches, each with a copy of the state
        // behind the condition.
        return afterEach(this.#run(statement.condition, state, around), (condition) => [
          ...(condition.status === 'failure' ? [] : this.#run(statement.consequent, condition.state.copy(), around)),
          ...(condition.status === 'success' ? [] : this.#run(statement.alternate, condition.state.copy(), around)),
        ]);
      case 'while':
        return this.#repeat(state, (current) => {
          const test = this.#run(statement.condition, current, around);
          // The status of the test that ends the loop. An unknown status does both: it leaves the
          // loop and runs the body.
          const ends = statement.until ? 'success' : 'failure';
          return {
            left: test.filter((outcome) => !outcome.jump && outcome.status !== opposite[ends]),
            body: afterEach(test, (outcome) =>
              outcome.status === ends ? [] : this.#run(statement.body, outcome.state.copy(), around),
            ),
          };
        });
      case 'for':
        return this.#for(statement, state, around);
      case 'function': {
        // Only the definition is stored; the body is walked when the function is called, with the
        // state of that moment.
        const next = state.copy();
        next.functions.set(statement.name, statement.body);
        return [{ state: next, status: 'success' }];
      }
      case 'redirected': {
        // Targets are resolved in the state before the body, so a `cd` inside the body does not
        // move them.
        this.#redirects(statement.redirects, state);
        return this.#run(statement.body, state, around);
      }
      case 'unsupported':
        this.#report.unresolved(new ShellAnalysisError(statement.reason, statement.source.raw));
        if (!statement.redirected) return [{ state, status: 'unknown' }];
        // Even if the statement as a whole is not supported, its redirections and body are still
        // shown, provided the visitor lets the walk continue. The last reading redirection becomes
        // the input of the body.
        this.#redirects(statement.redirected.redirects, state);
        return this.#run(statement.redirected.body, state, {
          ...around,
          inputRedirect:
            statement.redirected.redirects.findLast(({ effect }) => effect === 'read') ?? around.inputRedirect,
        });
    }
  }

  #for(statement: Extract<ShellStatement, { kind: 'for' }>, state: ShellState, around: Surroundings): Outcome[] {
    const start = state.copy();
    const words = statement.values ?? [];
    for (const word of words) this.#report.word(word);
    const fields = words.flatMap((word) =>
      this.#expansion(start)
        .fields(word)
        .map((field) => wordStaticValue(field)),
    );
    // Without a list the loop runs over the positional parameters, and these may themselves be
    // unknown.
    const values = statement.values === null ? start.positional : fields;
    const round = (current: ShellState, value: string | undefined) => {
      const next = current.copy();
      next.assign(statement.name, value);
      return this.#run(statement.body, next, around);
    };
    // One unknown field leaves the number of rounds open as well. The loop is then treated like a
    // `while` whose test is unknown: it may end before any round, and the variable has no known
    // value in the body.
    if (!values || values.includes(undefined)) {
      return this.#repeat(start, (current) => ({
        left: [{ state: current, status: 'unknown' }],
        body: round(current, undefined),
      }));
    }
    let outcomes: Outcome[] = [{ state: start, status: 'success' }];
    const ended: Outcome[] = [];
    for (const value of values) {
      // The count belongs to the whole walk, so nested loops use it up together: 10 outer rounds
      // of 10 inner ones take 110.
      if (++this.#work.loopRounds > WALK_LIMITS.loopRounds) throw new ShellAnalysisError(WALK_LIMIT_REASONS.loop);
      const results = afterEach(outcomes, (outcome) => round(outcome.state, value));
      // These ways are out of the loop and must not see the next value; `continue` only ends its
      // round and goes on with the rest.
      ended.push(...results.filter(({ jump }) => jump && jump !== 'continue'));
      outcomes = results.filter(({ jump }) => !jump || jump === 'continue').map(withoutJump);
    }
    return mergeOutcomes([
      ...outcomes,
      ...ended.map((outcome) => (outcome.jump === 'break' ? withoutJump(outcome) : outcome)),
    ]);
  }

  /** Runs a loop of unknown length until no round brings anything new. */
  #repeat(start: ShellState, round: (state: ShellState) => { left: Outcome[]; body: Outcome[] }): Outcome[] {
    // Keys of the states that a round has started from. With `x=1` and the body `x=a$x` the first
    // round gives `a1`. The second gives `aa1`, which joined with `a1` becomes unknown. The third
    // again gives an unknown x, whose key is already here, so the loop ends after three rounds.
    const seen = new Set<string>();
    const results: Outcome[] = [];
    let open = [start];
    for (let rounds = 0; open.length > 0; rounds++) {
      // A loop that does not settle is an error and not a partial result, since paths of later
      // rounds would be missing without notice.
      if (rounds > 16 || seen.size > WALK_LIMITS.states) throw new ShellAnalysisError(WALK_LIMIT_REASONS.loopStates);
      const next: ShellState[] = [];
      for (const state of open) {
        const key = state.key();
        if (seen.has(key)) continue;
        seen.add(key);
        // The round gets a copy, because the unchanged state is needed below to be joined with
        // what the body made of it.
        const { left, body } = round(state.copy());
        results.push(...left);
        for (const outcome of body) {
          // These leave more than the loop, so the jump stays on the outcome for whoever surrounds
          // it.
          if (outcome.jump === 'return' || outcome.jump === 'exit') results.push(outcome);
          else if (outcome.jump === 'break') results.push(withoutJump(outcome));
          // a value that changes from round to round is as good as unknown
          else next.push(rounds === 0 ? outcome.state : outcome.state.joined(state));
        }
      }
      open = next;
    }
    return mergeOutcomes(results);
  }

  #expansion(state: ShellState): WordExpansion {
    const host: ExpansionHost = {
      unicodeEscapes: this.#depth === 0 ? this.#options.unicodeEscapes : undefined,
      unresolved: (error) => this.#report.unresolved(error),
      // A substitution runs in a shell of its own: its commands are shown, but its changes stay in
      // the copy. The mark for backquotes is put back afterwards, so it does not spread to the
      // next word.
      substitution: (body, current, backquotes) => {
        const before = this.#isBackquoted;
        this.#isBackquoted ||= backquotes;
        this.#run(body, current.copy(), ALONE);
        this.#isBackquoted = before;
      },
    };
    return new WordExpansion(host, state);
  }

  #command(statement: ShellCommandStatement, state: ShellState, around: Surroundings): Outcome[] {
    // The words are reported as written, before expansion, so the visitor sees the text of the
    // line and not only its values.
    for (const word of [
      ...statement.words,
      ...statement.assignments.flatMap(({ value, elements = [] }) => [value, ...elements]),
      ...statement.redirects.flatMap(({ target, data }) => [target, data].filter((word) => word !== undefined)),
    ]) {
      this.#report.word(word);
    }
    // Expansion and assignment change this copy; the state passed in stays as it was for the
    // caller.
    const next = state.copy();
    const expansion = this.#expansion(next);
    const isTest = statement.testForm === 'double-bracket';
    // Comes before the assignments take effect, as in a shell: `A=1 echo $A` prints the old value
    // of A.
    const words = statement.words.flatMap((word) =>
      isTest ? [this.#testWord(word, expansion)] : expansion.fields(word),
    );
    const assigned = statement.assignments.map((assignment) => {
      const elements = assignment.elements?.flatMap((word) => expansion.fields(word));
      return { ...assignment, ...(elements && { elements }), text: expansion.text(assignment.value) };
    });
    const redirects = this.#redirects(statement.redirects, next);
    // Assignments without a command, or of a builtin such as `export`, stay in the shell. Those in
    // front of a command are left to #execute, which gives them to that command alone.
    if (statement.assignmentScope === 'current' || words.length === 0) {
      this.#assign(next, assigned, wordStaticValue(words[0] ?? literalWord('', statement.source)) === 'export');
      if (words.length === 0) return [{ state: next, status: 'success' }];
    }
    // A known text replaces its word, so later steps need no expansion of their own; an unknown
    // one keeps the word as written.
    const assignments = assigned.map(({ text, ...assignment }) => ({
      ...assignment,
      value: text.value === undefined ? assignment.value : literalWord(text.value, assignment.value.source),
    }));
    const node: ShellCommandStatement = { ...statement, words, assignments, redirects };
    const reason = comparisonArithmetic(node);
    if (reason) this.#report.unresolved(new ShellAnalysisError(reason, statement.source.raw));
    return this.#execute(node, statement, next, around);
  }

  /** Between double brackets nothing is split. */
  #testWord(word: ShellWord, expansion: WordExpansion): ShellWord {
    const { value, isNumber } = expansion.text(word);
    if (value !== undefined) return literalWord(value, word.source);
    // A value that is unknown but surely a number gets a part that names no variable, so the
    // arithmetic check that follows can tell it from open text.
    return isNumber ? { ...word, parts: [{ kind: 'arithmetic-data', variables: [] }] } : word;
  }

  #assign(
    state: ShellState,
    assignments: readonly {
      name: string;
      append: boolean;
      declarationOnly?: true;
      elements?: ShellWord[];
      text: { value: string | undefined; isNumber: boolean };
    }[],
    exports: boolean,
  ): void {
    for (const { name, append, declarationOnly, elements, text } of assignments) {
      if (refusedEnvironmentName(name))
        this.#report.unresolved(new ShellAnalysisError(`unsupported assignment: ${name}`));
      if (exports) state.exported.add(name);
      // `export A` marks the name and leaves its value alone; storing a value here would wipe what
      // is known.
      if (declarationOnly) continue;
      if (elements) {
        const values = elements.map((word) => wordStaticValue(word));
        // Appending leaves the whole array unknown, because the earlier elements are not put
        // together with the new ones.
        state.assignArray(name, append ? undefined : values);
      } else if (append) {
        // A name known to be unset counts as empty, while one without a known value makes the
        // result unknown. With x=`a`, `x+=b` gives `ab`.
        const before = state.unsetVariables.has(name) ? '' : state.variables.get(name);
        state.assign(name, before === undefined || text.value === undefined ? undefined : before + text.value);
      } else state.assign(name, text.value, text.isNumber);
    }
  }

  #redirects(redirects: readonly ShellRedirect[], state: ShellState): ShellRedirect[] {
    const expansion = this.#expansion(state);
    return redirects.map((redirect) => {
      // Text given inline stays one piece and is not split into fields. If it is not known, the
      // redirection is left as it was.
      if (redirect.data) {
        const { value } = expansion.text(redirect.data);
        return value === undefined ? redirect : { ...redirect, data: literalWord(value, redirect.data.source) };
      }
      if (!redirect.target) return redirect;
      const fields = expansion.fields(redirect.target);
      // The target has to be exactly one known field. `> $TWO` with the value `x y` gives two and
      // is reported as unresolved.
      const value = fields.length === 1 ? wordStaticValue(fields[0]!) : undefined;
      const { effect, target } = redirect;
      if (value === undefined) {
        this.#report.unresolvedRedirect(redirect, target);
        return redirect;
      }
      // A process stream is no file, so no path is shown, yet it still becomes the target.
      if (value !== PROCESS_STREAM) {
        const { cwd } = state;
        this.#report.redirect(redirect, target, state);
        this.#report.path({ value, candidate: target.source.raw, cwd, effect, kind: 'redirect' }, state);
      }
      return { ...redirect, target: literalWord(value, target.source) };
    });
  }

  #execute(
    node: ShellCommandStatement,
    original: ShellCommandStatement,
    state: ShellState,
    around: Surroundings,
  ): Outcome[] {
    const effective = stripCommandWrappers(node.words, node.assignments);
    const argv = effective.words.map((word) => wordStaticValue(word));
    const name = argv[0] ?? '';
    // Functions are found only by a bare name: a wrapper in front or a path separator leads past
    // them.
    const isPlain = effective.wrappers.length === 0 && !effective.unsupported;
    const body = isPlain && !hasPathSeparator(name) ? state.functions.get(name) : undefined;
    // `command` and `time` keep a builtin in this shell, whereas behind another wrapper the name
    // is no longer taken for a builtin. Without wrappers this is true.
    const runsInShell = effective.wrappers.every((wrapper) => wrapper === 'command' || wrapper === 'time');
    // What the command itself gets. Assignments in front of it go here, so `A=1 cmd` does not set
    // A for the next command.
    const exported = state.copy();
    if (node.assignmentScope === 'command') {
      for (const { name: variable, value } of node.assignments) {
        // `IFS= read -r x` only changes how `read` splits its line, so it is let through where IFS
        // is otherwise refused.
        const isSplitOfRead = variable === 'IFS' && SETTING_BUILTINS.has(name);
        if (refusedEnvironmentName(variable) && !isSplitOfRead) {
          this.#report.unresolved(
            new ShellAnalysisError(`unsupported environment assignment: ${variable}`, value.source.raw),
          );
        }
        exported.assign(variable, wordStaticValue(value));
        exported.exported.add(variable);
      }
    }
    const context: ShellCommandContext = {
      node,
      original,
      effective,
      argv,
      environment: state.variables,
      exportedEnvironment: exported.exportedEnvironment(),
      unsetVariables: [...exported.unsetVariables],
      cwd: state.cwd,
      dialect: state.dialect,
      builtin: runsInShell && !body && isBuiltinOf(name, state.dialect),
      functionCall: body !== undefined,
      definedFunctions: [...state.functions.keys()],
      recursiveFunction: body !== undefined && this.#calls.includes(name),
      backquote: this.#isBackquoted,
      fromPipe: around.fromPipe,
      ...(around.pipeline && { pipeline: around.pipeline }),
      ...inputOf(node, around),
      inspectNested: (text, dialect, projected) => this.#nested(text, dialect, exported, projected),
    };
    // The visitor sees the command before anything inside it is followed.
    this.#report.guarded(() => this.#visitor.command?.(context));
    if (body)
      return context.recursiveFunction
        ? [{ state, status: 'unknown' }]
        : this.#call(name, body, argv, exported, state, around);
    if (context.builtin && name === 'eval') return this.#evaluate(argv, state, context);
    // Programs carried by the command are walked before its own effects are worked out, so `env -C
    // src bash -c "cat x"` shows src/x first and the change of directory after it.
    this.#report.guarded(() => resolveShellExecutionState(context));
    return this.#effects.of(context, state);
  }

  #call(
    name: string,
    body: ShellStatement,
    argv: readonly (string | undefined)[],
    exported: ShellState,
    state: ShellState,
    around: Surroundings,
  ) {
    this.#calls.push(name);
    const inner = exported.copy();
    // The name is dropped: for `f q` the body sees `q` as `$1`.
    inner.positional = argv.slice(1);
    const outcomes = this.#run(body, inner, around);
    this.#calls.pop();
    return mergeOutcomes(
      outcomes.map((outcome) => {
        // The body runs in the same shell, so its variables and directory stay, but the parameters
        // of the caller come back.
        const after = outcome.state.copy();
        after.positional = state.positional;
        // Only `exit` goes on beyond the call; a `return` has reached its end here.
        return { state: after, status: outcome.status, ...(outcome.jump === 'exit' && { jump: 'exit' as const }) };
      }),
    );
  }

  /** The text runs in this very shell: what it changes stays. */
  #evaluate(argv: readonly (string | undefined)[], state: ShellState, context: ShellCommandContext): Outcome[] {
    const words = argv.slice(argv[1] === '--' ? 2 : 1);
    const open = words.indexOf(undefined);
    // One unknown word makes the whole text unknown, since the words are joined before they are
    // parsed.
    if (open >= 0) {
      this.#report.unresolved(
        new ShellAnalysisError('unresolved embedded program', context.effective.words[open + 1]?.source.raw),
      );
      return [{ state, status: 'unknown' }];
    }
    // The state itself is passed and the outcomes are given back, so after `eval "cd src"` the
    // next command stands in src.
    return this.#inner().walkText(words.join(' '), state);
  }

  /**
   * The list of calls starts empty in the new walk. A function that calls itself through `eval` is
   * therefore stopped by the depth and not by the check for recursion.
   */
  #inner(): ExecutionWalk {
    const walk = new ExecutionWalk(this.#visitor, this.#options, this.#tokenLimit, this.#work, this.#depth + 1);
    walk.#isBackquoted = this.#isBackquoted;
    return walk;
  }

  /**
   * The outcomes are dropped: another shell process cannot change the directory or the variables
   * of this one.
   */
  #nested(text: string, dialect: ShellDialect, state: ShellState, projected?: ProjectedState): void {
    this.#inner().walkText(text, state.nested(dialect, projected));
  }
}

/** The last redirection of standard input, of the command itself or of what it stands in. */
function inputOf(node: ShellCommandStatement, around: Surroundings): Pick<ShellCommandContext, 'inputRedirect'> {
  // The last one wins: in `cat < a < b` the input is b. `3< f` does not count, nor does a
  // redirection that only copies a descriptor.
  const own = node.redirects.findLast(
    ({ effect, fileDescriptor, descriptor }) =>
      !descriptor && (fileDescriptor === 0 || (effect === 'read' && fileDescriptor === undefined)),
  );
  const inputRedirect = own ?? around.inputRedirect;
  return inputRedirect ? { inputRedirect } : {};
}

/**
 * The entry point. It returns nothing: all findings go to the visitor during the walk, and what
 * ends the walk early is thrown.
 */
export function walkShellExecution(
  text: string,
  cwd: string | null,
  options: ShellWalkOptions,
  visitor: ShellExecutionVisitor,
  tokenLimit?: number,
  parsedRoot?: ParsedRoot,
): void {
  const walk = new ExecutionWalk(visitor, options, tokenLimit);
  const state = ShellState.start(options.dialect, cwd, options.environment);
  try {
    walk.walkText(text, state, parsedRoot);
  } catch (error) {
    // WalkEnded only serves to leave the nested walks; the caller gets the reason that it carries.
    throw error instanceof WalkEnded ? error.reason : error;
  }
}
