/*
 * Records the accepted hashes of hook files and tells how the files found now differ from them. A
 * caller reads the lockfile, compares it with the discovered hooks, and after acceptance writes a
 * full new list, with the earlier acceptance times carried over in a map. A lockfile that is
 * missing or unusable counts as nothing accepted. Rows are tied to files by name alone, not by
 * path.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { writeUtf8FileAtomic } from '../../files/atomic-write.ts';
import { withFileLock } from '../../files/file-lock.ts';
import { createLogger } from '../../logging/logger.ts';
import { defaultHooksDir, type HookFile, hookTypeFromName } from './hook-folder.ts';

// Which contents of which hook files the user has accepted.

const log = createLogger('hook-discovery');

/**
 * The leading dot keeps it out of the list of hooks in the same folder.
 */
export const defaultLockfilePath = (hooksDir: string = defaultHooksDir()): string => join(hooksDir, '.lockfile.json');

export interface HookLockfile {
  readonly schemaVersion: 1;
  readonly updatedAt: string;
  readonly hooks: readonly { readonly fileName: string; readonly sha256: string; readonly acceptedAt: string }[];
}

export interface HookTrustDiffEntry {
  readonly hook: HookFile;
  readonly state: 'new' | 'changed' | 'trusted' | 'removed';
  /**
   * The accepted hash, given for 'changed' and 'removed' only; for 'trusted' it would equal the
   * hook's own.
   */
  readonly previousSha256?: string;
}

/**
 * Does not throw for a lockfile that is absent, empty, malformed or of another schema: the answer
 * is undefined, and every hook then compares as new.
 */
export function readLockfile(path: string = defaultLockfilePath()): HookLockfile | undefined {
  if (!existsSync(path)) return undefined;
  try {
    const text = readFileSync(path, 'utf8');
    if (!text) return undefined; // somebody holds the lock and has not written yet
    const lockfile: unknown = JSON.parse(text);
    if (isRecord(lockfile) && lockfile['schemaVersion'] === 1 && Array.isArray(lockfile['hooks'])) {
      return lockfile as unknown as HookLockfile;
    }
    log.warn('hook-discovery: lockfile schema mismatch at %s — treating as missing', path);
  } catch (error) {
    log.warn('hook-discovery: lockfile read failed %s: %s', path, errorMessageOf(error));
  }
  return undefined;
}

export function diffAgainstLockfile(hooks: readonly HookFile[], lockfile?: HookLockfile): HookTrustDiffEntry[] {
  // Without a lockfile the map is empty. If a name occurs twice, the later row counts.
  const accepted = new Map(lockfile?.hooks.map(({ fileName, sha256 }) => [fileName, sha256]));
  const found = hooks.map((hook): HookTrustDiffEntry => {
    const previousSha256 = accepted.get(hook.fileName);
    if (previousSha256 === undefined) return { hook, state: 'new' };
    // With 'aa' accepted, a file hashing to 'aa' is trusted and one hashing to 'bb' is changed,
    // with 'aa' as the previous hash.
    return previousSha256 === hook.sha256 ? { hook, state: 'trusted' } : { hook, state: 'changed', previousSha256 };
  });
  const names = new Set(hooks.map(({ fileName }) => fileName));
  const gone = [...accepted].filter(([fileName]) => !names.has(fileName));
  return [
    ...found,
    ...gone.map(([fileName, sha256]): HookTrustDiffEntry => {
      // The file is gone, so there is no path, and the hash is the accepted one. 'pre' fills in
      // where the name tells no kind, as with hooks.json.
      const hook = { path: '', fileName, hookType: hookTypeFromName(fileName) ?? 'pre', sha256 };
      return { hook, state: 'removed', previousSha256: sha256 };
    }),
  ];
}

/**
 * Meant for persistLockfile, which without it would give every row the present time.
 */
export const buildAcceptedAtMap = (lockfile?: HookLockfile): Map<string, string> =>
  new Map(lockfile?.hooks.map(({ fileName, acceptedAt }) => [fileName, acceptedAt]));

/**
 * Replaces the whole list: a hook that is not passed in loses its acceptance. The hashes are those
 * the caller holds, and the files are not read again, so a script edited since then shows up as
 * changed at the next comparison.
 */
export function persistLockfile(
  hooks: readonly HookFile[],
  path: string = defaultLockfilePath(),
  acceptedAt: ReadonlyMap<string, string> = new Map(),
): Promise<HookLockfile> {
  // The lock keeps two writers apart; the promise resolves only after the new list has been
  // written.
  return withFileLock(path, async () => {
    const updatedAt = new Date().toISOString();
    // A known acceptance time is kept, and a new row gets the same time as the lockfile itself.
    const rows = hooks.map(({ fileName, sha256 }) => ({
      fileName,
      sha256,
      acceptedAt: acceptedAt.get(fileName) ?? updatedAt,
    }));
    const lockfile: HookLockfile = { schemaVersion: 1, updatedAt, hooks: rows };
    await writeUtf8FileAtomic(path, `${JSON.stringify(lockfile, null, 2)}\n`);
    return lockfile;
  });
}
