import { join, sep } from 'node:path';
import { CodedError } from '../../shared/coded-error.ts';
import { isPathWithin } from '../../shared/path-within.ts';
import { qorHome } from '../home/qor-home.ts';
import { admissionDeniedFilePattern } from '../shell-analysis/paths/file-admission.ts';
import { canonicalPathOf } from '../tool-execution/decision/canonical-path.ts';
import { isNetworkPath } from '../workspace/path-form.ts';

// oxlint-disable-next-line no-control-regex
const CONTROL = /[\0-\x1f\x7f]/;

/** Why no tool works on such a path, whatever the user allows. */
export function pathObjection(path: string): string | undefined {
  if (path === '') return 'the path is empty';
  if (CONTROL.test(path)) return 'the path holds control characters';
  if (process.platform === 'win32' && isNetworkPath(path)) return 'network and device paths are not available to tools';
  return undefined;
}

/** What lies in them decides what version control, or this application, runs later. */
const CONTROL_FOLDERS = new Set(['.git', '.hg', '.svn', '.qor']);

/** Asked right before a write. It takes the real path. */
export function assertWriteTarget(path: string): void {
  // The user's first project lies in the application's own folder.
  const workspace = canonicalPathOf(join(qorHome(), 'workspace'));
  const names = (isPathWithin(workspace, path) ? path.slice(workspace.length) : path).split(sep);
  if (
    names.some((name) => CONTROL_FOLDERS.has(name.toLowerCase())) ||
    admissionDeniedFilePattern(path, 'write') !== null
  ) {
    throw new CodedError('protected-write-target', `${path} controls other programs, so tools do not write it`);
  }
}
