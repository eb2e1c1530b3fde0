import { homedir } from 'node:os';
import { sep } from 'node:path';

/** A path as the user knows it, without their name. */
export const displayPath = (path: string): string =>
  path.startsWith(homedir() + sep) ? `~${path.slice(homedir().length)}` : path;
