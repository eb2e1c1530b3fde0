import { realpathSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';

/** Where a path really leads, also when its last parts are yet to be made. */
export function canonicalPathOf(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    const parent = dirname(path);
    return parent === path ? path : join(canonicalPathOf(parent), basename(path));
  }
}
