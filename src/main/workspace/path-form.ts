import { isAbsolute } from 'node:path';

// What can be said about a path without touching the disk.
const MAX_PATH_CHARS = 32_768;
// oxlint-disable-next-line no-control-regex
const CONTROL = /[\0-\x1f\x7f]/;

/** A whole path that names one place: Windows reads a second colon as the name of a hidden stream. */
export const isPlainPath = (value: unknown): value is string =>
  typeof value === 'string' &&
  value.length <= MAX_PATH_CHARS &&
  isAbsolute(value) &&
  !CONTROL.test(value) &&
  (process.platform !== 'win32' || !value.includes(':', 2));

/** Windows logs in to whatever server such a path names, just to look at it. */
export const isNetworkPath = (path: string): boolean => /^[/\\]{2}/.test(path);

/** The text of a link that leads to a server, or to a place that depends on the drive's present folder. */
export const isForeignLinkTarget = (target: string): boolean =>
  isNetworkPath(target) || /^[a-z]:(?![/\\])/i.test(target);
