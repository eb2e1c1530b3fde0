import { existsSync, readFileSync, rmSync } from 'node:fs';
import { win32 } from 'node:path';
import { createLogger } from '../logging/logger.ts';

// Windows delivers a click on a notification to the program whose shortcut carries the class id of the installed
// application. A shortcut that a source build left with that id would catch the clicks of the installed one.
const log = createLogger('notifications');

export const PACKAGED_TOAST_ACTIVATOR = '{6C1D8A52-3B0E-4F5E-9A47-51E0C2D7B938}';

const SHORTCUT_NAME = 'Qor (source build).lnk';

export interface StartMenuShortcuts {
  // The user's folder for application data.
  readonly appDataPath: string;
  readonly exists: (path: string) => boolean;
  // The notification class id that the shortcut carries, if any.
  readonly readToastActivator: (path: string) => string | undefined;
  readonly remove: (path: string) => void;
}

const systemShortcuts = (): StartMenuShortcuts => ({
  appDataPath: process.env.APPDATA ?? '',
  exists: existsSync,
  readToastActivator: (path) => toastActivatorOf(readFileSync(path)),
  remove: (path) => rmSync(path),
});

export function removeStaleDevelopmentShortcut(shortcuts: StartMenuShortcuts = systemShortcuts()): void {
  const path = win32.join(shortcuts.appDataPath, 'Microsoft', 'Windows', 'Start Menu', 'Programs', SHORTCUT_NAME);
  if (!shortcuts.exists(path)) return;
  let activator: string | undefined;
  try {
    activator = shortcuts.readToastActivator(path);
  } catch (cause) {
    throw new Error(`Cannot read ${path} to check its toast activator; remove it, then start Qor again`, { cause });
  }
  if (activator === undefined || bare(activator).toUpperCase() !== bare(PACKAGED_TOAST_ACTIVATOR)) return;
  try {
    shortcuts.remove(path);
  } catch (cause) {
    throw new Error(
      `Cannot remove ${path}, which carries the installed app's toast activator; remove it, then start Qor again`,
      { cause },
    );
  }
  log.warn(
    { shortcut: path },
    "notifications: removed a stale shortcut that carried the installed app's toast activator",
  );
}

const bare = (classId: string): string => classId.replace(/[{}]/g, '');

// A shortcut file ends with its properties, grouped by the id of their format. The class id is property 26 of this one:
// four bytes each for size and number, one reserved, four for the type, then the id itself.
const FORMAT = Buffer.from('55284c9f799f394ba8d0e1d42de1d5f3', 'hex');
const TOAST_ACTIVATOR = 26;
const CLASS_ID_TYPE = 0x48;

export function toastActivatorOf(shortcut: Buffer): string | undefined {
  const format = shortcut.indexOf(FORMAT);
  if (format < 0) return undefined;
  let at = format + FORMAT.length;
  while (at + 29 <= shortcut.length) {
    const size = shortcut.readUInt32LE(at);
    if (size === 0) return undefined;
    if (shortcut.readUInt32LE(at + 4) === TOAST_ACTIVATOR && shortcut.readUInt16LE(at + 9) === CLASS_ID_TYPE) {
      return classIdOf(shortcut.subarray(at + 13, at + 29));
    }
    at += size;
  }
  return undefined;
}

// The first three groups are stored with their lowest byte first.
function classIdOf(bytes: Buffer): string {
  const swapped = (from: number, to: number) => Buffer.from(bytes.subarray(from, to)).reverse().toString('hex');
  const rest = bytes.toString('hex', 8);
  return `{${swapped(0, 4)}-${swapped(4, 6)}-${swapped(6, 8)}-${rest.slice(0, 4)}-${rest.slice(4)}}`;
}
