import { projectRootEquals } from '../../../../shared/project-names.ts';

// Lists of project roots, in which one folder may be spelt in several ways.

export const withoutRoot = (roots: readonly string[], root: string): string[] =>
  roots.filter((other) => !projectRootEquals(other, root));

export const hasRoot = (roots: readonly string[], root: string): boolean =>
  roots.some((other) => projectRootEquals(other, root));

/** A root that is in the list keeps its place. */
export function toggledRoot(roots: readonly string[], root: string, on: boolean): readonly string[] {
  if (hasRoot(roots, root) === on) return roots;
  return on ? [...roots, root] : withoutRoot(roots, root);
}
