import { randomUUID } from 'node:crypto';
import { createReadStream, createWriteStream } from 'node:fs';
import { readdir, rename, rm, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { createGzip } from 'node:zlib';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { OWNER_ONLY_FILE, syncParentDirectory } from '../../files/atomic-write.ts';
import { withAuditSnapshotLock, withFileLock } from '../../files/file-lock.ts';
import { createLogger } from '../../logging/logger.ts';

// Audit files are packed once they are large or old, and the packed ones are kept for as long as the user wants.
const log = createLogger('audit-rotation');

const DAY_MS = 86_400_000;
export const AUDIT_ROTATION_AGE_DAYS = 7;

/** Their days must stay whole: a chain can't be continued in another file, and the sandbox has its own writer. */
const BY_AGE_ALONE = ['.permission-audit.jsonl', '.sandbox.jsonl'];
const DATED = /^(\d{4}-\d{2}-\d{2})\./;
const ARCHIVE = /\.jsonl\.(\d{8})(?:\d{9})?(?:\.[0-9a-f-]{36})?\.gz$/i;
const UNFINISHED = '.gz.tmp';

export interface RotationOptions {
  readonly maxBytes?: number;
  readonly retentionDays?: number;
  readonly rotationAgeDays?: number;
}

export const isAuditArchive = (name: string): boolean => ARCHIVE.test(name);

/** The file that an archive was made of. */
export const archivedFileName = (name: string): string => name.replace(ARCHIVE, '.jsonl');

/** The day on which an archive was made, "20260131". */
export const archiveDateStampFromFileName = (name: string): string | undefined => ARCHIVE.exec(name)?.[1];

export function rotateAuditFiles(
  folder: string,
  now: number,
  { maxBytes = 10 * 1024 * 1024, retentionDays = 30, rotationAgeDays = AUDIT_ROTATION_AGE_DAYS }: RotationOptions,
): Promise<void> {
  return withAuditSnapshotLock(folder, async () => {
    const stamp = new Date(now).toISOString().replaceAll(/\D/g, '');
    for (const name of await namesIn(folder)) {
      const path = join(folder, name);
      // Whoever made it is gone: rotations exclude each other.
      if (name.endsWith(UNFINISHED)) await rm(path, { force: true });
      if (!name.endsWith('.jsonl')) continue;
      try {
        const isOld = now - dayOf(DATED.exec(name)?.[1]) >= rotationAgeDays * DAY_MS;
        if (isOld || (await isLarge(path, maxBytes))) await pack(path, stamp);
      } catch (error) {
        log.warn('%s was not packed: %s', name, errorMessageOf(error));
      }
    }
    for (const name of await namesIn(folder)) {
      const day = archiveDateStampFromFileName(name)?.replace(/(....)(..)(..)/, '$1-$2-$3');
      if (now - dayOf(day) >= retentionDays * DAY_MS)
        await rm(join(folder, name), { force: true }).catch(() => undefined);
    }
  });
}

const namesIn = (folder: string): Promise<string[]> => readdir(folder).catch(() => []);

/** Not a number for what names no day, and older than nothing. */
const dayOf = (day: string | undefined): number => Date.parse(day ?? '');

async function isLarge(path: string, maxBytes: number): Promise<boolean> {
  return !BY_AGE_ALONE.some((suffix) => path.endsWith(suffix)) && (await stat(path)).size >= maxBytes;
}

/** The original goes only when the whole archive is on the disk under its own name. */
async function pack(path: string, stamp: string): Promise<void> {
  await withFileLock(path, async () => {
    if ((await stat(path)).size === 0) return;
    const archive = `${path}.${stamp}.${randomUUID()}.gz`;
    const temporary = join(dirname(archive), `.${basename(archive)}.tmp`);
    try {
      const packed = createWriteStream(temporary, { flags: 'wx', mode: OWNER_ONLY_FILE, flush: true });
      await pipeline(createReadStream(path), createGzip(), packed);
      await rename(temporary, archive);
    } catch (error) {
      await rm(temporary, { force: true });
      throw error;
    }
    syncParentDirectory(dirname(archive));
    await rm(path);
  });
}
