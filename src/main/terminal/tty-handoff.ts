// On macOS the sandbox must know the terminal before the shell starts in it. So the terminal starts with a shell that
// waits for its command, and gets it once the terminal has a name.
import { execFile } from 'node:child_process';
import { closeSync, constants, openSync } from 'node:fs';
import { mkdir, mkdtemp, open, rm, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { OWNER_ONLY_FOLDER } from '../files/atomic-write.ts';
import { qorHome } from '../home/qor-home.ts';
import { shellQuote } from '../../shared/shell-quote.ts';
import type { Pty } from './terminal-record.ts';

/** All that the waiting shell knows; its command brings the rest. */
export const TRAMPOLINE_ENV = Object.freeze({ PATH: '/usr/bin:/bin' });
const DELIVERY_MS = 10_000;

const appOwnedTerminalHandoffRoot = (): string => join(qorHome(), 'sandbox', 'terminals');

export interface TtyHandoff {
  readonly trampoline: { readonly file: string; readonly args: readonly string[] };
  deliver(script: string, options?: { timeoutMs?: number; signal?: AbortSignal }): Promise<void>;
  dispose(): Promise<void>;
}

export async function createTerminalTtyHandoff(root = appOwnedTerminalHandoffRoot()): Promise<TtyHandoff> {
  await mkdir(root, { recursive: true, mode: OWNER_ONLY_FOLDER });
  const folder = await mkdtemp(join(root, 't-'));
  const fifo = join(folder, 'exec');
  let removal: Promise<void> | undefined;
  const dispose = () => (removal ??= rm(fifo, { force: true }).then(() => rmdir(folder)));
  try {
    await promisify(execFile)('/usr/bin/mkfifo', ['-m', '600', fifo]);
  } catch (error) {
    await dispose();
    throw error;
  }
  return {
    trampoline: { file: '/bin/sh', args: [fifo] },
    deliver: (script, options) => deliver(fifo, script, options),
    dispose,
  };
}

async function deliver(
  fifo: string,
  script: string,
  { timeoutMs = DELIVERY_MS, signal }: { timeoutMs?: number; signal?: AbortSignal } = {},
): Promise<void> {
  signal?.throwIfAborted();
  let isGivenUp = false;
  const opening = open(fifo, 'w'); // waits for the reader
  const write = async () => {
    await using pipe = await opening;
    if (!isGivenUp) await pipe.writeFile(script);
  };
  const failed = Promise.withResolvers<never>();
  const fail = (reason: string) => failed.reject(new Error(`terminal: the shell trampoline ${reason}`));
  const onAbort = () => fail('exited before taking its command');
  signal?.addEventListener('abort', onAbort, { once: true });
  const timer = setTimeout(() => fail(`did not take its command within ${timeoutMs} ms`), timeoutMs);
  const written = write();
  try {
    await Promise.race([written, failed.promise]);
  } catch (error) {
    isGivenUp = true;
    written.catch(() => {}); // a shell that stopped reading may hold it up until it is ended
    // The writer waits in a thread, or will once one is free: a reader has to be there until it has gone on.
    const reader = openSync(fifo, constants.O_RDONLY | constants.O_NONBLOCK);
    await opening.catch(() => {});
    closeSync(reader);
    throw error;
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', onAbort);
  }
}

/**
 * Starts a terminal whose shell waits, and hands it the command that `commandFor` makes for it. The terminal comes back
 * paused, so that the first prompt is not told before somebody listens.
 */
export async function spawnThroughHandoff(
  spawn: (file: string, args: readonly string[]) => Promise<Pty>,
  commandFor: (pty: Pty) => Promise<string>,
  { signal, root }: { signal: AbortSignal; root?: string },
): Promise<Pty> {
  const handoff = await createTerminalTtyHandoff(root);
  const ended = new AbortController();
  let pty: Pty | undefined;
  try {
    pty = await spawn(handoff.trampoline.file, handoff.trampoline.args);
    pty.pause();
    pty.onExit(() => ended.abort(new Error('terminal: the shell ended as soon as it was started')));
    await handoff.deliver(await commandFor(pty), { signal: AbortSignal.any([signal, ended.signal]) });
    await handoff.dispose();
    ended.signal.throwIfAborted();
    return pty;
  } catch (error) {
    pty?.kill('SIGKILL');
    await handoff.dispose();
    throw error;
  }
}

/** Replaces the waiting shell by the program, with exactly this environment. */
export function renderHandoffScript(argv: readonly string[], environment: Readonly<Record<string, string>>): string {
  const [program] = argv;
  if (!program?.startsWith('/') || program.includes('=')) {
    const got = JSON.stringify(program) ?? 'undefined';
    throw new Error(`terminal: wrapped argv must start with an absolute program path (got ${got})`);
  }
  const variables = Object.entries(environment).map(([name, value]) => {
    if (/^[A-Za-z_]\w*$/.test(name) && !value.includes('\0')) return `${name}=${value}`;
    throw new Error(`terminal: environment entry ${JSON.stringify(name)} cannot be passed to env(1)`);
  });
  if (argv.some((argument) => argument.includes('\0'))) throw new Error('terminal: wrapped argv contains a NUL byte');
  return `exec /usr/bin/env -i -- ${[...variables, ...argv].map(shellQuote).join(' ')}\n`;
}

export function ownPtySlavePath(pty: object): string {
  const { ptsName } = pty as { ptsName?: unknown };
  if (typeof ptsName === 'string' && /^\/dev\/ttys\d{3,}$/.test(ptsName)) return ptsName;
  throw new Error(`terminal: the pseudo-terminal reported no slave device (got ${JSON.stringify(ptsName)})`);
}
