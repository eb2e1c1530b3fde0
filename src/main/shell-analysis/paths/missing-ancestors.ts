// A path that is to be created: its folder as it really is, and what is missing on the way to it.
import { lstatSync, realpathSync } from 'node:fs';
import { isAbsolute, join, parse, sep } from 'node:path';
import { followPath } from './canonical.ts';

export interface PathWithMissingAncestors {
  path: string;
  firstMissingPath?: string;
  unresolvedParentTraversal: boolean;
}

const isAbsent = (error: unknown) => ['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '');

export function resolvePathWithMissingAncestors(path: string, base: string, limit: number): PathWithMissingAncestors {
  if (!(limit === Infinity || (Number.isSafeInteger(limit) && limit >= 0))) {
    throw new RangeError('Missing ancestor limit must be a non-negative integer');
  }
  const whole = isAbsolute(path) ? path : `${base}${sep}${path}`;
  if (process.platform === 'win32') followPath(whole); // ends here when it leads to a server
  const { root } = parse(whole);
  const names = whole
    .slice(root.length)
    .split(sep === '\\' ? /[/\\]/ : sep)
    .filter(Boolean);
  const missing: string[] = [];
  for (;;) {
    const current = root + names.join(sep);
    try {
      const real = realpathSync.native(current); // the other one takes ".." out of the text first
      const unresolvedParentTraversal = missing.includes('..');
      return {
        path: join(real, ...missing),
        ...(missing.length > 0 && !unresolvedParentTraversal && { firstMissingPath: join(real, missing[0]!) }),
        unresolvedParentTraversal,
      };
    } catch (error) {
      if (!isAbsent(error)) throw error;
      if (missing.length === limit)
        throw new Error('Filesystem path exceeds the missing ancestor limit', { cause: error });
      const leadsNowhere = lstatSync(current, { throwIfNoEntry: false })?.isSymbolicLink() === true;
      const name = names.pop();
      if (leadsNowhere || name === undefined) throw error;
      missing.unshift(name);
    }
  }
}
