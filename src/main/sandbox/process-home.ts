import { randomUUID } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { OWNER_ONLY_FOLDER } from '../files/atomic-write.ts';
import { qorHome } from '../home/qor-home.ts';
import { createLogger } from '../logging/logger.ts';

// A confined process gets a home of its own: programs find a place for their caches and settings there, and none of the
// user's.

const log = createLogger('sandbox');

export interface SandboxProcessHome {
  readonly path: string;
  readonly env: Readonly<Record<string, string>>;
  /** After every process in it has ended. */
  cleanup(): Promise<void>;
}

export const sandboxHomesRoot = (): string => join(qorHome(), 'sandbox', 'homes');
const abandonedRoot = (): string => join(qorHome(), 'sandbox', 'abandoned');

export async function createSandboxProcessHome(): Promise<SandboxProcessHome> {
  mkdirSync(sandboxHomesRoot(), { recursive: true, mode: OWNER_ONLY_FOLDER });
  const path = await mkdtemp(join(sandboxHomesRoot(), 'home-'));
  const temporary = join(path, 'tmp');
  const folders = { XDG_CONFIG_HOME: '.config', XDG_CACHE_HOME: '.cache', XDG_DATA_HOME: '.local/share' };
  const xdg = Object.fromEntries(Object.entries(folders).map(([name, folder]) => [name, join(path, folder)]));
  await mkdir(temporary, { mode: OWNER_ONLY_FOLDER });
  return {
    path,
    env: {
      HOME: path,
      ...xdg,
      XDG_STATE_HOME: join(path, '.local/state'),
      TMPDIR: temporary,
      TMP: temporary,
      TEMP: temporary,
    },
    cleanup: () => removeHome(path),
  };
}

/**
 * On Linux nothing of a sandbox outlives it, so its home can go at once. Elsewhere a process may have got away and could
 * lead the deletion astray: its home is set aside until the next start.
 */
async function removeHome(path: string): Promise<void> {
  if (process.platform === 'linux') return rm(path, { recursive: true, force: true, maxRetries: 2 });
  await mkdir(abandonedRoot(), { recursive: true, mode: OWNER_ONLY_FOLDER });
  await rename(path, join(abandonedRoot(), randomUUID()));
}

/** At the start: one host works on a home at a time, so nothing uses what is there. */
export async function sweepSandboxProcessHomes(): Promise<void> {
  for (const root of [sandboxHomesRoot(), abandonedRoot()]) {
    const names = await readdir(root).catch(() => []);
    for (const name of names) {
      await rm(join(root, name), { recursive: true, force: true }).catch((error: unknown) => {
        log.warn({ err: error }, 'an old home of a sandboxed command could not be removed');
      });
    }
  }
}
