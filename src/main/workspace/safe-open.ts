/*
 * Checks a file twice and hands its real path to the given open function when both rounds agree.
 * Each round resolves the path afresh and then asks the caller's own conditions, which may take
 * time; the second round catches a link that was turned elsewhere meanwhile. Refusals and a failed
 * opening come back as codes.
 */
import { realpath, stat } from 'node:fs/promises';
import { isDeniedFile, isOpenableFile } from '../../shared/openable-files.ts';
import { createLogger } from '../logging/logger.ts';
import { classifyOpenTarget } from './open-target.ts';

// The system's own program for a file may do anything with it. So it only gets files that are read, never run, and exactly
// the one that was checked.
export type OpenRefusal =
  | 'type-not-allowed'
  | 'network-target'
  | 'not-found'
  | 'not-a-file'
  | 'executable'
  | 'changed'
  | 'open-failed';

type Checked<R extends string> = { ok: true; path: string } | { ok: false; error: R };

export type OpenStage = 'first' | 'final';

export interface SafeOpening<R extends string> {
  /** The caller's own conditions for the real path; nothing when they hold. */
  readonly refuses: (realPath: string, stage: OpenStage) => Promise<R | undefined> | R | undefined;
  readonly open: (realPath: string) => Promise<void>;
}

const log = createLogger('open-file');

export async function openWithoutSwap<R extends string>(
  path: string,
  { refuses, open }: SafeOpening<R>,
): Promise<Checked<OpenRefusal | R>> {
  let checked: string | undefined;
  for (const stage of ['first', 'final'] as const) {
    const file = await checkOpenableFile(path);
    if (!file.ok) return file;
    const error = await refuses(file.path, stage);
    if (error) return { ok: false, error };
    // If a link led to a.txt in the first round and leads to b.txt now, the file is refused
    // although both might pass alone.
    if (checked !== undefined && checked !== file.path) return { ok: false, error: 'changed' };
    checked = file.path;
  }
  try {
    // The loop has either returned or set this path, so it is defined here.
    await open(checked!);
    return { ok: true, path: checked! };
  } catch (error) {
    log.warn({ err: error }, 'a file could not be handed to its program');
    return { ok: false, error: 'open-failed' };
  }
}

async function checkOpenableFile(path: string): Promise<Checked<OpenRefusal>> {
  const refuse = (error: OpenRefusal) => ({ ok: false, error }) as const;
  // The name is judged before the disk is touched.
  if (!isOpenableFile(path)) return refuse('type-not-allowed');
  const place = await classifyOpenTarget(path);
  if (place !== 'local') return refuse(place === 'network' ? 'network-target' : 'not-found');
  let realPath: string;
  let status;
  try {
    realPath = await realpath(path);
    status = await stat(realPath);
  } catch {
    return refuse('not-found');
  }
  // The name is judged again after links were followed, since a link called notes.txt may lead to
  // a file of another type.
  if (isDeniedFile(realPath) || !isOpenableFile(realPath)) return refuse('type-not-allowed');
  if (!status.isFile()) return refuse('not-a-file');
  // One execute bit for owner, group or others is enough: 0o755 & 0o111 is not zero and is
  // refused, while 0o644 & 0o111 is zero and passes. Windows has no such bits to go by.
  if (process.platform !== 'win32' && (status.mode & 0o111) !== 0) return refuse('executable');
  return { ok: true, path: realPath };
}
