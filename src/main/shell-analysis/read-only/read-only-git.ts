// A command that is proven in advance to ask a repository something, and nothing more. It holds for one command in one
// folder; git then runs itself, on fixed words, without the settings of the user or of the agent.
import { execFileSync } from 'node:child_process';
import { lstatSync, realpathSync, statSync } from 'node:fs';
import { devNull } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { TOOL_TIMEOUT_POLICY } from '../../../shared/tool-timeout-policy.ts';
import { isNetworkPath, isPlainPath } from '../../workspace/path-form.ts';
import { bindVerifiedArgvProof, type VerifiedArgvProof } from '../floor/argv-proof.ts';
import type { ChildEnvironment } from '../shells/child-environment.ts';
import type { ShellCommandStatement } from '../syntax/command-model.ts';
import type { PreparedShellCommand } from '../contracts.ts';
import { SHELL_LITERAL_LIMITS } from '../limits.ts';
import { analyzePowerShell, type PowerShellAnalysis } from '../powershell/analysis.ts';
import { checkPowerShellArguments } from '../powershell/invocation.ts';
import { analyseShellCommand } from '../prepared-command.ts';
import { readOnlyGitArgv } from './read-only-git-arguments.ts';
import { inspectReadOnlyRepository, type ReadOnlyRepositoryState } from './read-only-git-repository.ts';
import { shellQuote } from '../../../shared/shell-quote.ts';
import { wordStaticValue } from '../syntax/shell-words.ts';

/** Says nothing by itself. */
export type VerifiedCommandToken = Readonly<Record<never, never>>;

/**
 * All three fields together identify a command; a token answers only for the same text, dialect
 * and resolved folder.
 */
export interface VerifiedCommandRequest {
  readonly command: string;
  readonly dialect: 'bash' | 'powershell';
  readonly cwd: string;
}

/**
 * Everything needed to run the command without going back to the requested text: a resolved
 * program, its fixed words and what its environment must hold.
 */
export interface VerifiedCommandPlan {
  readonly executable: string;
  readonly args: readonly string[];
  /**
   * These values win over inherited ones of the same name, whatever the case of the letters.
   */
  readonly environment: Readonly<Record<string, string>>;
  /**
   * Filters the inherited environment before the fixed values are laid over it. A plan without it
   * only loses the loader variables.
   */
  readonly prepareEnvironment?: (inherited: ChildEnvironment) => ChildEnvironment;
  /** The folder is still one to work in. */
  readonly available?: () => boolean;
  /** After the run: why its answer cannot be trusted. */
  readonly resultRefusal?: () => string | undefined;
  /**
   * Bound to the parsed statement or handed to the PowerShell analysis, so that the static check
   * of the same parse can rely on it.
   */
  readonly proof: VerifiedArgvProof;
}

interface VerifiedCommand {
  readonly identity: VerifiedCommandRequest;
  readonly parsed: PreparedShellCommand | PowerShellAnalysis;
  readonly plan: VerifiedCommandPlan;
}

/**
 * Keyed by the token object itself, so another empty object finds nothing, and an entry can be
 * collected together with its token.
 */
const commands = new WeakMap<VerifiedCommandToken, VerifiedCommand>();

const CHANGED = 'The repository changed while git was reading it. Run the command again.';
const GONE = 'Verified shell command is no longer available for this invocation';

/**
 * Runs the cheap tests on the text first and touches the disk only for a command that parsed into
 * fixed words. Undefined means "not proven" and covers every refusal alike; it does not say that
 * the command is harmful.
 */
export function prepareVerifiedReadOnlyCommand(
  request: VerifiedCommandRequest,
  { platform = process.platform }: { platform?: NodeJS.Platform } = {},
): VerifiedCommandToken | undefined {
  const { command, dialect, cwd } = request;
  if (command.length > SHELL_LITERAL_LIMITS.commandLength) return undefined;
  // The text must begin with git or bash as a whole word, after blanks at most. Both "gitk" and
  // "A=1 git log" end here, before any parsing.
  if (!/^[ \t]*(?:git|bash)(?:[ \t]|$)/.test(command)) return undefined;
  if (dialect === 'powershell' && platform !== 'win32') return undefined;
  const found = dialect === 'bash' ? planOfBash(command, cwd) : planOfPowerShell(command, cwd);
  if (!found) return undefined;
  const token: VerifiedCommandToken = Object.freeze({});
  // The identity is a frozen copy, so later changes to the caller's request do not reach it. Its
  // folder is resolved, which lets /a/../b match /b in a lookup.
  commands.set(token, { identity: Object.freeze({ ...request, cwd: resolve(cwd) }), ...found });
  return token;
}

type Planned = Pick<VerifiedCommand, 'parsed' | 'plan'>;

/**
 * Needs every word to have a value that is known without running the shell. In "git log $X" the
 * last word has none, so there is no plan.
 */
function planOfBash(command: string, cwd: string): Planned | undefined {
  const parsed = analyseShellCommand(command);
  const statement = onlyCommandOf(parsed);
  const argv = statement?.words.map((word) => wordStaticValue(word));
  if (!statement || !argv?.every((word) => word !== undefined)) return undefined;
  const plan = readOnlyCommandPlan(argv, cwd);
  if (!plan) return undefined;
  // The proof belongs to this very statement object, which is why the parse is returned with the
  // plan and not made again later.
  bindVerifiedArgvProof(statement, plan.proof);
  return { parsed, plan };
}

/**
 * The plan is made inside the callback, because the analysis takes the proof while it is still
 * running. The closure variable carries the plan out, and it is thrown away if the analysis
 * reports itself limited.
 */
function planOfPowerShell(command: string, cwd: string): Planned | undefined {
  let plan: VerifiedCommandPlan | undefined;
  const parsed = analyzePowerShell(command, (argv) => {
    plan = argv.every((word) => word !== undefined) ? readOnlyCommandPlan(argv, cwd) : undefined;
    return plan?.proof;
  });
  return plan && !parsed.analysisLimited ? { parsed, plan } : undefined;
}

/**
 * Accepts a program of exactly one simple command, with no assignment, redirect or test form
 * beside it. A failed parse counts as an empty program and is refused the same way.
 */
function onlyCommandOf({ analysis }: PreparedShellCommand): ShellCommandStatement | undefined {
  const [first, ...more] = analysis.ok ? analysis.program.statements : [];
  if (first?.kind !== 'command' || more.length > 0 || first.words.length === 0) return undefined;
  return first.assignments.length === 0 && first.redirects.length === 0 && !first.testForm ? first : undefined;
}

/**
 * Both dialects come through here, and the PowerShell argument check applies to both. Words that
 * are not an accepted git question fall through to the literal evaluation, which has no entry for
 * git and so refuses "git push".
 */
export function readOnlyCommandPlan(argv: readonly string[], cwd: string): VerifiedCommandPlan | undefined {
  if (checkPowerShellArguments(argv)) return undefined;
  const words = readOnlyGitArgv(argv);
  return words ? gitPlan(words, cwd) : literalEvaluationPlan(argv);
}

/**
 * Looks at the form of the path before the disk, so that on Windows a network path is turned down
 * without being contacted.
 */
const isWorkingFolder = (path: string): boolean =>
  isPlainPath(path) &&
  !(process.platform === 'win32' && isNetworkPath(path)) &&
  statSync(path, { throwIfNoEntry: false })?.isDirectory() === true;

/**
 * Fixed places in order of preference, so PATH has no say in which git runs. A platform that is
 * not listed has no candidates and gets no plan.
 */
const installations: Partial<Record<NodeJS.Platform, readonly string[]>> = {
  linux: ['/usr/bin/git', '/bin/git'],
  darwin: ['/Library/Developer/CommandLineTools/usr/bin/git', '/usr/bin/git'],
  win32: ['C:\\Program Files\\Git\\mingw64\\bin\\git.exe', 'C:\\Program Files\\Git\\cmd\\git.exe'],
};

/** A program that only the system can have put there. */
function trustedExecutable(paths: readonly string[] = []): string | undefined {
  for (const path of paths) {
    try {
      // Links are resolved first: owner and mode then describe the file that will run, and the
      // path returned is that of the same file.
      const real = realpathSync(path);
      const { uid, mode } = statSync(real);
      // Outside Windows the file must belong to root and be writable by neither group nor others.
      // Mode 0o755 gives 0 under the mask 0o022 and passes; 0o775 leaves 0o020 and the next path
      // is tried.
      if (process.platform === 'win32' || (uid === 0 && (mode & 0o022) === 0)) return real;
    } catch {
      // not installed there
    }
  }
  return undefined;
}

/**
 * Each step is a condition for the next: a folder to work in, an installed git, a repository whose
 * state can be read, and then a git that is new enough.
 */
function gitPlan(words: readonly string[], cwd: string): VerifiedCommandPlan | undefined {
  if (!isWorkingFolder(cwd)) return undefined;
  const executable = trustedExecutable(installations[process.platform]);
  const state = executable === undefined ? undefined : inspectReadOnlyRepository(cwd);
  if (executable === undefined || !state) return undefined;
  // Git treats an index file that does not exist as an empty index. Pointing it at an unused name
  // beside the executable keeps the repository's own index out of the answer, which is why the
  // name must be absent.
  const index = join(dirname(executable), '.qor-readonly-index');
  if (!isAbsent(index) || !isKnownGit(executable, state, index)) return undefined;
  const { gitDirectory, workTree, stateFingerprint } = state;
  return Object.freeze<VerifiedCommandPlan>({
    executable,
    args: Object.freeze([`--git-dir=${gitDirectory}`, `--work-tree=${workTree}`, ...words]),
    environment: Object.freeze(readOnlyGitEnvironment({}, state, index) as Record<string, string>),
    // Given the environment at hand when the command is about to run, whereas the field above
    // starts from nothing and holds the fixed values alone.
    prepareEnvironment: (inherited) => readOnlyGitEnvironment(inherited, state, index),
    available: () => isWorkingFolder(workTree),
    // Inspects the repository again and compares fingerprints. A repository that can no longer be
    // inspected yields undefined, which differs from the stored fingerprint and so counts as
    // changed too.
    resultRefusal: () =>
      inspectReadOnlyRepository(workTree)?.stateFingerprint === stateFingerprint ? undefined : CHANGED,
    proof: Object.freeze({ kind: 'static-complete', changesState: false }),
  });
}

function isAbsent(path: string): boolean {
  try {
    // Looks at the entry itself, so a link that leads nowhere still counts as present.
    return lstatSync(path, { throwIfNoEntry: false }) === undefined;
  } catch {
    // A path that cannot be examined is not taken for absent, and the plan is refused.
    return false;
  }
}

/**
 * Answers are kept per resolved path for the life of the process, refusals and failed probes
 * included, so a git that is replaced at the same path is not asked again.
 */
const gitVersionProbeCache = new Map<string, boolean>();
/** The first that can be told to leave the user's and the system's settings alone. */
const OLDEST = [2, 32] as const;

function isKnownGit(executable: string, state: ReadOnlyRepositoryState, index: string): boolean {
  const known = gitVersionProbeCache.get(executable);
  if (known !== undefined) return known;
  let isAccepted = false;
  try {
    const answer = execFileSync(executable, ['--version'], {
      cwd: dirname(executable),
      env: readOnlyGitEnvironment({ LANG: 'C', LC_ALL: 'C' }, state, index),
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'ignore'],
      timeout: TOOL_TIMEOUT_POLICY.windowsAclRequestMs,
      maxBuffer: 4096,
      windowsHide: true,
    });
    // "git version 2.39.5" gives 2 and 39 and is accepted; 2.31 is too old, while any 3.x passes
    // on its major number. If the text does not match, both become NaN, every comparison is false
    // and the answer is no.
    const [, major, minor] = /^git version (\d+)\.(\d+)/.exec(answer) ?? [];
    isAccepted = Number(major) > OLDEST[0] || (Number(major) === OLDEST[0] && Number(minor) >= OLDEST[1]);
  } catch {
    // one that does not answer is not asked again
  }
  gitVersionProbeCache.set(executable, isAccepted);
  return isAccepted;
}

/**
 * Matches whole names in any case: GIT_AUTHOR_NAME and LESSOPEN are removed, PATH and HOME stay.
 */
const READ_BY_GIT = /^(?:GIT_.*|LD_.*|DYLD_.*|PAGER|LESS.*|EDITOR|VISUAL|EMAIL|SSH_ASKPASS|XDG_CONFIG_HOME)$/i;

function readOnlyGitEnvironment(
  inherited: ChildEnvironment,
  { gitDirectory, workTree }: ReadOnlyRepositoryState,
  index: string,
): ChildEnvironment {
  // The filtered environment comes first, so the fixed values below replace anything of the same
  // name. HOME may stay because GIT_CONFIG_GLOBAL sends git to the null device for the user's
  // settings.
  return {
    ...Object.fromEntries(Object.entries(inherited).filter(([name]) => !READ_BY_GIT.test(name))),
    GIT_DIR: gitDirectory,
    GIT_WORK_TREE: workTree,
    GIT_CEILING_DIRECTORIES: workTree,
    GIT_DISCOVERY_ACROSS_FILESYSTEM: '0',
    GIT_REFERENCE_BACKEND: 'files',
    GIT_INDEX_FILE: index,
    GIT_CONFIG_NOSYSTEM: '1',
    GIT_CONFIG_GLOBAL: devNull,
    GIT_CONFIG_SYSTEM: devNull,
    GIT_ATTR_NOSYSTEM: '1',
    GIT_NO_LAZY_FETCH: '1',
    GIT_NO_REPLACE_OBJECTS: '1',
    GIT_OPTIONAL_LOCKS: '0',
    GIT_TERMINAL_PROMPT: '0',
    GIT_ALLOW_PROTOCOL: '',
    GIT_PROTOCOL_FROM_USER: '0',
    GIT_PAGER: '',
    GIT_TRACE: '0',
    GIT_TRACE2: '0',
    GIT_TRACE2_EVENT: '0',
    GIT_TRACE2_PERF: '0',
  };
}

/** Interpreters that are handed exactly one text. */
const evaluations = [
  {
    prefix: ['bash', '-c'],
    installations: { linux: ['/bin/bash', '/usr/bin/bash'], darwin: ['/bin/bash'] } as typeof installations,
    environment: { BASH_ENV: '', ENV: '' },
  },
] as const;

/**
 * For ['bash', '-c', 'ls; pwd'] the prefix has two words and the whole three, so the payload is
 * word 2, counted with the interpreter as word 0. "bash -c a b" has four words; its payload is
 * left empty and that is refused.
 */
export function literalEvaluationPlan(argv: readonly string[]): VerifiedCommandPlan | undefined {
  const entry = evaluations.find(({ prefix }) => prefix.every((word, index) => argv[index] === word));
  const payload = entry && argv.length === entry.prefix.length + 1 ? argv.at(-1)! : '';
  const executable = entry && trustedExecutable(entry.installations[process.platform]);
  // A NUL cannot be part of a process argument, so such a payload could not be handed over whole.
  if (!entry || executable === undefined || payload === '' || payload.includes('\0')) return undefined;
  return Object.freeze<VerifiedCommandPlan>({
    executable,
    args: Object.freeze(argv.slice(1)),
    environment: Object.freeze({ ...entry.environment }),
    proof: Object.freeze({ kind: 'literal-evaluation', payloadIndexes: [entry.prefix.length], changesState: false }),
  });
}

/**
 * A stored command joined with the text to run, which is built anew at each lookup.
 */
export interface VerifiedExecution extends VerifiedCommand {
  readonly executable: string;
  /** What the shell runs in place of the requested text. */
  readonly command: string;
}

export function lookupVerifiedShellCommand(
  token: VerifiedCommandToken | undefined,
  { command, dialect, cwd }: VerifiedCommandRequest,
): VerifiedExecution | undefined {
  const found = token && commands.get(token);
  const { identity, plan } = found ?? {};
  // The folder is resolved here as it was when the token was issued, so both sides have the same
  // form.
  const isSame = identity?.command === command && identity.dialect === dialect && identity.cwd === resolve(cwd);
  // Compares with false on purpose: a plan without this check, such as the one for bash -c, gives
  // undefined and stays valid.
  if (!found || !plan || !isSame || plan.available?.() === false) return undefined;
  const { executable, args } = plan;
  const words = [executable, ...args];
  // Each word is quoted, so the shell cannot expand or split it. PowerShell needs the ampersand,
  // since a quoted string alone is only a value there, and doubles inner quotes: it's becomes
  // 'it''s'.
  const text =
    dialect === 'bash'
      ? words.map(shellQuote).join(' ')
      : `& ${words.map((word) => `'${word.replaceAll("'", "''")}'`).join(' ')}`;
  return { ...found, executable, command: text };
}

export function verifiedReadOnlyCommandEnvironment(
  token: VerifiedCommandToken | undefined,
  invocation: VerifiedCommandRequest,
  inherited: ChildEnvironment,
): ChildEnvironment {
  // A command without a proof keeps its environment; the caller gets a copy that it may change.
  if (!token) return { ...inherited };
  const found = lookupVerifiedShellCommand(token, invocation);
  // A token that no longer fits must stop the run, because falling back to the inherited
  // environment would silently drop the protection.
  if (!found) throw new Error(GONE);
  const { prepareEnvironment, environment } = found.plan;
  const withoutLoader = () =>
    Object.fromEntries(Object.entries(inherited).filter(([name]) => !/^(?:LD|DYLD)_/i.test(name)));
  const base = prepareEnvironment?.(inherited) ?? withoutLoader();
  // Names are compared in lower case, as Windows does not tell them apart by case. An inherited
  // bash_env therefore goes, and only the plan's BASH_ENV remains.
  const fixed = new Set(Object.keys(environment).map((name) => name.toLowerCase()));
  const kept = Object.entries(base).filter(([name]) => !fixed.has(name.toLowerCase()));
  return { ...Object.fromEntries(kept), ...environment };
}
