import { lstatSync, readdirSync, rmdirSync } from 'node:fs';
import { join } from 'node:path';

// Files of a project that decide which programs run when its user next works in it: the settings of repositories other than
// git's, and our own. A command that nobody looked at must not write them.

const ROOT_CONTROL_NAMES = ['.hg', '.svn', '.qor'];

export interface ControlProtection {
  readonly denyWrite: readonly string[];
  /** They don't exist, and the command must not make them. */
  readonly absentFolders: readonly string[];
}

export function protectControlFolders(writeRoots: readonly string[], places: HeldPlaces): ControlProtection {
  const isThere = (path: string) =>
    lstatSync(path, { throwIfNoEntry: false }) !== undefined && !places.isPlaceholder(path);
  return {
    denyWrite: writeRoots.flatMap((root) => ROOT_CONTROL_NAMES.map((name) => join(root, name))).filter(isThere),
    // The host itself makes use of it; an empty folder in its place means nothing to anybody.
    absentFolders: writeRoots.map((root) => join(root, '.qor')).filter((path) => !isThere(path)),
  };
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
