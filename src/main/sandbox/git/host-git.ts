import { randomUUID } from 'node:crypto';
import { isPathWithin } from '../../../shared/path-within.ts';
import { physicalPath } from './control-files.ts';

// The host runs git in projects that confined commands write in. What it runs there obeys none of their settings that name
// programs, and it waits for as long as such a command may still be writing.

export const HOST_GIT_SAFETY_CONFIG = ['safe.bareRepository=explicit', 'core.fsmonitor=false'] as const;

export interface HostGitOptions {
  readonly configArgs?: readonly string[];
  readonly disabledHooksPath?: string;
}

export function buildHostGitArgs(args: readonly string[], options: HostGitOptions = {}): string[] {
  const { configArgs = [], disabledHooksPath = process.platform === 'win32' ? 'NUL' : '/dev/null' } = options;
  const settings = [...HOST_GIT_SAFETY_CONFIG, `core.hooksPath=${disabledHooksPath}`];
  return [...configArgs, ...settings.flatMap((setting) => ['-c', setting]), ...args];
}

const holds = new Map<string, readonly string[]>();

/** Until the release, the host runs no git in these folders, in what they hold and in what holds them. */
export function holdSandboxGitWrites(paths: readonly string[]): () => void {
  const token = randomUUID();
  if (paths.length > 0) holds.set(token, [...new Set(paths.map(physicalPath))]);
  return () => void holds.delete(token);
}

export function isHostGitWorkspaceAvailable(path: string): boolean {
  if (holds.size === 0) return true;
  const asked = physicalPath(path);
  return [...holds.values()].flat().every((held) => !isPathWithin(held, asked) && !isPathWithin(asked, held));
}
