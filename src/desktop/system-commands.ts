// The programs of the system that the shell calls. Each is named by its full path where the system fixes one, and gets its
// arguments as a list: no shell ever reads them.
import { execFile } from 'node:child_process';
import path from 'node:path';
import { promisify } from 'node:util';

export type RunCommand = (program: string, args: readonly string[]) => Promise<string>;

const execute = promisify(execFile);

export const runCommand: RunCommand = async (program, args) => (await execute(program, [...args])).stdout;

export const windowsProgram = (...segments: string[]): string =>
  path.win32.join(process.env.SystemRoot ?? 'C:\\Windows', ...segments);
