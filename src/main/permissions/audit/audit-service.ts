/*
 * Events wait in memory and are appended as one batch to a single open file, each second after the
 * start and once more at the stop. A file that has reached its limit is renamed, and the next
 * batch begins a new one. Events may be logged before the start, but the start makes the folder
 * that the writes need.
 */
import { chmod, mkdir, open, rename, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { OWNER_ONLY_FILE, OWNER_ONLY_FOLDER } from '../../files/atomic-write.ts';
import { qorHome } from '../../home/qor-home.ts';
import { createLogger } from '../../logging/logger.ts';

// A stream of events beside the daily files, for parts of the host that must not wait for a disk. It may lose events, and
// never holds anybody up.
const log = createLogger('audit-service');

const FLUSH_EVERY_MS = 1000;

export interface AuditServiceOptions {
  readonly baseDir?: string;
  readonly queueMaxSize?: number;
  /**
   * In bytes, and compared after a write, so a file can exceed it by part of a batch.
   */
  readonly maxFileSize?: number;
}

export class AuditService {
  readonly #folder: string;
  readonly #maxEvents: number;
  readonly #maxBytes: number;
  #queue: object[] = [];
  #timer: NodeJS.Timeout | undefined;
  #flushes: Promise<void> = Promise.resolve();

  constructor({
    baseDir = join(qorHome(), 'audit'),
    queueMaxSize = 10_000,
    maxFileSize = 50 * 1024 * 1024,
  }: AuditServiceOptions = {}) {
    this.#folder = baseDir;
    this.#maxEvents = queueMaxSize;
    this.#maxBytes = maxFileSize;
  }

  async start(): Promise<void> {
    await mkdir(this.#folder, { recursive: true, mode: OWNER_ONLY_FOLDER });
    // A second start keeps the running timer, and the timer alone does not keep the process alive.
    this.#timer ??= setInterval(() => void this.#flush(), FLUSH_EVERY_MS).unref();
  }

  stop(): Promise<void> {
    clearInterval(this.#timer);
    this.#timer = undefined;
    return this.#flush();
  }

  log(event: object): void {
    if (this.#queue.length >= this.#maxEvents) this.#queue.shift();
    this.#queue.push(event);
  }

  /** One after the other: two at once could give two full files the same name. */
  #flush(): Promise<void> {
    this.#flushes = this.#flushes.then(async () => {
      const events = this.#queue;
      if (events.length === 0) return;
      // Taken before the write, so that events logged meanwhile gather in a new queue. A batch
      // that fails is logged as an error and not put back.
      this.#queue = [];
      try {
        await this.#write(events.map((event) => `${JSON.stringify(event)}\n`).join(''));
      } catch (error) {
        log.error('flush failed: %s', errorMessageOf(error));
      }
    });
    return this.#flushes;
  }

  async #write(text: string): Promise<void> {
    const path = join(this.#folder, 'audit.ndjson');
    // The block closes the file before it is measured and renamed.
    {
      await using file = await open(path, 'a', OWNER_ONLY_FILE);
      await file.writeFile(text);
    }
    // The mode given to open counts only for a file it creates; this covers one that was there
    // already.
    await chmod(path, OWNER_ONLY_FILE).catch(() => undefined);
    if ((await stat(path)).size < this.#maxBytes) return;
    // Colons can't stand in Windows file names: 12:00:00.000Z becomes 12-00-00-000Z.
    const stamp = new Date().toISOString().replaceAll(/[:.]/g, '-');
    await rename(path, join(this.#folder, `audit-${stamp}.ndjson`));
  }
}
