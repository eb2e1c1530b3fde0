// Follows a command line statement by statement, with a working directory and variables, and shows every command, word
// and path on the way. Where the text leaves open how it goes on, every way is followed. What cannot be established is
// an unresolved state: the visitor decides whether the walk goes on behind it.
import { statSync } from 'node:fs';
import path from 'node:path';
import { comparisonArithmetic } from './arithmetic-evaluation.ts';
import type {
  ShellCommandAnalysis,
  ShellCommandStatement,
  ShellDialect,
  ShellRedirect,
  ShellStatement,
  ShellWord,
} from '../syntax/command-model.ts';
import { commandPaths } from '../paths/command-paths.ts';
import { stripCommandWrappers } from '../programs/command-wrappers.ts';
import type {
  PathEffect,
  PathKind,
  ProjectedState,
  ShellCommandContext,
  ShellExecutionVisitor,
  ShellWalkOptions,
} from '../contracts.ts';
import { isBuiltinOf, refusedEnvironmentName } from './execution-rules.ts';
import { ShellState } from './shell-state.ts';
import { type ExpansionHost, PROCESS_STREAM, WordExpansion } from './word-expansion.ts';
import { projectExecutionState, resolveShellExecutionState } from './execution-state.ts';
import { TOKEN_LIMIT_REASON, WALK_LIMIT_REASONS, WALK_LIMITS } from '../limits.ts';
import { commandName, hasPathSeparator } from '../programs/program-names.ts';
import { isAnalysisLimitError, NESTED_PREFIX, ShellAnalysisError } from '../shell-analysis-error.ts';
import { analyzeShellSource } from '../syntax/shell-parser.ts';
import { literalWord, wordStaticValue } from '../syntax/shell-words.ts';
import { parseTestCommand, type TestCommandForm } from './test-command.ts';

export { projectExecutionState, resolveShellExecutionState } from './execution-state.ts';

type Status = 'success' | 'failure' | 'unknown';
type Jump = 'break' | 'continue' | 'return' | 'exit';

interface Outcome {
  state: ShellState;
  status: Status;
  jump?: Jump;
}

/** How a command stands among others. */
interface Surroundings {
  fromPipe: boolean;
  pipeline?: readonly ShellStatement[];
  inputRedirect?: ShellRedirect | undefined;
}

const ALONE: Surroundings = { fromPipe: false };
const SETTING = new Set(['read', 'mapfile', 'readarray', 'getopts']);
const opposite = { success: 'failure', failure: 'success', unknown: 'unknown' } as const;

/** Shared by a text and everything nested in it. */
interface Work {
  steps: number;
  tokens: number;
  loopRounds: number;
  /** Folders that the text makes: a later `cd` finds them. */
  madeFolders: Set<string>;
}

export interface ParsedRoot {
  readonly command: string;
  readonly analysis: ShellCommandAnalysis;
}

class ExecutionWalk {
  readonly #visitor: ShellExecutionVisitor;
  readonly #options: ShellWalkOptions;
  readonly #tokenLimit: number | undefined;
  readonly #work: Work;
  readonly #depth: number;
  readonly #calls: string[] = [];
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
  }

  walkText(text: string, state: ShellState, parsedRoot?: ParsedRoot): Outcome[] {
    if (this.#depth >= WALK_LIMITS.depth) throw new ShellAnalysisError(WALK_LIMIT_REASONS.depth);
    const analysis = parsedRoot?.analysis ?? this.#parse(text, state.dialect);
    if (!analysis.ok) {
      this.#unresolved(new ShellAnalysisError(analysis.reason));
      return [{ state, status: 'unknown' }];
    }
    this.#visitor.analysisTokens?.(analysis.totalTokens);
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
      return { ok: false, reason: 'shell parser failed' };
    }
  }

  /** Says how deep in the text the error arose. */
  #shown({ message, operand }: ShellAnalysisError): ShellAnalysisError {
    return new ShellAnalysisError(NESTED_PREFIX.repeat(this.#depth) + message, operand);
  }

  /** Returns when the visitor goes on behind the error; a limit always ends the walk. */
  #unresolved(error: ShellAnalysisError): void {
    const shown = this.#shown(error);
    if (isAnalysisLimitError(error) || this.#visitor.unresolvedState?.(shown) !== true) throw new Ended(shown);
  }

  /** What a callback throws is an unresolved state when it says so. */
  #guarded(run: () => void): void {
    try {
      run();
    } catch (error) {
      if (!(error instanceof ShellAnalysisError)) throw error;
      this.#unresolved(error);
    }
  }

  #merge(outcomes: readonly Outcome[]): Outcome[] {
    if (outcomes.length < 2) return [...outcomes];
    const merged = new Map<string, Outcome>();
    for (const outcome of outcomes) {
      const key = `${outcome.jump ?? ''} ${outcome.state.key()}`;
      const found = merged.get(key);
      if (!found) merged.set(key, { ...outcome });
      else if (found.status !== outcome.status) found.status = 'unknown';
    }
    if (merged.size > WALK_LIMITS.states) throw new ShellAnalysisError(WALK_LIMIT_REASONS.states);
    return [...merged.values()];
  }

  /** Runs a statement behind each outcome that reaches it. */
  #after(outcomes: readonly Outcome[], next: (outcome: Outcome) => Outcome[]): Outcome[] {
    return this.#merge(outcomes.flatMap((outcome) => (outcome.jump ? [outcome] : next(outcome))));
  }

  #run(statement: ShellStatement, state: ShellState, around: Surroundings): Outcome[] {
    if (++this.#work.steps > WALK_LIMITS.steps) throw new ShellAnalysisError(WALK_LIMIT_REASONS.steps);
    switch (statement.kind) {
      case 'command':
        return this.#command(statement, state, around);
      case 'sequence': {
        let outcomes: Outcome[] = [{ state, status: 'success' }];
        for (const each of statement.statements) {
          outcomes = this.#after(outcomes, (outcome) => this.#run(each, outcome.state, around));
        }
        return outcomes;
      }
      case 'pipeline': {
        let status: Status = 'unknown';
        for (const [index, stage] of statement.statements.entries()) {
          const inner = { ...around, fromPipe: index > 0 || around.fromPipe, pipeline: statement.statements };
          status = statusOf(this.#run(stage, state.copy(), inner));
        }
        return [{ state, status }];
      }
      case 'and':
      case 'or': {
        const goesOn = statement.kind === 'and' ? 'success' : 'failure';
        return this.#after(this.#run(statement.left, state, around), (left) => {
          const right = left.status === opposite[goesOn] ? [] : this.#run(statement.right, left.state.copy(), around);
          return left.status === goesOn ? right : [...right, { state: left.state, status: opposite[goesOn] }];
        });
      }
      case 'subshell':
      case 'background': {
        const inner = this.#run(statement.body, state.copy(), around);
        return [{ state, status: statement.kind === 'background' ? 'success' : statusOf(inner) }];
      }
      case 'negate':
        return this.#run(statement.body, state, around).map((outcome) => ({
          ...outcome,
          status: opposite[outcome.status],
        }));
      case 'if':
        return this.#after(this.#run(statement.condition, state, around), (condition) => [
          ...(condition.status === 'failure' ? [] : this.#run(statement.consequent, condition.state.copy(), around)),
          ...(condition.status === 'success' ? [] : this.#run(statement.alternate, condition.state.copy(), around)),
        ]);
      case 'while':
        return this.#repeat(state, (current) => {
          const test = this.#run(statement.condition, current, around);
          const ends = statement.until ? 'success' : 'failure';
          return {
            left: test.filter((outcome) => !outcome.jump && outcome.status !== opposite[ends]),
            body: this.#after(test, (outcome) =>
              outcome.status === ends ? [] : this.#run(statement.body, outcome.state.copy(), around),
            ),
          };
        });
      case 'for':
        return this.#for(statement, state, around);
      case 'function': {
        const next = state.copy();
        next.functions.set(statement.name, statement.body);
        return [{ state: next, status: 'success' }];
      }
      case 'redirected': {
        this.#redirects(statement.redirects, state);
        return this.#run(statement.body, state, around);
      }
      case 'unsupported':
        this.#unresolved(new ShellAnalysisError(statement.reason, statement.source.raw));
        if (!statement.redirected) return [{ state, status: 'unknown' }];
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
    for (const word of words) this.#visitWord(word);
    const fields = words.flatMap((word) =>
      this.#expansion(start)
        .fields(word)
        .map((field) => wordStaticValue(field)),
    );
    const values = statement.values === null ? start.positional : fields;
    const round = (current: ShellState, value: string | undefined) => {
      const next = current.copy();
      next.assign(statement.name, value);
      return this.#run(statement.body, next, around);
    };
    if (!values || values.includes(undefined)) {
      return this.#repeat(start, (current) => ({
        left: [{ state: current, status: 'unknown' }],
        body: round(current, undefined),
      }));
    }
    let outcomes: Outcome[] = [{ state: start, status: 'success' }];
    const ended: Outcome[] = [];
    for (const value of values) {
      if (++this.#work.loopRounds > WALK_LIMITS.loopRounds) throw new ShellAnalysisError(WALK_LIMIT_REASONS.loop);
      const results = this.#after(outcomes, (outcome) => round(outcome.state, value));
      ended.push(...results.filter(({ jump }) => jump && jump !== 'continue'));
      outcomes = results.filter(({ jump }) => !jump || jump === 'continue').map(withoutJump);
    }
    return this.#merge([
      ...outcomes,
      ...ended.map((outcome) => (outcome.jump === 'break' ? withoutJump(outcome) : outcome)),
    ]);
  }

  /** Runs a loop of unknown length until no round brings anything new. */
  #repeat(start: ShellState, round: (state: ShellState) => { left: Outcome[]; body: Outcome[] }): Outcome[] {
    const seen = new Set<string>();
    const results: Outcome[] = [];
    let open = [start];
    for (let rounds = 0; open.length > 0; rounds++) {
      if (rounds > 16 || seen.size > WALK_LIMITS.states) throw new ShellAnalysisError(WALK_LIMIT_REASONS.loopStates);
      const next: ShellState[] = [];
      for (const state of open) {
        const key = state.key();
        if (seen.has(key)) continue;
        seen.add(key);
        const { left, body } = round(state.copy());
        results.push(...left);
        for (const outcome of body) {
          if (outcome.jump === 'return' || outcome.jump === 'exit') results.push(outcome);
          else if (outcome.jump === 'break') results.push(withoutJump(outcome));
          // a value that changes from round to round is as good as unknown
          else next.push(rounds === 0 ? outcome.state : outcome.state.joined(state));
        }
      }
      open = next;
    }
    return this.#merge(results);
  }

  #visitWord(word: ShellWord): void {
    this.#guarded(() => this.#visitor.word?.(word));
    for (const part of word.parts) if (part.kind === 'parameter-choice') this.#visitWord(part.operand);
  }

  #expansion(state: ShellState): WordExpansion {
    const host: ExpansionHost = {
      unicodeEscapes: this.#depth === 0 ? this.#options.unicodeEscapes : undefined,
      unresolved: (error) => this.#unresolved(error),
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
    for (const word of [
      ...statement.words,
      ...statement.assignments.flatMap(({ value, elements = [] }) => [value, ...elements]),
      ...statement.redirects.flatMap(({ target, data }) => [target, data].filter((word) => word !== undefined)),
    ]) {
      this.#visitWord(word);
    }
    const next = state.copy();
    const expansion = this.#expansion(next);
    const isTest = statement.testForm === 'double-bracket';
    const words = statement.words.flatMap((word) =>
      isTest ? [this.#testWord(word, expansion)] : expansion.fields(word),
    );
    const assigned = statement.assignments.map((assignment) => {
      const elements = assignment.elements?.flatMap((word) => expansion.fields(word));
      return { ...assignment, ...(elements && { elements }), text: expansion.text(assignment.value) };
    });
    const redirects = this.#redirects(statement.redirects, next);
    if (statement.assignmentScope === 'current' || words.length === 0) {
      this.#assign(next, assigned, wordStaticValue(words[0] ?? literalWord('', statement.source)) === 'export');
      if (words.length === 0) return [{ state: next, status: 'success' }];
    }
    const assignments = assigned.map(({ text, ...assignment }) => ({
      ...assignment,
      value: text.value === undefined ? assignment.value : literalWord(text.value, assignment.value.source),
    }));
    const node: ShellCommandStatement = { ...statement, words, assignments, redirects };
    const reason = comparisonArithmetic(node);
    if (reason) this.#unresolved(new ShellAnalysisError(reason, statement.source.raw));
    return this.#execute(node, statement, next, around);
  }

  /** Between double brackets nothing is split. */
  #testWord(word: ShellWord, expansion: WordExpansion): ShellWord {
    const { value, isNumber } = expansion.text(word);
    if (value !== undefined) return literalWord(value, word.source);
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
      if (refusedEnvironmentName(name)) this.#unresolved(new ShellAnalysisError(`unsupported assignment: ${name}`));
      if (exports) state.exported.add(name);
      if (declarationOnly) continue;
      if (elements) {
        const values = elements.map((word) => wordStaticValue(word));
        state.assignArray(name, append ? undefined : values);
      } else if (append) {
        const before = state.unsetVariables.has(name) ? '' : state.variables.get(name);
        state.assign(name, before === undefined || text.value === undefined ? undefined : before + text.value);
      } else state.assign(name, text.value, text.isNumber);
    }
  }

  #redirects(redirects: readonly ShellRedirect[], state: ShellState): ShellRedirect[] {
    const expansion = this.#expansion(state);
    return redirects.map((redirect) => {
      if (redirect.data) {
        const { value } = expansion.text(redirect.data);
        return value === undefined ? redirect : { ...redirect, data: literalWord(value, redirect.data.source) };
      }
      if (!redirect.target) return redirect;
      const fields = expansion.fields(redirect.target);
      const value = fields.length === 1 ? wordStaticValue(fields[0]!) : undefined;
      const { effect, target, source } = redirect;
      if (value === undefined) {
        const error = this.#shown(new ShellAnalysisError('unresolved redirect target', target.source.raw));
        if (this.#visitor.unresolvedPath?.(target.source.raw, source, effect, error, 'redirect') !== true)
          throw new Ended(error);
        return redirect;
      }
      if (value !== PROCESS_STREAM) {
        const { cwd, variables, unsetVariables, assigned } = state;
        this.#guarded(() =>
          this.#visitor.resolvedRedirect?.(target, source, effect, { cwd, variables, unsetVariables, assigned }),
        );
        this.#path(value, target.source.raw, state.cwd, effect, state, 'redirect');
      }
      return { ...redirect, target: literalWord(value, target.source) };
    });
  }

  #path(
    value: string,
    candidate: string,
    cwd: string | null,
    effect: PathEffect,
    state: ShellState,
    kind?: PathKind,
    isDeleted = false,
  ): void {
    const show = (shown: string) =>
      this.#guarded(() =>
        isDeleted && this.#visitor.deletedPath
          ? this.#visitor.deletedPath(shown, candidate, cwd)
          : this.#visitor.path?.(shown, candidate, cwd, effect, kind),
      );
    show(value);
    const behindLinks = state.throughLinks(value);
    if (behindLinks !== undefined) show(behindLinks);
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
    const isPlain = effective.wrappers.length === 0 && !effective.unsupported;
    const body = isPlain && !hasPathSeparator(name) ? state.functions.get(name) : undefined;
    const runsInShell = effective.wrappers.every((wrapper) => wrapper === 'command' || wrapper === 'time');
    const exported = state.copy();
    if (node.assignmentScope === 'command') {
      for (const { name: variable, value } of node.assignments) {
        const isSplitOfRead = variable === 'IFS' && SETTING.has(name);
        if (refusedEnvironmentName(variable) && !isSplitOfRead) {
          this.#unresolved(new ShellAnalysisError(`unsupported environment assignment: ${variable}`, value.source.raw));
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
    this.#guarded(() => this.#visitor.command?.(context));
    if (body)
      return context.recursiveFunction
        ? [{ state, status: 'unknown' }]
        : this.#call(name, body, argv, exported, state, around);
    if (context.builtin && name === 'eval') return this.#evaluate(argv, state, context);
    this.#guarded(() => resolveShellExecutionState(context));
    return this.#effects(context, state);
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
    inner.positional = argv.slice(1);
    const outcomes = this.#run(body, inner, around);
    this.#calls.pop();
    return this.#merge(
      outcomes.map((outcome) => {
        const after = outcome.state.copy();
        after.positional = state.positional;
        return { state: after, status: outcome.status, ...(outcome.jump === 'exit' && { jump: 'exit' as const }) };
      }),
    );
  }

  /** The text runs in this very shell: what it changes stays. */
  #evaluate(argv: readonly (string | undefined)[], state: ShellState, context: ShellCommandContext): Outcome[] {
    const words = argv.slice(argv[1] === '--' ? 2 : 1);
    const open = words.indexOf(undefined);
    if (open >= 0) {
      this.#unresolved(
        new ShellAnalysisError('unresolved embedded program', context.effective.words[open + 1]?.source.raw),
      );
      return [{ state, status: 'unknown' }];
    }
    return this.#inner().walkText(words.join(' '), state);
  }

  #inner(): ExecutionWalk {
    const walk = new ExecutionWalk(this.#visitor, this.#options, this.#tokenLimit, this.#work, this.#depth + 1);
    walk.#isBackquoted = this.#isBackquoted;
    return walk;
  }

  #nested(text: string, dialect: ShellDialect, state: ShellState, projected?: ProjectedState): void {
    this.#inner().walkText(text, state.nested(dialect, projected));
  }

  /** Shows the paths of a command, and what it leaves behind for the next one. */
  #effects(context: ShellCommandContext, state: ShellState): Outcome[] {
    const projected = projectExecutionState(context);
    for (const { value, word, cwd } of [...projected.executableHeads, ...projected.wrapperPaths]) {
      const isFolder = projected.wrapperCwds.some((folder) => folder.word === word);
      if (!isFolder) this.#path(value, word.source.raw, cwd, 'read', state, 'executable');
    }
    for (const { value, word, cwd } of projected.wrapperCwds)
      this.#path(value, word.source.raw, cwd, 'write', state, 'directory');
    if (projected.unsupported) return [{ state, status: 'unknown' }];
    const { argv, words } = projected;
    const name = commandName(argv[0] ?? '');
    const test = name === '[' || name === 'test' ? this.#test(context, projected.words, argv) : undefined;
    const paths = test?.paths ?? commandPaths({ argv, known: projected.knownArgv, slots: projected.slots, words });
    const isMoving = context.builtin && (name === 'cd' || name === 'pushd' || name === 'popd');
    const own = (isMoving ? [] : paths).map((found) => ({ ...found, word: words[found.index], cwd: projected.cwd }));
    for (const { value, word, cwd, effect, deleteIntent, refuseAfterCheck } of [...projected.outerPaths, ...own]) {
      const raw = word?.source.raw ?? value ?? '';
      if (value === undefined) this.#unresolvedOperand(word, raw, effect);
      else if (value !== PROCESS_STREAM) this.#path(value, raw, cwd, effect, state, undefined, deleteIntent);
      if (refuseAfterCheck) this.#unresolved(new ShellAnalysisError('unsupported configuration file', raw));
    }
    if (test) return [{ state, status: test.status }];
    this.#remember(name, argv, projected.cwd, state);
    return context.builtin ? this.#builtin(name, argv, words, state) : [{ state, status: knownStatus(name) }];
  }

  #unresolvedOperand(word: ShellWord | undefined, raw: string, effect: PathEffect): void {
    if (!word) return;
    const error = this.#shown(new ShellAnalysisError(openPath(raw), raw));
    if (effect === 'write') {
      if (this.#visitor.unresolvedPath?.(raw, word.source, effect, error) !== true) throw new Ended(error);
    } else if (this.#visitor.unresolvedWord?.(word, error) !== true) throw new Ended(error);
  }

  #test(context: ShellCommandContext, words: readonly ShellWord[], argv: readonly (string | undefined)[]) {
    const form: TestCommandForm = context.node.testForm ?? (argv[0] === '[' ? 'bracket' : 'test');
    const result = parseTestCommand(form, words, argv, context.dialect);
    if (!result.ok) {
      const { reason, operandIndex } = result.error;
      this.#unresolved(new ShellAnalysisError(reason, words[operandIndex ?? 0]?.source.raw));
      return { status: 'unknown' as const, paths: [] };
    }
    const { status, pathIndices } = result.expression;
    const paths = [...pathIndices].map((index) => ({
      index,
      value: argv[index],
      effect: 'read' as const,
      deleteIntent: false,
      refuseAfterCheck: false,
    }));
    // whether something is there tells nothing about what it holds: a name that is not known may be asked for
    return { status, paths: paths.filter(({ value }) => value !== undefined) };
  }

  /** Links and folders that later paths lead through. */
  #remember(name: string, argv: readonly (string | undefined)[], cwd: string | null, state: ShellState): void {
    const operands = argv.slice(1).filter((word) => word !== undefined && !word.startsWith('-')) as string[];
    const absolute = (target: string) =>
      path.isAbsolute(target) || cwd !== null ? path.resolve(cwd ?? '/', target) : undefined;
    if (name === 'mkdir' || name === 'git' || name === 'install') {
      for (const operand of operands) {
        const folder = absolute(operand);
        if (folder) this.#work.madeFolders.add(folder);
      }
    }
    if (!['ln', 'cp', 'mv', 'rsync'].includes(name) || operands.length === 0) return;
    const target = absolute(operands.length > 1 ? operands.at(-1)! : '.');
    if (!target) return;
    for (const source of operands.length > 1 ? operands.slice(0, -1) : operands) {
      const known = name === 'ln' ? source : state.links.get(absolute(source) ?? '');
      if (known === undefined) continue;
      state.links.set(target, known);
      state.links.set(path.join(target, path.basename(source)), known);
    }
  }

  #builtin(
    name: string,
    argv: readonly (string | undefined)[],
    words: readonly ShellWord[],
    state: ShellState,
  ): Outcome[] {
    const operands = argv.slice(1).filter((word) => !word?.startsWith('-') || word === '-');
    const names = operands.filter((word) => word !== undefined);
    switch (name) {
      case 'cd':
      case 'pushd': {
        const index = argv.findIndex((word, i) => i > 0 && (!word?.startsWith('-') || word === '-'));
        return this.#changeDirectory(name, index < 0 ? undefined : words[index], argv[index], state);
      }
      case 'popd': {
        const next = state.copy();
        next.changeDirectory(next.directoryStack.pop() ?? null);
        return [{ state: next, status: 'unknown' }];
      }
      case 'unset':
        for (const each of names) {
          if (argv.includes('-f')) state.functions.delete(each);
          else state.unset(each);
        }
        return [{ state, status: 'success' }];
      case 'set':
        if (argv.includes('--')) state.positional = argv.slice(argv.indexOf('--') + 1);
        else if (names.length > 0) state.positional = undefined;
        return [{ state, status: 'success' }];
      case 'shift':
        state.positional = state.positional?.slice(Number(names[0] ?? 1));
        return [{ state, status: 'unknown' }];
      case 'printf': {
        const at = argv[1] === '-v' ? argv[2] : undefined;
        if (at) state.assign(at, undefined);
        return [{ state, status: 'unknown' }];
      }
      case 'source':
      case '.':
        return [{ state, status: 'unknown' }];
      case 'break':
      case 'continue':
        if (names.length > 0) this.#unresolved(new ShellAnalysisError(`unsupported ${name} out of several loops`));
        return [{ state, status: 'unknown', jump: name }];
      case 'return':
      case 'exit':
        return [{ state, status: 'unknown', jump: name }];
      default:
        if (SETTING.has(name)) for (const each of names) state.assign(each, undefined);
        return [{ state, status: knownStatus(name) }];
    }
  }

  #changeDirectory(
    name: string,
    word: ShellWord | undefined,
    target: string | undefined,
    state: ShellState,
  ): Outcome[] {
    if (word && target === undefined) {
      const raw = word.source.raw;
      const error = this.#shown(new ShellAnalysisError(openPath(raw), raw));
      if (this.#visitor.unresolvedPath?.(raw, word.source, 'write', error, 'directory') !== true)
        throw new Ended(error);
    }
    const home = state.variables.get('HOME') ?? null;
    const chosen = !word ? home : target === '-' ? state.previousCwd : (target ?? null);
    const next = state.copy();
    if (name === 'pushd') next.directoryStack.push(state.cwd);
    if (chosen === null || (!path.isAbsolute(chosen) && state.cwd === null)) {
      next.changeDirectory(null);
      return [{ state: next, status: 'unknown' }];
    }
    if (word) this.#path(chosen, word.source.raw, state.cwd, 'write', state, 'directory');
    const folder = path.resolve(state.cwd ?? '/', chosen);
    next.changeDirectory(folder);
    if (this.#work.madeFolders.has(folder) || isFolder(folder)) return [{ state: next, status: 'success' }];
    // the folder may be missing, and then the line goes on where it was
    return [
      { state: next, status: 'success' },
      { state, status: 'failure' },
    ];
  }
}

/** Carries an unresolved state past the handlers on its way out. */
class Ended extends Error {
  readonly reason: ShellAnalysisError;

  constructor(reason: ShellAnalysisError) {
    super(reason.message);
    this.reason = reason;
  }
}

const openPath = (raw: string) => `${raw} is only known at run time: write the path itself`;

const withoutJump = ({ state, status }: Outcome): Outcome => ({ state, status });

function statusOf(outcomes: readonly Outcome[]): Status {
  const statuses = new Set(outcomes.map(({ status, jump }) => (jump ? 'unknown' : status)));
  return statuses.size === 1 ? [...statuses][0]! : 'unknown';
}

const knownStatus = (name: string): Status =>
  name === 'true' || name === ':' ? 'success' : name === 'false' ? 'failure' : 'unknown';

const isFolder = (folder: string): boolean => {
  try {
    return statSync(folder).isDirectory();
  } catch {
    return false;
  }
};

/** The last redirection of standard input, of the command itself or of what it stands in. */
function inputOf(node: ShellCommandStatement, around: Surroundings): Pick<ShellCommandContext, 'inputRedirect'> {
  const own = node.redirects.findLast(
    ({ effect, fileDescriptor, descriptor }) =>
      !descriptor && (fileDescriptor === 0 || (effect === 'read' && fileDescriptor === undefined)),
  );
  const inputRedirect = own ?? around.inputRedirect;
  return inputRedirect ? { inputRedirect } : {};
}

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
    throw error instanceof Ended ? error.reason : error;
  }
}

/** The names that other parts of the program use. */
export { projectExecutionState as resolveShellCommand } from './execution-state.ts';
export { walkShellExecution as walkShellProgram };
