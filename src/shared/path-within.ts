const WINDOWS_PATH = /^(?:[a-z]:|[/\\]{2})/i;

/** Both paths in one comparison form: absolute, without "..", in one letter case where case does not count. */
export function isPathWithin(folder: string, path: string): boolean {
  if (folder === '' || !path.startsWith(folder)) return false;
  const isSeparator = (character: string | undefined) =>
    character === '/' || (character === '\\' && WINDOWS_PATH.test(folder)); // elsewhere a backslash is part of a name
  return path.length === folder.length || isSeparator(folder.at(-1)) || isSeparator(path[folder.length]);
}
