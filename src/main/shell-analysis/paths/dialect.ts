// One file has several spellings on Windows: its own, the one of a Bash there, and the one of PowerShell. Elsewhere a
// path is what it looks like.
import { existsSync } from 'node:fs';
import { posix, win32 } from 'node:path';

export type PathDialect = 'native' | 'bash' | 'powershell';

export interface DialectPath {
  /** Absent when the text names no place of the file system by itself. */
  nativePath?: string;
  normalizedPath: string;
  volumeRoot: string;
  /** Other spellings under which the file must be looked up among the secrets. */
  floorPaths: string[];
}

export interface DialectHost {
  platform?: NodeJS.Platform;
  hasDrive?: (letter: string) => boolean;
}

const DRIVE = /^[A-Za-z]:/;
const isDriveAbsolute = (text: string) => /^[A-Za-z]:[/\\]/.test(text);
const isDriveRoot = (root: string) => /^[A-Za-z]:\\?$/.test(root);
/** Environment, registry, functions ...: PowerShell shows them as drives too. */
const OTHER_PROVIDER = /^(?:[A-Za-z][\w.]*\\)*[A-Za-z][\w.]+::?/;
const FILE_PROVIDER = /^(?:Microsoft\.PowerShell\.Core\\)?FileSystem::/i;

const isPowerShellFilePath = (text: string): boolean =>
  DRIVE.test(text) || FILE_PROVIDER.test(text) || !OTHER_PROVIDER.test(text);

/** Opening such a path logs in to a server, or reads a device. */
export const isNetworkShare = (path: string, platform: NodeJS.Platform = process.platform): boolean =>
  platform === 'win32' && /^[/\\]{2}/.test(path) && !/^[/\\]{2}\?[/\\][A-Za-z]:[/\\]/.test(path);

/** The form in which paths are compared: "/" between the names, none at the end. */
export function comparisonForm(path: string, platform: NodeJS.Platform = process.platform): string {
  if (platform !== 'win32') return path.length > 1 ? posix.normalize(path).replace(/(?<=.)\/$/, '') : path;
  const names = win32.normalize(path.replace(/^[/\\]{2}\?[/\\](?=[A-Za-z]:)/, '')).split('\\');
  // "key.pem::$DATA" and "key.pem." open key.pem
  const plain = names.map((name, index) => (index === 0 ? name : name.replace(/:.*$/s, '').replace(/[. ]+$/, '')));
  return plain.join('/').replace(/(?<=.)\/$/, '');
}

export function resolvePathDialect(
  given: string,
  { dialect, location }: { dialect: PathDialect; location?: string },
  { platform = process.platform, hasDrive = (letter) => existsSync(`${letter}:\\`) }: DialectHost = {},
): DialectPath {
  if (dialect === 'powershell' && !isPowerShellFilePath(given)) {
    return { normalizedPath: given, volumeRoot: '', floorPaths: [] };
  }
  const text = dialect === 'powershell' ? given.replace(FILE_PROVIDER, '') : given;
  if (platform !== 'win32') {
    const nativePath = text.startsWith('/') ? text : posix.resolve(location ?? '/', text);
    return { nativePath, normalizedPath: posix.normalize(nativePath), volumeRoot: '/', floorPaths: [] };
  }
  const nativePath = windowsPath(text.replace(/^\\\?\\(?=[A-Za-z]:)/, '\\\\?\\'), dialect, location, hasDrive);
  const normalizedPath = win32.normalize(nativePath ?? text);
  const plain = comparisonForm(normalizedPath, platform);
  return {
    ...(nativePath !== undefined && { nativePath }),
    normalizedPath,
    volumeRoot: win32.parse(normalizedPath).root,
    floorPaths: plain === normalizedPath.replaceAll('\\', '/') ? [] : [plain.replaceAll('/', '\\')],
  };
}

function windowsPath(
  text: string,
  dialect: PathDialect,
  location: string | undefined,
  hasDrive: (letter: string) => boolean,
): string | undefined {
  if (isDriveAbsolute(text) || /^[/\\]{2}/.test(text)) return text;
  if (DRIVE.test(text)) return undefined; // depends on the folder that the drive was left in
  const base = location === undefined ? '' : win32.parse(location).root;
  if (!/^[/\\]/.test(text)) return location === undefined ? undefined : `${location}\\${text}`;
  if (dialect !== 'bash') return isDriveRoot(base) ? base.slice(0, 2) + text : undefined;
  if (text.startsWith('\\')) return win32.parse(location ?? process.cwd()).root.slice(0, 2) + text;
  const [, letter, rest = '/'] = /^\/([A-Za-z])(\/.*)?$/s.exec(text) ?? [];
  return letter !== undefined && hasDrive(letter) ? `${letter}:${rest}` : undefined;
}
