import type { PathEffect, PathKind, RedirectState, ShellExecutionVisitor } from '../contracts.ts';
import { isAnalysisLimitError, NESTED_PREFIX, ShellAnalysisError } from '../shell-analysis-error.ts';
import type { ShellRedirect, ShellWord } from '../syntax/command-model.ts';
import type { ShellState } from './shell-state.ts';

// What the walk shows its visitor, and the visitor's say in whether it goes on behind something unresolved.

/** Carries an unresolved state past the handlers on its way out. */
export class WalkEnded extends Error {
  readonly reason: ShellAnalysisError;

  constructor(reason: ShellAnalysisError) {
    super(reason.message);
    this.reason = reason;
  }
}

export interface ShownPath {
  value: string;
  candidate: string;
  cwd: string | null;
  effect: PathEffect;
  kind?: PathKind | undefined;
  isDeleted?: boolean;
}

export class WalkReport {
  readonly #visitor: ShellExecutionVisitor;
  readonly #depth: number;

  constructor(visitor: ShellExecutionVisitor, depth: number) {
    this.#visitor = visitor;
    this.#depth = depth;
  }

  /** Says how deep in the text the error arose. */
  #shown({ message, operand }: ShellAnalysisError): ShellAnalysisError {
    return new ShellAnalysisError(NESTED_PREFIX.repeat(this.#depth) + message, operand);
  }

  /** Returns when the visitor goes on behind the error; a limit always ends the walk. */
  unresolved(error: ShellAnalysisError): void {
    const shown = this.#shown(error);
    if (isAnalysisLimitError(error) || this.#visitor.unresolvedState?.(shown) !== true) throw new WalkEnded(shown);
  }

  /** What a callback throws is an unresolved state when it says so. */
  guarded(run: () => void): void {
    try {
      run();
    } catch (error) {
      if (!(error instanceof ShellAnalysisError)) throw error;
      this.unresolved(error);
    }
  }

  word(word: ShellWord): void {
    this.guarded(() => this.#visitor.word?.(word));
    for (const part of word.parts) if (part.kind === 'parameter-choice') this.word(part.operand);
  }

  path({ value, candidate, cwd, effect, kind, isDeleted = false }: ShownPath, state: ShellState): void {
    const show = (shown: string) =>
      this.guarded(() =>
        isDeleted && this.#visitor.deletedPath
          ? this.#visitor.deletedPath(shown, candidate, cwd)
          : this.#visitor.path?.(shown, candidate, cwd, effect, kind),
      );
    show(value);
    const behindLinks = state.throughLinks(value);
    if (behindLinks !== undefined) show(behindLinks);
  }

  redirect({ effect, source }: ShellRedirect, target: ShellWord, state: RedirectState): void {
    this.guarded(() => this.#visitor.resolvedRedirect?.(target, source, effect, state));
  }

  unresolvedRedirect({ effect, source }: ShellRedirect, target: ShellWord): void {
    const { raw } = target.source;
    const error = this.#shown(new ShellAnalysisError('unresolved redirect target', raw));
    if (this.#visitor.unresolvedPath?.(raw, source, effect, error, 'redirect') !== true) throw new WalkEnded(error);
  }

  unresolvedOperand(word: ShellWord, effect: PathEffect, kind?: PathKind): void {
    const { raw } = word.source;
    const error = this.#shown(new ShellAnalysisError(`${raw} is only known at run time: write the path itself`, raw));
    const goesOn =
      effect === 'write'
        ? this.#visitor.unresolvedPath?.(raw, word.source, effect, error, kind)
        : this.#visitor.unresolvedWord?.(word, error);
    if (goesOn !== true) throw new WalkEnded(error);
  }
}
