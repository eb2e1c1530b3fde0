// Decides before a command runs whether every path that it reads or writes is allowed. In check mode the first
// violation ends it; in collect mode all paths are gathered, with the first reason why they may not be all.
import path from 'node:path';
import type { ShellWord, SourceSpan } from '../syntax/command-model.ts';
import { commandName } from '../programs/program-names.ts';
import type {
  AnalysisBudget,
  PathEffect,
  PathKind,
  RedirectState,
  ShellCommandContext,
  ShellExecutionVisitor,
  ShellPathViolation,
  ShellWalkOptions,
} from '../contracts.ts';
import { type ParsedRoot, walkShellExecution } from '../execution/execution-walker.ts';
import { ANALYSIS_LIMITS, TOKEN_LIMIT_REASON } from '../limits.ts';
import { checkWindowsNativePath } from './native-paths.ts';
import { createAdmissionMatcher, expandShellTildePaths } from './path-policy.ts';
import { canonicalizePolicyPath, createCachedCanonicalizer, resolveShellOperandPath } from './canonical.ts';
import { type ClassifiedPath, classifyPathEffect } from './path-effect.ts';
import { validateSandboxPath } from './file-admission.ts';
import { isVerifiedHostSkillScript } from './skill-scripts.ts';
import { findSensitiveTraversal, recursiveTraversalRefusal } from './recursive-traversal.ts';
import { isAnalysisLimitError, ShellAnalysisError } from '../shell-analysis-error.ts';
import { analyzeShellSource } from '../syntax/shell-parser.ts';
import { isStaticWord } from '../syntax/shell-words.ts';

export type CollectedShellPath = ClassifiedPath;

const POLICY = 'Shell path policy: ';
/** Opening these touches no file. */
const IGNORED = new Set(['/dev/null', '/dev/zero', '/dev/tty', '/dev/stdin', '/dev/stdout', '/dev/stderr']);

/**
 * Carries a violation out of the depth of the walk; checkShellCommandPaths catches it and returns
 * the violation.
 */
export class ShellPathViolationError extends Error {
  readonly violation: ShellPathViolation;

  constructor(violation: ShellPathViolation) {
    super(violation.reason);
    this.violation = violation;
  }
}

export interface PathTracking {
  dynamicWords: Set<ShellWord>;
  /** Write targets whose variables come from the host and are known. */
  boundTargets: Set<ShellWord>;
  commands: number;
  /**
   * Starts true and turns false for good at the first command other than a plain builtin `echo` or
   * `printf`.
   */
  simpleDataCommand: boolean;
}

const newTracking = (): PathTracking => ({
  dynamicWords: new Set(),
  boundTargets: new Set(),
  commands: 0,
  simpleDataCommand: true,
});

/** What collect mode gathers into, and what it shares with the analysis around it. */
export interface PathCollection {
  /**
   * Its presence, even as an empty list, switches to collect mode.
   */
  collected?: CollectedShellPath[];
  tracking?: PathTracking;
  parsedRoot?: ParsedRoot;
  /**
   * Counted up in place, so nested analyses that hold the same object draw on one total.
   */
  budget?: AnalysisBudget;
  rootAlreadyParsed?: boolean;
  onUnknownProtectedWrite?: (note: string) => void;
}

const DEFAULT_OPTIONS: ShellWalkOptions = { dialect: 'bash', environment: {} };

const sensitive = (candidate: string, pattern: string, target: string): ShellPathViolation => ({
  kind: 'sensitive-path',
  reason: `Sensitive path: command operand ${candidate} matches ${pattern}`,
  path: target,
  candidate,
});

/**
 * Order matters: the Windows spelling is judged first, then the patterns on the path as given and
 * as canonical, and only then the boundary. A secret inside the project is thus refused like one
 * outside, and a read that is not bound still has to pass the patterns. A `match` that is handed
 * in must be made for the same effect.
 */
export function checkCanonicalOperandPath(
  target: string,
  candidate: string,
  root: string,
  extraDirectories: readonly string[],
  effect: PathEffect,
  blockReadsOutsideWorkingDirectories: boolean,
  canonicalize: (target: string) => string = canonicalizePolicyPath,
  match = createAdmissionMatcher(effect),
): ShellPathViolation | null {
  const native = checkWindowsNativePath(target, candidate, effect, canonicalize);
  if (native) return native;
  const pattern = match(target) ?? match(canonicalize(target));
  if (pattern) return sensitive(candidate, pattern, target);
  if (effect === 'read' && (!blockReadsOutsideWorkingDirectories || isVerifiedHostSkillScript(target))) return null;
  const { allowed, reason } = validateSandboxPath(target, root, extraDirectories);
  return allowed ? null : { kind: 'sandbox-boundary', reason: `Sandbox: ${reason}`, path: target, candidate };
}

/** Why a command may not run in this folder; the reason begins with "Sensitive" when the folder holds secrets. */
export function checkWorkingDirectory(
  cwd: string,
  root: string,
  extraDirectories: readonly string[],
  canonicalize: (target: string) => string = canonicalizePolicyPath,
): string | null {
  // The folder is judged as a write target, since a command may write there without naming a path.
  const match = createAdmissionMatcher('write');
  const pattern = match(cwd) ?? match(canonicalize(cwd));
  if (pattern) return `Sensitive path: working directory ${cwd} matches ${pattern}`;
  const { allowed, reason } = validateSandboxPath(cwd, root, extraDirectories);
  return allowed ? null : `Sandbox: ${reason}`;
}

interface CheckPlace {
  command: string;
  cwd: string;
  root: string;
  extraDirectories: readonly string[];
  blockReads: boolean;
  options: ShellWalkOptions;
}

/**
 * Receives what the walk finds and keeps state for one command line, so an instance serves one
 * walk. In check mode a violation is thrown and ends the walk; in collect mode paths go into
 * `collected`, open questions into `unproven`, and the boolean answers tell the walk whether it
 * may go on. Limit errors are the exception: they are absorbed in neither mode, and the result
 * then names the limit.
 */
class PathCheck implements ShellExecutionVisitor {
  readonly #place: CheckPlace;
  readonly #collection: PathCollection;
  readonly #isCollecting: boolean;
  readonly #canonicalize = createCachedCanonicalizer();
  /**
   * Only successes are kept; a path that failed is tried again when it comes up again.
   */
  readonly #resolved = new Map<string, string>();
  readonly #classify: ReturnType<typeof classifyPathEffect> | undefined;
  readonly #matchers = { read: createAdmissionMatcher('read'), write: createAdmissionMatcher('write') };
  #reports = 0;
  /**
   * Holds the first reason; later ones do not replace it.
   */
  unproven: ShellPathViolation | null = null;

  constructor(place: CheckPlace, collection: PathCollection) {
    this.#place = place;
    this.#collection = collection;
    this.#isCollecting = collection.collected !== undefined;
    if (this.#isCollecting) this.#classify = classifyPathEffect(place.root);
  }

  analysisTokens(count: number): void {
    const { budget, rootAlreadyParsed } = this.#collection;
    // With `rootAlreadyParsed`, a report of 10 and then one of 5 add 5 to the budget, because the
    // first is taken to be the root's, counted before.
    if (!this.#isCollecting || !budget || (this.#reports++ === 0 && rootAlreadyParsed)) return;
    budget.tokens.count += count;
    if (budget.tokens.count > ANALYSIS_LIMITS.tokens) throw new ShellAnalysisError(TOKEN_LIMIT_REASON);
  }

  path(target: string, candidate: string, cwd: string | null, effect: PathEffect, kind?: PathKind): void {
    this.#check(target, candidate, cwd, effect, false, kind);
  }

  deletedPath(target: string, candidate: string, cwd: string | null): void {
    this.#check(target, candidate, cwd, 'write', true);
  }

  word(word: ShellWord): void {
    if (!isStaticWord(word)) this.#collection.tracking?.dynamicWords.add(word);
  }

  command(context: ShellCommandContext): void {
    const { tracking } = this.#collection;
    if (tracking) {
      tracking.commands++;
      const name = commandName(context.argv[0] ?? '');
      // `printf -v` sets a variable instead of printing, so it is no plain output.
      tracking.simpleDataCommand &&=
        context.builtin && (name === 'echo' || name === 'printf') && context.argv[1] !== '-v';
    }
    this.#checkTraversal(context);
  }

  /** A search over a whole tree reads the secrets that lie in it. */
  #checkTraversal({ argv, cwd, original }: ShellCommandContext): void {
    const traversal = cwd === null ? undefined : findSensitiveTraversal(argv, cwd, this.#canonicalize);
    if (!traversal) return;
    const reason = recursiveTraversalRefusal(original.source.raw, traversal.guidance);
    const violation: ShellPathViolation = { kind: 'sensitive-path', reason, path: traversal.folder };
    if (!this.#isCollecting) throw new ShellPathViolationError(violation);
    this.unproven ??= violation;
  }

  unresolvedState(error: Error & { operand?: string }): boolean {
    if (!this.#isCollecting || isAnalysisLimitError(error)) return false;
    this.#note('dynamic-path', error.message, error.operand);
    return true;
  }

  unresolvedWord(word: ShellWord, error: Error): boolean {
    if (!this.#isCollecting || isAnalysisLimitError(error)) return false;
    this.#note('dynamic-path', 'unresolved command operand', word.source.raw);
    return true;
  }

  resolvedRedirect(word: ShellWord, _source: SourceSpan, effect: PathEffect, state: RedirectState): void {
    if (effect !== 'write' || isStaticWord(word)) return;
    // A bound target is remembered for the verdict in collectShellCommandPaths; any other gets a
    // note that the host does not settle it.
    if (this.#isBoundByHost(word, state)) this.#collection.tracking?.boundTargets.add(word);
    else {
      const note = `The write target lacks a deterministic host environment binding: ${word.source.raw}`;
      this.#collection.onUnknownProtectedWrite?.(note);
    }
  }

  #isBoundByHost(word: ShellWord, { assigned }: RedirectState): boolean {
    const { environment } = this.#place.options;
    // With OUT in the environment, `> $OUT` is bound; after `OUT=y` in the same line the name is
    // in `assigned` and it is not. A part with an index or of another kind also fails. An empty
    // value counts as known, as only undefined is missing.
    return word.parts.every(
      (part) =>
        part.kind === 'literal' ||
        (part.kind === 'parameter' &&
          part.index === undefined &&
          !assigned.has(part.name) &&
          environment[part.name] !== undefined),
    );
  }

  unresolvedPath(text: string, _source: SourceSpan, effect: PathEffect, error?: Error, kind?: PathKind): boolean {
    if (error && isAnalysisLimitError(error)) return false;
    // A target of kind `directory` counts as a read while collecting, so an unknown one leaves no
    // note about a write.
    const seen = this.#isCollecting && kind === 'directory' ? 'read' : effect;
    if (seen === 'write') this.#collection.onUnknownProtectedWrite?.(`The write target may be protected: ${text}`);
    if (!this.#isCollecting) return false;
    this.#note('dynamic-path', 'unresolved redirect target', text);
    return true;
  }

  #note(kind: ShellPathViolation['kind'], reason: string, candidate?: string): void {
    this.unproven ??= { kind, reason: POLICY + reason, ...(candidate !== undefined && { candidate }) };
  }

  #refuse(violation: ShellPathViolation | null): void {
    if (violation) throw new ShellPathViolationError(violation);
  }

  /**
   * The heart of both modes. When checking, the text is judged before the file system is asked for
   * the target: Windows spellings, tilde homes and patterns on the written path. Then #resolve
   * follows the links; collecting records the result, checking judges the canonical path again. A
   * name without a pattern may lead to a secret, and a name with one may not resolve at all, so
   * neither judgement replaces the other.
   */
  #check(
    target: string,
    candidate: string,
    cwd: string | null,
    given: PathEffect,
    isDeleted: boolean,
    kind?: PathKind,
  ): void {
    const effect = this.#isCollecting && kind === 'directory' ? 'read' : given;
    if (IGNORED.has(target)) return;
    const match = this.#matchers[effect];
    if (!this.#isCollecting) {
      this.#refuse(checkWindowsNativePath(target, candidate, effect, this.#canonicalize));
      if (candidate === '~' || candidate.startsWith('~/')) {
        // HOME and the account may name different homes; a secret below one of them is enough to
        // refuse.
        for (const expansion of expandShellTildePaths(candidate)) {
          const pattern = match(this.#canonicalize(expansion));
          if (pattern) this.#refuse(sensitive(candidate, pattern, expansion));
        }
      }
    }
    // `C:x` depends on the folder that drive C was left in, so it ends the analysis in both modes.
    if (process.platform === 'win32' && /^[A-Za-z]:(?![/\\])/.test(target)) {
      throw new ShellAnalysisError('drive-relative command operand is unresolved', candidate);
    }
    if (cwd === null && !path.isAbsolute(target)) {
      if (effect === 'write') {
        this.#collection.onUnknownProtectedWrite?.("The write target's working directory is unresolved.");
      }
      if (!this.#isCollecting) throw new ShellAnalysisError('working directory is unresolved', candidate);
      this.#note('dynamic-path', 'working directory is unresolved', candidate);
      return;
    }
    // The root is used only beside an absolute target, since a relative one without a folder has
    // been dealt with above.
    const base = cwd ?? this.#place.root;
    // Joined as text to keep `..`: in `link/../x` it belongs to the folder that the link leads to,
    // and path.join would strike out both.
    const lexical = path.isAbsolute(target) ? target : `${base}/${target}`;
    const pattern = this.#isCollecting ? null : match(lexical);
    if (pattern) this.#refuse(sensitive(candidate, pattern, lexical));
    const canonical = this.#resolve(target, base, candidate, effect);
    if (canonical === undefined) return;
    if (this.#classify) {
      const record = this.#classify({ lexical, canonical, effect });
      this.#collection.collected!.push({ ...record, ...(isDeleted && { deleteIntent: true }) });
      return;
    }
    const { root, extraDirectories, blockReads } = this.#place;
    const canonicalize = this.#canonicalize;
    this.#refuse(
      checkCanonicalOperandPath(canonical, candidate, root, extraDirectories, effect, blockReads, canonicalize, match),
    );
  }

  /** Answers nothing when the path was dealt with on the way. */
  #resolve(target: string, base: string, candidate: string, effect: PathEffect): string | undefined {
    // JSON keeps the border between the two: base `/a` with `b/c` and base `/a/b` with `c` get
    // different keys.
    const key = JSON.stringify([base, target]);
    const known = this.#resolved.get(key);
    if (known !== undefined) return known;
    try {
      const canonical = resolveShellOperandPath(target, base);
      this.#resolved.set(key, canonical);
      return canonical;
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException;
      if (!code) throw error;
      if (code === 'ENAMETOOLONG') return undefined; // prose: no file can have such a name
      return this.#unresolvable(code, target, base, candidate, effect);
    }
  }

  #unresolvable(code: string, target: string, base: string, candidate: string, effect: PathEffect): string | undefined {
    if (!this.#isCollecting) {
      const reasons: Record<string, [ShellPathViolation['kind'], string]> = {
        ENETWORKSHAREPATH: ['sandbox-boundary', `network or device operand escapes the project: ${candidate}`],
        EUNRESOLVEDSHELLPATH: ['dynamic-path', `filesystem namespace is unresolved: ${candidate}`],
      };
      // A code outside the table becomes `invalid-path` with a reason that does not name the
      // cause.
      const [kind, reason] = reasons[code] ?? ['invalid-path', 'cannot resolve command operand'];
      throw new ShellPathViolationError({ kind, reason: POLICY + reason, path: target, candidate });
    }
    // Recorded by its text alone, and marked as an escape whatever the classification says.
    if (code === 'ENETWORKSHAREPATH') {
      const lexical = path.resolve(base, target);
      const record = this.#classify!({ lexical, canonical: path.normalize(lexical), effect });
      this.#collection.collected!.push({ ...record, projectEscape: true });
      return undefined;
    }
    // One leading slash but not two: `/usr/../bin/x` comes back as `/bin/x` and is classified like
    // a resolved path. Only this case returns a value; the others end with undefined, so #check
    // stops for them.
    const isGuestPath = this.#place.options.guestPosixPaths && /^\/(?!\/)/.test(target);
    if (code === 'EUNRESOLVEDSHELLPATH' && isGuestPath) return path.posix.normalize(target);
    this.#note('invalid-path', 'cannot resolve command operand', candidate);
    if (effect === 'write') {
      this.#collection.onUnknownProtectedWrite?.(`The write target's identity is unresolved: ${candidate}`);
    }
    return undefined;
  }
}

/** The first violation of a command line, or null. With `collection.collected` the paths are gathered instead. */
export function checkShellCommandPaths(
  command: string,
  cwd: string,
  root: string,
  extraDirectories: readonly string[],
  blockReadsOutsideWorkingDirectories: boolean,
  options: ShellWalkOptions = DEFAULT_OPTIONS,
  collection: PathCollection = {},
): ShellPathViolation | null {
  const isCollecting = collection.collected !== undefined;
  // The folder itself is judged first, as a command that names no path still runs in it.
  // Collecting refuses nothing here and starts at once.
  if (!isCollecting) {
    const native = checkWindowsNativePath(cwd, cwd, 'write');
    if (native) return native;
    const reason = checkWorkingDirectory(cwd, root, extraDirectories);
    // The start of the reason decides the kind, so the wording in checkWorkingDirectory cannot
    // change alone.
    if (reason)
      return { kind: reason.startsWith('Sensitive') ? 'sensitive-path' : 'sandbox-boundary', reason, path: cwd };
  }
  const blockReads = blockReadsOutsideWorkingDirectories;
  const check = new PathCheck({ command, cwd, root, extraDirectories, blockReads, options }, collection);
  try {
    const tokens = isCollecting ? ANALYSIS_LIMITS.tokens : ANALYSIS_LIMITS.checkTokens;
    walkShellExecution(command, cwd, options, check, tokens, collection.parsedRoot);
    // In check mode nothing sets this, so a walk that gets to its end answers null.
    return check.unproven;
  } catch (error) {
    if (error instanceof ShellPathViolationError) return error.violation;
    if (!(error instanceof ShellAnalysisError)) throw error;
    return {
      kind: isAnalysisLimitError(error) ? 'analysis-limit' : 'dynamic-path',
      reason: POLICY + error.message,
      ...(error.operand !== undefined && { candidate: error.operand }),
    };
  }
}

export interface CollectedShellPaths {
  paths: CollectedShellPath[];
  unproven: ShellPathViolation | null;
  /** Why a write may hit a protected file. */
  unknownProtectedWrite?: string;
  /** Nothing is open but targets that the environment of the host settles. */
  resolvedWriteTargetsOnly?: true;
}

/**
 * Passes the folder as root with no extra ones and with reads unbound, since collecting classifies
 * paths and does not hold them to a boundary. Starts from a budget of its own when none is given.
 */
export function collectShellCommandPaths(
  command: string,
  cwd: string,
  options: ShellWalkOptions = DEFAULT_OPTIONS,
  given: Pick<PathCollection, 'parsedRoot' | 'budget' | 'rootAlreadyParsed'> = {},
): CollectedShellPaths {
  const { budget = { tokens: { count: 0 }, depth: 0 }, rootAlreadyParsed = false } = given;
  const parsedRoot = given.parsedRoot ?? { command, analysis: parse(command) };
  // A budget already used up gives an empty list with a reason, which is not the same as a command
  // without paths. A depth equal to the limit is too much, a token count equal to it is not.
  if (budget.depth >= ANALYSIS_LIMITS.depth || budget.tokens.count > ANALYSIS_LIMITS.tokens) {
    return { paths: [], unproven: { kind: 'analysis-limit', reason: TOKEN_LIMIT_REASON } };
  }
  const paths: CollectedShellPath[] = [];
  const tracking = newTracking();
  let note: string | undefined;
  const unproven = checkShellCommandPaths(command, cwd, cwd, [], false, options, {
    collected: paths,
    tracking,
    parsedRoot,
    budget,
    rootAlreadyParsed,
    // The first note stays, even when several writes are open.
    onUnknownProtectedWrite: (text) => (note ??= text),
  });
  // The size is asked because `every` holds for an empty set: `echo a > b` would pass without it.
  // For `printf x > $OUT` with OUT known there is one command and one dynamic word, and that word
  // is among the bound targets, so the answer is yes.
  const isSettled =
    !unproven &&
    note === undefined &&
    tracking.commands > 0 &&
    tracking.simpleDataCommand &&
    tracking.dynamicWords.size > 0 &&
    [...tracking.dynamicWords].every((word) => tracking.boundTargets.has(word));
  return {
    paths,
    unproven,
    ...(note !== undefined && { unknownProtectedWrite: note }),
    ...(isSettled && { resolvedWriteTargetsOnly: true }),
  };
}

/**
 * A throw becomes a failed analysis, so that collecting can answer for it instead of failing here.
 */
function parse(command: string): ParsedRoot['analysis'] {
  try {
    return analyzeShellSource(command, 'bash', { totalTokens: ANALYSIS_LIMITS.tokens });
  } catch {
    return { ok: false, reason: 'shell parser failed' };
  }
}
