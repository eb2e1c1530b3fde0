/*
 * Creates files and folders below one destination and keeps a ledger of them, each with the device
 * and inode it had when made. Before and after each creation the way from the anchor folder down
 * is compared with those identities, so a swapped folder is noticed. Rollback walks the same
 * ledger backwards and deletes an entry only after the same comparison succeeds. Parents must be
 * created before their children, beginning with the destination, whose relative path is empty.
 */
import { type BigIntStats, constants } from 'node:fs';
import { type FileHandle, lstat, mkdir, open, rmdir, unlink } from 'node:fs/promises';
import { dirname, join, sep } from 'node:path';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { type FileIdentity, sameFileIdentity } from '../../files/file-identity.ts';
import { isMissing } from '../../home/pinned-folder.ts';
import { pathKey } from '../../workspace/canonical-path.ts';
import { changed, TransferError } from './transfer-error.ts';
import type { TransferLimits } from './transfer-limits.ts';

// What a transfer has created. It writes into nothing else, and when it fails it removes what it can prove to be its own.

export interface Anchor extends FileIdentity {
  readonly path: string;
}

/**
 * Uses lstat, so a link to a folder is refused as well. The identity is in bigint form, which
 * keeps large inode numbers exact.
 */
export async function anchorOf(folder: string): Promise<Anchor> {
  const status = await lstat(folder, { bigint: true });
  if (!status.isDirectory()) throw changed(`Folder changed: ${folder}`);
  return { path: folder, dev: status.dev, ino: status.ino };
}

export async function verifyAnchor(anchor: Anchor): Promise<void> {
  if (!sameFileIdentity(await anchorOf(anchor.path), anchor)) throw changed(`Folder changed: ${anchor.path}`);
}

export interface OwnedEntry {
  /** Empty for the destination itself. */
  readonly relativePath: string;
  readonly path: string;
  readonly kind: 'file' | 'directory';
  /**
   * What the parent was when this entry was made; for the destination it is the anchor. The chain
   * is checked against it.
   */
  readonly parentIdentity: FileIdentity;
  /** The source names it; others were made for what lies in them. */
  explicit: boolean;
  /** Absent until it is known what was created: then nobody removes it. */
  identity?: FileIdentity;
  /**
   * Set by create for files. Rollback closes it if it is still there.
   */
  handle?: FileHandle;
}

export interface Cleanup {
  readonly cleanup: 'not-created' | 'removed' | 'incomplete';
  readonly residualPaths?: string[];
  readonly cleanupErrors?: string[];
}

/**
 * These bound what a failed cleanup reports, not what it tries to remove.
 */
const MAX_REPORTED = 20;
const MAX_ERROR_CHARS = 500;

interface EntriesNeeds {
  readonly destination: string;
  /** The folder that the destination is made in. */
  readonly anchor: Anchor;
  readonly limits: TransferLimits;
  /** Throws for a path that tools do not write. */
  readonly admit: (path: string) => void;
}

export class OwnedEntries {
  readonly #needs: EntriesNeeds;
  readonly #ledger: OwnedEntry[] = [];
  /**
   * Keyed by pathKey of the full path, so lookups follow its idea of which paths are the same.
   */
  readonly #byKey = new Map<string, OwnedEntry>();

  constructor(needs: EntriesNeeds) {
    this.#needs = needs;
  }

  get all(): readonly OwnedEntry[] {
    return this.#ledger;
  }

  find(relativePath: string): OwnedEntry | undefined {
    return this.#byKey.get(pathKey(this.#pathOf(relativePath)));
  }

  /**
   * Makes one entry that must not exist yet. The parent chain is verified before and the whole
   * chain again after, because a folder above could be swapped while the entry is being made.
   */
  async create(relativePath: string, kind: OwnedEntry['kind'], explicit: boolean): Promise<OwnedEntry> {
    const { anchor, limits, admit } = this.#needs;
    // The destination counts as well: with maxEntries of 3, two more entries fit below it.
    if (this.#ledger.length >= limits.maxEntries) {
      throw new TransferError('limit-exceeded', 'Transfer entry limit exceeded');
    }
    const path = this.#pathOf(relativePath);
    admit(path);
    const parentIdentity = relativePath === '' ? anchor : await this.#verifiedParent(relativePath);
    await verifyAnchor(anchor);
    const entry: OwnedEntry = { relativePath, path, kind, parentIdentity, explicit };
    let status: BigIntStats;
    try {
      if (kind === 'directory') {
        await mkdir(path, { mode: 0o700 });
        // Entered as soon as it exists and before it is inspected. If the inspection fails,
        // rollback then knows of the entry and reports it, but leaves it in place as it has no
        // identity.
        this.#add(entry);
        status = await lstat(path, { bigint: true });
        if (!status.isDirectory()) throw changed(`Created directory changed: ${path}`);
      } else {
        entry.handle = await open(path, CREATE, 0o600);
        this.#add(entry);
        status = await entry.handle.stat({ bigint: true });
        if (!isLoneFile(status)) throw changed(`Created file changed: ${path}`);
      }
    } catch (error) {
      // mkdir without recursive and open with O_EXCL both fail on a taken name, so an existing
      // entry is never adopted.
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
      throw new TransferError('destination-exists', `Destination already exists: ${path}`, { cause: error });
    }
    entry.identity = { dev: status.dev, ino: status.ino };
    await this.verify(entry);
    return entry;
  }

  #add(entry: OwnedEntry): void {
    this.#ledger.push(entry);
    this.#byKey.set(pathKey(entry.path), entry);
  }

  #pathOf(relativePath: string): string {
    return join(this.#needs.destination, relativePath);
  }

  async #verifiedParent(relativePath: string): Promise<FileIdentity> {
    const parent = this.find(parentOf(relativePath));
    // A plain Error, since this means the caller broke the order of creation, not that the disk
    // changed.
    if (!parent?.identity) throw new Error('Transfer parent must be owned before creating a child');
    await this.verify(parent);
    return parent.identity;
  }

  /** From the destination itself down to the entry. */
  #chainOf(entry: OwnedEntry): OwnedEntry[] {
    // Built from the bottom up: for a/b the chain grows from [a/b] to [a, a/b] to ['', a, a/b].
    // Each link must match the parent identity noted at creation.
    const chain = [entry];
    for (let child = entry; child.relativePath !== ''; child = chain[0]!) {
      const parent = this.find(parentOf(child.relativePath));
      if (
        parent?.kind !== 'directory' ||
        !parent.identity ||
        !sameFileIdentity(parent.identity, child.parentIdentity)
      ) {
        throw changed(`Owned parent is missing: ${child.path}`);
      }
      chain.unshift(parent);
    }
    return chain;
  }

  /** The entry, and all above it, are still those that were created. */
  async verify(entry: OwnedEntry): Promise<void> {
    await verifyAnchor(this.#needs.anchor);
    for (const owned of this.#chainOf(entry)) {
      if (!(await isStill(owned))) throw changed(`Owned destination entry changed: ${owned.path}`);
    }
  }

  /** Newest first. What others put there, or put in its place, stays. */
  async rollback(): Promise<Cleanup> {
    const errors: string[] = [];
    const residualPaths: string[] = [];
    // Children come after their parents in the ledger, so going backwards empties a folder before
    // rmdir is tried on it. A failure is noted and the rest still gets its turn.
    for (const entry of this.#ledger.toReversed()) {
      try {
        await entry.handle?.close();
        delete entry.handle;
        await this.verify(entry);
        // rmdir fails on a folder that is not empty, so files put there by others keep it in
        // place.
        await (entry.kind === 'file' ? unlink(entry.path) : rmdir(entry.path));
      } catch (error) {
        errors.push(`Cleanup preserved ${entry.path}: ${errorMessageOf(error)}`);
        const residue = await this.#residueOf(entry).catch((failure: unknown) => {
          if (!isMissing(failure)) errors.push(`Cannot inspect residual ${entry.path}: ${errorMessageOf(failure)}`);
        });
        // Several entries below one replaced folder all lead to that folder, which is listed once.
        if (residue !== undefined && !residualPaths.includes(residue)) residualPaths.push(residue);
      }
    }
    const cleanup = errors.length > 0 ? 'incomplete' : this.#ledger.length > 0 ? 'removed' : 'not-created';
    return {
      cleanup,
      ...(residualPaths.length > 0 && { residualPaths: residualPaths.slice(0, MAX_REPORTED) }),
      ...(errors.length > 0 && {
        cleanupErrors: errors.slice(0, MAX_REPORTED).map((error) => error.slice(0, MAX_ERROR_CHARS)),
      }),
    };
  }

  /** The first thing on the way to the entry that is not, or is no longer, what was created. */
  async #residueOf(entry: OwnedEntry): Promise<string | undefined> {
    await verifyAnchor(this.#needs.anchor);
    for (const owned of this.#chainOf(entry)) {
      await lstat(owned.path);
      // If everything above is unchanged, the entry itself is what remains. An lstat failure goes
      // to the caller, which ignores a missing path.
      if (owned === entry || !(await isStill(owned))) return owned.path;
    }
    return undefined;
  }
}

/**
 * With O_EXCL the open also fails on a link at that name instead of following it.
 */
const CREATE = constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL;

/**
 * dirname gives '.' for a top-level name; here that becomes the empty path of the destination.
 */
const parentOf = (relativePath: string): string => {
  const parent = dirname(relativePath);
  return parent === '.' ? '' : parent;
};

/** Each folder above a member, from the top. */
export const parentsOf = (relativePath: string): string[] => {
  // a/b/c gives a and a/b; a single name gives an empty list.
  const names = relativePath.split(sep);
  return names.slice(1).map((_name, index) => names.slice(0, index + 1).join(sep));
};

/**
 * A second hard link would make the content reachable under a name that the transfer did not give
 * it.
 */
const isLoneFile = (status: BigIntStats): boolean => status.isFile() && status.nlink === 1n;

async function isStill({ path, kind, identity }: OwnedEntry): Promise<boolean> {
  const status = await lstat(path, { bigint: true });
  const isKind = kind === 'file' ? isLoneFile(status) : status.isDirectory();
  // An entry without a known identity does not pass, so rollback does not delete it.
  return isKind && identity !== undefined && sameFileIdentity(status, identity);
}
