import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join, relative } from 'node:path';

const CHECK_MS = 2_000;

// A repository can make git run programs of its own. The host's calls leave it no such way.
const safeGitArguments = (...args: string[]): string[] => [
  ...['safe.bareRepository=explicit', 'core.fsmonitor=false'].flatMap((setting) => ['-c', setting]),
  '-c',
  `core.hooksPath=${process.platform === 'win32' ? 'NUL' : '/dev/null'}`,
  ...args,
];

export interface GitIgnoreOptions {
  /** Answers of earlier questions; the caller keeps them for its session. */
  gitIgnoreVerdicts?: Map<string, boolean>;
  /** False while sandboxed commands may be writing to this repository. */
  isHostGitWorkspaceAvailable?(path: string): boolean;
}

export function isIgnoredByGit(repositoryRoot: string, path: string, options: GitIgnoreOptions): boolean {
  const { gitIgnoreVerdicts: verdicts } = options;
  if (options.isHostGitWorkspaceAvailable?.(repositoryRoot) === false) return false;
  const key = `${repositoryRoot}\0${path}`;
  const known = verdicts?.get(key);
  if (known !== undefined) return known;
  const isIgnored = existsSync(join(repositoryRoot, '.git')) && askGit(repositoryRoot, relative(repositoryRoot, path));
  verdicts?.set(key, isIgnored);
  return isIgnored;
}

function askGit(repositoryRoot: string, path: string): boolean {
  const { status } = spawnSync('git', safeGitArguments('-C', repositoryRoot, 'check-ignore', '-q', '--', path), {
    env: Object.fromEntries(Object.entries(process.env).filter(([name]) => !/^GIT_/i.test(name))),
    stdio: 'ignore',
    timeout: CHECK_MS,
    killSignal: 'SIGKILL',
    windowsHide: true,
  });
  return status === 0;
}
