/*
 * Resolves the paths of an edit call into operands for the rules and marks those that no rule may
 * let pass. Each path gets a lexical and a canonical form, the latter from the sealed targets when
 * the intent has them, and floorOf judges both. Input that doesn't fit together throws, so no
 * partial list comes back.
 */
import { isPathWithin } from '../../../shared/path-within.ts';
import { displayPath } from '../../home/display-path.ts';
import { editPathForms } from '../../shell-analysis/paths/edit-path-forms.ts';
import type { ToolPermissionIntent } from '../contracts.ts';

export type EditIntent = Extract<ToolPermissionIntent, { kind: 'edit' }>;

/** One path of a call that changes files. */
export interface EditOperand {
  /** As the call names it. */
  readonly lexical: string;
  /** Where it leads. */
  readonly canonical: string;
  /** Why no rule may let the call pass. */
  readonly floor?: string;
  readonly floorCode?: string;
}

export function resolveEditPathEffects(intent: EditIntent, projectFolder: string): EditOperand[] {
  const { paths, pathEffects, targets, cwd } = intent;
  const { normalize } = editPathForms;
  if (pathEffects && pathEffects.length !== paths.length) {
    throw new Error('Edit path effects do not match sealed operands');
  }
  return paths.map((path, index) => {
    const lexical = normalize(editPathForms.resolve(path, cwd));
    // Both sides are normalized before they are compared. Once targets are given, even an empty
    // list, each path must be among them.
    const target = targets?.find(({ filePath }) => normalize(filePath) === lexical);
    if (targets && !target) throw new Error('Edit target was not sealed by the host');
    const canonical = normalize(target?.canonicalPath ?? editPathForms.canonicalize(path, cwd));
    if (process.platform !== 'win32' && [path, cwd, canonical].some((text) => text.includes('\\'))) {
      throw new Error('Write path cannot be represented by normalized rules');
    }
    // Effects belong to paths by position, which is why the lengths must agree. Without them a
    // path counts as written.
    const effect = pathEffects?.[index] ?? 'write';
    if (effect !== 'read' && effect !== 'write') throw new Error('Edit target has no valid path effect');
    return { lexical, canonical, ...floorOf({ path, lexical, canonical, effect }, projectFolder) };
  });
}

function floorOf(
  { path, lexical, canonical, effect }: { path: string; lexical: string; canonical: string; effect: 'read' | 'write' },
  projectFolder: string,
): Pick<EditOperand, 'floor' | 'floorCode'> {
  // A '..' counts as a claim to be inside: from /p, '../q/a' leads to /q/a and is stopped, while
  // /q/a written out is not stopped by this check.
  const seemsInside = isPathWithin(projectFolder, lexical) || path.split(/[/\\]/).includes('..');
  if (seemsInside && !isPathWithin(projectFolder, canonical)) {
    return { floor: 'Write path escapes the project', floorCode: 'project-escape' };
  }
  if (effect === 'read') return {};
  const control = editPathForms.protectedControlPath(lexical) ?? editPathForms.protectedControlPath(canonical);
  return control === undefined
    ? {}
    : { floor: `Protected control path: ${displayPath(control)}`, floorCode: 'protected-path' };
}
