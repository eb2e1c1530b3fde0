// Hands addresses and files to the program that the user has for them.
import path from 'node:path';
import { CodedError } from '../shared/coded-error.ts';
import { validateExternalUrl } from '../shared/external-url.ts';
import { type RunCommand, startCommand, windowsProgram } from './system-commands.ts';

/**
 * Starts the system's own opener for a web address, a file or a folder: `open` on macOS, Explorer
 * or `rundll32` on Windows, `xdg-open` elsewhere. Each method checks its argument first and then
 * goes through `start`, which turns failures into a `CodedError`.
 */
export interface SystemOpener {
  /** Web addresses alone: another scheme could start any program. */
  openExternal(url: string): Promise<void>;
  openPath(file: string): Promise<void>;
  showInFolder(file: string): Promise<void>;
}

export function createSystemOpener(platform = process.platform, run: RunCommand = startCommand): SystemOpener {
  const start = async (program: string, ...args: string[]): Promise<void> => {
    try {
      await run(program, args);
    } catch (error) {
      // Windows' own programs answer 1 also when all went well.
      if (platform === 'win32' && (error as NodeJS.ErrnoException).code !== 'ENOENT') return;
      // On Windows only a missing program gets this far; elsewhere any failure does, and then its
      // own message is given.
      const missing = (error as NodeJS.ErrnoException).code === 'ENOENT';
      const why = missing ? `the program "${program}" is not installed` : (error as Error).message;
      throw new CodedError('open-failed', `Nothing could be opened: ${why}`, { cause: error });
    }
  };
  const open = (target: string): Promise<void> => {
    if (platform === 'darwin') return start('/usr/bin/open', target);
    if (platform === 'win32') return start(windowsProgram('explorer.exe'), target);
    return start('xdg-open', target);
  };
  // A relative path would depend on the working directory, and one that begins with "-" could be
  // read as an option.
  const absolute = (file: string): string => {
    if (!path.isAbsolute(file)) throw new CodedError('open-failed', 'Only a full path can be opened');
    return file;
  };
  return {
    async openExternal(address) {
      const checked = validateExternalUrl(address);
      if (!checked.ok) throw new CodedError(checked.error, 'Only web addresses are opened outside of the application');
      if (platform !== 'win32') return open(checked.url);
      return start(windowsProgram('System32', 'rundll32.exe'), 'url.dll,FileProtocolHandler', checked.url);
    },
    // Being async, it turns the throw of `absolute` into a rejection, as callers of a promise
    // expect.
    openPath: async (file) => open(absolute(file)),
    async showInFolder(file) {
      absolute(file);
      if (platform === 'darwin') return start('/usr/bin/open', '-R', file);
      // The switch and the path form one argument, joined by the comma.
      if (platform === 'win32') return start(windowsProgram('explorer.exe'), `/select,${file}`);
      // Elsewhere the containing folder is opened, without the file being selected.
      return open(path.dirname(file));
    },
  };
}
