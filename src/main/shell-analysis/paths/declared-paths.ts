// A tool says which fields of its input hold paths. Whoever decides about a call reads them here, so that a path is the
// same for the rules, the reviewers and the tool that acts on it.
import { resolve } from 'node:path';
import { isRecord } from '../../../shared/is-record.ts';
import { parsePatchEnvelope, patchOperationPaths } from '../../../shared/patch-envelope.ts';
import { expandLeadingTilde } from './leading-tilde.ts';

/** Behind a field's name: the field holds a patch, and the paths are those that the patch names. */
export const PATCH_ENVELOPE_SUFFIX = '#patch-envelope';

export function getDottedFieldValue(input: unknown, dottedPath: string): unknown {
  let value = input;
  for (const name of dottedPath.split('.')) {
    if (name === '' || !isRecord(value)) return undefined;
    value = Object.hasOwn(value, name) ? value[name] : undefined;
  }
  return value;
}

/** The values may be anything; only non-empty texts among them are paths. */
export function selectDeclaredPathValues(input: unknown, field: string): readonly unknown[] {
  if (!field.endsWith(PATCH_ENVELOPE_SUFFIX)) {
    const value = getDottedFieldValue(input, field);
    return Array.isArray(value) ? value : [value];
  }
  const text = getDottedFieldValue(input, field.slice(0, -PATCH_ENVELOPE_SUFFIX.length));
  if (typeof text !== 'string') throw new Error(`path field '${field}' requires patch text`);
  const patch = parsePatchEnvelope(text);
  if (!patch.ok) throw new Error(`path field '${field}': invalid patch: ${patch.error}`);
  return patchOperationPaths(patch.operations);
}

export const resolveToolPathForPermission = (path: string, cwd: string): string =>
  resolve(cwd, expandLeadingTilde(path));
