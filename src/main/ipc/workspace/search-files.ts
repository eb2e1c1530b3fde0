/*
 * Finds the files under the given roots whose paths fit a typed query, best first. Each root is
 * walked, or a recent walk is reused; the paths are scored and sorted, and only then are
 * candidates checked for read access and size, one by one, until 50 are accepted. The walks are
 * the only state kept between searches.
 */
import { stat } from 'node:fs/promises';
import type { FileMatch } from '../../../contract/types/workspace.ts';
import { guardPreviewReadScope } from '../../workspace/read-scope.ts';
import { type WalkedFolder, walkWorkspaceFiles } from '../../workspace/walk-files.ts';

// The files that a message can mention. The window asks again with every letter, so a walk serves for a few seconds.
const MAX_MATCHES = 50;
const WALK_SERVES_MS = 5_000;

export class FileSearch {
  /**
   * Holds the promise, not its result, so searches that arrive during a walk share it. The time is
   * that of the walk's start.
   */
  readonly #walks = new Map<string, { at: number; folder: Promise<WalkedFolder> }>();

  async search(query: string, roots: readonly string[]): Promise<{ matches: FileMatch[]; truncated: boolean }> {
    const wanted = query.trim().toLowerCase();
    const walks = await Promise.all(roots.map(async (root) => ({ root, ...(await this.#walk(root)) })));
    const candidates = walks.flatMap(({ root, files }) =>
      files.flatMap((file) => {
        const score = scorePath(file.relativePath.toLowerCase(), wanted);
        return score === undefined ? [] : [{ ...file, root, score }];
      }),
    );
    candidates.sort(
      (a, b) =>
        a.score - b.score ||
        a.relativePath.length - b.relativePath.length ||
        a.relativePath.localeCompare(b.relativePath),
    );

    // Keyed by path, since nested roots yield the same file twice. With equal scores the shorter
    // relative path wins, and so the inner root.
    const matches = new Map<string, FileMatch>();
    for (const { path, relativePath, root } of candidates) {
      // Reached only when a further candidate exists, so exactly 50 candidates do not count as
      // truncated here.
      if (matches.size === MAX_MATCHES) return { matches: [...matches.values()], truncated: true };
      if (matches.has(path) || !(await guardPreviewReadScope(path, roots)).ok) continue;
      const status = await stat(path).catch(() => undefined); // it may be gone since the walk
      if (status) matches.set(path, { path, relativePath, root, bytes: status.size });
    }
    return { matches: [...matches.values()], truncated: walks.some(({ truncated }) => truncated) };
  }

  #walk(root: string): Promise<WalkedFolder> {
    const now = Date.now();
    // Clears expired walks of every root, so whatever is found below is still fresh enough to
    // serve.
    for (const [other, { at }] of this.#walks) if (now - at > WALK_SERVES_MS) this.#walks.delete(other);
    const known = this.#walks.get(root);
    if (known) return known.folder;
    const folder = walkWorkspaceFiles(root);
    this.#walks.set(root, { at: now, folder });
    return folder;
  }
}

/** Lower is better. A name counts more than the folders around it, and letters in a row more than scattered ones. */
function scorePath(path: string, query: string): number | undefined {
  // Without a query all files tie, and the sort puts the shortest paths first.
  if (query === '') return 0;
  const name = path.slice(path.lastIndexOf('/') + 1);
  if (name === query) return 0;
  if (name.startsWith(query)) return 1;
  if (name.includes(query)) return 2;
  if (path.includes(query)) return 3;
  if (hasLettersInOrder(name, query)) return 4;
  return hasLettersInOrder(path, query) ? 5 : undefined;
}

function hasLettersInOrder(text: string, letters: string): boolean {
  let at = 0;
  for (const letter of letters) {
    // A missing letter gives -1 + 1 = 0; otherwise the next search starts behind the match. In
    // "roots", "rt" moves to 1, then 4, and fits; "tr" moves to 4, then 0, and fails.
    at = text.indexOf(letter, at) + 1;
    if (at === 0) return false;
  }
  return true;
}
