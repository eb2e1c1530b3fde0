import { isPathWithin } from '../../../shared/path-within.ts';
import { editPathForms } from '../../shell-analysis/paths/edit-path-forms.ts';
import type { StoredPermissionRule } from '../contracts.ts';
import { type EditRuleSpecifier, matchesEditRulePath } from './rule-specifier.ts';

// Where the path of a rule leads. A link must neither widen what a rule allows nor lead around what it forbids.

export const isAbsoluteRulePath = (path: string): boolean => /^(?:\/|[a-z]:\/)/i.test(path);

/** In the name of a real folder they would be read as part of a pattern. */
const AMBIGUOUS = process.platform === 'win32' ? /[*?]/ : /[*?\\]/;

/** The part of a rule's path that stands for itself. */
export function literalFolderOf(path: string): string {
  const wild = path.search(/[*?]/);
  return wild < 0 ? path : path.slice(0, path.lastIndexOf('/', wild)) || '/';
}

export const absoluteRulePath = (path: string, projectFolder: string): string =>
  isAbsoluteRulePath(path) ? path : `${projectFolder.replace(/\/$/, '')}/${path}`;

export function editRuleCoversPath(
  rule: EditRuleSpecifier,
  canonicalPath: string,
  projectFolder: string,
  action: StoredPermissionRule['action'],
): boolean {
  const isRelative = !isAbsoluteRulePath(rule.path);
  if (isRelative && !isPathWithin(projectFolder, canonicalPath)) return false;
  const path = absoluteRulePath(rule.path, projectFolder);
  const literal = literalFolderOf(path);
  const canonical = editPathForms.normalize(editPathForms.canonicalize(literal, projectFolder));
  if (AMBIGUOUS.test(canonical)) throw new Error('Ambiguous rule path');
  const staysInProject = isRelative || (action === 'allow' && isPathWithin(projectFolder, literal));
  if (staysInProject && !isPathWithin(projectFolder, canonical)) return false;
  const rest = path.slice(literal.length).replace(/^\//, '');
  return matchesEditRulePath(rule, rest === '' ? canonical : `${canonical.replace(/\/$/, '')}/${rest}`, canonicalPath);
}
