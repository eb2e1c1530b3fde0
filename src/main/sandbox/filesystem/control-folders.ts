import { lstatSync, readdirSync, readFileSync, rmdirSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';

// Files of a project that decide which programs run when its user next works in it: hooks and settings of repositories,
// and our own. A command that nobody looked at must not write them.

const ROOT_CONTROL_NAMES = ['.git', '.hg', '.svn', '.qor'];
/** Repositories may lie in a project. */
const MAX_DEPTH = 3;
const MAX_FOLDERS = 2_000;
const SKIPPED = new Set(['node_modules', '.git', '.venv', 'target', 'dist']);

export interface ControlProtection {
  readonly denyWrite: readonly string[];
  /** They don't exist, and the command must not make them. */
  readonly absentFolders: readonly string[];
}

export async function protectControlFolders(
  writeRoots: readonly string[],
  places: HeldPlaces,
): Promise<ControlProtection> {
  const nested = (await Promise.all(writeRoots.map(nestedRepositories))).flat();
  const isThere = (path: string) =>
    lstatSync(path, { throwIfNoEntry: false }) !== undefined && !places.isPlaceholder(path);
  const atRoots = writeRoots.flatMap((root) => ROOT_CONTROL_NAMES.map((name) => join(root, name)));
  const found = [...new Set([...atRoots, ...nested])].filter(isThere);
  return {
    denyWrite: [...found, ...found.flatMap(repositoryElsewhere)],
    // Of these two the host itself makes use; an empty folder in their place means nothing to anybody.
    absentFolders: writeRoots
      .flatMap((root) => ['.git', '.qor'].map((name) => join(root, name)))
      .filter((path) => !isThere(path)),
  };
}

async function nestedRepositories(root: string): Promise<string[]> {
  const found: string[] = [];
  let level = [root];
  let seen = 0;
  for (let depth = 0; depth < MAX_DEPTH && level.length > 0; depth += 1) {
    const folders = level.slice(0, MAX_FOLDERS - seen);
    seen += folders.length;
    const listings = await Promise.all(
      folders.map((folder) => readdir(folder, { withFileTypes: true }).catch(() => [])),
    );
    level = listings.flatMap((entries, at) => {
      if (entries.some(({ name }) => name === '.git')) found.push(join(folders[at]!, '.git'));
      return entries
        .filter((entry) => entry.isDirectory() && !SKIPPED.has(entry.name))
        .map(({ name }) => join(folders[at]!, name));
    });
  }
  return found;
}

/** A work tree may keep its repository in another place. */
function repositoryElsewhere(path: string): string[] {
  if (lstatSync(path, { throwIfNoEntry: false })?.isFile() !== true) return [];
  try {
    const [, target] = /^gitdir: (.+)$/m.exec(readFileSync(path, 'utf8')) ?? [];
    const folder = target === undefined ? undefined : resolve(dirname(path), target.trim());
    return folder !== undefined && lstatSync(folder, { throwIfNoEntry: false }) ? [folder] : [];
  } catch {
    return []; // nothing that can be read leads nowhere
  }
}

/** Empty folders that stand where none was, for as long as a command runs that must not make them. */
export class HeldPlaces {
  readonly #holders = new Map<string, number>();

  /** Of two that need one, the first must not take it away from the second. */
  hold(paths: readonly string[]): () => void {
    for (const path of paths) this.#holders.set(path, (this.#holders.get(path) ?? 0) + 1);
    let isHeld = true;
    return () => {
      if (!isHeld) return;
      isHeld = false;
      for (const path of paths) this.#release(path);
    };
  }

  isPlaceholder(path: string): boolean {
    return this.#holders.has(path) && readdirSync(path).length === 0;
  }

  #release(path: string): void {
    const left = this.#holders.get(path)! - 1;
    if (left > 0) return void this.#holders.set(path, left);
    this.#holders.delete(path);
    try {
      rmdirSync(path);
    } catch {
      // The user has made something of it, or it never came to be.
    }
  }
}
