/*
 * Adds a JSON line to a size-limited file for each note that came before a model. record() checks
 * its input at once and throws on bad values, but does not wait for the disk: the writes go
 * through a queue, and their failures are only logged. whenIdle() is for callers that need the
 * writes queued so far to be finished.
 */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { definedFields } from '../../shared/defined-fields.ts';
import { KeyedQueue } from '../../shared/keyed-queue.ts';
import { SESSION_STORE_NAMES, type SessionStoreName } from '../../shared/session-rows.ts';
import { OWNER_ONLY_FOLDER } from '../files/atomic-write.ts';
import { createLogger } from '../logging/logger.ts';
import { isSafeSessionId } from '../sessions/session-folders.ts';
import { appendJsonlCapped } from './capped-jsonl.ts';
import { isTimestamp, isValidMemoryId } from './note-rules.ts';

const log = createLogger('memory');

const DEFAULT_MAX_BYTES = 2 * 1024 * 1024;

/** How a note came before a model: given with a turn, found by its search, or read by it. */
const MEMORY_USES = ['injected', 'searched', 'read'] as const;

export interface MemoryUse {
  memoryIds: readonly string[];
  via: (typeof MEMORY_USES)[number];
  sessionId: string;
  store?: SessionStoreName;
  anchorMessageId?: string;
}

/**
 * The same schema checks rows before they are written and when they are read back, so a change
 * here also decides which existing lines can still be read.
 */
const usageRecord = z.object({
  v: z.literal(1),
  memoryId: z.custom<string>(isValidMemoryId),
  via: z.enum(MEMORY_USES),
  sessionId: z.custom<string>(isSafeSessionId),
  store: z.enum(SESSION_STORE_NAMES).optional(),
  anchorMessageId: z.string().min(1).optional(),
  at: z.custom<string>(isTimestamp),
});
export type MemoryUsageRecord = z.infer<typeof usageRecord>;

/**
 * Throws on a line that is not JSON or does not fit the schema; the caller decides what to do with
 * it.
 */
export const parseUsageRecord = (line: string): MemoryUsageRecord => usageRecord.parse(JSON.parse(line));

export const memoryUsagePath = (home: string): string => join(home, 'memories', 'memory-usage.jsonl');

interface UsageLogOptions {
  qorDir: string;
  maxBytes?: number;
  now?: () => Date;
}

/** Which notes were of use, where and when: the user sees by it what is worth keeping. */
export class MemoryUsageLog {
  readonly #options: UsageLogOptions;
  readonly #queue = new KeyedQueue();

  constructor(options: UsageLogOptions) {
    this.#options = options;
  }

  record({ memoryIds, via, sessionId, store, anchorMessageId }: MemoryUse): void {
    // Checked apart from the schema, so a wrong value throws even when the list of ids is empty
    // and no row is parsed.
    if (!MEMORY_USES.includes(via)) throw new Error(`memory usage log: unknown via ${JSON.stringify(via)}`);
    if (store !== undefined && !SESSION_STORE_NAMES.includes(store)) {
      throw new Error(`memory usage log: unknown store ${JSON.stringify(store)}`);
    }
    // Taken once, before queueing: all rows of a call share the time of the use, not that of the
    // write.
    const at = (this.#options.now?.() ?? new Date()).toISOString();
    // All rows are checked before the write is queued, so one invalid id keeps the whole call out
    // of the file.
    const records = memoryIds.map((memoryId) =>
      usageRecord.parse(definedFields({ v: 1, memoryId, via, sessionId, store, anchorMessageId, at })),
    );
    if (records.length > 0) void this.#queue.run('', () => this.#append(records));
  }

  async whenIdle(): Promise<void> {
    // An empty task under the same key as the writes, so it gets its turn after those queued
    // earlier.
    await this.#queue.run('', () => undefined);
  }

  async #append(records: readonly MemoryUsageRecord[]): Promise<void> {
    const { qorDir, maxBytes = DEFAULT_MAX_BYTES } = this.#options;
    try {
      await mkdir(join(qorDir, 'memories'), { recursive: true, mode: OWNER_ONLY_FOLDER });
      await appendJsonlCapped(memoryUsagePath(qorDir), records, maxBytes);
    } catch (error) {
      // Logs the error code and not the message, which for file errors usually contains the path.
      const code = (error as NodeJS.ErrnoException | undefined)?.code ?? 'error';
      log.warn('memory use not recorded (%s rows): %s', records.length, code);
    }
  }
}
