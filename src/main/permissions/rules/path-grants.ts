import { realpathSync } from 'node:fs';
import { resolve } from 'node:path';
import { isPathWithin } from '../../../shared/path-within.ts';
import { editPathForms } from '../../shell-analysis/paths/edit-path-forms.ts';
import type { RemovalContext } from '../../workspace/root-removal.ts';
import type { PathGrant } from '../../workspace/workspace-roots.ts';
import type { StoredPermissionRule } from '../contracts.ts';
import { isAbsoluteRulePath, literalFolderOf } from './edit-rule-path.ts';
import { enforcedSpecifierOf } from './stored-rule.ts';

// Which rules open a path below a folder. They go when the folder does, whichever of its names they use.

/** Nothing for a rule that opens no path, or one elsewhere. */
export type PathGrantMatcher = (rule: StoredPermissionRule) => PathGrant | undefined;

export function pathGrantsUnder(root: string, { preserveRoots }: RemovalContext): PathGrantMatcher {
  const roots = formsOf(root);
  const isUnderRoot = (path: string) => roots.some((form) => isPathWithin(form, path));
  const preserved = preserveRoots.flatMap(formsOf).filter(isUnderRoot);
  return (rule) => {
    const specifier = rule.action === 'allow' ? enforcedSpecifierOf(rule) : undefined;
    if (specifier?.kind !== 'edit' || !isAbsoluteRulePath(specifier.path)) return undefined; // others follow the project
    const forms = formsOf(literalFolderOf(specifier.path));
    const isRemoved =
      forms.some(isUnderRoot) && !forms.some((path) => preserved.some((form) => isPathWithin(form, path)));
    return isRemoved ? { toolName: 'Edit', tier: rule.tier ?? 'write', path: specifier.path } : undefined;
  };
}

/** As it is written, and where it leads. */
function formsOf(path: string): string[] {
  const lexical = resolve(path);
  try {
    return [lexical, realpathSync(lexical)].map(editPathForms.normalize);
  } catch {
    return [editPathForms.normalize(lexical)]; // it is gone already
  }
}
