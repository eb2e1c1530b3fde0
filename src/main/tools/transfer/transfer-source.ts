/*
 * Reads a file or folder that is to be transferred and proves around each read that it is still
 * the one first examined. Opening a source resolves its parent, records its state and anchors the
 * parent folder. Each file is then examined by path, opened, compared with what was examined, read
 * to its end, and compared again by handle and by path. A difference is thrown as an error, so
 * chunks already yielded count only once the generator has finished.
 */
import { type BigIntStats, constants } from 'node:fs';
import { lstat, open, realpath } from 'node:fs/promises';
import { basename, dirname, join, relative, sep } from 'node:path';
import { isPathWithin } from '../../../shared/path-within.ts';
import { sameFileIdentity } from '../../files/file-identity.ts';
import { type Anchor, anchorOf, verifyAnchor } from './owned-entries.ts';
import { changed, TransferError } from './transfer-error.ts';

// Where a transfer reads. From its beginning to its end the source must stay what it was, or the copy would be of nothing
// that ever existed.

const READ = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);

/**
 * Access time is left out because reading may change it. Change time is in because a rewrite that
 * keeps the size and restores the modification time still moves it.
 */
const STATE = ['dev', 'ino', 'mode', 'size', 'mtimeNs', 'ctimeNs'] as const;

export const isSameState = (a: BigIntStats, b: BigIntStats): boolean =>
  sameFileIdentity(a, b) && STATE.every((field) => a[field] === b[field]);

/**
 * A file with a second hard link can be changed through a name outside the source. Folders are
 * exempt, since their link count commonly exceeds one.
 */
export const isCopyable = (status: BigIntStats): boolean =>
  status.isDirectory() || (status.isFile() && status.nlink === 1n);

const unsupported = (path: string) => new TransferError('unsupported-entry', `Unsupported source file: ${path}`);

interface SourceNeeds {
  /** Throws for a path that the call may not read. */
  readonly admit: (path: string) => void;
  /** Throws once the transfer is to end. */
  readonly check: () => void;
  readonly chunkBytes: number;
}

export class TransferSource {
  readonly path: string;
  readonly status: BigIntStats;
  readonly #anchor: Anchor;
  readonly #needs: SourceNeeds;

  private constructor(path: string, status: BigIntStats, anchor: Anchor, needs: SourceNeeds) {
    this.path = path;
    this.status = status;
    this.#anchor = anchor;
    this.#needs = needs;
  }

  /** A link is no source: it is not said whether it or its target is meant. */
  static async open(path: string, needs: SourceNeeds): Promise<TransferSource> {
    // Only the parent is resolved. If the last name is a link it stays one, so the lstat below
    // sees the link itself and it is refused.
    const parent = await realpath(dirname(path));
    const real = join(parent, basename(path));
    needs.admit(real);
    const status = await lstat(real, { bigint: true });
    if (!isCopyable(status)) throw unsupported(real);
    return new TransferSource(real, status, await anchorOf(parent), needs);
  }

  /** The path, and every folder between it and the source, is what it was. */
  async verify(path: string = this.path, expected: BigIntStats = this.status): Promise<void> {
    await verifyAnchor(this.#anchor);
    if (!isPathWithin(this.path, path)) {
      throw new TransferError('path-denied', 'A source file is outside the transfer source');
    }
    // For a source /s and a path /s/a/b the names are a and b, so the loop examines /s and /s/a,
    // and b is left to the state comparison. For the source itself there are no names and no loop.
    const names = relative(this.path, path).split(sep).filter(Boolean);
    for (let depth = 0; depth < names.length; depth += 1) {
      const folder = join(this.path, ...names.slice(0, depth));
      // Uses lstat, so a folder that was swapped for a link to a folder fails too.
      if (!(await lstat(folder)).isDirectory()) throw changed(`Source parent changed: ${folder}`);
    }
    if (!isSameState(await lstat(path, { bigint: true }), expected)) {
      throw changed(`Source changed during transfer: ${path}`);
    }
  }

  async *read(path: string = this.path): AsyncGenerator<Buffer, void> {
    const { admit, check, chunkBytes } = this.#needs;
    admit(path);
    const examined = await lstat(path, { bigint: true });
    if (!examined.isFile() || examined.nlink > 1n) throw unsupported(path);
    // The source itself is held to its state from when it was opened as a source; a file below it
    // has only the state examined just now.
    await this.verify(path, path === this.path ? this.status : examined);
    check();
    // The handle is closed however the generator ends, also when the consumer stops early. The
    // flags, where the system has them, refuse a link in the last place and keep the open from
    // waiting on a pipe.
    await using file = await open(path, READ);
    const opened = await file.stat({ bigint: true });
    if (!isSameState(opened, examined)) throw changed(`Source changed while opening: ${path}`);
    let total = 0n;
    for (;;) {
      check();
      // A new buffer for each chunk, because the sink collects chunks before it writes them and a
      // reused one would overwrite those still waiting.
      const buffer = Buffer.allocUnsafe(chunkBytes);
      const { bytesRead } = await file.read(buffer, 0, chunkBytes, null);
      if (bytesRead === 0) break;
      total += BigInt(bytesRead);
      if (total > opened.size) throw changed(`Source grew during transfer: ${path}`);
      yield buffer.subarray(0, bytesRead);
    }
    if (total !== opened.size) throw changed(`Source size changed during transfer: ${path}`);
    if (!isSameState(await file.stat({ bigint: true }), opened)) {
      throw changed(`Open source changed during transfer: ${path}`);
    }
    // The handle still shows the old file after a rename has put another in its place; only a look
    // by path notices that.
    await this.verify(path, opened);
  }
}
