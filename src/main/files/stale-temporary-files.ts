import { opendir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';

// A process that is killed between writing a new text and moving it into place leaves the text under its temporary name.
// Nobody reads it again, but it may hold what the user has deleted since.
const TEMPORARY_NAME = /^\..+\.\d+\.[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}\.tmp$/;

/** A write takes moments: whatever is older belongs to nobody. */
const STALE_MS = 60 * 60_000;

export interface SweepOptions {
  /** Folders right below the start that are left alone, with all that they hold. */
  readonly skip?: ReadonlySet<string>;
  readonly signal?: AbortSignal;
}

/** Answers how many files it removed. Links are not followed. */
export async function cleanupStaleTmpFiles(folder: string, { skip, signal }: SweepOptions = {}): Promise<number> {
  let removed = 0;
  const entries = await unlessGone(opendir(folder));
  for await (const entry of entries ?? []) {
    if (signal?.aborted) break;
    const path = join(folder, entry.name);
    if (entry.isDirectory()) {
      if (!skip?.has(entry.name)) removed += await cleanupStaleTmpFiles(path, { signal });
    } else if (entry.isFile() && TEMPORARY_NAME.test(entry.name) && (await isStale(path))) {
      await rm(path, { force: true });
      removed += 1;
    }
  }
  return removed;
}

async function isStale(path: string): Promise<boolean> {
  const found = await unlessGone(stat(path));
  return found !== undefined && Date.now() - found.mtimeMs > STALE_MS;
}

/** The host goes on working meanwhile: conversations are deleted, writes end. */
async function unlessGone<T>(work: Promise<T>): Promise<T | undefined> {
  try {
    return await work;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
    throw error;
  }
}
