/*
 * Stands in for the Windows tools in tests by describing real files of the host system in the
 * shape of Windows answers. Path facts come from lstat, access lists from the accessOf callback
 * and PowerShell output from the reply callback. No program is started; the commands and the
 * number of native lookups are kept on the returned object for a test to inspect.
 */
import { lstatSync, readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import type { WindowsAccessList, WindowsPathFacts } from '../windows-backend.ts';
import type { WindowsTools } from './directory-dacls.ts';
import type { PowerShellCommand } from './power-shell.ts';

// Answers as the tools of Windows give them, for the files of this system.
export const USER = 'S-1-5-21-1-2-3-1001';
export const EVERYONE = 'S-1-1-0';

export const entry = (sid: string, mask: number, flags = 0, type = 0) => ({ type, flags, mask, sid });

export const ownerOnly: WindowsAccessList = {
  owner: USER,
  protected: true,
  nullDacl: false,
  aces: [entry(USER, 0x1f01ff, 0x03)],
};

const hex = (value: bigint, digits = 16): string => `0x${value.toString(16).padStart(digits, '0')}`;

/**
 * Calls itself for the parent folder, so the ancestors nest: the facts of /a/b hold those of /a,
 * which hold those of /. The recursion ends where dirname returns its own argument. A missing path
 * still gets its ancestors.
 */
export function factsOf(path: string): WindowsPathFacts {
  const status = lstatSync(path, { bigint: true, throwIfNoEntry: false });
  const ancestors = dirname(path) === path ? [] : [factsOf(dirname(path))];
  if (!status) return { exists: false, changeTime: null, ancestors };
  return {
    exists: true,
    directory: status.isDirectory(),
    reparseTag: status.isSymbolicLink() ? 0xa000000c : 0,
    changeTime: hex(status.ctimeNs / 100n + 116_444_736_000_000_000n),
    volumeSerialNumber: hex(status.dev),
    fileIndex: hex(status.ino),
    volumeSerial: hex(status.dev),
    fileId: hex(status.ino, 32),
    fileSystemName: 'NTFS',
    ancestors,
  };
}

export interface RecordedWindows extends WindowsTools {
  readonly requests: PowerShellCommand[];
  /** How often the native tool was started. */
  looks: number;
}

export function recordedWindows(
  accessOf: (path: string) => WindowsAccessList,
  reply: (request: Record<string, unknown>) => unknown = () => [],
  elevated = false,
): RecordedWindows {
  const recorded: RecordedWindows = {
    requests: [],
    looks: 0,
    pinPaths(paths) {
      // Counts calls, not paths: one call with five paths adds 1.
      recorded.looks += 1;
      return paths.map(factsOf);
    },
    readDacls(paths, { content } = {}) {
      recorded.looks += 1;
      return paths.map((path) => {
        const facts = factsOf(path);
        // Content is read only on request and only for something that exists and is no directory.
        // A Buffer of length 0 is still truthy, so an empty file gets a contentHex too.
        const bytes = content && facts.exists && !facts.directory ? readFileSync(path) : undefined;
        return {
          ...facts,
          currentUserSid: USER,
          elevated,
          dacl: facts.exists ? accessOf(path) : null,
          ...(bytes && { contentHex: bytes.toString('hex') }),
        };
      });
    },
    runPowerShell(command) {
      recorded.requests.push(command);
      // The request is taken back out of the environment variable the real script would read, so
      // reply sees the values after their trip through JSON.
      return JSON.stringify(reply(JSON.parse(command.options.env.QOR_DACL_REQUEST!)));
    },
  };
  return recorded;
}
