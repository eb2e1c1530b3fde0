/*
 * Appends objects as JSON lines to files, off the caller's path. `#enqueue` charges each row
 * against its path's budget of rows and bytes, then queues the append by path under that file's
 * lock. A row over budget, or one that comes after `close`, is refused and counted as dropped.
 * `write` swallows such failures, while `writeDurably` hands them to its caller.
 */
import { chmod, open } from 'node:fs/promises';
import { KeyedQueue } from '../../../shared/keyed-queue.ts';
import { isPositiveSafeInteger } from '../../../shared/safe-integer.ts';
import { OWNER_ONLY_FILE } from '../../files/atomic-write.ts';
import { withFileLock } from '../../files/file-lock.ts';

// Rows that nobody waits for. They may be lost, but never hold anybody up: a disk that is slow costs rows, not memory.

const MAX_PENDING_ROWS = 1024;
const MAX_PENDING_BYTES = 4 * 1024 * 1024;

export interface PlainRowLimits {
  maxPendingWrites?: number;
  maxPendingBytes?: number;
}

export interface WriterStats {
  pendingWrites: number;
  pendingBytes: number;
  droppedWrites: number;
  acceptingWrites: boolean;
}

export class PlainRows {
  readonly #maxWrites: number;
  readonly #maxBytes: number;
  readonly #queue = new KeyedQueue();
  readonly #pending = new Map<string, { writes: number; bytes: number }>();
  readonly #settled = new Set<Promise<unknown>>();
  readonly #hardened = new Set<string>();
  #dropped = 0;
  #isAccepting = true;

  constructor({ maxPendingWrites, maxPendingBytes }: PlainRowLimits) {
    this.#maxWrites = isPositiveSafeInteger(maxPendingWrites) ? maxPendingWrites : MAX_PENDING_ROWS;
    this.#maxBytes = isPositiveSafeInteger(maxPendingBytes) ? maxPendingBytes : MAX_PENDING_BYTES;
  }

  write(path: string, row: object): void {
    this.#enqueue(path, row, false).catch(() => undefined); // counted as dropped
  }

  /** Resolves once the row is on disk. */
  writeDurably(path: string, row: object): Promise<void> {
    return this.#enqueue(path, row, true);
  }

  async flush(): Promise<void> {
    // Waits for the rows queued at this moment; later ones are not joined. That is why `close`
    // stops accepting first.
    await Promise.allSettled(this.#settled);
  }

  close(): Promise<void> {
    this.#isAccepting = false;
    return this.flush();
  }

  stats(): WriterStats {
    const all = [...this.#pending.values()];
    return {
      pendingWrites: all.reduce((sum, { writes }) => sum + writes, 0),
      pendingBytes: all.reduce((sum, { bytes }) => sum + bytes, 0),
      droppedWrites: this.#dropped,
      acceptingWrites: this.#isAccepting,
    };
  }

  async #enqueue(path: string, row: object, isDurable: boolean): Promise<void> {
    const line = `${JSON.stringify(row)}\n`;
    const bytes = Buffer.byteLength(line);
    const pending = this.#pending.get(path) ?? { writes: 0, bytes: 0 };
    if (!this.#isAccepting) return this.#drop('Audit writer is unavailable');
    // No `await` stands between these checks and the additions below, so two calls can't both take
    // the last place. With 4,194,000 of 4,194,304 bytes pending, a row of 304 bytes still fits and
    // one of 305 is refused.
    if (pending.writes >= this.#maxWrites || bytes > this.#maxBytes - pending.bytes) {
      return this.#drop('Audit writer queue is full');
    }
    this.#pending.set(path, pending);
    pending.writes += 1;
    pending.bytes += bytes;
    const write = this.#queue.run(path, () => withFileLock(path, () => this.#append(path, line, isDurable)));
    this.#settled.add(write);
    try {
      await write;
    } catch (error) {
      this.#dropped += 1;
      throw error;
    } finally {
      // Given back on failure too, or failed appends would use up the path's budget for good.
      pending.writes -= 1;
      pending.bytes -= bytes;
      this.#settled.delete(write);
    }
  }

  #drop(reason: string): never {
    this.#dropped += 1;
    throw new Error(reason);
  }

  async #append(path: string, line: string, isDurable: boolean): Promise<void> {
    await using file = await open(path, 'a', OWNER_ONLY_FILE);
    // The mode given to `open` counts only for a file it creates, so one that already existed is
    // narrowed here, tried once per path.
    if (!this.#hardened.has(path)) {
      this.#hardened.add(path);
      await chmod(path, OWNER_ONLY_FILE).catch(() => undefined);
    }
    await file.writeFile(line);
    if (isDurable) await file.sync();
  }
}
