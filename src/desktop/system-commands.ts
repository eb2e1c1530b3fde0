// The programs of the system that the shell calls. Each is named by its full path where the system fixes one, and gets its
// arguments as a list: no shell ever reads them.
import { execFile, spawn } from 'node:child_process';
import path from 'node:path';
import { promisify } from 'node:util';

export type RunCommand = (program: string, args: readonly string[]) => Promise<string>;

const execute = promisify(execFile);

export const runCommand: RunCommand = async (program, args) => (await execute(program, [...args])).stdout;

const HANDED_OVER_MS = 3000;

/** For programs that may stay as long as what they opened. One that still runs after a moment has done its part. */
export const startCommand: RunCommand = (program, args) =>
  new Promise((resolve, reject) => {
    const child = spawn(program, [...args], { detached: true, stdio: 'ignore' });
    const handedOver = setTimeout(() => {
      child.unref();
      resolve('');
    }, HANDED_OVER_MS);
    child.once('error', (error) => {
      clearTimeout(handedOver);
      reject(error);
    });
    child.once('exit', (code) => {
      clearTimeout(handedOver);
      if (code === 0) resolve('');
      else reject(new Error(`"${program}" ended with code ${code}`));
    });
  });

export const windowsProgram = (...segments: string[]): string =>
  path.win32.join(process.env.SystemRoot ?? 'C:\\Windows', ...segments);
