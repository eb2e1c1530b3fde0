/*
 * Decides whether git ignores a file, by running `git check-ignore` and waiting for its exit code.
 * Answers go into the caller's map, if there is one, so that a repeated question starts no
 * process.
 */
import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join, relative } from 'node:path';
import { buildHostGitArgs, isHostGitWorkspaceAvailable } from '../../sandbox/git/host-git.ts';

const CHECK_MS = 2_000;

export interface GitIgnoreOptions {
  /** Answers of earlier questions; the caller keeps them for its session. */
  gitIgnoreVerdicts?: Map<string, boolean>;
  /** False while sandboxed commands may be writing to this repository. */
  isHostGitWorkspaceAvailable?: (path: string) => boolean;
}

export function isIgnoredByGit(repositoryRoot: string, path: string, options: GitIgnoreOptions): boolean {
  const { gitIgnoreVerdicts: verdicts, isHostGitWorkspaceAvailable: isAvailable = isHostGitWorkspaceAvailable } =
    options;
  // This comes before the lookup: while the repository is unavailable even a known answer goes
  // unused, and the `false` given instead is not stored.
  if (!isAvailable(repositoryRoot)) return false;
  const key = `${repositoryRoot}\0${path}`;
  const known = verdicts?.get(key);
  if (known !== undefined) return known;
  const isIgnored = existsSync(join(repositoryRoot, '.git')) && askGit(repositoryRoot, relative(repositoryRoot, path));
  verdicts?.set(key, isIgnored);
  return isIgnored;
}

function askGit(repositoryRoot: string, path: string): boolean {
  // Inherited variables such as `GIT_DIR` could point git at another repository.
  const { status } = spawnSync('git', buildHostGitArgs(['-C', repositoryRoot, 'check-ignore', '-q', '--', path]), {
    env: Object.fromEntries(Object.entries(process.env).filter(([name]) => !/^GIT_/i.test(name))),
    stdio: 'ignore',
    timeout: CHECK_MS,
    killSignal: 'SIGKILL',
    windowsHide: true,
  });
  // A timeout leaves the status null, which counts as not ignored.
  return status === 0;
}
