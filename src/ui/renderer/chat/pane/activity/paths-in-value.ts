/*
 * Finds the texts in a tool's input that look like paths, by their shape alone and without asking
 * the file system. The search goes down through arrays and records and gets pickier with depth. A
 * patch text goes to the envelope parser instead, which also tells what happens to each file.
 */
import { isRecord } from '../../../../../shared/is-record.ts';
import { parsePatchEnvelope } from '../../../../../shared/patch-envelope.ts';

const MAX_DEPTH = 4;
/** Below this depth only fields that name a path are read. */
const OTHER_FIELDS_DEPTH = 2;

export const PATH_KEYS = new Set([
  ...['path', 'paths', 'file', 'files', 'filename', 'filepath', 'file_path', 'folder', 'directory', 'cwd'],
  ...['sourcepath', 'destinationpath', 'archivepath', 'source', 'destination', 'target'],
]);

const isUrl = (text: string) => /^[a-z][a-z\d+.-]*:\/\/|^(?:data|mailto|blob|about):/i.test(text);
const isProse = (text: string) => /[\n\r]/.test(text) || text.length > 1_024;

export function isPath(text: string): boolean {
  if (text === '' || isUrl(text) || isProse(text)) return false;
  // One sign is enough: a slash anywhere, or an ending of 1 to 12 letters or digits after a dot.
  // "notes.md" passes, "Makefile" does not.
  return /^(?:[A-Za-z]:[\\/]|~\/|\.{1,2}\/)|[\\/]|\.[A-Za-z\d]{1,12}$/.test(text);
}

/** Each text in what a tool was given that names a file or a folder. */
export function pathsInValue(value: unknown, depth = 0): string[] {
  if (depth > MAX_DEPTH) return [];
  if (typeof value === 'string') return isPath(value.trim()) ? [value.trim()] : [];
  if (Array.isArray(value)) return value.flatMap((item) => pathsInValue(item, depth + 1));
  if (!isRecord(value)) return [];
  return Object.entries(value).flatMap(([name, field]) => {
    const key = name.toLowerCase();
    // With its line breaks a patch would count as prose and be dropped by isPath.
    if (key === 'patch' && typeof field === 'string') return [...patchedPaths(field).keys()];
    // Arrays use up depth too: in { items: [{ other: 'x/y.md' }] } the inner record is at depth 2,
    // so `other` is skipped.
    const isRead = PATH_KEYS.has(key) || depth < OTHER_FIELDS_DEPTH;
    return isRead ? pathsInValue(field, depth + 1) : [];
  });
}

const PATCH_OPERATIONS = { add: 'create', delete: 'delete', update: 'modify' } as const;

/** What a patch does to each file that it names. */
export function patchedPaths(patch: string): Map<string, 'create' | 'delete' | 'modify' | 'move'> {
  const parsed = parsePatchEnvelope(patch);
  const paths = new Map<string, 'create' | 'delete' | 'modify' | 'move'>();
  // A patch that does not parse yields an empty map. If a path occurs twice, the later operation
  // wins.
  for (const operation of parsed.ok ? parsed.operations : []) {
    const target = operation.kind === 'update' ? operation.moveTo : null;
    paths.set(operation.path, target ? 'move' : PATCH_OPERATIONS[operation.kind]);
    if (target) paths.set(target, 'move');
  }
  return paths;
}
