// Finds the shell that runs commands, and proves that it is the one that the analysis of commands has in mind.
import { execFileSync } from 'node:child_process';
import { win32 } from 'node:path';
import { CodedError } from '../../../shared/coded-error.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { win32SystemBinary } from '../../home/windows/system-binary.ts';
import { buildSafeChildEnv, type ChildEnvironment } from './child-environment.ts';
import { type ResolvedShell, shellPathForHostPath, type WindowsShellFlavor } from './shell-paths.ts';
import { shellQuote } from '../../../shared/shell-quote.ts';

export type ShellKind = 'posix' | 'bash';

export interface BashCapabilities {
  /** `$'\u...'` stands for the character itself. */
  unicodeEscapes: boolean;
  /** What `A=1 B=$A command` hands over as B: the new value of A, or the one from before. */
  prefixAssignmentRhs: 'sequential' | 'incoming';
}

export class ShellMismatchError extends CodedError {
  constructor(message: string, options?: ErrorOptions) {
    super('SHELL_MISMATCH', message, options);
    this.name = 'ShellMismatchError';
  }
}

export interface ShellHost {
  readonly platform: NodeJS.Platform;
  readonly run: (file: string, args: readonly string[], options?: { cwd?: string; env?: ChildEnvironment }) => string;
}

const PROBE_MS = 20_000;
const PROBE_BYTES = 4096;

const host: ShellHost = {
  platform: process.platform,
  run: (file, args, { cwd, env = buildSafeChildEnv() } = {}) =>
    execFileSync(file, args, {
      env,
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'pipe'],
      timeout: PROBE_MS,
      maxBuffer: PROBE_BYTES,
      windowsHide: true,
      ...(cwd !== undefined && { cwd }),
    }),
};

const OK = '__qor_shell_ok__';
const PROBES: Record<ShellKind, string> = {
  posix: `printf ${OK}`,
  // arrays and here-strings: other shells that go by the name have neither
  bash: `test -n "$BASH_VERSION" && values=(${OK}) && read -r value <<< "\${values[0]}" && printf "%s" "$value"`,
};

interface Candidate {
  readonly cmd: string;
  readonly option: '-c' | '-lc';
}

const candidate = (cmd: string, option: Candidate['option'] = '-c'): Candidate => ({ cmd, option });

export const windowsShellCandidates: readonly Candidate[] = [
  ...['C:\\Program Files\\Git', 'C:\\Program Files (x86)\\Git'].flatMap((folder) => [
    candidate(`${folder}\\usr\\bin\\sh.exe`),
    candidate(`${folder}\\bin\\bash.exe`, '-lc'),
  ]),
  candidate('sh'),
  candidate('bash', '-lc'),
];

const isBashName = ({ cmd }: Candidate) => /^bash(?:\.exe)?$/i.test(win32.basename(cmd));

/** Holds for the life of the process; a probe that ran out of time is tried again. */
const resolved = new Map<ShellKind, ResolvedShell | ShellMismatchError>();

export function resolveShell(kind: ShellKind = 'posix'): ResolvedShell {
  const known = resolved.get(kind);
  if (known instanceof Error) throw known;
  if (known) return known;
  try {
    const shell = findShell(kind, host);
    resolved.set(kind, shell);
    return shell;
  } catch (error) {
    const isLate = (error as Error).cause instanceof Error && codeOf((error as Error).cause) === 'ETIMEDOUT';
    if (error instanceof ShellMismatchError && !isLate) resolved.set(kind, error);
    throw error;
  }
}

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code;

export function findShell(kind: ShellKind, { platform, run }: ShellHost): ResolvedShell {
  const isWindows = platform === 'win32';
  if (!isWindows && kind === 'posix')
    return Object.freeze({ cmd: 'sh', shellArgs: (command: string) => ['-c', command] });
  const onWindows = kind === 'bash' ? windowsShellCandidates.filter(isBashName) : windowsShellCandidates;
  const candidates = isWindows ? onWindows : [candidate('/bin/bash'), candidate('/usr/bin/bash')];
  let cause: unknown;
  for (const { cmd: name, option } of candidates) {
    try {
      const cmd = isWindows ? resolveWindowsShellCandidate(name, kind, run) : name;
      // Bash takes a socket as its input for a remote login, and would read the user's start file.
      const options = kind === 'bash' ? ['--norc', '-c'] : [option];
      const shellArgs = (command: string) => [...options, command];
      const output = run(cmd, shellArgs(PROBES[kind]));
      if (output !== OK) throw new Error(`unexpected shell probe output: ${JSON.stringify(output)}`);
      return Object.freeze({
        cmd,
        shellArgs,
        ...(isWindows && { windowsFlavor: detectWindowsShellFlavor(cmd, shellArgs, run) }),
      });
    } catch (error) {
      cause = error;
    }
  }
  const place = isWindows ? ' (Git for Windows or WSL)' : ' at /bin/bash or /usr/bin/bash';
  const advice =
    kind === 'bash'
      ? `The bash tool requires Bash. Install Bash${place}.`
      : 'This feature requires a POSIX shell (sh or bash). On Windows, install Git for Windows or WSL to provide sh.exe or bash.exe in PATH.';
  throw new ShellMismatchError(`${advice} (${errorMessageOf(cause)})`, { cause });
}

function resolveWindowsShellCandidate(name: string, kind: ShellKind, run: ShellHost['run']): string {
  if (/^[A-Za-z]:[/\\]/.test(name)) return name;
  const [found = ''] = run(win32SystemBinary('where'), [name]).split(/\r?\n/);
  if (kind === 'posix') return name;
  if (!/^(?:[A-Za-z]:[/\\]|\\\\[^\\]+\\[^\\]+\\).*\.exe$/i.test(found)) {
    throw new Error('Bash lookup did not return an absolute executable path');
  }
  return win32.normalize(found);
}

function detectWindowsShellFlavor(
  cmd: string,
  shellArgs: ResolvedShell['shellArgs'],
  run: ShellHost['run'],
): WindowsShellFlavor {
  if (/^[A-Za-z]:[/\\](?:.*[/\\])?Git[/\\]/i.test(cmd)) return 'msys';
  try {
    const system = run(cmd, shellArgs('uname -s'));
    if (/^\s*(?:MINGW|MSYS|CYGWIN)/i.test(system)) return 'msys';
    return /linux/i.test(system) ? 'wsl' : 'unknown';
  } catch {
    return 'unknown';
  }
}

const MAX_LOCALES = 8;
const capabilities = new WeakMap<ResolvedShell, Map<string, BashCapabilities>>();

/** What the selected Bash does with two things that differ between its versions and languages. */
export function getBashCapabilities(
  shell: ResolvedShell,
  environment: ChildEnvironment,
  cwd: string,
  { run }: Pick<ShellHost, 'run'> = host,
): BashCapabilities {
  const { LC_ALL, LC_CTYPE, LANG } = environment;
  const key = JSON.stringify([LC_ALL, LC_CTYPE, LANG]);
  const known = capabilities.get(shell) ?? new Map<string, BashCapabilities>();
  capabilities.set(shell, known);
  const found = known.get(key);
  if (found) return found;
  const own = shellQuote(shellPathForHostPath(shell, shell.cmd));
  const probe =
    `QOR_PROBE_VALUE=parent; QOR_PROBE_VALUE=child QOR_PROBE_RHS=$QOR_PROBE_VALUE ${own} -c ` +
    `${shellQuote('printf "%s\\0" "$QOR_PROBE_RHS"')}; printf '%s\\0' $'\\u0041\\U00000042\\uac00\\U0001f600'`;
  const [assigned, characters, rest, ...more] = run(shell.cmd, shell.shellArgs(probe), { cwd, env: environment }).split(
    '\0',
  );
  if ((assigned !== 'parent' && assigned !== 'child') || rest !== '' || more.length > 0) {
    throw new ShellMismatchError('The selected Bash did not satisfy the execution-state probe contract.');
  }
  const answer: BashCapabilities = {
    unicodeEscapes: characters === 'AB\uac00\u{1f600}',
    prefixAssignmentRhs: assigned === 'child' ? 'sequential' : 'incoming',
  };
  if (known.size >= MAX_LOCALES) known.delete(known.keys().next().value!);
  known.set(key, answer);
  return answer;
}
