import { homedir } from 'node:os';
import { resolve } from 'node:path';
import { isPathWithin } from '../../shared/path-within.ts';
import { isAbsoluteHostPath } from '../../shared/main-layout.ts';
import { listAuthorizedWorkspaceProjects } from '../workspace/authorized-projects.ts';
import { canonicalPathKey } from '../workspace/canonical-path.ts';

export type CheckedCwd = { readonly ok: true; readonly cwd: string } | { readonly ok: false; readonly message: string };

const refuse = (message: string): CheckedCwd => ({ ok: false, message });

/** Where a terminal may start: in a project that the user opened, and never in the whole of the home folder. */
export function checkTerminalCwd(cwd: unknown = process.cwd()): CheckedCwd {
  if (typeof cwd !== 'string' || !isAbsoluteHostPath(cwd)) return refuse('terminal cwd must be an absolute path');
  const key = keyOf(cwd);
  if (key === undefined) return refuse('terminal cwd must be an existing absolute directory');
  if (key === keyOf(homedir())) return refuse('terminal cwd must not be the user home directory');
  const isInProject = listAuthorizedWorkspaceProjects().some(({ projectRoot }) =>
    isPathWithin(keyOf(projectRoot) ?? '', key),
  );
  if (!isInProject) return refuse('terminal cwd must be within an authorized workspace project');
  return { ok: true, cwd: resolve(cwd) };
}

function keyOf(path: string): string | undefined {
  try {
    return canonicalPathKey(path);
  } catch {
    return undefined;
  }
}

/** Whether two paths name one folder, whatever links lead there. */
export const isSameFolder = (a: string, b: string): boolean => {
  const key = keyOf(a);
  return key !== undefined && key === keyOf(b);
};
