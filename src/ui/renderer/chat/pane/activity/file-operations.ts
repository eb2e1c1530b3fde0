/*
 * Turns one tool call into the list of files it read or changed, judged by the tool's name and its
 * input. A table gives each known tool an operation and, for most, the input field that holds its
 * path. Tools without such a field have their whole input searched, and a patch then decides the
 * operation file by file. Unknown tools and inputs that are no record give an empty list.
 */
import { isRecord } from '../../../../../shared/is-record.ts';
import type { ToolRow } from '../../../../../shared/transcript-entries.ts';
import type { ChangeOperation } from '../../transcript/changes/turn-changes.ts';
import { isPath, patchedPaths, pathsInValue } from './paths-in-value.ts';

export interface CallFileOperation {
  path: string;
  operation: ChangeOperation | 'read';
  /** The other path of a move. */
  counterpart?: string;
}

interface FileTool {
  operation: CallFileOperation['operation'];
  /** The fields that name the files. Without them the whole input is looked through. */
  fields?: readonly string[];
}

const FILE_TOOLS: Readonly<Record<string, FileTool>> = {
  read_file: { operation: 'read', fields: ['path'] },
  view_image: { operation: 'read', fields: ['path'] },
  read_document: { operation: 'read', fields: ['path'] },
  open_document: { operation: 'read', fields: ['path'] },
  write_file: { operation: 'write', fields: ['path'] },
  edit_file: { operation: 'modify', fields: ['path'] },
  multi_edit: { operation: 'modify', fields: ['path'] },
  delete_file: { operation: 'delete', fields: ['path'] },
  copy_path: { operation: 'create', fields: ['destinationPath'] },
  extract_archive: { operation: 'create', fields: ['destinationPath'] },
  move_file: { operation: 'move' },
  apply_patch: { operation: 'modify' },
};

/** The files that a call read or changed, each once. */
export function fileOperationsOfCall({ name, input }: Pick<ToolRow, 'name' | 'input'>): CallFileOperation[] {
  // The name comes from the call, so one such as "constructor" must not reach what the table
  // inherits from Object.prototype.
  const tool = Object.hasOwn(FILE_TOOLS, name) ? FILE_TOOLS[name]! : undefined;
  if (!tool || !isRecord(input)) return [];
  const { operation, fields } = tool;
  if (fields) {
    const named = fields.flatMap((field) => (typeof input[field] === 'string' && input[field] ? [input[field]] : []));
    return [...new Set(named)].map((path) => ({ path, operation }));
  }
  const { sourcePath: from, destinationPath: to, patch } = input;
  // If either end fails isPath, as a bare "Makefile" does, the call falls through to the search
  // below, which lists just the ends that look like paths.
  if (operation === 'move' && typeof from === 'string' && typeof to === 'string' && isPath(from) && isPath(to)) {
    return [
      { path: from, operation, counterpart: to },
      { path: to, operation, counterpart: from },
    ];
  }
  const patched = typeof patch === 'string' ? patchedPaths(patch) : new Map<string, ChangeOperation>();
  // A path that the patch does not name keeps the operation of the tool.
  return [...new Set(pathsInValue(input))].map((path) => ({ path, operation: patched.get(path) ?? operation }));
}
