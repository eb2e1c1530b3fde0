// Bash on Windows has paths of its own for the files of the host: which, depends on where that Bash comes from.
import { delimiter, win32 } from 'node:path';
import { shellQuote } from '../../../shared/shell-quote.ts';
import type { ChildEnvironment } from './child-environment.ts';

export type WindowsShellFlavor = 'msys' | 'wsl' | 'unknown';

export interface ResolvedShell {
  readonly cmd: string;
  readonly shellArgs: (command: string) => string[];
  readonly windowsFlavor?: WindowsShellFlavor;
}

type NamedShell = Pick<ResolvedShell, 'cmd' | 'windowsFlavor'>;

const isDriveAbsolute = (path: string) => /^[A-Za-z]:[/\\]/.test(path);

/** Shells have a flavour on Windows alone; elsewhere both sides use one path. */
export function shellPathForHostPath({ windowsFlavor }: NamedShell, path: string): string {
  if (windowsFlavor === undefined) return path;
  const slashed = path.replaceAll('\\', '/');
  const [, drive, rest] = /^([A-Za-z]):\/(.*)$/s.exec(slashed) ?? [];
  if (drive === undefined || windowsFlavor === 'unknown') return slashed;
  return `${windowsFlavor === 'wsl' ? '/mnt' : ''}/${drive.toLowerCase()}/${rest}`;
}

export function hostPathForShellPath({ windowsFlavor }: NamedShell, path: string): string | undefined {
  if (windowsFlavor === undefined) return path;
  if (windowsFlavor === 'unknown') return win32.isAbsolute(path) ? win32.normalize(path) : undefined;
  const pattern = windowsFlavor === 'wsl' ? /^\/mnt\/([A-Za-z])(?:\/(.*))?$/s : /^\/([A-Za-z])(?:\/(.*))?$/s;
  const [, drive, rest = ''] = pattern.exec(path) ?? [];
  return drive === undefined ? undefined : win32.normalize(`${drive.toUpperCase()}:\\${rest}`);
}

const INTERPRETERS = { msys: '/usr/bin/sh', wsl: '/bin/sh', unknown: 'sh' } as const;

/** Windows does not know from a script what runs it. */
export function shellCommandForHookPath(shell: NamedShell, path: string): string {
  const quoted = shellQuote(shellPathForHostPath(shell, path));
  const { windowsFlavor } = shell;
  return windowsFlavor !== undefined && win32.isAbsolute(path) ? `${INTERPRETERS[windowsFlavor]} ${quoted}` : quoted;
}

/** Where the tools of such a Bash lie. */
export function msysPathEntriesForShell({ cmd }: NamedShell): string[] {
  if (!isDriveAbsolute(cmd)) return [];
  const folder = win32.dirname(cmd);
  if (/[/\\]usr[/\\]bin$/i.test(folder)) return [folder];
  return [win32.join(win32.dirname(folder), 'usr', 'bin'), folder];
}

export function shellEnvForChild(shell: NamedShell, environment: ChildEnvironment): ChildEnvironment {
  const entries = shell.windowsFlavor === 'msys' ? msysPathEntriesForShell(shell) : [];
  if (entries.length === 0) return environment;
  const name = Object.keys(environment).find((key) => key.toUpperCase() === 'PATH') ?? 'PATH';
  return { ...environment, [name]: [...entries, environment[name]].filter(Boolean).join(delimiter) };
}
