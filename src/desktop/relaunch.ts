// Starts the application anew once this process has really gone: until then it holds the lock of its home.
import { spawn } from 'node:child_process';

const WAIT = `
  const [program, ...args] = process.argv.slice(1);
  process.stdin.resume().on('error', () => {}).on('close', () => {
    require('node:child_process').spawn(program, args, { detached: true, stdio: 'ignore' }).unref();
  });`;

/** The pipe to the waiting process closes with us, however we end. */
export function startAgainAfterExit(command: readonly string[]): void {
  const waiting = spawn(process.execPath, ['-e', WAIT, '--', ...command], {
    detached: true,
    stdio: ['pipe', 'ignore', 'ignore'],
  });
  waiting.unref();
}
