// On Linux a sandboxed shell gets a terminal of its own inside the sandbox: script(1) makes it and passes its bytes on.
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { errorMessageOf } from '../../shared/error-message.ts';
import { shellQuote } from '../../shared/shell-quote.ts';

export const PTY_RELAY = '/usr/bin/script';
const RELAY_SHELL = '/bin/sh';
const PROBE = { timeout: 5000, encoding: 'utf8', env: { PATH: '/usr/bin:/bin', LC_ALL: 'C' } } as const;

export interface ShellLaunch {
  readonly command: string;
  readonly args: readonly string[];
}

const firstLine = (text: string) => text.trim().split('\n', 1)[0] ?? '';
let isVerified = false;

/** Other programs of that name know other options. */
export async function assertInnerPtyRelay(relay: string = PTY_RELAY): Promise<void> {
  if (isVerified) return;
  const need = `The terminal needs util-linux script(1) at ${relay}`;
  const { stdout } = await promisify(execFile)(relay, ['--version'], PROBE).catch((error: unknown) => {
    const packages = 'package util-linux; bsdutils on Debian and Ubuntu';
    const reason = firstLine(errorMessageOf(error));
    throw new Error(`${need} to give its sandboxed shell a terminal of its own (${packages}): ${reason}`, {
      cause: error,
    });
  });
  if (!stdout.includes('util-linux')) throw new Error(`${need}; it reports ${JSON.stringify(firstLine(stdout))}`);
  isVerified = true;
}

/** `launch` sets the environment and ends by running the shell, which finds its own path in SHELL again. */
export function innerPtyShellCommand(shellPath: string, { command, args }: ShellLaunch): string {
  const line = (words: readonly string[]) => `exec ${words.map(shellQuote).join(' ')}`;
  const inner = line([command, `SHELL=${shellPath}`, ...args]);
  return line(['/usr/bin/env', `SHELL=${RELAY_SHELL}`, PTY_RELAY, '-q', '-e', '-c', inner, '/dev/null']);
}
