/*
 * Keeps the text before and after a large write as one JSON file per tool call, in a folder per
 * session. `writeDiffSidecar` stores a pair, `writeDiffs.read` brings it back, and
 * `sweepWriteDiffCache` removes old session folders. Storing and reading check both ids before a
 * path is built from them, and both turn file errors into a plain false or null.
 */
import { mkdir, readdir, readFile, rm, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { errorMessageOf } from '../../shared/error-message.ts';
import { isRecord } from '../../shared/is-record.ts';
import { OWNER_ONLY_FOLDER, writeUtf8FileAtomic } from '../files/atomic-write.ts';
import { qorHome } from '../home/qor-home.ts';
import { createLogger } from '../logging/logger.ts';
import { TOOL_LIMITS } from './limits.ts';

// Both texts of a large write lie beside the conversation, so that the window can show the difference when it is asked
// for. They help the eye; no write depends on them.
const log = createLogger('write-diff-cache');

export interface WriteDiffSidecar {
  before: string;
  after: string;
}

/**
 * From 1 to 200 characters, with no slash, and no dot at either end. So `..` and `.hidden` fail,
 * while `a.b` passes.
 */
const SAFE_ID = /^[A-Za-z0-9_-](?:[A-Za-z0-9_.-]{0,198}[A-Za-z0-9_-])?$/;

/** Ids become names of a folder and a file. */
const isSafeDiffId = (id: string): boolean => SAFE_ID.test(id);

const cacheFolder = () => join(qorHome(), 'diff-cache');
const sidecarPath = (sessionId: string, toolUseId: string) => join(cacheFolder(), sessionId, `${toolUseId}.json`);

/**
 * Counts UTF-8 bytes, not characters, and a text of exactly the limit is still short.
 */
export const isLongText = (text: string): boolean => Buffer.byteLength(text) > TOOL_LIMITS.inlineDiffBytes;

/** Answers whether there is something to show besides what the transcript holds. */
export async function writeDiffSidecar(
  sessionId: string,
  toolUseId: string,
  before: string,
  after: string,
  warn: (message: string) => void,
): Promise<boolean> {
  // One long text is enough, and then both are stored, since a difference needs the pair.
  if (!isLongText(before) && !isLongText(after)) return false;
  if (!isSafeDiffId(sessionId) || !isSafeDiffId(toolUseId)) {
    warn(`write-diff-cache: unsafe id rejected sessionId=${sessionId} toolUseId=${toolUseId}`);
    return false;
  }
  const path = sidecarPath(sessionId, toolUseId);
  try {
    // Must come first, as a session has no folder before its first large write.
    await mkdir(dirname(path), { recursive: true, mode: OWNER_ONLY_FOLDER });
    await writeUtf8FileAtomic(path, JSON.stringify({ before, after } satisfies WriteDiffSidecar));
    return true;
  } catch (error) {
    // The caller learns of the failure only through `warn` and the false.
    warn(`write-diff-cache: sidecar write failed path=${path} err=${errorMessageOf(error)}`);
    return false;
  }
}

export const writeDiffs = {
  isSafeId: isSafeDiffId,

  // Null stands for an unsafe id, a missing file, broken JSON and a wrong form alike; the caller
  // cannot tell them apart.
  async read(sessionId: string, toolUseId: string): Promise<WriteDiffSidecar | null> {
    if (!isSafeDiffId(sessionId) || !isSafeDiffId(toolUseId)) return null;
    try {
      const value: unknown = JSON.parse(await readFile(sidecarPath(sessionId, toolUseId), 'utf8'));
      // Anything but an object becomes an empty one, so the check below turns it down without a
      // throw.
      const { before, after }: Record<string, unknown> = isRecord(value) ? value : {};
      return typeof before === 'string' && typeof after === 'string' ? { before, after } : null;
    } catch {
      return null;
    }
  },
};

/** Forgets conversations that were not written in for a while. */
export async function sweepWriteDiffCache(maxAgeMs: number): Promise<{ swept: string[]; failed: string[] }> {
  const swept: string[] = [];
  const failed: string[] = [];
  // Before anything was stored there is no folder, and then there is nothing to sweep.
  const names = await readdir(cacheFolder()).catch(() => []);
  const oldest = Date.now() - maxAgeMs;
  await Promise.all(
    names.map(async (name) => {
      const folder = join(cacheFolder(), name);
      try {
        const status = await stat(folder);
        // A folder's time moves when an entry is added, renamed or removed, not when one is read.
        // With an age of 1000 ms, a folder changed exactly 1000 ms ago stays. Loose files are left
        // alone.
        if (!status.isDirectory() || status.mtimeMs >= oldest) return;
        await rm(folder, { recursive: true, force: true });
        swept.push(folder);
      } catch (error) {
        // Caught for each folder by itself, so one that cannot be removed does not stop the
        // others.
        log.warn('write-diff-cache: purge entry failed dir=%s err=%s', folder, errorMessageOf(error));
        failed.push(folder);
      }
    }),
  );
  return { swept, failed };
}
