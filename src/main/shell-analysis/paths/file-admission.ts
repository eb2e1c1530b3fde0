/*
 * Decides whether a file may be read or written, first by patterns for denied paths and then,
 * where a boundary holds, by the folders of the call. ensureFileAccess joins the two: the patterns
 * are asked about the written path and about the real one, the boundary compares real paths only.
 * Both rest on canonicalize, whose failures become PathResolutionError. The pattern check answers
 * such a failure by keeping the written path, the boundary check by refusing.
 */
import { lstatSync, realpathSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { isPathWithin } from '../../../shared/path-within.ts';
import type { ToolExecutionResult } from '../../tool-execution/contracts.ts';
import type { PathEffect } from '../contracts.ts';
import { expandLeadingTilde } from './leading-tilde.ts';
import { protectedControlClass } from './path-effect.ts';
import { createSensitivePathMatcher, type SensitivePathMatcher } from './sensitive-matcher.ts';
import { isVerifiedHostSkillScript } from './skill-scripts.ts';

// Whether an agent may touch a file: it must be no secret, and where a boundary holds it must lie within the folders of
// the call, also after all links were followed.

export interface FileAccessContext {
  readonly cwd: string;
  readonly extraAllowedDirectories?: readonly string[];
  /**
   * Writes are held to the folders with or without this; it extends the boundary to reads.
   */
  readonly blockReadsOutsideWorkingDirectories?: boolean;
}

export interface FileMatchers {
  /** Holds secrets. */
  readonly sensitive: SensitivePathMatcher;
  /** Agents get it in no case. */
  readonly admissionDenied: SensitivePathMatcher;
}

/** For many real paths one after the other. */
export function createFileMatchers(effect: PathEffect = 'read'): FileMatchers {
  // A write is also denied where protectedControlClass knows the path; a read is not.
  const denied = createSensitivePathMatcher(effect, false);
  return {
    sensitive: createSensitivePathMatcher(effect, true),
    admissionDenied: effect === 'read' ? denied : (path) => denied(path) ?? protectedControlClass(path) ?? null,
  };
}

const matchPath = (path: string, match: SensitivePathMatcher): string | null => {
  const lexical = resolve(expandLeadingTilde(path));
  // A link with a harmless name is caught by its second form, and a path that cannot be resolved
  // is still judged by its first.
  return match(lexical) ?? match(canonicalOr(lexical));
};

export const sensitiveFilePattern = (path: string, effect: PathEffect = 'read'): string | null =>
  matchPath(path, createFileMatchers(effect).sensitive);

export const admissionDeniedFilePattern = (path: string, effect: PathEffect = 'read'): string | null =>
  matchPath(path, createFileMatchers(effect).admissionDenied);

function canonicalOr(path: string): string {
  try {
    return canonicalize(path);
  } catch (error) {
    if (error instanceof PathResolutionError) return path;
    throw error;
  }
}

const isHostScript = (path: string) => isVerifiedHostSkillScript(canonicalOr(resolve(expandLeadingTilde(path))));

export function ensureFileAccess(
  path: string,
  { cwd, extraAllowedDirectories = [], blockReadsOutsideWorkingDirectories = false }: FileAccessContext,
  effect: PathEffect,
): ToolExecutionResult | null {
  const pattern = admissionDeniedFilePattern(path, effect);
  if (pattern !== null) return { output: `Sensitive path: ${path} matches ${pattern}`, isError: true };
  // Patterns came first, so lying inside an allowed folder opens no denied file. A read ends here
  // unless reads are bound, and even then a verified script may lie outside.
  if (effect === 'read' && (!blockReadsOutsideWorkingDirectories || isHostScript(path))) return null;
  const { allowed, reason } = validateSandboxPath(path, cwd, extraAllowedDirectories);
  return allowed ? null : { output: `Sandbox: ${reason}`, isError: true };
}

export interface SandboxPathAnswer {
  readonly allowed: boolean;
  readonly reason: string;
}

export function validateSandboxPath(
  path: string,
  root: string,
  extraDirectories: readonly string[] = [],
): SandboxPathAnswer {
  try {
    const canonical = canonicalize(path);
    // Both sides must be real paths: a project reached through a link would otherwise not contain
    // its own files. Extra folders are resolved only when the root does not hold the path.
    const canonicalRoot = canonicalize(root);
    const isAllowed =
      isWithin(canonicalRoot, canonical) ||
      extraDirectories.some((directory) => isWithin(canonicalize(directory), canonical));
    if (isAllowed) return { allowed: true, reason: '' };
    return { allowed: false, reason: `path ${canonical} is outside the sandbox boundary (${canonicalRoot})` };
  } catch (error) {
    if (error instanceof PathResolutionError) return { allowed: false, reason: error.message };
    throw error;
  }
}

export class PathResolutionError extends Error {
  constructor(code: string) {
    super(`cannot resolve sandbox path (${code})`);
    this.name = 'PathResolutionError';
  }
}

const UNRESOLVABLE = new Set([
  'ENOENT',
  'ENOTDIR',
  'EACCES',
  'EPERM',
  'ELOOP',
  'EINVAL',
  'ENAMETOOLONG',
  'EIO',
  'ESTALE',
]);

function filesystemResolution<T>(run: () => T): T {
  try {
    return run();
  } catch (error) {
    // An error without a code, or with one outside the list, is no answer about the path and goes
    // on unchanged.
    const { code = '' } = error as NodeJS.ErrnoException;
    throw UNRESOLVABLE.has(code) ? new PathResolutionError(code) : error;
  }
}

/** The names at the end that do not exist yet stay as they are written. */
function canonicalize(path: string): string {
  const absolute = resolve(expandLeadingTilde(path));
  const missing: string[] = [];
  // With only `/w` there, `/w/new/a` collects `a`, then `new`, and becomes the real path of `/w`
  // followed by `new/a`.
  for (let current = absolute; ; current = dirname(current)) {
    const status = filesystemResolution(() => lstatSync(current, { throwIfNoEntry: false }));
    // A link that leads nowhere fails here: what it will lead to is not known.
    if (status)
      return join(
        filesystemResolution(() => realpathSync(current)),
        ...missing,
      );
    if (dirname(current) === current) return absolute;
    missing.unshift(basename(current));
  }
}

/**
 * `/W/A` and `/w/a` count as one place on these systems.
 */
const foldsCase = process.platform === 'win32' || process.platform === 'darwin';
const forCompare = (path: string) => (foldsCase ? path.toLowerCase() : path);

const isWithin = (folder: string, path: string) => isPathWithin(forCompare(folder), forCompare(path));
