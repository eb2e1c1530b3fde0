/*
 * Takes one command of the walk, reports the paths it touches and returns the outcomes from which
 * the next command goes on. `of` first reports what wrappers and executables use, then the
 * command's own paths, and after that applies what the command changes: links, made folders,
 * variables, positional words or the current folder. A change of folder goes to a copy of the
 * state, while the other changes are made in the state passed in. What cannot be settled goes to
 * the report as unresolved or ends in an unknown status.
 */
import { statSync } from 'node:fs';
import path from 'node:path';
import type { ShellCommandContext } from '../contracts.ts';
import { commandPaths } from '../paths/command-paths.ts';
import { commandName } from '../programs/program-names.ts';
import { ShellAnalysisError } from '../shell-analysis-error.ts';
import type { ShellWord } from '../syntax/command-model.ts';
import { projectExecutionState } from './execution-state.ts';
import { knownStatus, type Outcome } from './outcomes.ts';
import type { ShellState } from './shell-state.ts';
import { parseTestCommand, type TestCommandForm } from './test-command.ts';
import type { WalkReport } from './walk-report.ts';
import { PROCESS_STREAM } from './word-expansion.ts';

/** Builtins that set variables to what only the run knows. */
export const SETTING_BUILTINS: ReadonlySet<string> = new Set(['read', 'mapfile', 'readarray', 'getopts']);

/** Shows the paths of a command, and says what it leaves behind for the next one. */
export class CommandEffects {
  readonly #report: WalkReport;
  /** Folders that the text makes: a later `cd` finds them. */
  readonly #madeFolders: Set<string>;

  /**
   * The set is handed in and kept by reference, so its owner sees the folders added here. It is
   * not part of ShellState and so does not differ between outcomes.
   */
  constructor(report: WalkReport, madeFolders: Set<string>) {
    this.#report = report;
    this.#madeFolders = madeFolders;
  }

  of(context: ShellCommandContext, state: ShellState): Outcome[] {
    const projected = projectExecutionState(context);
    for (const { value, word, cwd } of [...projected.executableHeads, ...projected.wrapperPaths]) {
      // A word that names a wrapper's folder is reported by the next loop as a directory; without
      // this check it would appear a second time as an executable. Words are compared by identity,
      // so equal text elsewhere does not hide a path.
      const isFolder = projected.wrapperCwds.some((folder) => folder.word === word);
      if (!isFolder)
        this.#report.path({ value, candidate: word.source.raw, cwd, effect: 'read', kind: 'executable' }, state);
    }
    for (const { value, word, cwd } of projected.wrapperCwds)
      this.#report.path({ value, candidate: word.source.raw, cwd, effect: 'write', kind: 'directory' }, state);
    // Stands after the two loops so that the wrapper's own paths are reported even when the
    // command behind it cannot be followed.
    if (projected.unsupported) return [{ state, status: 'unknown' }];
    const { argv, words } = projected;
    const name = commandName(argv[0] ?? '');
    const test = name === '[' || name === 'test' ? this.#test(context, projected.words, argv) : undefined;
    // An empty list from a test that failed to parse is not nullish, so commandPaths does not step
    // in and guess at its operands.
    const paths = test?.paths ?? commandPaths({ argv, known: projected.knownArgv, slots: projected.slots, words });
    const isMoving = context.builtin && (name === 'cd' || name === 'pushd' || name === 'popd');
    // The paths of cd and pushd are left out because #changeDirectory reports the target itself,
    // as a directory.
    const own = (isMoving ? [] : paths).map((found) => ({ ...found, word: words[found.index], cwd: projected.cwd }));
    for (const { value, word, cwd, effect, deleteIntent, refuseAfterCheck } of [...projected.outerPaths, ...own]) {
      const raw = word?.source.raw ?? value ?? '';
      // A known value is reported as a path, an unknown one as an unresolved operand.
      // PROCESS_STREAM is neither and passes without a report.
      if (value !== undefined && value !== PROCESS_STREAM) {
        this.#report.path({ value, candidate: raw, cwd, effect, isDeleted: deleteIntent }, state);
      } else if (value === undefined && word) this.#report.unresolvedOperand(word, effect);
      // The path is shown first and the command is marked unresolved in addition, so the one
      // report does not replace the other.
      if (refuseAfterCheck) this.#report.unresolved(new ShellAnalysisError('unsupported configuration file', raw));
    }
    if (test) return [{ state, status: test.status }];
    this.#remember(name, argv, projected.cwd, state);
    return context.builtin ? this.#builtin(name, argv, words, state) : [{ state, status: knownStatus(name) }];
  }

  #test(context: ShellCommandContext, words: readonly ShellWord[], argv: readonly (string | undefined)[]) {
    const form: TestCommandForm = context.node.testForm ?? (argv[0] === '[' ? 'bracket' : 'test');
    const result = parseTestCommand(form, words, argv, context.dialect);
    if (!result.ok) {
      const { reason, operandIndex } = result.error;
      this.#report.unresolved(new ShellAnalysisError(reason, words[operandIndex ?? 0]?.source.raw));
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
    // Gives undefined for a relative path while the current folder is unknown; callers then record
    // nothing instead of resolving it against the root.
    const absolute = (target: string) =>
      path.isAbsolute(target) || cwd !== null ? path.resolve(cwd ?? '/', target) : undefined;
    if (name === 'mkdir' || name === 'git' || name === 'install') {
      // `mkdir -p a b` in /w adds /w/a and /w/b, so a later `cd a` has success as its only outcome
      // although the folder is not on disk yet.
      for (const operand of operands) {
        const folder = absolute(operand);
        if (folder) this.#madeFolders.add(folder);
      }
    }
    if (!['ln', 'cp', 'mv', 'rsync'].includes(name) || operands.length === 0) return;
    const target = absolute(operands.length > 1 ? operands.at(-1)! : '.');
    if (!target) return;
    for (const source of operands.length > 1 ? operands.slice(0, -1) : operands) {
      // For ln the source is what the link points to, kept as written. For cp, mv and rsync an
      // entry is made only if the source is itself a known link, which then lives on under the new
      // name.
      const known = name === 'ln' ? source : state.links.get(absolute(source) ?? '');
      if (known === undefined) continue;
      state.links.set(target, known);
      // The target may be a folder that exists, and then the link lands inside it. So `ln -s /etc
      // x` in /w records both /w/x and /w/x/etc.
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
        // Finds the first word that is no option; `-` counts as a target, and so does a word that
        // is not literal. An index of -1 means that no operand was written.
        const index = argv.findIndex((word, i) => i > 0 && (!word?.startsWith('-') || word === '-'));
        return this.#changeDirectory(name, index < 0 ? undefined : words[index], argv[index], state);
      }
      case 'popd': {
        const next = state.copy();
        // With nothing on the stack the folder becomes null, which means unknown, and later
        // relative paths cannot be resolved.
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
        // `set -- a b` makes the positional words a and b. Other operands make them unknown, while
        // plain options such as `set -e` leave them alone.
        if (argv.includes('--')) state.positional = argv.slice(argv.indexOf('--') + 1);
        else if (names.length > 0) state.positional = undefined;
        return [{ state, status: 'success' }];
      case 'shift':
        state.positional = state.positional?.slice(Number(names[0] ?? 1));
        return [{ state, status: 'unknown' }];
      case 'printf': {
        const at = argv[1] === '-v' ? argv[2] : undefined;
        // The text that printf builds is not worked out, so the variable stays set but its value
        // is unknown.
        if (at) state.assign(at, undefined);
        return [{ state, status: 'unknown' }];
      }
      case 'source':
      case '.':
        return [{ state, status: 'unknown' }];
      case 'break':
      case 'continue':
        // A jump carries no count of loops, so `break 2` is reported as unresolved and not
        // followed as if it were a plain `break`.
        if (names.length > 0)
          this.#report.unresolved(new ShellAnalysisError(`unsupported ${name} out of several loops`));
        return [{ state, status: 'unknown', jump: name }];
      case 'return':
      case 'exit':
        return [{ state, status: 'unknown', jump: name }];
      default:
        if (SETTING_BUILTINS.has(name)) for (const each of names) state.assign(each, undefined);
        return [{ state, status: knownStatus(name) }];
    }
  }

  #changeDirectory(
    name: string,
    word: ShellWord | undefined,
    target: string | undefined,
    state: ShellState,
  ): Outcome[] {
    if (word && target === undefined) this.#report.unresolvedOperand(word, 'write', 'directory');
    const home = state.variables.get('HOME') ?? null;
    // A missing word means plain `cd`, which goes home, whereas a word without a literal target
    // gives null. `cd -` takes the previous folder, itself null when unknown.
    const chosen = !word ? home : target === '-' ? state.previousCwd : (target ?? null);
    // The failure outcome below still needs the old folder, so the move must not be made in the
    // state passed in.
    const next = state.copy();
    if (name === 'pushd') next.directoryStack.push(state.cwd);
    if (chosen === null || (!path.isAbsolute(chosen) && state.cwd === null)) {
      next.changeDirectory(null);
      return [{ state: next, status: 'unknown' }];
    }
    if (word) {
      const { raw } = word.source;
      this.#report.path({ value: chosen, candidate: raw, cwd: state.cwd, effect: 'write', kind: 'directory' }, state);
    }
    // The fallback to the root has no influence on the result: with an unknown current folder,
    // only an absolute target gets past the check above.
    const folder = path.resolve(state.cwd ?? '/', chosen);
    next.changeDirectory(folder);
    if (this.#madeFolders.has(folder) || isFolder(folder)) return [{ state: next, status: 'success' }];
    // the folder may be missing, and then the line goes on where it was
    return [
      { state: next, status: 'success' },
      { state, status: 'failure' },
    ];
  }
}

/**
 * Looks at the disk at the time of the analysis and follows links. An error such as a missing
 * folder or a denied lookup gives false, so the caller keeps both outcomes.
 */
const isFolder = (folder: string): boolean => {
  try {
    return statSync(folder).isDirectory();
  } catch {
    return false;
  }
};
