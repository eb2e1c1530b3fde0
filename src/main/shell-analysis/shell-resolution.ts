import { spawnSync } from 'node:child_process';
import { CodedError } from '../../shared/coded-error.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import { buildSafeChildEnv } from './child-environment.ts';

// The judgements of command lines hold for one kind of shell. So the program that will run them shows first that it is one.

export interface ResolvedShell {
  readonly cmd: string;
  readonly shellArgs: (command: string) => string[];
}

export class ShellMismatchError extends CodedError {
  constructor(message: string) {
    super('SHELL_MISMATCH', message);
    this.name = 'ShellMismatchError';
  }
}

const ANSWER = '__qor_shell_ok__';
/** It needs Bash's own variables, arrays and here-strings. */
const PROBE = `test -n "$BASH_VERSION" && values=(${ANSWER}) && read -r value <<< "\${values[0]}" && printf "%s" "$value"`;
const PROBE_MS = 20_000;

const shellArgs = (command: string) => ['-c', command];
const POSIX_SHELL: ResolvedShell = Object.freeze({ cmd: 'sh', shellArgs });

let bash: ResolvedShell | ShellMismatchError | undefined;

/** Looked for once: an installation that changes is seen after a restart. */
export function resolveShell(kind: 'posix' | 'bash' = 'posix'): ResolvedShell {
  if (kind === 'posix' && process.platform !== 'win32') return POSIX_SHELL;
  bash ??= findBash(process.platform === 'win32' ? [] : ['/bin/bash', '/usr/bin/bash']);
  if (bash instanceof ShellMismatchError) throw bash;
  return bash;
}

function findBash(candidates: readonly string[]): ResolvedShell | ShellMismatchError {
  let reason = '';
  for (const cmd of candidates) {
    try {
      const { stdout, error } = spawnSync(cmd, shellArgs(PROBE), {
        encoding: 'utf8',
        env: buildSafeChildEnv(),
        timeout: PROBE_MS,
        windowsHide: true,
      });
      if (error) throw error;
      if (stdout === ANSWER) return Object.freeze({ cmd, shellArgs });
      reason = `unexpected shell probe output: ${JSON.stringify(stdout)}`;
    } catch (error) {
      reason = errorMessageOf(error);
    }
  }
  const place = process.platform === 'win32' ? ' (Git for Windows or WSL)' : ' at /bin/bash or /usr/bin/bash';
  return new ShellMismatchError(
    `The bash tool requires Bash. Install Bash${place}.${reason === '' ? '' : ` (${reason})`}`,
  );
}
