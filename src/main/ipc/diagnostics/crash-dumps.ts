import { readdir, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { CrashDump } from '../../../contract/types/diagnostics.ts';
import { isMissing } from '../../home/pinned-folder.ts';

export const crashDumpsDir = (userDataPath: string): string => join(userDataPath, 'crash-dumps');

/** Newest first. The crash handler sorts them into folders of its own. */
export async function listCrashDumps(folder: string): Promise<(CrashDump & { path: string })[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch((error: unknown) => {
    if (isMissing(error)) return []; // nothing has crashed yet
    throw error;
  });
  const paths = entries
    .filter((entry) => entry.isFile() && entry.name.endsWith('.dmp'))
    .map((entry) => join(entry.parentPath, entry.name));
  const dumps = await Promise.all(
    paths.map(async (path) => {
      const { mtime, size } = await stat(path);
      return { name: basename(path), time: mtime.toISOString(), size, path };
    }),
  );
  return dumps.toSorted((a, b) => (a.time > b.time ? -1 : 1));
}
