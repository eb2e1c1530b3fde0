import { homedir } from 'node:os';

/** The home that a leading tilde stands for; nothing for a path without one. */
export function leadingTildeHome(path: string): string | undefined {
  const isTilde = path === '~' || path.startsWith('~/') || (process.platform === 'win32' && path.startsWith('~\\'));
  if (!isTilde) return undefined;
  const home = homedir();
  if (!home) throw new Error('Cannot resolve home for path policy');
  return home;
}

export function expandLeadingTilde(path: string): string {
  const home = leadingTildeHome(path);
  return home === undefined ? path : home + path.slice(1);
}
