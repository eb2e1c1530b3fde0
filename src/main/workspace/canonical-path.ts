import { realpathSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';

/** Two paths name the same folder when their keys are equal. Throws where a path cannot be followed. */
export function canonicalPathKey(path: string): string {
  return pathKey(realPath(resolve(path)));
}

/** For a path whose links were followed already. */
export const pathKey = (realPath: string): string =>
  process.platform === 'win32' ? realPath.replaceAll('\\', '/').toLowerCase() : realPath;

/** A name at the end that is not there yet stays as it is written. */
function realPath(path: string): string {
  try {
    return realpathSync(path);
  } catch (error) {
    const parent = dirname(path);
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT' || parent === path) throw error;
    return join(realPath(parent), basename(path));
  }
}
