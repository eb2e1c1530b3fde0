// What the drawn file dialogs show of the disk. No dialog of the browser answers with the path of a folder.
import { readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import type { FolderListing } from './link-messages.ts';

/**
 * Resolves the asked folder and lists its entries that do not start with a dot; a folder that
 * cannot be read gives an empty list with the error's message instead of a rejection.
 */
export async function listFolder(asked: string): Promise<FolderListing> {
  // A tilde counts only alone or before a slash: "~/docs" lies in the home folder, "~ann" is an
  // ordinary name.
  const folder = path.resolve(asked.replace(/^~(?=$|[/\\])/, homedir()));
  const listing = { path: folder, parent: path.dirname(folder), join: path.join(folder, path.sep), entries: [] };
  try {
    const found = await readdir(folder, { withFileTypes: true });
    const entries = await Promise.all(
      found
        .filter(({ name }) => !name.startsWith('.'))
        .map(async (entry) => {
          const full = path.join(folder, entry.name);
          const isFolder = entry.isDirectory() || (entry.isSymbolicLink() && (await leadsToFolder(full)));
          return { name: entry.name, path: full, isFolder };
        }),
    );
    // Folders come first, since true counts as 1; names decide within each group.
    entries.sort((a, b) => Number(b.isFolder) - Number(a.isFolder) || a.name.localeCompare(b.name));
    return { ...listing, entries };
  } catch (error) {
    return { ...listing, error: (error as Error).message };
  }
}

function leadsToFolder(link: string): Promise<boolean> {
  return stat(link).then(
    (target) => target.isDirectory(),
    () => false, // it leads nowhere
  );
}
