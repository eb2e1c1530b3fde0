// The state of a repository as one digest, taken before and after git runs. A repository that could make git do more than
// read has none: links, settings that pull in others, objects that lie elsewhere.
import { type BigIntStats, closeSync, constants, fstatSync, lstatSync, openSync, readdirSync, readSync } from 'node:fs';
import { createHash } from 'node:crypto';
import { dirname, join, resolve } from 'node:path';
import { sha256Hex } from '../../files/digest.ts';
import { isNetworkPath, isPlainPath } from '../../workspace/path-form.ts';

export interface ReadOnlyRepositoryState {
  readonly gitDirectory: string;
  readonly workTree: string;
  /**
   * Fixed, because a folder with `reftable` in it is refused.
   */
  readonly referenceBackend: 'files';
  /**
   * Covers the folders above, the identity of each entry in the git directory and the content of
   * the small files in `HASHED`.
   */
  readonly stateFingerprint: string;
}

/**
 * `fileBytes` and `totalBytes` apply to hashed files alone; large object files count as entries
 * but are not read.
 */
const LIMITS = { entries: 20_000, depth: 64, fileBytes: 1024 * 1024, totalBytes: 4 * 1024 * 1024, chunk: 64 * 1024 };
/** With one of these, git reads more than this folder, or by other rules. */
const EXCLUDED = new Set([
  'commondir',
  'gitdir',
  'reftable',
  'shallow.lock',
  'index.lock',
  'info/grafts',
  'objects/info/alternates',
  'objects/info/http-alternates',
]);
const CONFIGURATION = new Set(['config', 'config.worktree']);
/** Small files that decide what git answers; for the others their identity is enough. */
const HASHED = new Set([...CONFIGURATION, 'head', 'packed-refs', 'shallow', 'info/attributes']);

/**
 * Access time is left out, since reading could change it. Big integers keep nanoseconds and large
 * inode numbers exact.
 */
const identityOf = ({ dev, ino, mode, size, mtimeNs, ctimeNs }: BigIntStats): string =>
  [dev, ino, mode, size, mtimeNs, ctimeNs].join(':');
/**
 * Does not follow links, so a link shows up as neither file nor folder and is refused by the walk.
 */
const statusOf = (path: string) => lstatSync(path, { bigint: true });

class Unreadable extends Error {}

/**
 * The compiler learns nothing from this check, which is why `#hash` still needs `!` after it.
 */
const need = (holds: boolean): void => {
  if (!holds) throw new Unreadable();
};

export function inspectReadOnlyRepository(workTree: string): ReadOnlyRepositoryState | undefined {
  try {
    need(isPlainPath(workTree) && !(process.platform === 'win32' && isNetworkPath(workTree)));
    return new Inspection(resolve(workTree)).run();
  } catch {
    // Errors of the file system end here as well, such as a missing `.git` or a file that vanishes
    // during the walk.
    return undefined;
  }
}

/**
 * Holds the counters and findings of one walk, so a new instance is needed for each inspection.
 */
class Inspection {
  readonly #workTree: string;
  readonly #gitDirectory: string;
  readonly #identities = new Map<string, string>();
  readonly #entries: [name: string, identity: string, hash: string][] = [];
  #visited = 0;
  #bytes = 0;

  constructor(workTree: string) {
    this.#workTree = workTree;
    this.#gitDirectory = join(workTree, '.git');
  }

  run(): ReadOnlyRepositoryState {
    const ancestors = this.#ancestors();
    this.#walk('', 0);
    // A second look at everything once the walk is done: a file that changed while later ones were
    // read would otherwise leave a digest of a state that did not exist at any one time.
    for (const [path, identity] of this.#identities) need(identityOf(statusOf(path)) === identity);
    // The order in which a folder is listed is not guaranteed, and without sorting the same state
    // could give two digests.
    this.#entries.sort(([a], [b]) => (a < b ? -1 : 1));
    return {
      gitDirectory: this.#gitDirectory,
      workTree: this.#workTree,
      referenceBackend: 'files',
      stateFingerprint: sha256Hex(JSON.stringify([ancestors, this.#entries])),
    };
  }

  /** Folders above change whenever something is made in them: only which folders they are counts. */
  #ancestors(): [string, string][] {
    const found: [string, string][] = [];
    for (let folder = this.#workTree; ; folder = dirname(folder)) {
      const status = statusOf(folder);
      need(status.isDirectory() && found.length < LIMITS.depth);
      found.push([folder, `${status.dev}:${status.ino}`]);
      // The root is its own parent, which ends the loop.
      if (dirname(folder) === folder) return found;
    }
  }

  #walk(name: string, depth: number): void {
    const path = name === '' ? this.#gitDirectory : join(this.#gitDirectory, name);
    // Lower case, because on some file systems `Config` and `config` are the same file. The sets
    // above are written to match.
    const key = name.toLowerCase();
    need(++this.#visited <= LIMITS.entries && depth <= LIMITS.depth);
    need(!EXCLUDED.has(key) && !key.endsWith('/commondir'));
    const status = statusOf(path);
    const identity = identityOf(status);
    this.#identities.set(path, identity);
    need(!CONFIGURATION.has(key) || status.isFile());
    if (status.isFile()) {
      // A `.git` that is a file points to a folder elsewhere. A second hard link would let the
      // content be changed through another path.
      need(name !== '' && status.nlink === 1n);
      this.#entries.push([name, identity, HASHED.has(key) ? this.#hash(path, identity, CONFIGURATION.has(key)) : '']);
      return;
    }
    need(status.isDirectory());
    this.#entries.push([name, identity, '']);
    const names = readdirSync(path);
    // Checked before going down, so that a huge folder is refused without looking at each child.
    need(this.#visited + names.length < LIMITS.entries);
    // Joined with `/` on every platform, as the names in the sets are.
    for (const child of names) this.#walk(name === '' ? child : `${name}/${child}`, depth + 1);
  }

  #hash(path: string, identity: string, isConfiguration: boolean): string {
    // What is left of the total can be less than the limit for one file: after 3.5 MiB, only 0.5
    // MiB may follow.
    const limit = Math.min(LIMITS.fileBytes, LIMITS.totalBytes - this.#bytes);
    const hashed = hashPinnedFile(path, identity, limit, isConfiguration);
    need(hashed !== undefined);
    this.#bytes += hashed!.bytes;
    return hashed!.hash;
  }
}

/** `checksText`: the file is configuration, and must be of a kind that can be judged. */
export function hashPinnedFile(
  path: string,
  identity: string,
  maxBytes: number,
  checksText: boolean,
): { hash: string; bytes: number } | undefined {
  // `O_NOFOLLOW` makes opening fail if a link has taken the file's place, and `O_NONBLOCK` keeps
  // it from waiting on a pipe.
  const flags = process.platform === 'win32' ? 0 : constants.O_NOFOLLOW | constants.O_NONBLOCK;
  const descriptor = openSync(path, constants.O_RDONLY | flags);
  try {
    const status = fstatSync(descriptor, { bigint: true });
    // Asks the open descriptor, not the path, so it is certain that the file being read is the one
    // seen in the walk.
    const isPinned = status.isFile() && status.nlink === 1n && identityOf(status) === identity;
    if (!isPinned || status.size > BigInt(maxBytes)) return undefined;
    const digest = createHash('sha256');
    const kept: Buffer[] = [];
    const chunk = Buffer.alloc(LIMITS.chunk);
    let bytes = 0;
    // Asks for up to one byte more than allowed, to notice a file that grew: with a limit of 100,
    // the 101st byte leads to a refusal.
    for (let count; (count = readSync(descriptor, chunk, 0, Math.min(chunk.length, maxBytes + 1 - bytes), null)) > 0;) {
      bytes += count;
      if (bytes > maxBytes) return undefined;
      digest.update(chunk.subarray(0, count));
      // Copied, since the next read overwrites `chunk`.
      if (checksText) kept.push(Buffer.from(chunk.subarray(0, count)));
    }
    if (checksText && !isSafeGitConfigText(Buffer.concat(kept))) return undefined;
    // The descriptor shows whether the content was touched during reading, the path whether
    // another file now has its name.
    const isUnchanged = [fstatSync(descriptor, { bigint: true }), statusOf(path)].every(
      (after) => identityOf(after) === identity,
    );
    return isUnchanged ? { hash: digest.digest('hex'), bytes } : undefined;
  } finally {
    closeSync(descriptor);
  }
}

/**
 * Nothing but a comment may follow the bracket: `[remote "origin"] # x` matches, `[core] bare =
 * true` does not.
 */
const SECTION = /^\[([A-Za-z][A-Za-z\d.-]*)(?:[ \t]+"[^"\\]*")?\][ \t]*(?:[#;].*)?$/;
const REFUSED_SECTION = /^(?:include|includeif|mailmap|extensions)(?:\.|$)/;
const REFUSED_KEYS = new Set(['diff.orderfile', 'core.worktree']);

/** Plain sections and keys, without quotes that would need git's own reading. */
export function isSafeGitConfigText(bytes: Uint8Array): boolean {
  const text = Buffer.from(bytes).toString('utf8');
  // Printable ASCII, tabs and line ends only. A backslash could join two lines, and the loop below
  // judges each line by itself.
  if (!/^[\t\n\r -~]*$/.test(text) || text.includes('\\') || /\r(?!\n)/.test(text)) return false;
  let section: string | undefined;
  for (const raw of text.split(/\r?\n/)) {
    const line = raw.trim();
    if (line === '' || /^[#;]/.test(line)) continue;
    if (line.startsWith('[')) {
      // The name in quotes is dropped: `[remote "origin"]` gives `remote`.
      section = SECTION.exec(line)?.[1]?.toLowerCase();
      if (section === undefined || REFUSED_SECTION.test(section)) return false;
      continue;
    }
    // A key without `=` is valid and is taken as the whole line.
    const key = line.split('=', 1)[0]!.trim();
    if (section === undefined || line.includes('"') || !/^[A-Za-z][A-Za-z\d-]*$/.test(key)) return false;
    // Git ignores case here: `orderFile` under `[Diff]` becomes `diff.orderfile` and is refused.
    if (REFUSED_KEYS.has(`${section}.${key.toLowerCase()}`)) return false;
  }
  return true;
}
