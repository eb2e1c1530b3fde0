import { win32 } from 'node:path';

// Programs of the system are started by their full path: a program of the same name elsewhere must not run instead.
const DRIVE_PATH = /^[a-z]:[/\\][^*?"<>|:\p{Cc}]*$/iu;
const MAX_ROOT_CHARS = 512;

export function windowsSystemRoot(environment: NodeJS.ProcessEnv = process.env): string {
  const { SystemRoot, SYSTEMROOT, windir, WINDIR } = environment;
  const root = [SystemRoot, SYSTEMROOT, windir, WINDIR].find(
    (value) => value !== undefined && value.length <= MAX_ROOT_CHARS && DRIVE_PATH.test(value),
  );
  if (root === undefined) throw new Error('Windows system root is missing or is not an absolute local path');
  return win32.normalize(root);
}

export function win32SystemBinary(name: string, environment: NodeJS.ProcessEnv = process.env): string {
  if (win32.isAbsolute(name) || /[:\0]/.test(name) || name.split(/[/\\]/).includes('..')) {
    throw new Error('Windows system binary must be relative to System32');
  }
  const file = name === '' || win32.extname(name) !== '' ? name : `${name}.exe`;
  return win32.join(windowsSystemRoot(environment), 'System32', file);
}
