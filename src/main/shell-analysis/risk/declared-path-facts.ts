// What the host knows about the paths that a tool call names.
import { isPathWithin } from '../../../shared/path-within.ts';
import { resolveToolPathForPermission, selectDeclaredPathValues } from '../paths/declared-paths.ts';
import { canonicalizePolicyPath } from '../paths/canonical.ts';
import { createFileMatchers } from '../paths/file-admission.ts';
import type { RiskClassifierInput } from './contracts.ts';

type PathInput = Pick<RiskClassifierInput, 'pathFields' | 'finalInput' | 'executionCwd'>;

/** Throws for a patch that cannot be read. */
export function extractDeclaredPaths({ pathFields, finalInput, executionCwd }: PathInput): string[] {
  const values = pathFields.flatMap((field) => selectDeclaredPathValues(finalInput, field));
  // A field that is missing, empty or not text names no path and is passed over without an error.
  const paths = values.filter((value): value is string => typeof value === 'string' && value !== '');
  // Duplicates are removed after resolving, so two spellings that lead to the same path give one
  // entry.
  return [...new Set(paths.map((path) => canonicalizePolicyPath(resolveToolPathForPermission(path, executionCwd))))];
}

/**
 * Expects a path that is already canonical; only the directories are brought into that form here.
 */
export const isInsideAllowed = (path: string, directories: readonly string[]): boolean =>
  directories.some((directory) => isPathWithin(canonicalizePolicyPath(directory), path));

export interface DeclaredPathFacts {
  readonly path: string;
  readonly insideAllowedDirectories: boolean;
  readonly sensitiveRead: boolean;
  readonly sensitiveWrite: boolean;
}

export function declaredPathFacts(input: RiskClassifierInput): DeclaredPathFacts[] {
  const { executionCwd, allowedDirectories } = input;
  // The folder that the call runs in counts as allowed, whether or not it is listed.
  const open = [executionCwd, ...allowedDirectories];
  const paths = extractDeclaredPaths(input);
  if (paths.length === 0) return [];
  const reading = createFileMatchers('read').admissionDenied;
  const writing = createFileMatchers('write').admissionDenied;
  // Both matchers are asked about each path, whatever the call means to do with it. They answer
  // null for a path they admit, so anything else marks it as sensitive.
  return paths.map((path) => ({
    path,
    insideAllowedDirectories: isInsideAllowed(path, open),
    sensitiveRead: reading(path) !== null,
    sensitiveWrite: writing(path) !== null,
  }));
}
