import { lstat, readlink } from 'node:fs/promises';
import { join, parse, resolve, sep } from 'node:path';
import { isForeignLinkTarget, isNetworkPath } from './path-form.ts';

const MAX_LINKS = 40; // as many as the system itself follows

/**
 * Where a path leads when it is opened. Each link is read before it is followed: looking at a path on a foreign server is
 * already a login there.
 */
export async function classifyOpenTarget(path: string): Promise<'local' | 'network' | 'missing'> {
  if (isNetworkPath(path)) return 'network';
  const whole = resolve(path);
  let at = parse(whole).root;
  let names = namesIn(whole);
  for (let links = 0; names.length > 0;) {
    const [name, ...rest] = names;
    const next = join(at, name!);
    let target: string | undefined;
    try {
      if ((await lstat(next)).isSymbolicLink()) target = await readlink(next);
    } catch {
      return 'missing';
    }
    if (target === undefined) {
      at = next;
      names = rest;
      continue;
    }
    const resolved = resolve(at, target);
    links += 1;
    if (links > MAX_LINKS || isForeignLinkTarget(target) || isNetworkPath(resolved)) return 'network';
    at = parse(resolved).root;
    names = [...namesIn(resolved), ...rest];
  }
  return 'local';
}

const namesIn = (path: string): string[] => path.slice(parse(path).root.length).split(sep).filter(Boolean);
