import { realpathSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';

/** Two paths name the same folder when their keys are equal. Throws where a path cannot be followed. */
export function canonicalPathKey(path: string): string {
  const real = realPath(resolve(path));
  return process.platform === 'win32' ? real.replaceAll('\\', '/').toLowerCase() : real;
}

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
