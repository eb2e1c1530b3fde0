/*
 * Checks stored folders with a time limit for each and a bounded number of workers. Each path is
 * normalized, then its `stat` races a timer, and the outcome becomes a `kind`. Only a clear answer
 * that the folder is missing or is no directory makes a root gone; any doubt retains it.
 */
import { stat } from 'node:fs/promises';
import { normalizeStoredDirectory } from '../permissions/settings/permission-settings.ts';

// Looks whether folders are still there. A folder on a server that does not answer holds its call for as long as it
// likes, and each such call takes one of the few threads that all file work shares.

export type StatPath = (path: string) => Promise<{ isDirectory(): boolean }>;

interface Probed<K extends string, C = undefined> {
  storedPath: string;
  runtimePath: string;
  kind: K;
  code?: C;
}

export type GoneRoot = Probed<'missing' | 'not-directory'>;

export type RetainedRoot =
  | (Omit<Probed<'invalid-path'>, 'runtimePath'> & { runtimePath?: undefined })
  | Probed<'directory' | 'timeout' | 'unprobed'>
  | Probed<'transient-error', string>;

export type RootProbe = GoneRoot | RetainedRoot;

export async function probeWorkspaceRoot(
  storedPath: string,
  statPath: StatPath = stat,
  timeoutMs: number,
): Promise<RootProbe> {
  const runtimePath = normalizeStoredDirectory(storedPath);
  if (runtimePath === undefined) return { storedPath, kind: 'invalid-path' };
  const timeUp = Promise.withResolvers<'timeout'>();
  const timer = setTimeout(timeUp.resolve, timeoutMs, 'timeout' as const);
  try {
    // The losing call is not cancelled. The race still handles its late failure, so no unhandled
    // rejection follows.
    const status = await Promise.race([statPath(runtimePath), timeUp.promise]);
    if (status === 'timeout') return { storedPath, runtimePath, kind: 'timeout' };
    return { storedPath, runtimePath, kind: status.isDirectory() ? 'directory' : 'not-directory' };
  } catch (error) {
    const { code = 'UNKNOWN' } = error as NodeJS.ErrnoException;
    if (code === 'ENOENT') return { storedPath, runtimePath, kind: 'missing' };
    // A part of the path above the folder is a file.
    if (code === 'ENOTDIR') return { storedPath, runtimePath, kind: 'not-directory' };
    return { storedPath, runtimePath, kind: 'transient-error', code };
  } finally {
    clearTimeout(timer);
  }
}

export async function probeWorkspaceRoots(
  roots: readonly string[],
  statPath: StatPath | undefined,
  timeoutMs: number,
  concurrency: number,
): Promise<RootProbe[]> {
  const probes: RootProbe[] = [];
  let next = 0;
  const work = async () => {
    while (next < roots.length) {
      // Nothing is awaited between reading and raising `next`, so no two workers take the same
      // root.
      const index = next;
      next += 1;
      const probe = await probeWorkspaceRoot(roots[index]!, statPath, timeoutMs);
      probes[index] = probe;
      // The worker stops instead of tying up another thread. With two workers and five roots, if
      // the first two time out, the last three stay unprobed.
      if (probe.kind === 'timeout') return; // its call may still hold a thread
    }
  };
  await Promise.all(Array.from({ length: Math.min(roots.length, concurrency) }, work));
  // Answers keep the order of the roots, whichever probe ended first.
  return roots.map((storedPath, index) => probes[index] ?? unprobed(storedPath));
}

function unprobed(storedPath: string): RootProbe {
  const runtimePath = normalizeStoredDirectory(storedPath);
  return runtimePath === undefined
    ? { storedPath, kind: 'invalid-path' }
    : { storedPath, runtimePath, kind: 'unprobed' };
}
