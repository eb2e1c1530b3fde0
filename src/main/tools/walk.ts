/*
 * Lists what lies below a folder, for directory listings and for file searches, within limits on
 * depth, results and entries visited. The two exported functions check the root, build a walk, run
 * it once and turn its shared entries and counters into a listing. Failures come back as error
 * results and not as exceptions. Entries that may not be read are left out, and folders that
 * cannot be opened are counted as skipped.
 */
import { type Dirent, realpathSync } from 'node:fs';
import { lstat, readdir, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { errorMessageOf } from '../../shared/error-message.ts';
import { createFileMatchers, type FileMatchers } from '../shell-analysis/paths/file-admission.ts';
import { toolErrorResult } from '../tool-execution/registry/tool-record.ts';
import type { Fallible } from './file-tool.ts';
import { TOOL_LIMITS } from './limits.ts';

export interface ListEntry {
  readonly path: string;
  /** Below the root of the walk, with "/" on every system. */
  readonly relativePath: string;
  readonly type: 'directory' | 'file' | 'symlink' | 'other';
  readonly size?: number;
  readonly mtimeMs?: number;
}

export interface WalkState {
  visited: number;
  truncated: boolean;
  /** What this user may not read. */
  skipped: number;
}

/** Programs write them, and nobody looks into them for the project's own files. */
const NEVER_DESCENDED = new Set(['node_modules', '.git', '.hg', '.svn', '__pycache__', '.venv', '.cache', '.gradle']);

/**
 * ENOENT is among them because an entry can vanish between the reading of its folder and the look
 * at the entry itself. Other errors end the walk.
 */
const UNREADABLE = new Set(['EACCES', 'EPERM', 'ENOENT', 'ELOOP']);
const isUnreadable = (error: unknown) => UNREADABLE.has((error as NodeJS.ErrnoException).code ?? '');

interface WalkOptions {
  readonly filesOnly: boolean;
  readonly depth: number;
  readonly limit: number;
}

/** The entries below a folder, each folder's right behind itself. Links are not followed. */
export class Walk {
  readonly entries: ListEntry[] = [];
  readonly state: WalkState = { visited: 0, truncated: false, skipped: 0 };
  readonly #root: string;
  /** No link leads out of the walk, so an entry's real path is this and its place below. */
  readonly #realRoot: string;
  readonly #options: WalkOptions;
  readonly #matchers: FileMatchers;
  /**
   * If the root itself counts as sensitive, so might all below it, and the listing would be empty.
   * Sensitivity then no longer hides entries, while denied admission still does.
   */
  readonly #isSecretRoot: boolean;

  constructor(root: string, options: WalkOptions) {
    this.#root = root;
    // Throws if the root does not exist, so a walk has to be constructed where that is caught, as
    // both callers do.
    this.#realRoot = realpathSync(root);
    this.#options = options;
    this.#matchers = createFileMatchers('read');
    this.#isSecretRoot = this.#matchers.sensitive(this.#realRoot) !== null;
  }

  get truncated(): boolean {
    // Reaching the limit counts as truncated: with a limit of 3, a folder of exactly three entries
    // gives true, since the walk stops without looking for a fourth.
    return this.state.truncated || this.#isFull;
  }

  get #isFull(): boolean {
    return this.entries.length >= this.#options.limit;
  }

  run(): Promise<void> {
    return this.#walkDirectory('', this.#options.depth);
  }

  async #walkDirectory(folder: string, depth: number): Promise<void> {
    // A depth of 1 reads the root folder alone, and 0 reads nothing.
    if (this.#isFull || depth < 1 || this.state.truncated) return;
    let children: Dirent[];
    try {
      children = await readdir(join(this.#root, folder), { withFileTypes: true });
    } catch (error) {
      if (!isUnreadable(error)) throw error;
      this.state.skipped += 1;
      return;
    }
    // Sorted before the limits apply, so a truncated listing holds the same entries each time and
    // not whatever the file system returned first.
    children.sort((a, b) => a.name.localeCompare(b.name));
    for (const child of children) {
      // Asked again for each child, because the descent into the one before may have used up a
      // limit.
      if (this.#isFull || this.state.truncated) return;
      // Hidden entries and those of the wrong type count too, since the number bounds the work and
      // not the result.
      this.state.visited += 1;
      if (this.state.visited > TOOL_LIMITS.maxVisitedEntries) {
        this.state.truncated = true;
        return;
      }
      const relativePath = folder === '' ? child.name : `${folder}/${child.name}`;
      // Skips the descent as well, so nothing below a hidden folder is examined or reported.
      if (this.#isHidden(relativePath)) continue;
      if (!this.#options.filesOnly || child.isFile()) await this.#add(child, relativePath);
      // A directory entry that is a link does not count as a directory, which is what keeps the
      // walk from following links and from running in circles. Folders on the fixed list are still
      // listed themselves when folders are wanted.
      if (child.isDirectory() && depth > 1 && !NEVER_DESCENDED.has(child.name)) {
        await this.#walkDirectory(relativePath, depth - 1);
      }
    }
  }

  #isHidden(relativePath: string): boolean {
    const realPath = join(this.#realRoot, relativePath);
    if (this.#matchers.admissionDenied(realPath) !== null) return true;
    return !this.#isSecretRoot && this.#matchers.sensitive(realPath) !== null;
  }

  async #add(child: Dirent, relativePath: string): Promise<void> {
    const path = join(this.#root, relativePath);
    // Size and time are read for regular files only, which saves a call to the file system for
    // each other entry.
    if (!child.isFile()) {
      const type = child.isDirectory() ? 'directory' : child.isSymbolicLink() ? 'symlink' : 'other';
      this.entries.push({ path, relativePath, type });
      return;
    }
    try {
      const { size, mtimeMs } = await lstat(path);
      this.entries.push({ path, relativePath, type: 'file', size, mtimeMs });
    } catch (error) {
      if (!isUnreadable(error)) throw error;
      this.state.skipped += 1;
    }
  }
}

interface Listing {
  readonly entries: ListEntry[];
  readonly truncated: boolean;
  readonly skippedUnreadable: number;
}

export async function listDirectory(root: string, depth: number, limit: number): Promise<Fallible<Listing>> {
  try {
    // Uses stat, so a link to a folder is accepted as the root, although links further down are
    // not followed.
    if (!(await stat(root)).isDirectory()) {
      return { ok: false, error: toolErrorResult(`list_files requires a directory: ${root}`) };
    }
    return { ok: true, value: await walked(new Walk(root, { filesOnly: false, depth, limit })) };
  } catch (error) {
    return { ok: false, error: toolErrorResult(`list_files failed: ${errorMessageOf(error)}`) };
  }
}

/** The files that a search looks at: those below a folder, or the one file itself. */
export async function collectSearchFiles(root: string, cap: number): Promise<Fallible<Listing>> {
  try {
    const status = await stat(root);
    const nothing = { entries: [], truncated: false, skippedUnreadable: 0 };
    // A root that may not be read gives an empty result and no error. The real path is tested, so
    // a link cannot hide where it leads.
    if (createFileMatchers('read').admissionDenied(realpathSync(root)) !== null) return { ok: true, value: nothing };
    if (status.isFile()) {
      const { size, mtimeMs } = status;
      // Shaped like an entry of a walk, with the bare file name as its relative path because there
      // is no folder above it to count from.
      const entry = { path: root, relativePath: basename(root), type: 'file', size, mtimeMs } as const;
      return { ok: true, value: { ...nothing, entries: [entry] } };
    }
    if (!status.isDirectory()) {
      return { ok: false, error: toolErrorResult(`file search requires a file or directory: ${root}`) };
    }
    const { globDepth: depth } = TOOL_LIMITS;
    return { ok: true, value: await walked(new Walk(root, { filesOnly: true, depth, limit: cap })) };
  } catch (error) {
    return { ok: false, error: toolErrorResult(`file search failed: ${errorMessageOf(error)}`) };
  }
}

async function walked(walk: Walk): Promise<Listing> {
  // The walk fills its entries and counters in place, so they are complete only after this.
  await walk.run();
  return { entries: walk.entries, truncated: walk.truncated, skippedUnreadable: walk.state.skipped };
}
