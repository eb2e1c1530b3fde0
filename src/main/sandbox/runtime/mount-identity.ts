import { lstatSync, realpathSync } from 'node:fs';
import { dirname, join, normalize, relative } from 'node:path';

const MAX_MISSING_ANCESTORS = 64;

/** Two names of one place are one mount. Names at the end that do not exist yet stay as they are written. */
export function mountIdentity(path: string): string {
  const target = normalize(path);
  let prefix = target;
  for (let hops = 0; hops <= MAX_MISSING_ANCESTORS; hops += 1) {
    try {
      return join(realpathSync(prefix), relative(prefix, target));
    } catch (error) {
      const isDangling = lstatSync(prefix, { throwIfNoEntry: false })?.isSymbolicLink() === true;
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT' || isDangling || prefix === dirname(prefix)) break;
      prefix = dirname(prefix);
    }
  }
  throw new Error('Linux sandbox wrapper cannot establish mount identity');
}
