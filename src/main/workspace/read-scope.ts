/*
 * Decides whether one path may be read, in steps that go from cheap to costly: its written form,
 * its place among the roots, its real path after links, and last the denied file patterns. The
 * roots are followed through their links as well, so that real paths are compared with real paths.
 * A refusal comes back as a code in the answer.
 */
import { realpath } from 'node:fs/promises';
import { resolve } from 'node:path';
import { isPathWithin } from '../../shared/path-within.ts';
import { admissionDeniedFilePattern } from '../shell-analysis/paths/file-admission.ts';
import { isNetworkPath, isPlainPath } from './path-form.ts';

export type ReadScopeAnswer =
  | { ok: true; resolved: string; realPath: string }
  | { ok: false; error: 'invalid-path' | 'path-not-allowed' | 'sensitive-path' | FileFailure };

export type FileFailure = 'not-found' | 'permission-denied' | 'not-a-dir' | 'read-failed';

const FAILURES: Readonly<Record<string, FileFailure>> = {
  ENOENT: 'not-found',
  EACCES: 'permission-denied',
  EPERM: 'permission-denied',
  ENOTDIR: 'not-a-dir',
};

/**
 * An error with a code outside the table, or with none, becomes 'read-failed'.
 */
export const fileFailure = (error: unknown): FileFailure =>
  FAILURES[(error as NodeJS.ErrnoException).code ?? ''] ?? 'read-failed';

/** Admits what lies in one of the folders, also after all links were followed, and is no secret. */
export async function guardPreviewReadScope(path: string, roots: readonly string[]): Promise<ReadScopeAnswer> {
  if (!isPlainPath(path)) return { ok: false, error: 'invalid-path' };
  const resolved = resolve(path);
  const isNamedInside = roots.some((root) => isPathWithin(root, resolved));
  // This comes before realpath, which would already contact the other machine.
  if (isNetworkPath(resolved) && !isNamedInside) return { ok: false, error: 'path-not-allowed' };
  let realPath: string;
  try {
    realPath = await realpath(resolved);
  } catch (error) {
    // Nobody learns here what there is elsewhere on the disk.
    return { ok: false, error: isNamedInside ? fileFailure(error) : 'path-not-allowed' };
  }
  // A root that cannot be followed becomes undefined and matches nothing, so one missing root does
  // not spoil the others.
  const realRoots = await Promise.all(roots.map((root) => realpath(root).catch(() => undefined)));
  if (!realRoots.some((root) => root !== undefined && isPathWithin(root, realPath))) {
    return { ok: false, error: 'path-not-allowed' };
  }
  if (admissionDeniedFilePattern(realPath) !== null) return { ok: false, error: 'sensitive-path' };
  return { ok: true, resolved, realPath };
}
