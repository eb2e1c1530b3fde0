import { readdir, realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { createFileMatchers } from '../shell-analysis/paths/file-admission.ts';

export interface WalkedFile {
  path: string;
  /** With "/" on every system. */
  relativePath: string;
}

export interface WalkedFolder {
  files: WalkedFile[];
  truncated: boolean;
}

const MAX_ENTRIES = 20_000;
const MAX_DEPTH = 12;
/** Programs write these folders, and nobody looks for a file in them by its name. */
const SKIPPED = new Set([
  'node_modules',
  '.git',
  '__pycache__',
  '.venv',
  'venv',
  '.cache',
  'target',
  '.next',
  '.gradle',
]);

/** Files of a project, those near its top first. Links are not followed, secrets are left out. */
export async function walkWorkspaceFiles(root: string): Promise<WalkedFolder> {
  const realRoot = await realpath(root).catch(() => undefined);
  if (realRoot === undefined) return { files: [], truncated: false };
  const { admissionDenied } = createFileMatchers();
  const files: WalkedFile[] = [];
  let left = MAX_ENTRIES;
  let folders = [''];
  for (let depth = 0; folders.length > 0; depth += 1) {
    if (depth === MAX_DEPTH) return { files, truncated: true };
    const below: string[] = [];
    for (const folder of folders) {
      // A folder that cannot be read has no files for this user.
      const entries = await readdir(join(realRoot, folder), { withFileTypes: true }).catch(() => []);
      entries.sort((a, b) => (a.name < b.name ? -1 : 1));
      for (const entry of entries) {
        if (left === 0) return { files, truncated: true };
        left -= 1;
        const relativePath = folder === '' ? entry.name : `${folder}/${entry.name}`;
        if (admissionDenied(join(realRoot, relativePath)) !== null) continue;
        if (entry.isFile()) files.push({ path: join(root, relativePath), relativePath });
        else if (entry.isDirectory() && !SKIPPED.has(entry.name)) below.push(relativePath);
      }
    }
    folders = below;
  }
  return { files, truncated: false };
}
